import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Fields } from '../shared/first-text.ts';
import { confirmRecord, preCheck, rejectRecord } from '../shared/review-routes.ts';
import { duplicates, fieldFormats } from './door.ts';
import { recordFields, recordType } from './record-type.ts';
import { typedValue } from './typed-value.ts';

const place = { entityType: recordType, entityId: z.string().min(1) };

export const answerReview: Answered[] = [
  answer(preCheck, { entityType: recordType, record: recordFields }, async ({ entityType, record }, { use }) => ({
    ok: true,
    duplicates: await use(duplicates)._findDuplicates(entityType, record),
  })),
  answer(confirmRecord, { ...place, record: recordFields, edits: z.record(z.string(), z.string()) }, async (sent, { store, use }) => {
    const type = tableName(sent.entityType);
    const staged: AnyRecord = { ...store.get(type, sent.entityId), ...sent.record, id: sent.entityId };
    const edits = use(fieldFormats).readTyped<Fields>(type, sent.edits, staged);
    if (typeof edits === 'string') return refuse(400, edits);
    for (const [field, value] of Object.entries(edits))
      if (field !== 'id') staged[field] = typeof value === 'string' ? (typedValue(staged[field], value) ?? staged[field]) : value;
    delete staged['_pendingConfirm'];
    return { ok: true, record: await store.put(type, staged, { reason: 'confirmed' }) };
  }),
  answer(rejectRecord, place, async ({ entityType, entityId }, { store }) => {
    const record = store.get(tableName(entityType), entityId);
    if (record && !record['_pendingConfirm']) return refuse(409, 'This record was confirmed already: delete it on its own page.');
    if (record) await store.remove(entityType, entityId, { reason: 'rejected' });
    return { ok: true };
  }),
];
