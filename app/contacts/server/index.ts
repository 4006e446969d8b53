import type { ServerFeature } from '#core/server/feature.ts';
import { _canonicalizeContact } from './canonical.ts';

export const contacts: ServerFeature = {
  beforeWrite({ table, record, previous }) {
    if (table === 'contact') _canonicalizeContact(record, previous);
  },
};
