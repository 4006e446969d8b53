import type { ServerFeature } from '#core/server/feature.ts';
import { _canonicalizeContact } from './canonical.ts';
import { answerContactSearch } from './contact-search.ts';

export const contacts: ServerFeature = {
  routes: [answerContactSearch],
  beforeWrite({ table, record, previous }) {
    if (table === 'contact') _canonicalizeContact(record, previous);
  },
};
