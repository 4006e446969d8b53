import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { contactMerge } from '../shared/merge.ts';
import { _canonicalizeContact } from './canonical.ts';
import { mergeContacts } from './merge.ts';

export const contacts: ServerFeature = {
  routes: [
    answer(contactMerge, { fromId: z.string(), intoId: z.string(), dry: z.boolean().optional() }, (sent, app) => mergeContacts(app, sent)),
  ],
  beforeWrite({ table, record, previous }) {
    if (table === 'contact') _canonicalizeContact(record, previous);
  },
};
