import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { claimName, linkKinds, releaseName } from '../shared/named.ts';
import { claim, release } from './named-links.ts';
import { probePageRoutes } from './page-routes.ts';

const page = { kind: z.enum(linkKinds, 'kind is event or zone'), id: z.string('id required').min(1, 'id required') };

export const links: ServerFeature = {
  routes: [
    answer(claimName, { ...page, name: z.string().default('') }, ({ kind, id, name }, app) => claim(app, kind, id, name)),
    answer(releaseName, page, ({ kind, id }, app) => release(app, kind, id)),
  ],
  start(app) {
    app.after('the first look for the pages’ named routes', 120_000, () => probePageRoutes(app));
    app.every('the look for the pages’ named routes', 6 * 3_600_000, () => probePageRoutes(app));
  },
};
