import type { ServerFeature } from '#core/server/feature.ts';
import { _canonicalizeContact } from './canonical.ts';
import { answerContactSearch } from './contact-search.ts';
import { answerContactMerge } from './merge.ts';

export const contacts: ServerFeature = {
  routes: [answerContactMerge, answerContactSearch],
  beforeWrite({ table, record, previous }) {
    if (table === 'contact') _canonicalizeContact(record, previous);
  },
};
