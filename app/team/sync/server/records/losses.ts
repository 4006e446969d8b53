/** What was deleted or parted here, and who hears of it later: each loss waits `under` something until that reaches more people. */
import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { anyRecords, heirs } from '#book/records/server/door.ts';
import type { Audience, Clock, RecordChange } from '../../shared/record-sync.ts';
import { _rsRootOf } from '../accounts.ts';
import { _rsCfg, type RecSyncView } from '../view.ts';
import { _rsAudOf, leavesFor } from './audience.ts';
import { _rsClockPut, clockId, typeAndId } from './clocks.ts';
import { _rsQueue } from './queue.ts';

/** Stands for an account where nothing of its type left as the user deleted a record that others may have. */
const untilShared = '*';

/** Whether records of a type stay here for now, whomever they are for. */
export const isHeldBack = ({ on, send }: RecSyncView, table: string): boolean => !on || send[table] === false;

const isLinkHeldBack = (app: App, ends: string[], view: RecSyncView): boolean =>
  [...app.use(anyRecords).find(ends).values()].some(({ type }) => isHeldBack(view, type));

/** Whoever has the record that another was merged into may have an old copy of that, too. */
export function heirsReach(app: App, table: string, into: string | undefined, view: RecSyncView): Audience {
  const heir = into ? (app.store.get(tableName(table), into) as AnyRecord | null) : null;
  return heir ? leavesFor(app, table, heir, view) : undefined;
}

/** Where a record was deleted that not everybody heard of: who had its account before, and gets it again, still has the record. */
export function deletedUnder(app: App, table: string, record: AnyRecord, view: RecSyncView, into?: string): string | undefined {
  if ((!view.enabled || isHeldBack(view, table)) && leavesFor(app, table, record, { ...view, enabled: true })) return untilShared;
  // What was merged was never told to those who get only what it was merged into.
  if (into) return heirsReach(app, table, into, view) === 'org' ? undefined : clockId(table, into);
  const { type, rec } = _rsRootOf(app, table, record);
  const isElsewhere = rec.id === record.id || rec.syncedFromInstall || record.teamSyncOff;
  return isElsewhere || _rsAudOf(app, table, record, view) === 'org' ? undefined : clockId(type, rec.id);
}

/** Where two records were parted that not everybody heard of. */
export function partedUnder(app: App, ends: [string, string], aud: Audience, view: RecSyncView): string | undefined {
  if (aud === 'org') return undefined;
  if (!view.enabled || isLinkHeldBack(app, ends, view)) return untilShared;
  const found = [...app.use(anyRecords).find(ends).values()];
  const roots = found.map(({ type, record }) => (record.teamSyncOff ? { type, rec: record } : _rsRootOf(app, type, record)));
  const narrow = roots.find(({ type, rec }) => !rec.syncedFromInstall && _rsAudOf(app, type, rec, view) !== 'org');
  return narrow && clockId(narrow.type, narrow.rec.id);
}

/** What the clock of a record, or of a link, tells of its loss. */
function lossIn(app: App, { id, f, deletedAt, erased }: Clock, aud: 'org' | string[], view: RecSyncView): RecordChange | undefined {
  const [type, rid] = typeAndId(id);
  if (type === 'link') {
    const [a = '', b = ''] = rid.split('|');
    return isLinkHeldBack(app, [a, b], view) ? undefined : { k: 'unlink', a, b, t: f['at'] ?? 0, aud };
  }
  if (!deletedAt || isHeldBack(view, type)) return undefined;
  const heir = app.use(heirs)(rid);
  return { k: 'del', type, rid, t: deletedAt, aud, erased, ...(heir !== rid && { into: heir }) };
}

/** Those whom an account reaches now hear of what was deleted, or parted, there while it was for fewer people. */
export async function tellLosses(app: App, account: string, aud: 'org' | string[]): Promise<void> {
  const view = app.use(_rsCfg)();
  for (const clock of await app.store.find('rec_clock', { under: account })) {
    const loss = lossIn(app, clock, aud, view);
    if (!loss) continue;
    _rsQueue(app, loss);
    if (aud === 'org') _rsClockPut(app, ...typeAndId(clock.id), { ...clock, under: undefined });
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
