import { provide, type ServerFeature } from '#core/server/feature.ts';
import { siteForms } from './door.ts';
import { formLanded } from './site-forms.ts';

export const websites: ServerFeature = {
  services: [provide(siteForms, (app) => ({ formLanded: (lead, webLead) => formLanded(app, lead, webLead) }))],
  config: { withheld: ['siteHostingKey'] },
};
