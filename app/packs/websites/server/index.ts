import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerWebsites } from './answer-websites.ts';
import { siteForms } from './door.ts';
import { preview } from './preview.ts';
import { formLanded, leadFields } from './site-forms.ts';
import { autoTick } from './site-work.ts';
import { PACK } from './website-pack.ts';

const currentEveryMs = 10 * 60_000;

export const websites: ServerFeature = {
  featurePacks: [PACK],
  services: [provide(siteForms, (app) => ({ leadFields, formLanded: (lead, webLead) => formLanded(app, lead, webLead) }))],
  config: { withheld: ['siteHostingKey'] },
  tables: {
    unaudited: ['website_photo', 'website_published'],
    heavy: { website_photo: ['data'] },
    indexed: { website_photo: ['siteId'] },
  },
  hooks: [preview],
  routes: answerWebsites,
  // The others are kept in step with what is on file.
  pagesNaming: (names, { store }) =>
    store.getAll('website').flatMap((site) => (site.publish.lastAt && !site.publish.autoPublish && names(site) ? [site.name] : [])),
  start(app) {
    app.after('live websites', 90_000, () => autoTick(app));
    app.every('live websites', currentEveryMs, () => autoTick(app));
  },
};
