import { z } from 'zod';
import { companies, meantType } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { refuseUnread } from '#core/server/unread-text.ts';
import { changedList } from '#core/shared/changed-list.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { statusEffects } from '#outreach/sequences/server/door.ts';
import { labelOf, STAMPS } from '../shared/columns.ts';
import { deleteRecord, saveField, saveFieldValue } from '../shared/record-routes.ts';
import { typedLike } from '../shared/typed-like.ts';
import { columns, fieldFormats } from './door.ts';
import { recordType } from './record-type.ts';
import { removeStored } from './save-record.ts';
import { changedUnder, typedValue } from './typed-value.ts';

const place = { entityType: recordType, entityId: z.string() };
const fieldName = z
  .string()
  .min(1)
  .refine((name) => name !== 'id', 'the id of a record never changes');

const gone = (): Reply => refuse(404, 'This record was not found: it may have been deleted.');

/** Nothing is awaited between the reading and the writing. */
async function setField({ store, use }: App, type: Table, record: AnyRecord, field: string, value: unknown): Promise<AnyRecord | Reply> {
  const read = use(fieldFormats).readTyped(type, { [field]: value }, record);
  if (typeof read === 'string') return refuse(400, read);
  return ((await store.patch(type, record.id, read)) as AnyRecord | null) ?? gone();
}

export const answerFields: Answered[] = [
  answer(saveField, { ...place, field: fieldName, value: z.string().trim() }, async ({ entityType, entityId, field, value }, app) => {
    const record = app.store.get(entityType, entityId) as AnyRecord | null;
    if (!record) return gone();
    if ([...app.use(columns).readonlyFields(entityType), ...STAMPS].includes(field))
      return refuse(400, `${labelOf(field)} is kept by the app and can’t be typed.`);
    const key = changedUnder(entityType, record, field);
    const typed = typedValue(record[key], value);
    if (typed === undefined) return refuse(400, `${labelOf(field)} is more than a text: change it on the record’s page.`);
    const saved = await setField(app, entityType, record, key, typed);
    if (saved instanceof Reply) return saved;
    if (key === 'company' && isJoined(entityType)) await app.use(companies).moveToNamed(entityType, [entityId]);
    return {
      ok: true,
      value: saved[key] ?? '',
      ...(entityType === 'contact' && field === 'status' && (await app.use(statusEffects).after(entityId))),
    };
  }),
  answer(
    saveFieldValue,
    { ...place, key: fieldName, value: z.unknown(), before: z.union([z.array(z.unknown()), z.string()]).optional() },
    async (sent, app) => {
      const { entityId, value, before } = sent;
      const entityType = meantType(app.store, sent.entityType, entityId) as Table;
      const record = app.store.get(entityType, entityId) as AnyRecord | null;
      if (!record) return gone();
      const key = changedUnder(entityType, record, sent.key);
      const stored = record[key];
      const unread = typeof before === 'string' && refuseUnread({ [key]: stored }, { [key]: value }, { [key]: before });
      if (unread) return unread;
      const isShared = Array.isArray(before) && Array.isArray(stored) && Array.isArray(value);
      const wanted = isShared ? changedList<unknown>(stored, before, value) : value;
      const saved = await setField(app, entityType, record, key, typeof wanted === 'string' ? typedLike(stored, wanted) : (wanted ?? ''));
      if (saved instanceof Reply) return saved;
      if (key === 'company' && isJoined(entityType)) await app.use(companies).moveToNamed(entityType, [entityId]);
      return { ok: true, value: saved[key] };
    },
  ),
  answer(deleteRecord, place, ({ entityType, entityId }, app) => removeStored(app, entityType, entityId)),
];
