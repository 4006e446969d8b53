import { companies } from '#book/companies/server/door.ts';
import { asReached } from '#book/contacts/shared/merged-person.ts';
import { namesAfterMerge } from '#book/companies/shared/merged-names.ts';
import type { App } from '#core/server/app.ts';
import type { Incoming, Write, WriteOptions } from '#core/server/store.ts';
import { isTableName, tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import { fieldFormats, receipts, type Heirs, type Merged, type MergeRequest, type Merges } from '../door.ts';
import { _cfDayOf, shownForm } from '../../shared/calendar-day.ts';
import { firstText } from '../../shared/first-text.ts';
import { fieldsOf, labelOf, SUPERSEDED } from '../../shared/columns.ts';
import { isAccount } from '../../shared/entity-type.ts';
import { displayName } from '../../shared/record-name.ts';
import { fullMoney } from '../../shared/short-money.ts';
import { copiesOf } from '../follow-names.ts';
import { foldRecord, foldRow } from './fold.ts';
import { makeReferenceScan, repointed, type Reference, type Repointing } from './references.ts';

const byMerge = { reason: 'merge' };

/** Merges run one after another: two at once could each remove what the other keeps. */
export function makeMerges(app: App): Merges {
  let last: Promise<unknown> = Promise.resolve();
  function inTurn<Done>(work: () => Promise<Done>): Promise<Done> {
    const own = last.then(work);
    last = own.catch(() => {});
    return own;
  }
  return {
    merge: (request) => inTurn(() => mergeRecords(app, request)),
    follow: (type, record, to, wasChanged) =>
      inTurn(async () => {
        if (wasChanged) await foldInto(app, type, to, record);
        const from = new Set([record.id, ...olderIds(type, record)]);
        const keys = keysOf(app, type, [record.id], to);
        const { errors } = await moveReferences(app, { type, from, to, keys }, { ...byMerge, actor: 'sync' });
        errors.push(...(await moveLinks(app, record.id, to)), ...(await moveOwnRows(app, type, record.id, to)));
        if (!errors.length) await leaveWord(app, [[record.id, to], ...keys]);
        for (const error of errors) app.log(`[dupes-merge] ${error}`);
      }),
    async count(type, id) {
      const byTable: Merged['byTable'] = {};
      for await (const { table, id: at } of makeReferenceScan(app, [id])()) {
        const record = at === id ? null : app.store.get(table, at);
        if (record && repointed(record, { type, from: new Set([id]), to: '' })) byTable[table] = (byTable[table] ?? 0) + 1;
      }
      return byTable;
    },
  };
}

/**
 * Folds the records into the keeper, moves whatever points at them, and only then removes them: a merge that stops or
 * fails half-way is finished by running it again.
 */
async function mergeRecords(app: App, request: MergeRequest): Promise<Merged> {
  const { type, keepId } = request;
  const { store } = app;
  const going = request.mergeIds.filter((id) => id !== keepId);
  if (!going.length) return { merged: 0, byTable: {}, errors: [] };
  const records = going.flatMap((id) => (store.get(type, id) as AnyRecord | null) ?? []);
  const aside: string[] = [];
  for (const record of records) aside.push(...(await foldInto(app, type, keepId, record)));

  const keys = keysOf(app, type, going, keepId);
  const { byTable, errors } = await moveReferences(app, {
    type,
    from: new Set([...going, ...records.flatMap((record) => olderIds(type, record))]),
    to: keepId,
    keys,
  });
  for (const id of going) errors.push(...(await moveLinks(app, id, keepId)), ...(await moveOwnRows(app, type, id, keepId)));
  if (!errors.length) {
    await leaveWord(app, [...going.map((id) => [id, keepId] as const), ...keys]);
    for (const { id } of records) await store.remove(type, id, { ...byMerge, into: keepId });
    if (type === 'company' || type === 'partner')
      // Who only named one of the accounts could not be joined while several had such a name.
      await app.use(companies).joinNaming([...records, store.get(type, keepId)].map((one) => firstText(one ?? {}, 'companyName', 'name')));
    if (records.length)
      await app.use(notes).addNoteToEntity(type, keepId, { text: noteText(app, request, records, aside), kind: 'merge', system: true });
  }
  for (const error of errors) app.log(`[dupes-merge] ${error}`);
  return { merged: errors.length ? 0 : records.length, byTable, errors };
}

/** Gives what the keeper has otherwise, as texts for the note about the merge. */
async function foldInto({ store, use, gather }: App, type: Table, keepId: string, record: AnyRecord): Promise<string[]> {
  const keeper = store.get(type, keepId) as AnyRecord | null;
  if (!keeper) throw new Error('The record to keep is not on file.');
  const [own, other] = type === 'contact' ? asReached(keeper, record) : [keeper, record];
  // An older copy of what the keeper has under its present name would count as typed anew, and take its place.
  const copies = new Set(fieldsOf(SUPERSEDED, type));
  const filed = Object.fromEntries(Object.entries(other).filter(([field]) => !copies.has(field))) as AnyRecord;
  const { fields, aside } = foldRecord(own, filed, gather('mergedLists').flat());
  // Lists of which nothing may be lost between colleagues lose nothing here.
  for (const [field, join] of gather('keptLists').flatMap((lists) => Object.entries(lists[type] ?? {})))
    if (filed[field]) fields[field] = join(own[field], filed[field], 0, own);
  for (const [field, value] of Object.entries(own)) if (value !== (keeper[field] ?? '')) fields[field] ??= value;
  if (type === 'company')
    Object.assign(fields, { companyId: keeper['companyId'], parentCompanyId: use(companies).parentAfterMerge(keeper, record) });
  if (isAccount(type)) fields['_mergedNames'] = namesAfterMerge(keeper, record);
  await store.patch(type, keepId, fields, byMerge);
  const asRead = (field: string, text: string): string => {
    const kind = use(fieldFormats).valueKind(type, field);
    if (kind === 'currency' && Number(text)) return fullMoney(Number(text));
    // A note is read in other years too.
    return kind === 'date' && _cfDayOf(text) ? shownForm(_cfDayOf(text)) : text;
  };
  return Object.entries(aside).map(([field, text]) => `${labelOf(field)}: ${asRead(field, text)}`);
}

/** A company may be named by the ids it had before. Some imports left a domain there, which names other things too. */
function olderIds(type: string, record: AnyRecord): string[] {
  const older = type === 'company' ? [record['companyId'], record['cardId']] : [];
  return older.filter((id): id is string => typeof id === 'string' && /^[\w:-]+$/.test(id));
}

/** The other names of the records that go, each with the keeper's. */
function keysOf(app: App, type: Table, going: readonly string[], keepId: string): Map<string, string> {
  const keys = new Map<string, string>();
  for (const namesOf of app.gather('otherNames')) {
    const kept = namesOf(type, keepId, app);
    for (const id of going) for (const [at, name] of namesOf(type, id, app).entries()) if (name) keys.set(name, kept[at] || name);
  }
  return keys;
}

/** What comes from outside may name a merged record for long: a page that was published before, a phone, a colleague. */
async function leaveWord({ store }: App, names: readonly (readonly [string, string])[]): Promise<void> {
  for (const [id, into] of names) if (id !== into) await store.put('merged_record', { id, into }, byMerge);
}

/** One look is enough: where the record that took its place is merged in turn, its row moves on as all that names it. */
export const makeHeirs =
  ({ store }: App): Heirs =>
  (id) =>
    (id && store.get('merged_record', id)?.into) || id;

/** The fields that name a record, with the types that it may have; `entityId` has its type beside it. */
const namingFields: { readonly [field: string]: readonly Table[] } = {
  companyId: ['company', 'partner'],
  partnerId: ['partner'],
  contactId: ['contact'],
  opportunityId: ['opportunity'],
  oppId: ['opportunity'],
  entityId: [],
};

/** In place: what a window writes to a record that was merged while it stood open there goes to the one that stays. */
export function writeToHeir({ table, record, previous }: Incoming, { store }: App): void {
  // A company's own older id stands under that name.
  if (table === 'company') return;
  const people = record['contactIds'];
  if (Array.isArray(people) && people !== previous?.['contactIds']) {
    const heirOf = (id: unknown): unknown => (store.get('contact', String(id)) ? id : (store.get('merged_record', String(id))?.into ?? id));
    record['contactIds'] = [...new Set(people.map(heirOf))];
  }
  for (const [field, own] of Object.entries(namingFields)) {
    const named = record[field];
    if (!named || typeof named !== 'string' || named === previous?.[field]) continue;
    const heir = store.get('merged_record', named)?.into;
    if (!heir) continue;
    // Imports numbered records of several types alike: one that is on file is meant itself.
    const typed = String(record['entityType'] ?? '');
    const types = field === 'entityId' && isTableName(typed) ? [typed] : own;
    if (!types.some((type) => store.get(type, named))) record[field] = heir;
  }
}

/** A record that a colleague brought back stands for itself again. */
export async function forgetHeir({ action, record }: Write, { store }: App): Promise<void> {
  if (action === 'create' && store.get('merged_record', record.id)) await store.remove('merged_record', record.id);
}

async function moveReferences(app: App, change: Repointing, as: WriteOptions = byMerge): Promise<Pick<Merged, 'byTable' | 'errors'>> {
  const byTable: Merged['byTable'] = {};
  const errors: string[] = [];
  const scan = makeReferenceScan(app, [...change.from, ...(change.keys?.keys() ?? [])]);
  // The second pass finds what was added during the first.
  for (const _ of [1, 2]) {
    for await (const reference of scan()) {
      if (reference.table === change.type && change.from.has(reference.id)) continue;
      try {
        if (await repoint(app, reference, change, as)) byTable[reference.table] = (byTable[reference.table] ?? 0) + 1;
      } catch (error) {
        errors.push(`${reference.table} ${reference.id} still points at a merged record: ${(error as Error).message}`);
      }
    }
  }
  if (byTable['mail_receipt']) await app.use(receipts)._zvReceiptsRollup(tableName(change.type), change.to);
  // Settings name records too, such as the contact that the user is themselves.
  const settings = (now: object): object => repointed({ id: '', ...now }, change) ?? {};
  if (Object.keys(settings(app.loadConfig())).length) await app.saveConfig(settings);
  return { byTable, errors };
}

/** Whether the record pointed at one that goes; throws when it still does. */
async function repoint({ store }: App, { table, id }: Reference, change: Repointing, as: WriteOptions): Promise<boolean> {
  const record = store.get(table, id);
  const fields = record && repointed(record, change);
  if (!fields) return false;
  const ownId = table === change.type && id === change.to;
  if (ownId) for (const [field, value] of Object.entries(fields)) if (value === id) fields[field] = undefined;
  const keeper = store.get(change.type as Table, change.to) as AnyRecord | null;
  if (keeper) Object.assign(fields, copiesOf(table, fields, { type: change.type, record: keeper }));
  await store.patch(table, id, fields, as);
  return true;
}

async function moveLinks({ store }: App, from: string, to: string): Promise<string[]> {
  const errors: string[] = [];
  for (const other of store.getLinked(from)) {
    try {
      if (other !== to) await store.link(to, other);
      await store.unlink(from, other);
    } catch (error) {
      errors.push(`The link to ${other} did not move: ${(error as Error).message}`);
    }
  }
  return errors;
}

/** What is kept by the id of one record, such as its brief or its photo: the keeper's own stays, and is filled where it is blank. */
async function moveOwnRows({ store, gather }: App, type: Table, from: string, to: string): Promise<string[]> {
  const errors: string[] = [];
  for (const [name, idOf] of gather('rowsByRecord').flatMap((tables) => Object.entries(tables))) {
    const [table, id, oldId] = [tableName(name), idOf(to, type), idOf(from, type)];
    const [own, old] = [store.get(table, id), store.get(table, oldId)];
    try {
      if (old) await store.put(table, own ? { ...own, ...foldRow(own, old) } : { ...old, id }, byMerge);
      if (old) await store.remove(table, oldId, byMerge);
    } catch (error) {
      errors.push(`${table} ${oldId} did not move: ${(error as Error).message}`);
    }
  }
  return errors;
}

/** It names both sides, for the page of a company also shows what is noted on its people. */
function noteText({ store }: App, { type, keepId, via, reason }: MergeRequest, records: AnyRecord[], aside: string[]): string {
  const nameOf = (record: AnyRecord | null): string => `“${(record && displayName(type, record)) || record?.id || keepId}”`;
  const [keeper, names] = [nameOf(store.get(type, keepId) as AnyRecord | null), records.map(nameOf)];
  const what = names.every((name) => name === keeper)
    ? `${names.length + 1} records of ${keeper} into one`
    : `${names.join(', ')} into ${keeper}`;
  const why = [via && `decided by ${via}`, reason && `on a match of the ${reason}`].filter(Boolean).join(', ');
  const first = `Merged ${what}${why && ` — ${why}`}.`;
  return aside.length ? `${first}\nWhat was different there:\n${aside.join('\n')}` : first;
}
