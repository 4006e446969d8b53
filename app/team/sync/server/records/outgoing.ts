// What leaves: whom a record reaches, and the changes that wait for the next push.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { LinkChange, Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName, type AnyRecord, type BaseRecord, type TableName } from '#core/shared/records.ts';
import type { Account } from '#book/companies/server/door.ts';
import { anyRecords, customTypes, fieldsRenamed, heirs } from '#book/records/server/door.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { isGone, keeperNow } from '#team/organization/shared/organization.ts';
import { erasedAfterPeriod } from '#team/privacy/shared/privacy.ts';
import type { Audience, Clock, FieldsChange, RecordChange } from '../../shared/record-sync.ts';
import { _rsRootOf, _rsSideOk, clientsOf, fieldsLeftOut, isAccount, isKept, type Root, type SideOf } from '../accounts.ts';
import { ownOnes, teammates } from '../door.ts';
import { _rsCfg, isInstallId, type RecSyncView } from '../view.ts';
import { _rsFieldOk } from './fields.ts';
import { _rsDefOf, _rsSyncableTypes, coreTypes, isOwnTask, isSyncable } from './types.ts';

const mostNamed = 50;
const treeAfterMs = 300;
const againAfterMs = 60_000;

/** What a user's choice means, with this install left out. */
export function _rsAudResolve(choice: unknown, { circle, installId }: Pick<RecSyncView, 'circle' | 'installId'>): Audience {
  if (choice === true) return 'org';
  const words = (Array.isArray(choice) ? choice : String(choice || '').split(',')).map((word) => String(word).trim());
  if (words.some((word) => word === 'org' || word === 'everyone')) return 'org';
  const named = new Set(words.flatMap((word) => (word === 'circle' ? circle : isInstallId(word) ? [word] : [])));
  named.delete(installId);
  return named.size ? [...named].slice(0, mostNamed) : undefined;
}

export const isChosen = (choice: unknown): boolean => choice !== undefined && choice !== null && choice !== '' && String(choice) !== '';

const keeperOf = (app: App, installId: string): string => keeperNow(app.use(teammates).knownMembers(), installId);

/** Whom a choice reaches now: who was chosen at a computer that was lost has another one. */
function reachedBy(app: App, choice: unknown, view: RecSyncView): Audience {
  const chosen = _rsAudResolve(choice, view);
  return Array.isArray(chosen)
    ? _rsAudResolve(
        chosen.map((id) => keeperOf(app, id)),
        view,
      )
    : chosen;
}

export const subjects = ['companyId', 'partnerId', 'contactId', 'entityId', 'opportunityId', 'oppId', 'eventId'] as const;

const namesNothing = (type: string, record: AnyRecord): boolean =>
  (type === 'note' || type === 'activity') && !isChosen(record.shareWith) && !subjects.some((field) => record[field]);

/** A note or meeting of the user's that is about no record, such as a talk with one of the team, is theirs alone, on all their computers. */
export const isAboutNothing = (type: string, record: AnyRecord): boolean => !record.syncedFromInstall && namesNothing(type, record);

/** The same on each of these computers, whichever it was written on. */
const isOwnAlone = (app: App, type: string, record: AnyRecord): boolean => namesNothing(type, record) && ownOnes(app)(record);

/** Whom a record reaches, by its account. What belongs to an account that is kept to oneself reaches nobody. */
export function _rsAudOf(app: App, table: string, record: AnyRecord, view: RecSyncView): Audience {
  const root = _rsRootOf(app, table, record);
  if (isKept(app, table, record, root)) return undefined;
  // A colleague's client is theirs to share; what is written of one's own goes to nobody whom that client doesn't.
  const own = clientsOf(app, root.type, root.rec).filter((person) => !person.syncedFromInstall);
  return own.reduce((aud, person) => both(aud, _rsAudOf(app, 'contact', person, view)), reachOf(app, table, record, root, view));
}

function reachOf(app: App, table: string, record: AnyRecord, { type, rec }: Root, view: RecSyncView): Audience {
  if (isChosen(rec.shareWith)) return reachedBy(app, rec.shareWith, view);
  if (rec.syncedFromInstall) {
    const keeper = keeperOf(app, rec.syncedFromInstall);
    // Nobody is left to pass changes on, so each goes straight to those who had the account.
    const had = isGone(app.use(teammates).knownMembers(), keeper) && _rsClockGet(app, type, rec.id)?.aud;
    return _rsAudResolve(had || [keeper], view);
  }
  if (!view.enabled) return undefined;
  return isAboutNothing(table, record) ? _rsAudResolve([...app.use(teammates).ownInstalls()], view) : reachedBy(app, view.defaultAud, view);
}

/** Who may hear of work on an account: whoever has it, or else the user's usual colleagues. The hub and the managers do in any case, unless it is nobody. */
export function newsFor(app: App, { type, record }: Account): Audience {
  const view = app.use(_rsCfg)();
  if (isChosen(record.shareWith)) return reachedBy(app, record.shareWith, view);
  if (!record.syncedFromInstall) return reachedBy(app, view.defaultAud, view) ?? [];
  const aud = _rsClockGet(app, type, record.id)?.aud;
  return aud === 'org' ? aud : [keeperOf(app, record.syncedFromInstall), ...(aud ?? [])];
}

/** Who has a record as far as this install knows. What a colleague looks after goes to more people than to them. */
export function hadBy(app: App, type: string, record: AnyRecord, view: RecSyncView): Audience {
  const root = _rsRootOf(app, type, record);
  const aud = _rsAudOf(app, type, record, view);
  if (!root.rec.syncedFromInstall || !aud || aud === 'org') return aud;
  const known = _rsClockGet(app, root.type, root.rec.id)?.aud ?? [];
  return known === 'org' ? known : [...new Set([...aud, ...known])];
}

/** Whether a write filed a record under another account. */
export function isRefiled(app: App, type: string, before: AnyRecord, now: AnyRecord): boolean {
  if (subjects.every((field) => before[field] === now[field])) return false;
  const [from, to] = [before, now].map((record) => _rsRootOf(app, type, record).rec.id);
  return from !== to;
}

/** Who may have a record: what the user made may have been everybody's before it got an account of a colleague. */
export function mayHave(app: App, type: string, record: AnyRecord, view: RecSyncView): Audience {
  const aud = leavesFor(app, type, record, view);
  if (!aud || aud === 'org' || !_rsRootOf(app, type, record).rec.syncedFromInstall) return aud;
  const more = record.syncedFromInstall ? [keeperOf(app, record.syncedFromInstall)] : (reachedBy(app, view.defaultAud, view) ?? []);
  return more === 'org' ? more : [...new Set([...aud, ...more])];
}

/** Whether two choices name the same people. */
export function _rsAudSame(a: unknown, b: unknown): boolean {
  const plain = (choice: unknown): string => {
    if (!isChosen(choice)) return '';
    const words = choice === true ? ['org'] : Array.isArray(choice) ? choice.map(String) : String(choice).split(',');
    return [...new Set(words.map((word) => word.trim().replace('everyone', 'org')))].toSorted().join();
  };
  return plain(a) === plain(b);
}

export const clockId = (type: string, id: string): string => `${type}:${id}`;
export const _rsClockGet = ({ store }: App, type: string, id: string): Clock | null => store.get('rec_clock', clockId(type, id));
type ClockFields = Omit<Clock, keyof BaseRecord>;
export function _rsClockPut(
  { store }: App,
  type: string,
  id: string,
  { f, seen, deletedAt, under, erased, instead, aud }: ClockFields,
): void {
  void store.put('rec_clock', {
    id: clockId(type, id),
    f,
    ...(seen && { seen }),
    ...(deletedAt && { deletedAt }),
    ...(under && { under }),
    ...(erased && { erased }),
    ...(instead && { instead }),
    ...(aud && { aud }),
  });
}

type KeptList = (own: unknown, theirs: unknown, since: number, record: AnyRecord) => unknown;
export const keptListsOf = (app: App, type: string): [field: string, join: KeptList][] =>
  app.gather('keptLists').flatMap((lists) => Object.entries(lists[type] ?? {}));

/** When a record was last written, for fields that have no clock yet. */
export function timeOf(record: AnyRecord): number {
  const times = [record.updatedAt, record['sentAt'], record.createdAt].map((time) => Date.parse(String(time ?? '')));
  return times.find((time) => time > 0) ?? 1;
}

export function waitingKey(change: RecordChange): string {
  if (change.qid) return change.qid;
  return 'rid' in change ? clockId(change.type, change.rid) : [change.a, change.b].toSorted().join('|');
}

/** Changes to one record merge until they leave; the latest says whom they go to. */
export function _rsQueue(app: App, change: RecordChange): void {
  const id = waitingKey(change);
  const before = app.store.get('rec_outbox', id)?.change;
  // What was merged goes behind the record that it was merged into, which may be new to colleagues.
  if (before && change.k === 'del') void app.store.remove('rec_outbox', id);
  void app.store.put('rec_outbox', { id, change: change.k === 'rec' && before?.k === 'rec' ? merged(before, change) : change });
}

/** Two changes to one record as one. */
export function merged(before: FieldsChange, change: FieldsChange): FieldsChange {
  // What the later change says of a field holds, also that it is gone.
  const f = Object.fromEntries(Object.entries(before.f).filter(([field]) => !(field in change.ft)));
  const of = before.of === change.of ? change.of : undefined;
  return { ...change, f: { ...f, ...change.f }, ft: { ...before.ft, ...change.ft }, of };
}

export function definitionOf({ use }: App, type: string): FieldsChange['def'] {
  const definition = coreTypes.includes(tableName(type)) ? undefined : use(customTypes).all().get(type);
  return definition && _rsDefOf(definition);
}

/** One record in full, each field at the time it was last written; false when none of its fields may travel. */
export function _rsQueueRecord(
  app: App,
  type: string,
  record: AnyRecord,
  aud: 'org' | string[],
  more: Partial<FieldsChange> = {},
  view: RecSyncView = app.use(_rsCfg)(),
): boolean {
  const t = timeOf(record);
  const clock = _rsClockGet(app, type, record.id);
  const known = clock?.f ?? {};
  const leftOut = fieldsLeftOut(app, type, record);
  const f = Object.fromEntries(Object.entries(record).filter(([field, value]) => !leftOut.has(field) && _rsFieldOk(view, field, value)));
  if (!Object.keys(f).length) return false;
  const gone = Object.keys(known).filter((field) => record[field] === undefined && _rsFieldOk(view, field, ''));
  const ft = Object.fromEntries([...Object.keys(f), ...gone].map((field) => [field, known[field] ?? t]));
  if (Object.keys(f).some((field) => !known[field]))
    _rsClockPut(app, type, record.id, { f: { ...known, ...ft }, seen: clock?.seen, aud: clock?.aud });
  _rsQueue(app, { k: 'rec', type, rid: record.id, f, ft, t, aud, by: record.syncedFromInstall, ...more });
  return true;
}

/** What is its maker's alone for now: a note from the phone that waits to be filed may be about anything, their own life too, and what an AI put up for review may never be. */
export const isStillOwn = (type: string, record: AnyRecord): boolean =>
  (type === 'note' && record['mobileUnfiled'] === true) || isUnderReview(record) || isOwnTask(type, record);

/** Whom a record of a type that is kept in step goes to now; nobody when it stays here. Throws when its side can't be told. */
export function leavesFor(app: App, type: string, record: AnyRecord, view: RecSyncView, sideOf?: SideOf): Audience {
  if (isStillOwn(type, record) || !_rsSideOk(app, type, record, sideOf)) return undefined;
  return _rsAudOf(app, type, record, view);
}

/** Whom a change that waits goes to by now: what it is about may be kept to oneself, of the user's own life, or for fewer people since. */
export function reachedNow(app: App, change: RecordChange): Audience {
  const record = change.k === 'rec' ? (app.store.get(tableName(change.type), change.rid) as AnyRecord | null) : null;
  if (!record || change.k !== 'rec') return change.aud;
  const { type, aud } = change;
  if (isKept(app, type, record) || !_rsSideOk(app, type, record)) return undefined;
  return aud === 'org' && isSyncable(app, type) ? hadBy(app, type, record, app.use(_rsCfg)()) : aud;
}

/** Whether a change that waits is for the user's own computers, and for no manager of theirs either. */
export function isPrivate(app: App, change: RecordChange): boolean {
  const record = change.k === 'rec' ? (app.store.get(tableName(change.type), change.rid) as AnyRecord | null) : null;
  return Boolean(record && change.k === 'rec' && isOwnAlone(app, change.type, record));
}

/** What may be written about any record. */
const writtenOf = (['note', 'activity'] as const).map(tableName);
const atPartner: ReadonlySet<string> = new Set(['contact', 'opportunity']);

/** What hangs off a record, of one type. */
export async function under(app: App, type: TableName, root: AnyRecord): Promise<AnyRecord[]> {
  const { store } = app;
  const found = new Map<string, AnyRecord>();
  // Only records of the user's own types name clients: an account may be linked to thousands of others.
  const linked = coreTypes.includes(type) ? [] : store.getLinked(root.id);
  for (const record of store.findLeanIds(type, linked) as AnyRecord[])
    if (clientsOf(app, type, record).some(({ id }) => id === root.id)) found.set(record.id, record);
  for (const field of ['companyId', 'entityId', 'contactId', ...(atPartner.has(type) ? ['partnerId'] : [])])
    for (const record of (await store.find(type, { [field]: root.id })) as AnyRecord[]) found.set(record.id, record);
  return [...found.values()];
}

/** A record, and then everything under it. */
export async function eachInTree(
  app: App,
  type: string,
  root: AnyRecord,
  visit: (table: string, record: AnyRecord) => void,
): Promise<void> {
  visit(type, root);
  const contacts = isAccount(type) ? await under(app, tableName('contact'), root) : [];
  for (const parent of [root, ...contacts]) {
    for (const table of _rsSyncableTypes(app)) {
      if (table === type || (parent !== root && table === 'contact')) continue;
      const found = await under(app, table, parent);
      await eachInSteps(found, (record) => visit(table, record));
      for (const record of found.filter((one) => clientsOf(app, table, one).length))
        for (const type of writtenOf) await eachInSteps(await under(app, type, record), (written) => visit(type, written));
    }
  }
}

/** A record with everything under it, in full; each goes where it goes by itself. */
export async function _rsQueueTree(app: App, type: string, id: string): Promise<void> {
  const view = app.use(_rsCfg)();
  const root = app.store.get(tableName(type), id) as AnyRecord | null;
  if (!root || !view.on) return;
  const sent = new Set<string>();
  await eachInTree(app, type, root, (table, record) => {
    const aud = view.send[table] === false ? undefined : leavesFor(app, table, record, view);
    if (aud && _rsQueueRecord(app, table, record, aud, { def: definitionOf(app, table) })) sent.add(record.id);
  });
  const aud = leavesFor(app, type, root, view);
  if (aud) await tellDeleted(app, clockId(type, id), aud);
  await eachInSteps([...sent], (a) => {
    // Links stand in both directions; one of them is enough.
    for (const b of app.store.getLinked(a)) if (a < b || !sent.has(b)) _rsLinkHook(app, { action: 'link', a, b });
  });
}

/** Whoever has the record that another was merged into may have an old copy of that, too. */
function heirsReach(app: App, table: string, into: string | undefined, view: RecSyncView): Audience {
  const heir = into ? (app.store.get(tableName(table), into) as AnyRecord | null) : null;
  return heir ? leavesFor(app, table, heir, view) : undefined;
}

/** Where a record was deleted that not everybody heard of: who had its account before, and gets it again, still has the record. */
export function deletedUnder(app: App, table: string, record: AnyRecord, view: RecSyncView, into?: string): string | undefined {
  // What was merged was never told to those who get only what it was merged into.
  if (into) return heirsReach(app, table, into, view) === 'org' ? undefined : clockId(table, into);
  const { type, rec } = _rsRootOf(app, table, record);
  const isElsewhere = rec.id === record.id || rec.syncedFromInstall || record.teamSyncOff;
  return isElsewhere || _rsAudOf(app, table, record, view) === 'org' ? undefined : clockId(type, rec.id);
}

/** Those whom an account reaches now hear of what was deleted there while it was for fewer people. */
async function tellDeleted(app: App, account: string, aud: 'org' | string[]): Promise<void> {
  for (const { id: name, ...clock } of await app.store.find('rec_clock', { under: account })) {
    const [type, rid] = [name.slice(0, name.indexOf(':')), name.slice(name.indexOf(':') + 1)];
    const heir = app.use(heirs)(rid);
    const into = heir === rid ? {} : { into: heir };
    _rsQueue(app, { k: 'del', type, rid, t: clock.deletedAt!, aud, erased: clock.erased, ...into });
    if (aud === 'org') _rsClockPut(app, type, rid, { ...clock, under: undefined });
  }
}

export const narrowedId = 'recsync_narrowed';
/** Those of the user's computers that have what is theirs alone. */
export const ownKnownId = 'recsync_own';

/** From now on a record, or with `*` whatever has no audience of its own, reaches fewer people: the next push takes back what all could read. */
export function noteNarrowed({ store, now }: App, name: string): void {
  const [known, at] = [store.get('sync_state', narrowedId)?.narrowed, new Date(now()).toISOString()];
  void store.put('sync_state', { id: narrowedId, at, narrowed: { ...known, [name]: at } });
}

type Deleted = Pick<Write, 'table' | 'record' | 'reason' | 'into'> & Partial<Pick<Write, 'actor'>>;

/**
 * What was deleted here goes from colleagues too; so does what is to be done again, as it was before that. Whoever does
 * without a whole type of records gives up their own: what colleagues made is gone from this install alone.
 */
export function noteDeletion(app: App, { table, record, reason, into, actor }: Deleted, view: RecSyncView, qid?: string): void {
  const clock = _rsClockGet(app, table, record.id);
  // What never left is nowhere else.
  if (!clock) return;
  const t = Math.max(app.now(), ...Object.values(clock.f).map((time) => time + 1));
  const erased = actor === 'privacy';
  const unlessChanged = reason === erasedAfterPeriod;
  // What is about nothing may have been about an account before, and then others have it.
  const aud = isAboutNothing(table, record) ? 'org' : either(mayHave(app, table, record, view), heirsReach(app, table, into, view));
  const isAway = !app.store.get(tableName(table), record.id);
  // Nobody hears that something is gone which was kept back by then. What they go on writing there must not bring back a part of it.
  const under = isAway ? deletedUnder(app, table, record, view, into) : undefined;
  if (aud || isAway)
    _rsClockPut(app, table, record.id, { f: clock.f, deletedAt: t, under, erased: erased && !unlessChanged, aud: clock.aud });
  if (!aud) return isAway ? callOff(app, table, record.id) : undefined;
  if (reason !== 'type-deleted' || !record.syncedFromInstall)
    _rsQueue(app, {
      k: 'del',
      type: table,
      rid: record.id,
      t,
      aud,
      ...(qid && { qid }),
      ...(into && { into }),
      ...(erased && { erased }),
      ...(unlessChanged && { unlessChanged }),
    });
}

/** What is to be done again, or about nothing any more, goes from colleagues; the latter stays on the user's other computers. */
export function takeBack(app: App, write: Write & { previous: AnyRecord }, view: RecSyncView): void {
  const { table, record, previous } = write;
  const aud = leavesFor(app, table, record, view);
  // Beside what those computers get, the deletion waits under a name of its own.
  noteDeletion(app, { table, record: previous }, view, aud && `back:${clockId(table, record.id)}`);
  if (aud) noteChange(app, write, view, aud);
}

/** What waits to leave of a record that reaches nobody any more: a new one may name its account only with its second write. */
function callOff(app: App, table: string, id: string): void {
  const waiting = app.store.get('rec_outbox', clockId(table, id))?.change;
  if (waiting?.k !== 'rec' || waiting.qid) return;
  void app.store.remove('rec_outbox', clockId(table, id));
  // Nobody has anything of it yet: once it is shared, it goes whole.
  const clock = _rsClockGet(app, table, id);
  if (clock && Object.keys(clock.f).every((field) => field in waiting.ft)) void app.store.remove('rec_clock', clock.id);
}

/** Turns a write into a change for those whom the record reaches. Never fails the write. */
export function _rsFromWrite(app: App, write: Write): void {
  const { action, table, record, previous, actor } = write;
  if (actor === 'sync' || !record.id) return;
  const view = app.use(_rsCfg)();
  if (!view.paired || !isSyncable(app, table)) return;
  try {
    // Nothing leaves now. Once it does, what was written meanwhile must count as newer.
    if (!view.on || view.send[table] === false) return action === 'delete' ? undefined : noteChange(app, write, view, undefined);
    if (action === 'delete') return noteDeletion(app, write, view);
    const isMoved =
      !_rsAudSame(previous?.shareWith, record.shareWith) || (previous && isAccount(table) && previous['space'] !== record['space']);
    const isOther = previous && !record.syncedFromInstall && (isMoved || (record.teamSyncOff && !previous.teamSyncOff));
    if (isOther && _rsClockGet(app, table, record.id) && leavesFor(app, table, record, view) !== 'org')
      noteNarrowed(app, clockId(table, record.id));
    if (record.teamSyncOff) return noteChange(app, write, view, undefined);
    // What was written under an account while it was kept to oneself goes along.
    if (previous && (isMoved || previous.teamSyncOff))
      app.after('the records of an account', treeAfterMs, () => _rsQueueTree(app, table, record.id));
    // What colleagues wrote meanwhile was not taken in, and still stands in the stream.
    if (previous?.teamSyncOff)
      void app.store.put('sync_state', { id: 'recsync_cursor', key: '', at: new Date(app.now()).toISOString(), reason: 'shared again' });
    if (previous && isMoved) return noteChange(app, write, view, undefined);
    const isOwnAgain = [isOwnTask, isAboutNothing].some((isOwn) => previous && isOwn(table, record) && !isOwn(table, previous));
    if (previous && isOwnAgain && !record.syncedFromInstall) return takeBack(app, { ...write, previous }, view);
    // Whose it is gets it back as their own.
    const aud = isOwnAgain ? _rsAudOf(app, table, record, view) : leavesFor(app, table, record, view);
    if (!aud && previous) callOff(app, table, record.id);
    noteChange(app, write, view, aud);
  } catch (error) {
    app.log(`[recsync] a change waits, as its account can’t be told: ${reasonOf(error)}`);
    app.after('a change that waits', againAfterMs, () => _rsQueueTree(app, table, record.id));
  }
}

/** A record as it would be stored today: what was stored before a rule of form came, a write of any field puts in that form. */
function inForm(app: App, table: string, stored: AnyRecord): AnyRecord {
  const record = structuredClone(stored);
  try {
    for (const shape of app.gather('beforeWrite')) shape({ table, record, previous: stored, actor: 'sync' }, app);
    return record;
  } catch {
    return stored;
  }
}

/** Without an audience the times alone are kept: once the record is shared again, colleagues must see that it is newer. */
function noteChange(app: App, { table, record, previous, reason }: Write, view: RecSyncView, aud: Audience): void {
  const clock = _rsClockGet(app, table, record.id);
  if (!aud && !clock) return;
  const isNew = !previous || Boolean(clock?.deletedAt) || isOwnTask(table, previous);
  const isWhole = isNew || !clock || Boolean(previous.teamSyncOff);
  const before = previous && (!isNew || !clock) ? [previous, inForm(app, table, previous)] : [];
  // A value in a new form is no edit: it would win over what a colleague has really written.
  const isChanged = (field: string): boolean => before.every((one) => JSON.stringify(record[field]) !== JSON.stringify(one[field]));
  // Colleagues may have deleted meanwhile what is shared again. It comes back to them by a field in which nobody writes.
  const isSharedAgain = previous?.teamSyncOff && !record.teamSyncOff;
  const isWritten = (field: string): boolean => isChanged(field) || Boolean(isSharedAgain && field === 'createdAt');
  const leftOut = fieldsLeftOut(app, table, record);
  const goes = (field: string): boolean => !leftOut.has(field) && (isWhole || isChanged(field));
  const f = Object.fromEntries(Object.entries(record).filter(([field, value]) => _rsFieldOk(view, field, value) && goes(field)));
  const gone = Object.keys(before[0] ?? {}).filter(
    (field) => record[field] === undefined && _rsFieldOk(view, field, '') && isChanged(field),
  );
  const fields = [...Object.keys(f), ...gone];
  if (!fields.length) return;
  // A colleague's clock may run ahead: what is written after a change must also count as later. What this write left alone is no
  // newer by it: after a backup was put back, the team knows later values.
  const ft = Object.fromEntries(
    fields.map((field) => [
      field,
      reason === fieldsRenamed || !isWritten(field)
        ? (clock?.f[field] ?? timeOf(previous ?? record))
        : Math.max(app.now(), (clock?.f[field] ?? 0) + 1, (clock?.deletedAt ?? 0) + 1),
    ]),
  );
  const written = keptListsOf(app, table).flatMap(([field]) => (field in ft && isChanged(field) ? field : []));
  const seen = written.length
    ? { ...Object.fromEntries(written.map((field) => [field, clock?.f[field] ?? 0])), ...clock?.seen }
    : clock?.seen;
  _rsClockPut(app, table, record.id, {
    f: { ...clock?.f, ...ft },
    seen,
    aud: clock?.aud,
    ...(!aud && { deletedAt: clock?.deletedAt }),
  });
  if (!aud) return;
  // Some colleagues may lack what another one made on the user’s account.
  const isPassedOn = record.syncedFromInstall && !_rsRootOf(app, table, record).rec.syncedFromInstall;
  const isFirstTold = previous && isOwnAlone(app, table, previous) && !isOwnAlone(app, table, record);
  // Nor do those whom its new account reaches have what was told of it under the old one.
  if (isPassedOn || isFirstTold || (previous && isRefiled(app, table, previous, record)))
    _rsQueueRecord(app, table, record, aud, { def: definitionOf(app, table) }, view);
  else _rsQueue(app, { k: 'rec', type: table, rid: record.id, f, ft, t: app.now(), aud, by: record.syncedFromInstall });
}

/** Who gets one of two records. */
export function either(a: Audience, b: Audience): Audience {
  if (a === 'org' || b === 'org') return 'org';
  return a && b ? [...new Set([...a, ...b])] : (a ?? b);
}

/** Who gets both of two records. */
export function both(a: Audience, b: Audience): Audience {
  if (!a || !b) return undefined;
  if (a === 'org') return b;
  if (b === 'org') return a;
  const shared = a.filter((id) => b.includes(id));
  return shared.length ? shared : undefined;
}

export type Reach = (id: string) => Audience;

/** A link goes to those who get both of its records. */
export function _rsLinkHook(app: App, { action, a, b }: LinkChange): void {
  const view = app.use(_rsCfg)();
  if (!view.on || !a || !b) return;
  const found = app.use(anyRecords).find([a, b]);
  const reach: Reach = (id) => {
    const at = found.get(id);
    if (!at || !isSyncable(app, at.type) || view.send[at.type] === false || !leavesFor(app, at.type, at.record, view)) return undefined;
    return hadBy(app, at.type, at.record, view);
  };
  const aud = both(reach(a), reach(b));
  if (aud) _rsQueue(app, { k: action, a, b, t: app.now(), aud });
}
