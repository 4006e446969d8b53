import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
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
    const stored = store.get(type, sent.entityId);
    // An old review must not write over what was changed since.
    if (stored && !stored['_pendingConfirm']) return refuse(409, 'This record was saved already: change it on its own page.');
    // It may have been shown long ago: what was stored since counts, but for what the user typed.
    const staged: AnyRecord = { ...sent.record, ...stored, id: sent.entityId };
    const isTyped = ([field, value]: [string, string]): boolean => value !== String(sent.record[field] ?? '').trim();
    const edits = use(fieldFormats).readTyped<Fields>(type, Object.fromEntries(Object.entries(sent.edits).filter(isTyped)), staged);
    if (typeof edits === 'string') return refuse(400, edits);
    for (const [field, value] of Object.entries(edits))
      if (field !== 'id') staged[field] = typeof value === 'string' ? (typedValue(staged[field], value) ?? staged[field]) : value;
    delete staged['_pendingConfirm'];
    const record = await store.put(type, staged, { reason: 'confirmed' });
    const isRenamed = (edits['company'] ?? sent.record['company']) !== sent.record['company'];
    if (!isRenamed || !isJoined(sent.entityType)) return { ok: true, record };
    await use(companies).moveToNamed(sent.entityType, [sent.entityId]);
    return { ok: true, record: store.get(type, sent.entityId) ?? record };
  }),
  answer(rejectRecord, place, async ({ entityType, entityId }, { store }) => {
    const record = store.get(tableName(entityType), entityId);
    if (record && !record['_pendingConfirm']) return refuse(409, 'This record was confirmed already: delete it on its own page.');
    if (record) await store.remove(entityType, entityId, { reason: 'rejected' });
    return { ok: true };
  }),
];
