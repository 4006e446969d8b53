import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig, writeConfig } from '../shared/config-routes.ts';

const anyKeys = z.record(z.string(), z.unknown()) as z.ZodType<Config>;

export const settings: ServerFeature = {
  routes: [
    answer(readConfig, {}, (_, app) => app.config.forPage()),
    answer(writeConfig, anyKeys, async (sent, app) => {
      await app.config.saveFromPage(sent);
      return { ok: true };
    }),
  ],
};
