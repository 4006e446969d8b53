/** What a colleague's deletion, or merge, does to the records here. */
import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { heirs, merges } from '#book/records/server/door.ts';
import { erasedAfterPeriod, erasedOnRequest } from '#team/privacy/shared/privacy.ts';
import type { Deletion } from '../../shared/record-sync.ts';
import { _rsRootOf, isAccount, isKept } from '../accounts.ts';
import type { RecSyncView } from '../view.ts';
import { _rsAudOf, either, leavesFor, mayHave, subjects } from './audience.ts';
import { _rsClockGet, _rsClockPut, timeOf } from './clocks.ts';
import { _rsQueue, _rsQueueRecord } from './queue.ts';
import { deletedUnder } from './losses.ts';
import { _rsQueueTree, eachInTree } from './tree.ts';
import { isTaking, others } from './pass-on.ts';

/** Whether a backup has brought back a record of the user's own since it was deleted. */
export function isRestored({ store }: App, { type, rid, into, t, erased }: Deletion): boolean {
  const record = store.get(tableName(type), rid) as AnyRecord | null;
  return t <= store.restoredAt && into === undefined && !erased && record !== null && !record.syncedFromInstall;
}

/** Of a record that isn't here, it is kept when it was deleted: an older change makes no torso of it. */
function noteGone(app: App, { type, rid, t, erased }: Deletion): void {
  const clock = _rsClockGet(app, type, rid);
  const deletedAt = clock?.deletedAt ?? 0;
  if (t <= deletedAt && (!erased || clock?.erased)) return;
  _rsClockPut(app, type, rid, { ...clock, f: clock?.f ?? {}, deletedAt: Math.max(t, deletedAt), erased: erased || clock?.erased });
}

/** A record that outlives its deletion counts as shared again since. */
function outlive(app: App, { type, rid, t }: Deletion): void {
  const clock = _rsClockGet(app, type, rid);
  _rsClockPut(app, type, rid, { ...clock, f: { ...clock?.f, createdAt: Math.max(t + 1, clock?.f['createdAt'] ?? 0) } });
}

/** Whether a record stays although a colleague deleted it, or merged it into `into`, whatever the times say. */
function outlivesAnyway(app: App, deletion: Deletion, record: AnyRecord, into: string | undefined): boolean {
  if (isRestored(app, deletion)) return true;
  if (into === undefined || app.store.get(tableName(deletion.type), into)) return false;
  // Nobody loses an account of their own to one that they don't have, and two who merged the same records,
  // each into the other's, would be left with none.
  return !record.syncedFromInstall || Boolean(_rsClockGet(app, deletion.type, into)?.deletedAt);
}

/** Of two that were each merged into the other, all keep the same one, and whoever has that sends it again. */
function keepInstead(app: App, type: TableName, rid: string, gone: string): void {
  const clock = _rsClockGet(app, type, gone);
  _rsClockPut(app, type, gone, { ...clock, f: clock?.f ?? {}, instead: rid });
}

/** Whether a record goes for good, whatever a colleague still writes in it. */
const isErased = ({ erased, unlessChanged }: Deletion): boolean => erased === true && !unlessChanged;

/** Whether a merge holds, also for whoever worked on the record meanwhile: back beside its heir, it would be a duplicate again. */
function isMergeHeld(app: App, { type, rid, t }: Deletion, into: string | undefined): boolean {
  const isSharedAgain = (_rsClockGet(app, type, rid)?.f['createdAt'] ?? 0) > t;
  return into !== undefined && app.store.get(tableName(type), into) !== null && !isSharedAgain;
}

export async function applyDeletion(app: App, given: Deletion, sender: string, view: RecSyncView): Promise<boolean> {
  const { type, rid, into: named, t, unlessChanged, aud: sentTo } = given;
  if (!isTaking(app, type, view)) return false;
  const record = app.store.get(type, rid) as AnyRecord | null;
  const clock = _rsClockGet(app, type, rid);
  if (!record) noteGone(app, { ...given, erased: isErased(given) });
  if (!record || record.teamSyncOff) return false;
  if (!given.erased && isKept(app, type, record)) {
    // Who tidies up an old copy takes nothing out of an account that its owner has taken back, also once that is shared again.
    if (clock) outlive(app, given);
    return false;
  }
  // What it was merged into may have been merged here, too.
  const heir = named && !app.store.get(type, named) ? app.use(heirs)(named) : named;
  if (named && heir === rid && named < rid) {
    keepInstead(app, type, rid, named);
    return false;
  }
  const into = heir === rid ? named : heir;
  const latest = Math.max(...Object.values(clock?.f ?? { any: timeOf(record) }));
  const staysAnyway = outlivesAnyway(app, given, record, into);
  if (!staysAnyway && (latest < t || isMergeHeld(app, given, into) || isErased(given))) {
    const how = { into, erased: given.erased, unlessChanged, wasChanged: latest >= t, isForAll: sentTo === 'org' };
    await giveUp(app, type, record, { t, sender, view, ...how });
    return true;
  }
  if (staysAnyway) countAsLater(app, given, record, latest);
  if (into && !record.syncedFromInstall) await takeBackTree(app, type, record, t);
  giveBack(app, type, record, sender, view);
  return false;
}

/** A record that stays whatever the times say was written after its deletion, as far as colleagues are concerned. */
function countAsLater(app: App, deletion: Deletion, record: AnyRecord, latest: number): void {
  const { type, rid, t } = deletion;
  if (latest > t) outlive(app, deletion);
  else _rsClockPut(app, type, rid, { f: Object.fromEntries(Object.keys(record).map((field) => [field, t + 1])) });
}

/** Whoever deleted a record that stays gets it again, whole, and as their own where it was. */
function giveBack(app: App, type: TableName, record: AnyRecord, sender: string, view: RecSyncView): void {
  const aud = _rsAudOf(app, type, record, view);
  const own = record.syncedFromInstall === sender ? { own: true, rf: sender } : {};
  if (aud) _rsQueueRecord(app, type, record, aud, view, own);
}

/** What whoever merged an account had moved along is the account's again, with everybody who has it. */
async function takeBackTree(app: App, type: TableName, account: AnyRecord, merged: number): Promise<void> {
  await eachInTree(app, type, account, (table, record) => {
    const naming = subjects.filter((field) => record[field] === account.id);
    const clock = _rsClockGet(app, table, record.id);
    if (!clock || !naming.length) return;
    const fields = [...naming, 'company'].filter((field) => field in record);
    const f = Object.fromEntries(fields.map((field) => [field, Math.max(merged + 1, clock.f[field] ?? 0)]));
    _rsClockPut(app, table, record.id, { ...clock, f: { ...clock.f, ...f } });
  });
  await _rsQueueTree(app, type, account.id);
}

/** What the user filed under an account, while that is merged into one of another keeper: who looks after it now may never have heard of it. */
async function ownUnder(app: App, type: TableName, gone: AnyRecord, into: string): Promise<[table: TableName, id: string][]> {
  const own: [TableName, string][] = [];
  if (!isAccount(type) || (app.store.get(type, into) as AnyRecord | null)?.syncedFromInstall === gone.syncedFromInstall) return own;
  await eachInTree(app, type, gone, (table, { id, syncedFromInstall }) => {
    if (!syncedFromInstall && id !== gone.id) own.push([tableName(table), id]);
  });
  return own;
}

interface GivenUp {
  t: number;
  sender: string;
  view: RecSyncView;
  /** The record that it was merged into, which may not be on this install. */
  into: string | undefined;
  erased?: boolean | undefined;
  unlessChanged?: boolean | undefined;
  wasChanged: boolean;
  /** Whether everybody reads in the stream that it is gone. */
  isForAll: boolean;
}

/** Mail, tasks and queued sends never left this install, so only it can move them to what their record was merged into. */
async function moveAlong(app: App, type: TableName, gone: AnyRecord, into: string, wasChanged: boolean, view: RecSyncView): Promise<void> {
  const own = await ownUnder(app, type, gone, into);
  await app.use(merges).follow(type, gone, into, wasChanged);
  for (const [table, id] of own) {
    const filed = app.store.get(table, id) as AnyRecord | null;
    const aud = filed && view.send[table] !== false && leavesFor(app, table, filed, view);
    if (aud) _rsQueueRecord(app, table, filed, aud, view);
  }
}

/** Lets go of a record that a colleague deleted or merged, and tells those who can't have that from them. */
export async function giveUp(app: App, type: TableName, record: AnyRecord, given: GivenUp): Promise<void> {
  const { t, sender, view, into, erased, unlessChanged, wasChanged, isForAll } = given;
  const clock = _rsClockGet(app, type, record.id);
  const isMerged = into !== undefined && app.store.get(type, into) !== null;
  // Whoever has the user's record that it was merged into hears of it from here, too.
  const heir = isMerged && !isForAll ? (app.store.get(type, into) as AnyRecord | null) : null;
  const more = heir && !heir.syncedFromInstall ? _rsAudOf(app, type, heir, view) : undefined;
  const isTheirs = record.syncedFromInstall && _rsRootOf(app, type, record).rec.syncedFromInstall;
  const known = isTheirs ? undefined : (isForAll ? _rsAudOf : mayHave)(app, type, record, view);
  const aud = others(either(known, more), sender);
  if (view.on && aud) _rsQueue(app, { k: 'del', type, rid: record.id, into, t, aud, erased, unlessChanged, of: sender });
  if (isMerged) await moveAlong(app, type, record, into, wasChanged, view);
  const under = deletedUnder(app, type, record, view, isMerged ? into : undefined);
  await app.store.remove(type, record.id, {
    actor: 'sync',
    ...(isMerged && { into }),
    ...(erased && { reason: unlessChanged ? erasedAfterPeriod : erasedOnRequest }),
  });
  _rsClockPut(app, type, record.id, { f: clock?.f ?? {}, deletedAt: t, under, erased: erased && !unlessChanged, aud: clock?.aud });
}
