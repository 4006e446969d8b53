import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { appIcon, favicon, openApp } from '../shared/app-routes.ts';
import { iconReply } from './app-icon.ts';
import { findApp } from './desktop-apps.ts';
import { siteIcon } from './favicon.ts';
import { startApp } from './start-app.ts';

const name = z.string().trim().max(200);

export const navigation: ServerFeature = {
  routes: [
    answer(openApp, { name }, async (sent) => {
      const app = sent.name ? await findApp(sent.name) : undefined;
      if (!app) return { ok: false, error: 'There is no application of this name on this computer.' };
      return (await startApp(app.start)) ? { ok: true } : { ok: false, error: 'The application did not start.' };
    }),
    answer(appIcon, { name }, async (sent) => iconReply((await findApp(sent.name))?.icon)),
    answer(favicon, { u: z.string().max(2000) }, ({ u }, app) => siteIcon(app, u)),
  ],
};
