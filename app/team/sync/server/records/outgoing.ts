// What leaves: writes, deletions and links as changes for those whom their records reach.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { LinkChange, Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { anyRecords, fieldsRenamed, heirs } from '#book/records/server/door.ts';
import { erasedAfterPeriod } from '#team/privacy/shared/privacy.ts';
import type { Audience, Clock, RecordChange } from '../../shared/record-sync.ts';
import { _rsRootOf, fieldsLeftOut, isAccount } from '../accounts.ts';
import { _rsCfg, type RecSyncView } from '../view.ts';
import { _rsFieldOk } from './fields.ts';
import { isOwnTask, isSyncable, isTakenFrom } from './types.ts';
import { _rsClockGet, _rsClockPut, clockId, keptListsOf, linkedAt, noteLinkedAt, timeOf } from './clocks.ts';
import { _rsAudOf, _rsAudSame, both, either, hadBy, isAboutNothing, isOwnAlone, isRefiled, leavesFor, mayHave } from './audience.ts';
import { _rsQueue, _rsQueueRecord } from './queue.ts';
import { eachInTree } from './tree.ts';

const treeAfterMs = 300;
const againAfterMs = 60_000;

/** A record with everything under it, in full; each goes where it goes by itself. */
export async function _rsQueueTree(app: App, type: string, id: string): Promise<void> {
  const view = app.use(_rsCfg)();
  const root = app.store.get(tableName(type), id) as AnyRecord | null;
  if (!root || !view.on) return;
  const sent = new Set<string>();
  await eachInTree(app, type, root, (table, record) => {
    const aud = view.send[table] === false ? undefined : leavesFor(app, table, record, view);
    if (aud && _rsQueueRecord(app, table, record, aud, view)) sent.add(record.id);
  });
  const aud = leavesFor(app, type, root, view);
  if (aud) await tellLosses(app, clockId(type, id), aud);
  await eachInSteps([...sent], (a) => {
    // Links stand in both directions; one of them is enough.
    for (const b of app.store.getLinked(a)) if (a < b || !sent.has(b)) _rsLinkHook(app, { action: 'link', a, b }, linkedAt(app, a, b));
  });
}

/** Whoever has the record that another was merged into may have an old copy of that, too. */
function heirsReach(app: App, table: string, into: string | undefined, view: RecSyncView): Audience {
  const heir = into ? (app.store.get(tableName(table), into) as AnyRecord | null) : null;
  return heir ? leavesFor(app, table, heir, view) : undefined;
}

/** Stands for an account where nothing of its type left as the user deleted a record that others may have. */
const untilShared = '*';

/** Whether records of a type stay here for now, whomever they are for. */
const isHeldBack = ({ on, send }: RecSyncView, table: string): boolean => !on || send[table] === false;

const linksHeldBack = (app: App, ids: string[], view: RecSyncView): boolean =>
  [...app.use(anyRecords).find(ids).values()].some(({ type }) => isHeldBack(view, type));

/** Where a record was deleted that not everybody heard of: who had its account before, and gets it again, still has the record. */
export function deletedUnder(app: App, table: string, record: AnyRecord, view: RecSyncView, into?: string): string | undefined {
  if ((!view.enabled || isHeldBack(view, table)) && leavesFor(app, table, record, { ...view, enabled: true })) return untilShared;
  // What was merged was never told to those who get only what it was merged into.
  if (into) return heirsReach(app, table, into, view) === 'org' ? undefined : clockId(table, into);
  const { type, rec } = _rsRootOf(app, table, record);
  const isElsewhere = rec.id === record.id || rec.syncedFromInstall || record.teamSyncOff;
  return isElsewhere || _rsAudOf(app, table, record, view) === 'org' ? undefined : clockId(type, rec.id);
}

const named = (name: string): [type: string, id: string] => [name.slice(0, name.indexOf(':')), name.slice(name.indexOf(':') + 1)];

/** What a clock tells of something that is gone: a record that was deleted, or the link of two that were parted. */
function lossIn(app: App, { id: name, f, deletedAt, erased }: Clock, aud: 'org' | string[], view: RecSyncView): RecordChange | undefined {
  const [type, rid] = named(name);
  if (type === 'link') {
    const [a = '', b = ''] = rid.split('|');
    return linksHeldBack(app, [a, b], view) ? undefined : { k: 'unlink', a, b, t: f['at'] ?? 0, aud };
  }
  if (!deletedAt || isHeldBack(view, type)) return undefined;
  const heir = app.use(heirs)(rid);
  return { k: 'del', type, rid, t: deletedAt, aud, erased, ...(heir !== rid && { into: heir }) };
}

/** Those whom an account reaches now hear of what was deleted, or parted, there while it was for fewer people. */
async function tellLosses(app: App, account: string, aud: 'org' | string[]): Promise<void> {
  const view = app.use(_rsCfg)();
  for (const clock of await app.store.find('rec_clock', { under: account })) {
    const loss = lossIn(app, clock, aud, view);
    if (!loss) continue;
    _rsQueue(app, loss);
    if (aud === 'org') _rsClockPut(app, ...named(clock.id), { ...clock, under: undefined });
  }
}

/** A colleague's record that went from here with a membership is back, and gets what the user did there, and made of it since. */
export async function returnTo(app: App, type: string, record: AnyRecord): Promise<void> {
  const left = await app.store.find('rec_clock', { under: clockId(type, record.id) });
  const aud = left.length ? leavesFor(app, type, record, app.use(_rsCfg)()) : undefined;
  if (!aud) return;
  await tellLosses(app, clockId(type, record.id), aud);
  for (const clock of left) {
    if (clock.deletedAt) continue;
    _rsClockPut(app, ...named(clock.id), { ...clock, under: undefined });
    await _rsQueueTree(app, ...named(clock.id));
  }
}

const leftId = 'recsync_left';

/** Keeps in mind which organization is left: what is deleted from now on is news for that one alone. */
export async function noteLeaving({ store, now, loadConfig }: App): Promise<void> {
  const { orgSyncOrgId: key } = loadConfig();
  if (key) await store.put('sync_state', { id: leftId, key, at: new Date(now()).toISOString() });
}

/** Once the user shares again, colleagues hear what was deleted meanwhile. */
export async function tellDeletedMeanwhile(app: App): Promise<void> {
  const { store, use } = app;
  const left = store.get('sync_state', leftId);
  if (left && left.key !== use(_rsCfg)().orgId)
    for (const { id } of await store.find('rec_clock', { under: untilShared })) await store.remove('rec_clock', id);
  if (left) await store.remove('sync_state', leftId);
  await tellLosses(app, untilShared, 'org');
}

export const narrowedId = 'recsync_narrowed';
/** The computers that have what goes to their users by name, or is theirs alone. */
export const computersKnownId = 'recsync_own';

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
  const known = isAboutNothing(table, record) ? 'org' : either(mayHave(app, table, record, view), heirsReach(app, table, into, view));
  const aud = isHeldBack(view, table) ? undefined : known;
  const isAway = !app.store.get(tableName(table), record.id);
  // Nobody hears that something is gone which was kept back by then. What they go on writing there must not bring back a part of it.
  const isGivenUp = reason === 'type-deleted' && record.syncedFromInstall;
  const under = isAway && !isGivenUp ? (clock.under ?? deletedUnder(app, table, record, view, into)) : undefined;
  if (aud || isAway)
    _rsClockPut(app, table, record.id, { f: clock.f, deletedAt: t, under, erased: erased && !unlessChanged, aud: clock.aud });
  if (!aud) return isAway ? callOff(app, table, record.id) : undefined;
  if (!isGivenUp)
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
  const { action, table, record, actor } = write;
  if (actor === 'sync' || !record.id) return;
  const view = app.use(_rsCfg)();
  if (!(view.paired || view.hasLeft) || !isSyncable(app, table)) return;
  try {
    if (action === 'delete') noteDeletion(app, write, view);
    // Nothing leaves now. Once it does, what was written meanwhile must count as newer.
    else if (isHeldBack(view, table)) noteChange(app, write, view, undefined);
    else noteWrite(app, write, view);
  } catch (error) {
    app.log(`[recsync] a change waits, as its account can’t be told: ${reasonOf(error)}`);
    app.after('a change that waits', againAfterMs, () => _rsQueueTree(app, table, record.id));
  }
}

/** Whether a write moved a record to other people. */
function isMovedFrom(previous: AnyRecord | undefined, table: string, record: AnyRecord): boolean {
  return (
    !_rsAudSame(previous?.shareWith, record.shareWith) || Boolean(previous && isAccount(table) && previous['space'] !== record['space'])
  );
}

function noteWrite(app: App, write: Write, view: RecSyncView): void {
  const { table, record, previous } = write;
  const isMoved = isMovedFrom(previous, table, record);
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
  if (previous && (isOwnAgain || isTakenFrom(table, previous, record)) && !record.syncedFromInstall)
    return takeBack(app, { ...write, previous }, view);
  // Whose it is gets it back as their own.
  const aud = isOwnAgain ? _rsAudOf(app, table, record, view) : leavesFor(app, table, record, view);
  if (!aud && previous) callOff(app, table, record.id);
  noteChange(app, write, view, aud);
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

/** What a write changed of a record, of which colleagues know what `clock` tells. */
interface Changed {
  /** The fields to send, with their values, and those that are empty now. */
  f: { [field: string]: unknown };
  gone: string[];
  isChanged(field: string): boolean;
}

function changedBy(app: App, { table, record, previous }: Write, clock: Clock | null, view: RecSyncView): Changed {
  const isNew = !previous || Boolean(clock?.deletedAt) || isOwnTask(table, previous);
  const isWhole = isNew || !clock || Boolean(previous.teamSyncOff);
  const before = previous && (!isNew || !clock) ? [previous, inForm(app, table, previous)] : [];
  // A value in a new form is no edit: it would win over what a colleague has really written.
  const isChanged = (field: string): boolean => before.every((one) => JSON.stringify(record[field]) !== JSON.stringify(one[field]));
  const leftOut = fieldsLeftOut(app, table, record);
  const goes = (field: string): boolean => !leftOut.has(field) && (isWhole || isChanged(field));
  const isGone = (field: string): boolean => record[field] === undefined && _rsFieldOk(view, field, '') && isChanged(field);
  return {
    f: Object.fromEntries(Object.entries(record).filter(([field, value]) => _rsFieldOk(view, field, value) && goes(field))),
    gone: Object.keys(before[0] ?? {}).filter(isGone),
    isChanged,
  };
}

/** Without an audience the times alone are kept: once the record is shared again, colleagues must see that it is newer. */
function noteChange(app: App, write: Write, view: RecSyncView, aud: Audience): void {
  const { table, record, previous, reason } = write;
  const clock = _rsClockGet(app, table, record.id);
  if (!aud && !clock) return;
  const { f, gone, isChanged } = changedBy(app, write, clock, view);
  const fields = [...Object.keys(f), ...gone];
  if (!fields.length) return;
  // Colleagues may have deleted meanwhile what is shared again. It comes back to them by a field in which nobody writes.
  const isSharedAgain = Boolean(previous?.teamSyncOff) && !record.teamSyncOff;
  const isWritten = (field: string): boolean => reason !== fieldsRenamed && (isChanged(field) || (isSharedAgain && field === 'createdAt'));
  // A colleague's clock may run ahead: what is written after a change must also count as later. What this write left alone is no
  // newer by it: after a backup was put back, the team knows later values.
  const known = (field: string): number => clock?.f[field] ?? 0;
  const timeNow = (field: string): number => Math.max(app.now(), known(field) + 1, (clock?.deletedAt ?? 0) + 1);
  const ft = Object.fromEntries(
    fields.map((field) => [field, isWritten(field) ? timeNow(field) : (clock?.f[field] ?? timeOf(previous ?? record))]),
  );
  const written = keptListsOf(app, table).flatMap(([field]) => (field in ft && isChanged(field) ? field : []));
  const seen = written.length ? { ...Object.fromEntries(written.map((field) => [field, known(field)])), ...clock?.seen } : clock?.seen;
  _rsClockPut(app, table, record.id, {
    f: { ...clock?.f, ...ft },
    seen,
    aud: clock?.aud,
    ...(!aud && { deletedAt: clock?.deletedAt, under: clock?.under }),
  });
  if (!aud) return;
  // Some colleagues may lack what another one made on the user’s account.
  const isPassedOn = record.syncedFromInstall && !_rsRootOf(app, table, record).rec.syncedFromInstall;
  const isFirstTold = previous && isOwnAlone(app, table, previous) && !isOwnAlone(app, table, record);
  // Nor do those whom its new account reaches have what was told of it under the old one.
  if (isPassedOn || isFirstTold || (previous && isRefiled(app, table, previous, record))) _rsQueueRecord(app, table, record, aud, view);
  else _rsQueue(app, { k: 'rec', type: table, rid: record.id, f, ft, t: app.now(), aud, by: record.syncedFromInstall });
}

export type Reach = (id: string) => Audience;

/** A link goes to those who get both of its records. */
function reachOfLink(app: App, a: string, b: string, view: RecSyncView): Audience {
  const found = app.use(anyRecords).find([a, b]);
  const reach: Reach = (id) => {
    const at = found.get(id);
    if (!at || !isSyncable(app, at.type) || view.send[at.type] === false) return undefined;
    const aud = leavesFor(app, at.type, at.record, view);
    return aud && !isOwnTask(at.type, at.record) ? hadBy(app, at.type, at.record, view) : aud;
  };
  return both(reach(a), reach(b));
}

/** Where two records were parted that not everybody heard of, as for one that was deleted. */
function partedUnder(app: App, ids: [string, string], aud: Audience, view: RecSyncView): string | undefined {
  if (aud === 'org') return undefined;
  if (!view.enabled || linksHeldBack(app, ids, view)) return untilShared;
  const ends = [...app.use(anyRecords).find(ids).values()];
  const roots = ends.map(({ type, record }) => (record.teamSyncOff ? { type, rec: record } : _rsRootOf(app, type, record)));
  const narrow = roots.find(({ type, rec }) => !rec.syncedFromInstall && _rsAudOf(app, type, rec, view) !== 'org');
  return narrow && clockId(narrow.type, narrow.rec.id);
}

/** Tells of a link. With `since` it has stood from then on, and is only told again. */
export function _rsLinkHook(app: App, { action, a, b }: LinkChange, since?: number): void {
  if (!a || !b) return;
  const view = app.use(_rsCfg)();
  const aud = view.on ? reachOfLink(app, a, b, view) : undefined;
  const known = linkedAt(app, a, b);
  // A colleague's clock may run ahead.
  const t = since ?? Math.max(app.now(), known + 1);
  // Of what colleagues know already, it counts also while nothing leaves.
  if (since === undefined && (aud || known))
    noteLinkedAt(app, a, b, t, action === 'unlink' ? partedUnder(app, [a, b], aud, view) : undefined);
  if (aud) _rsQueue(app, { k: action, a, b, t, aud });
}
