import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { type AnyRecord, newId } from '#core/shared/records.ts';
import { saveRecord } from '../shared/record-routes.ts';
import { recordType } from './record-type.ts';

const fields = z.record(z.string(), z.unknown()) as z.ZodType<Partial<AnyRecord>>;

export const answerSaveRecord: Answered = answer(saveRecord, { type: recordType, record: fields }, async ({ type, record }, { store }) => {
  const id = record.id || newId(`${type.slice(0, 1).toUpperCase()}${type.slice(1, 4)}-`, 8);
  return { ok: true, id, record: await store.put(type, { ...store.get(type, id), ...record, id }) };
});
