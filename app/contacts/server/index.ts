import { provide, type ServerFeature } from '#core/server/feature.ts';
import { _canonicalizeContact } from './canonical.ts';
import { answerContactSearch } from './contact-search.ts';
import { masterLog } from './door.ts';
import { makeMasterLog } from './master-log.ts';
import { answerContactMerge } from './merge.ts';

export const contacts: ServerFeature = {
  services: [provide(masterLog, makeMasterLog)],
  routes: [answerContactMerge, answerContactSearch],
  beforeWrite({ table, record, previous }) {
    if (table === 'contact') _canonicalizeContact(record, previous);
  },
};
