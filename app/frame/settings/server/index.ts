import { join } from 'node:path';
import { z } from 'zod';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { _freshInstallStorageType } from './storage-type.ts';
import { readConfig, writeConfig } from '../shared/config-routes.ts';

const anyKeys = z.record(z.string(), z.unknown()) as unknown as z.ZodType<ConfigChange>;

export const settings: ServerFeature = {
  config: { defaults: withDefaults },
  routes: [
    answer(readConfig, {}, (_, app) => app.config.forPage()),
    answer(writeConfig, anyKeys, async (sent, app) => {
      await app.config.saveFromPage(sent);
      return { ok: true };
    }),
  ],
  start(app) {
    if (app.loadConfig().storageType === 'json')
      app.log('[store] this folder holds records in the older JSON form, which is left as it is and not read');
  },
};

function withDefaults(config: Config, dataDir: string): Config {
  const scriptDir = config.scriptDir || dataDir;
  const storagePath = config.storagePath || join(scriptDir, 'zovira-data');
  return { scriptDir, storagePath, storageType: config.storageType || _freshInstallStorageType(storagePath) };
}
