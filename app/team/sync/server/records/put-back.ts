// After a backup was put back: what the user did since it was written stands in the team's stream, and with colleagues, alone.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { FieldsChange, RecordChange } from '../../shared/record-sync.ts';
import { isAccount } from '../accounts.ts';
import { decode } from '../open-sealed.ts';
import { teamRelay } from '../relay.ts';
import { _rsCfg, type RecSyncView } from '../view.ts';
import { _rsApply } from './apply.ts';
import { readChange } from './incoming.ts';
import { _rsClockGet, _rsClockPut, linkedAt, timeOf } from './clocks.ts';
import { isRestored } from './deletions.ts';
import { merged, waitingKey } from './queue.ts';

const caughtUpId = 'recsync_put_back';

/** Whether a backup took the book's place since this was last seen to. */
export function isPutBack({ store }: App): boolean {
  return store.restoredAt > (Date.parse(store.get('sync_state', caughtUpId)?.at ?? '') || 0);
}
export async function notePutBack({ store }: App): Promise<void> {
  await store.put('sync_state', { id: caughtUpId, at: new Date(store.restoredAt).toISOString() });
}

/** The last word of this install on each record, up to the time of the restore, and on each link where no colleague had a later one. */
export async function ownChanges(app: App): Promise<RecordChange[]> {
  const { installId } = app.use(_rsCfg)();
  const last = new Map<string, RecordChange>();
  for await (const items of app.use(teamRelay).pull('records', '')) {
    for (const item of items) {
      await pause();
      const opened = decode(app.loadConfig(), item.ct, item.installId);
      const change = opened.ok ? readChange(opened.obj) : undefined;
      if (!change || ('rid' in change && (item.installId !== installId || item.t > app.store.restoredAt))) continue;
      const key = waitingKey({ ...change, qid: undefined });
      if (item.installId !== installId) {
        last.delete(key);
        continue;
      }
      const before = last.get(key);
      last.set(key, change.k === 'rec' && before?.k === 'rec' ? merged(before, change) : change);
    }
  }
  return [...last.values()];
}

const recordOf = ({ store }: App, type: string, id: string): AnyRecord | null => store.get(tableName(type), id) as AnyRecord | null;

/** Whether a change holds all of a record that the user made. */
const isWholeOwn = (change: FieldsChange, { installId }: RecSyncView): boolean =>
  'createdAt' in change.f && (!change.by || change.by === installId);

/** Of a change, what was written later than the record here; nothing where that knows all of it. */
function laterThan(app: App, record: AnyRecord, change: FieldsChange): FieldsChange | undefined {
  const clock = _rsClockGet(app, change.type, record.id);
  const isLater = ([field]: [string, unknown]): boolean => change.ft[field]! > (clock ? (clock.f[field] ?? 0) : timeOf(record));
  const [f, ft] = [change.f, change.ft].map((fields) => Object.fromEntries(Object.entries(fields).filter(isLater)));
  return Object.keys(ft!).length ? { ...change, f: f!, ft: ft as FieldsChange['ft'] } : undefined;
}

/**
 * What was sent from here and isn't known here: the disk was put back as it had been, or this install was copied to another computer
 * and is in use at both. What was deleted since stays in the book, as with a backup, but for people who were erased, and for merges.
 */
export async function takeOwn(app: App, change: RecordChange): Promise<boolean> {
  const view = app.use(_rsCfg)();
  const take = (unknown: RecordChange): Promise<boolean> => _rsApply(app, unknown, view.installId, view);
  if (change.k === 'del') return (change.erased || change.into !== undefined || isRestored(app, change)) && take(change);
  if (change.k !== 'rec') return change.t > linkedAt(app, change.a, change.b) && take(change);
  const record = recordOf(app, change.type, change.rid);
  const isMissing = !record && isWholeOwn(change, view) && !_rsClockGet(app, change.type, change.rid)?.deletedAt;
  const unknown = record ? laterThan(app, record, change) : isMissing && change;
  return unknown ? take(unknown) : false;
}

/**
 * What the user made after the backup was written comes back, as colleagues still have it. Accounts and deals that they deleted
 * since are in the book again, and so go out as new; what is about a person may have been erased at that one's wish.
 */
export async function takeBackOwn(app: App, own: readonly RecordChange[]): Promise<void> {
  const view = app.use(_rsCfg)();
  let back = 0;
  for (const change of own) {
    await pause();
    if (!('rid' in change)) continue;
    const record = recordOf(app, change.type, change.rid);
    const isWork = isAccount(change.type) || change.type === 'opportunity';
    if (change.k === 'del' && isWork && record && !change.into && !record.syncedFromInstall) {
      const times = Object.keys(record).map((field) => [field, app.now()]);
      _rsClockPut(app, change.type, record.id, { f: Object.fromEntries(times) });
    }
    if (change.k === 'rec' && isWholeOwn(change, view) && !record && (await _rsApply(app, change, view.installId, view))) back += 1;
  }
  if (back) app.log(`[recsync] ${back} record(s) that were made after the backup are back from the team`);
}

/** What the user changed after the backup was written stands with colleagues: of each field and link, what was written last holds here, too. */
export async function takeBackEdits(app: App, own: readonly RecordChange[]): Promise<void> {
  const view = app.use(_rsCfg)();
  for (const change of own) {
    await pause();
    if ('a' in change || (change.k === 'rec' && recordOf(app, change.type, change.rid))) await _rsApply(app, change, view.installId, view);
  }
}
