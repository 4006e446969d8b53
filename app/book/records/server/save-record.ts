import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { refuseUnread } from '#core/server/unread-text.ts';
import { type AnyRecord, newId, tableName, type Table } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { companies } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
import { people } from '#book/contacts/server/door.ts';
import { deals } from '#book/deals/server/door.ts';
import { _listTypeIsListish } from '#book/lists/shared/list-type.ts';
import { notes } from '#book/notes/server/door.ts';
import { noRecord, saveRecord, type Done, type Repeated, type Saved } from '../shared/record-routes.ts';
import { customTypes, duplicates, fieldFormats } from './door.ts';
import { findByIds } from './links/find-by-id.ts';
import { comparable } from '../shared/comparable.ts';
import { firstText } from '../shared/first-text.ts';
import { displayName } from '../shared/record-name.ts';
import { _refTypesOf, isCompanion, isRefType, readRef, refBeside, setRef } from '../shared/ref-routes.ts';
import { saysWhose } from '../shared/type-definition.ts';
import { recordFields, recordType } from './record-type.ts';

interface Change {
  type: Table;
  record?: Partial<AnyRecord>;
  existing?: true | undefined;
  before?: { [field: string]: string } | undefined;
  action?: 'link' | 'unlink' | 'delete';
  id?: string;
  fromId?: string;
  toId?: string;
}
const change: Route<Change, Saved | Done | Repeated> = { method: saveRecord.method, path: saveRecord.path };
const id = z.string().min(1).optional();

export const answerSaveRecord: Answered = answer(
  change,
  {
    type: recordType,
    record: recordFields.optional(),
    existing: z.literal(true).optional(),
    before: z.record(z.string(), z.string()).optional(),
    action: z.enum(['link', 'unlink', 'delete']).optional(),
    id,
    fromId: id,
    toId: id,
  },
  (sent, app) => {
    const stored = app.store.get(sent.type, String(sent.record?.id ?? ''));
    if (sent.existing && !stored) return refuse(404, noRecord);
    const unread = stored && refuseUnread(stored, sent.record ?? {}, sent.before);
    if (unread) return unread;
    if (sent.record) return save(app, sent.type, sent.record);
    if (sent.action === 'delete') return sent.id ? removeStored(app, sent.type, sent.id) : refuse(400, 'Which record is to be deleted?');
    if (sent.action && sent.fromId && sent.toId) return join(app, sent.action, sent.fromId, sent.toId);
    return refuse(400, 'A record, or the two records to link, must be sent.');
  },
);

async function save(app: App, type: Table, typed: Partial<AnyRecord>): Promise<Saved | Repeated | Reply> {
  const sent = app.use(fieldFormats).readTyped(type, typed, typed.id ? app.store.get(type, String(typed.id)) : null);
  if (typeof sent === 'string') return refuse(400, sent);
  const repeated = sent.id ? null : await app.use(duplicates).findRepeated(type, sent);
  if (repeated) return refusal(type, repeated);
  const recordId = sent.id ? String(sent.id) : newId(`${type.slice(0, 1).toUpperCase()}${type.slice(1, 4)}-`, 8);
  const stored = app.store.get(tableName(type), recordId);
  // A note that the record page wrote is none of the classic pane's, which removes what it doesn't list.
  const made = type === 'note' && !stored ? { ...sent, origin: 'entity-note' } : sent;
  const record = await app.store.put(tableName(type), { ...stored, ...made, id: recordId });
  if (type === 'note' && !stored) await app.use(notes).followNote(record);
  if (!stored) for (const follow of app.gather('afterTyped')) await follow(type, record, app);
  const isMoved = stored && record['company'] !== stored['company'] && record['companyId'] === stored['companyId'];
  if (!stored && isJoined(type)) await app.use(companies).joinNamed(type, [record.id]);
  else if (isMoved && isJoined(type)) await app.use(companies).moveToNamed(type, [record.id]);
  return { ok: true, id: record.id, record: app.store.get(tableName(type), record.id) ?? record };
}

function refusal(type: Table, known: AnyRecord): Repeated {
  const name = displayName(type, known);
  return { ok: false, error: `${name} is on file already.`, dupe: { id: known.id, name } };
}

async function join(app: App, action: 'link' | 'unlink', fromId: string, toId: string): Promise<Done> {
  await app.store[action](fromId, toId);
  if (action === 'unlink')
    for (const [child, parent] of [
      [toId, fromId],
      [fromId, toId],
    ] as const)
      await leave(app, child, parent);
  if (action === 'unlink') await unname(app, fromId, toId);
  else {
    await nameOther(app, fromId, toId);
    await takePart(app, fromId, toId);
    await sellWith(app, fromId, toId);
  }
  return { ok: true };
}

/** A person who is linked to a deal is one of its people, and its contact where it had none. */
async function takePart({ store, use }: App, ...ids: readonly [string, string]): Promise<void> {
  for (const [deal, person] of [ids, ids.toReversed()] as [string, string][])
    if (store.get('opportunity', deal) && store.get('contact', person)) await use(deals).setMember(deal, person, true);
}

/** A deal that is linked to a partner is sold with it, unless it names another: its page and the figures of partners go by that. */
async function sellWith({ store }: App, ...ids: readonly [string, string]): Promise<void> {
  for (const [dealId, partnerId] of [ids, ids.toReversed()] as [string, string][]) {
    const [deal, partner] = [store.get('opportunity', dealId), store.get('partner', partnerId)];
    if (!deal || !partner || deal.partnerId || deal.partnerName) continue;
    await store.patch('opportunity', dealId, { partnerId, partnerName: displayName('partner', partner) });
  }
}

/**
 * A record that is linked to another names it, where one field of it asks for such a record and is empty: a machine's
 * customer, the member whose dues a payment is. A field that is called otherwise, such as a coach, only the user can tell.
 */
async function nameOther(app: App, ...ids: readonly [string, string]): Promise<void> {
  const found = findByIds(app.store, ids);
  for (const [holder, other] of [ids, ids.toReversed()].map(([one = '', another = '']) => [found.get(one), found.get(another)])) {
    if (!holder || !other) continue;
    const definition = app.use(customTypes).all().get(holder.type);
    // Who is put on a list is one of many there.
    if (!definition || _listTypeIsListish(holder.type, definition)) continue;
    const { fieldTypes = {} } = definition;
    const [key, ...more] = Object.keys(fieldTypes).filter(
      (field) => isRefType(fieldTypes[field]) && _refTypesOf(fieldTypes[field]).includes(other.type),
    );
    const record = { ...holder.record } as AnyRecord;
    const isMeant = key && !more.length && (other.type === 'company' ? saysWhose(definition, key) : other.type.endsWith(key));
    if (!isMeant || firstText(record, key, `${key}Ref`)) continue;
    await app.api(setRef, { entityType: holder.type, entityId: record.id, key, refType: other.type, refId: other.record.id });
  }
}

/** Neither of the two is named in a field of the other any more, by a reference or by its name alone. */
async function unname({ store, use }: App, ...ids: readonly [string, string]): Promise<void> {
  const found = findByIds(store, ids);
  for (const [holder, other] of [ids, ids.toReversed()].map(([one = '', another = '']) => [found.get(one), found.get(another)])) {
    if (!holder || !other) return;
    const { type, record } = holder;
    const { fieldTypes = {} } = use(customTypes).all().get(type) ?? {};
    const name = comparable(displayName(other.type, other.record));
    const naming = Object.entries(record).flatMap(([key, value]) => {
      if (isCompanion(key, value)) return readRef(value)?.[1] === other.record.id ? key.slice(0, -'Ref'.length) : [];
      const isOfType = isRefType(fieldTypes[key]) && _refTypesOf(fieldTypes[key]).includes(other.type);
      return isOfType && !refBeside(type, record, key) && name && comparable(value) === name ? key : [];
    });
    if (naming.length)
      await store.patch(
        type,
        record.id,
        Object.fromEntries(
          naming.flatMap((key) => [
            [key, ''],
            [`${key}Ref`, ''],
          ]),
        ),
      );
  }
}

/** Who is taken off a record isn't named by it any more: else the two would be linked again. */
async function leave({ store, use }: App, child: string, parent: string): Promise<void> {
  const account = store.get('company', parent);
  const name = comparable(account && displayName('company', account));
  const deal = store.get('opportunity', child);
  if (deal?.contactId === parent || deal?.people?.includes(parent)) await use(deals).setMember(child, parent, false);
  for (const type of ['contact', 'opportunity'] as const) {
    const record = store.get(type, child);
    // Where several accounts go by one name, people and deals may name it alone.
    const isNamed = !record?.companyId && !record?.partnerId && name && comparable(record?.company) === name;
    if (record?.companyId === parent || isNamed) await store.patch(type, child, { companyId: undefined, company: undefined });
    if (record?.partnerId !== parent) continue;
    // A partner's people have its name for their company; a deal has its customer's.
    const worksThere = type === 'contact' && !record.companyId && comparable(record.company) === comparable(record.partnerName);
    await store.patch(type, child, { partnerId: undefined, partnerName: undefined, ...(worksThere && { company: undefined }) });
  }
  if (account) await use(people).follow(child, parent, '');
}

/** Its links stay, and count as dangling until they are pruned. */
export async function removeStored({ store }: App, type: Table, recordId: string): Promise<Done | Reply> {
  if (!store.get(type, recordId)) return refuse(404, 'This record was not found: it may have been deleted already.');
  await store.remove(type, recordId);
  return { ok: true };
}
