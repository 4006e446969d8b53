import { z } from 'zod';
import { companies } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { statusEffects } from '#outreach/sequences/server/door.ts';
import { _cfDayOf } from '../shared/calendar-day.ts';
import { _recKey } from '../shared/cell-value.ts';
import { labelOf, STAMPS } from '../shared/columns.ts';
import { deleteRecord, saveField, saveFieldValue } from '../shared/record-routes.ts';
import { typedLike } from '../shared/typed-like.ts';
import { columns } from './door.ts';
import { recordType } from './record-type.ts';
import { removeStored } from './save-record.ts';
import { typedValue } from './typed-value.ts';

const place = { entityType: recordType, entityId: z.string() };
const fieldName = z
  .string()
  .min(1)
  .refine((name) => name !== 'id', 'the id of a record never changes');

/** Null when there is no such record. Nothing is awaited between the reading and the writing. */
function setField({ store }: App, type: Table, id: string, field: string, value: unknown): Promise<unknown> {
  return store.patch(type, id, { [field]: value });
}

const gone = (): Reply => refuse(404, 'This record was not found: it may have been deleted.');

/** A day that is typed as lists show it, `3/4/2027`, is kept as days are. */
function likeDays(field: string, stored: unknown, text: string): string {
  const isDay = /date$/i.test(field) || /^\d{4}-\d\d-\d\d$/.test(String(stored));
  return (isDay && text.includes('/') && _cfDayOf(text.trim())) || text;
}

export const answerFields: Answered[] = [
  answer(saveField, { ...place, field: fieldName, value: z.string() }, async ({ entityType, entityId, field, value }, app) => {
    const record = app.store.get(entityType, entityId) as AnyRecord | null;
    if (!record) return gone();
    if ([...app.use(columns).readonlyFields(entityType), ...STAMPS].includes(field))
      return refuse(400, `${labelOf(field)} is kept by the app and can't be typed.`);
    const key = _recKey(record, field) ?? field;
    const typed = typedValue(record[key], likeDays(key, record[key], value));
    if (typed === undefined) return refuse(400, `${labelOf(field)} is more than a text: change it on the record's page.`);
    const saved = (await setField(app, entityType, entityId, key, typed)) as AnyRecord;
    if (key === 'company' && isJoined(entityType)) await app.use(companies).moveToNamed(entityType, [entityId]);
    return {
      ok: true,
      value: saved[key] ?? '',
      ...(entityType === 'contact' && field === 'status' && (await app.use(statusEffects).after(entityId))),
    };
  }),
  answer(saveFieldValue, { ...place, key: fieldName, value: z.unknown() }, async ({ entityType, entityId, key, value }, app) => {
    const stored = (app.store.get(entityType, entityId) as AnyRecord | null)?.[key];
    return (await setField(app, entityType, entityId, key, typeof value === 'string' ? typedLike(stored, value) : (value ?? '')))
      ? { ok: true }
      : gone();
  }),
  answer(deleteRecord, place, ({ entityType, entityId }, app) => removeStored(app, entityType, entityId)),
];
