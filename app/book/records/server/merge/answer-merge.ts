import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { dupesMerge } from '../../shared/duplicates.ts';
import { merges } from '../door.ts';
import { recordType } from '../record-type.ts';

export const answerDupesMerge: Answered = answer(
  dupesMerge,
  { type: recordType, keepId: z.string(), mergeIds: z.array(z.string()), via: z.string().optional(), reason: z.string().optional() },
  async (sent, { store, use }) => {
    if (!store.get(sent.type, sent.keepId)) return { ok: false, error: 'The record to keep is not on file.' };
    const { merged, byTable, errors } = await use(merges).merge(sent);
    return { ok: true, merged, repointed: Object.values(byTable).reduce((all, count) => all + count, 0), errors };
  },
);
