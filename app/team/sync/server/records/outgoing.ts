// What the user writes and deletes, as changes for those whom it reaches.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { fieldsRenamed } from '#book/records/server/door.ts';
import { erasedAfterPeriod } from '#team/privacy/shared/privacy.ts';
import type { Audience, Clock } from '../../shared/record-sync.ts';
import { _rsRootOf, fieldsLeftOut, isAccount } from '../accounts.ts';
import { _rsCfg, type RecSyncView } from '../view.ts';
import { _rsAudOf, _rsAudSame, either, isAboutNothing, isOwnAlone, isRefiled, leavesFor, mayHave } from './audience.ts';
import { _rsClockGet, _rsClockPut, clockId, keptListsOf, timeOf } from './clocks.ts';
import { _rsFieldOk } from './fields.ts';
import { deletedUnder, heirsReach, isHeldBack } from './losses.ts';
import { noteNarrowed } from './narrowed.ts';
import { _rsQueue, _rsQueueRecord } from './queue.ts';
import { _rsQueueTree } from './tree.ts';
import { isOwnTask, isSyncable, isTakenFrom } from './types.ts';

const treeAfterMs = 300;
const againAfterMs = 60_000;

/** A write to a record that was there before. */
type Edit = Write & { previous: AnyRecord };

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

function noteWrite(app: App, write: Write, view: RecSyncView): void {
  const { table, record, previous } = write;
  const edit = previous && { ...write, previous };
  const isMoved = edit !== undefined && isGivenToOthers(edit);
  if (edit) followReach(app, edit, isMoved, view);
  // What is kept to oneself stays here, and what is given to others goes whole, with all that is under it.
  if (isMoved || record.teamSyncOff) return noteChange(app, write, view, undefined);
  const isBack = edit !== undefined && isOwnAgain(edit);
  if (edit && !record.syncedFromInstall && (isBack || isTakenFrom(table, edit.previous, record))) return takeBack(app, edit, view);
  // Whose it is gets it back as their own.
  const aud = isBack ? _rsAudOf(app, table, record, view) : leavesFor(app, table, record, view);
  if (edit && !aud) callOff(app, table, record.id);
  noteChange(app, write, view, aud);
}

/** Whether a write gave a record to other people, by the user's choice or as the account of another space. */
const isGivenToOthers = ({ table, record, previous }: Edit): boolean =>
  !_rsAudSame(previous.shareWith, record.shareWith) || (isAccount(table) && previous['space'] !== record['space']);

/** Whether a write left a record to its maker alone: a task that is to be done again, or what is about nothing any more. */
const isOwnAgain = ({ table, record, previous }: Edit): boolean =>
  [isOwnTask, isAboutNothing].some((isOwn) => isOwn(table, record) && !isOwn(table, previous));

/** What follows where a record is for other people than before, or the user begins or ends to keep it to themselves. */
function followReach(app: App, { table, record, previous }: Edit, isMoved: boolean, view: RecSyncView): void {
  const isTakenAway = !record.syncedFromInstall && (isMoved || (record.teamSyncOff && !previous.teamSyncOff));
  if (isTakenAway && _rsClockGet(app, table, record.id) && leavesFor(app, table, record, view) !== 'org')
    noteNarrowed(app, clockId(table, record.id));
  if (record.teamSyncOff) return;
  // What was written under an account while it was kept to oneself goes along.
  if (isMoved || previous.teamSyncOff) app.after('the records of an account', treeAfterMs, () => _rsQueueTree(app, table, record.id));
  // What colleagues wrote meanwhile was not taken in, and still stands in the stream.
  if (previous.teamSyncOff)
    void app.store.put('sync_state', { id: 'recsync_cursor', key: '', at: new Date(app.now()).toISOString(), reason: 'shared again' });
}

/** What is deleted now is so after all that is known of it; a colleague's clock may run ahead. */
const timeOfLoss = (app: App, { f }: Clock): number => Math.max(app.now(), ...Object.values(f).map((time) => time + 1));

/** Who may have a record that goes from colleagues. */
function reachOfLoss(app: App, table: string, record: AnyRecord, view: RecSyncView, into?: string): Audience {
  if (isHeldBack(view, table)) return undefined;
  // What is about nothing may have been about an account before, and then others have it.
  return isAboutNothing(table, record) ? 'org' : either(mayHave(app, table, record, view), heirsReach(app, table, into, view));
}

/** What was deleted here goes from colleagues too. */
function noteDeletion(app: App, { table, record, reason, into, actor }: Write, view: RecSyncView): void {
  const { id } = record;
  const clock = _rsClockGet(app, table, id);
  // What never left is nowhere else.
  if (!clock) return;
  // Whoever does without a whole type of records gives up their own: what colleagues made is gone from this install alone. What they
  // go on writing there must not bring back a part of it.
  const isGivenUp = reason === 'type-deleted' && record.syncedFromInstall;
  const aud = reachOfLoss(app, table, record, view, into);
  const under = isGivenUp ? undefined : (clock.under ?? deletedUnder(app, table, record, view, into));
  const t = timeOfLoss(app, clock);
  const erased = actor === 'privacy';
  const unlessChanged = reason === erasedAfterPeriod;
  _rsClockPut(app, table, id, { f: clock.f, deletedAt: t, under, erased: erased && !unlessChanged, aud: clock.aud });
  const how = { ...(into && { into }), ...(erased && { erased }), ...(unlessChanged && { unlessChanged }) };
  if (!aud) callOff(app, table, id);
  else if (!isGivenUp) _rsQueue(app, { k: 'del', type: table, rid: id, t, aud, ...how });
}

/** What is to be done again, or about nothing any more, goes from colleagues as it was before; the latter stays on the user's other computers. */
export function takeBack(app: App, edit: Edit, view: RecSyncView): void {
  const { table, record, previous } = edit;
  const name = clockId(table, record.id);
  const aud = leavesFor(app, table, record, view);
  const clock = _rsClockGet(app, table, record.id);
  const had = clock && reachOfLoss(app, table, previous, view);
  if (had) {
    const t = timeOfLoss(app, clock);
    _rsClockPut(app, table, record.id, { f: clock.f, deletedAt: t, aud: clock.aud });
    // Beside what those computers get, the deletion waits under a name of its own.
    _rsQueue(app, { k: 'del', type: table, rid: record.id, t, aud: had, ...(aud && { qid: `back:${name}` }) });
  }
  if (aud) noteChange(app, edit, view, aud);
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

/** Without an audience the times alone are kept: once the record is shared again, colleagues must see that it is newer. */
function noteChange(app: App, write: Write, view: RecSyncView, aud: Audience): void {
  const { table, record } = write;
  const clock = _rsClockGet(app, table, record.id);
  if (!aud && !clock) return;
  const changed = changedBy(app, write, clock, view);
  if (!changed.fields.length) return;
  const ft = timesOf(app, write, clock, changed);
  _rsClockPut(app, table, record.id, {
    f: { ...clock?.f, ...ft },
    seen: seenBefore(app, table, clock, changed),
    aud: clock?.aud,
    ...(!aud && { deletedAt: clock?.deletedAt, under: clock?.under }),
  });
  if (!aud) return;
  if (isNewToSome(app, write)) _rsQueueRecord(app, table, record, aud, view);
  else _rsQueue(app, { k: 'rec', type: table, rid: record.id, f: changed.f, ft, t: app.now(), aud, by: record.syncedFromInstall });
}

/** What a write tells colleagues of a record. */
interface Changed {
  /** The fields that it tells of, also those that are empty now. */
  fields: string[];
  /** Their values. */
  f: { [field: string]: unknown };
  /** Whether the write itself changed a field, which may go along for other reasons. */
  isChanged(field: string): boolean;
}

function changedBy(app: App, { table, record, previous }: Write, clock: Clock | null, view: RecSyncView): Changed {
  // They were told that it is gone, or never heard of the task that it was.
  const isBack = clock !== null && previous !== undefined && (Boolean(clock.deletedAt) || isOwnTask(table, previous));
  const before = previous && !isBack ? [previous, inForm(app, table, previous)] : [];
  const isWhole = !before.length || !clock || Boolean(previous?.teamSyncOff);
  // A value in a new form is no edit: it would win over what a colleague has really written.
  const isChanged = (field: string): boolean => before.every((one) => JSON.stringify(record[field]) !== JSON.stringify(one[field]));
  const leftOut = fieldsLeftOut(app, table, record);
  const goes = (field: string): boolean => !leftOut.has(field) && (isWhole || isChanged(field));
  const isGone = (field: string): boolean => record[field] === undefined && _rsFieldOk(view, field, '') && isChanged(field);
  const f = Object.fromEntries(Object.entries(record).filter(([field, value]) => _rsFieldOk(view, field, value) && goes(field)));
  return { f, fields: [...Object.keys(f), ...Object.keys(before[0] ?? {}).filter(isGone)], isChanged };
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

/** When each field that a write tells of was written. */
function timesOf(app: App, { record, previous, reason }: Write, clock: Clock | null, { fields, isChanged }: Changed): Clock['f'] {
  // Colleagues may have deleted meanwhile what is shared again. It comes back to them by a field in which nobody writes.
  const isSharedAgain = Boolean(previous?.teamSyncOff) && !record.teamSyncOff;
  const isWritten = (field: string): boolean => reason !== fieldsRenamed && (isChanged(field) || (isSharedAgain && field === 'createdAt'));
  // A colleague's clock may run ahead: what is written after a change must also count as later.
  const timeNow = (field: string): number => Math.max(app.now(), (clock?.f[field] ?? 0) + 1, (clock?.deletedAt ?? 0) + 1);
  // What this write left alone is no newer by it: after a backup was put back, the team knows later values.
  const timeBefore = (field: string): number => clock?.f[field] ?? timeOf(previous ?? record);
  return Object.fromEntries(fields.map((field) => [field, isWritten(field) ? timeNow(field) : timeBefore(field)]));
}

/** Of the lists to which several people add: what the user knew of each when they first wrote in it themselves. */
function seenBefore(app: App, table: string, clock: Clock | null, { fields, isChanged }: Changed): Clock['seen'] {
  const written = keptListsOf(app, table).flatMap(([field]) => (fields.includes(field) && isChanged(field) ? [field] : []));
  return written.length ? { ...Object.fromEntries(written.map((field) => [field, clock?.f[field] ?? 0])), ...clock?.seen } : clock?.seen;
}

/** Whether some of those whom a record reaches may lack what was told of it before. */
function isNewToSome(app: App, { table, record, previous }: Write): boolean {
  // What another colleague made on the user’s account came here alone.
  if (record.syncedFromInstall && !_rsRootOf(app, table, record).rec.syncedFromInstall) return true;
  if (!previous) return false;
  // It was the user's alone, or told under an account that others have.
  return (isOwnAlone(app, table, previous) && !isOwnAlone(app, table, record)) || isRefiled(app, table, previous, record);
}
