// After a backup was put back: what the user did since it was written stands in the team's stream, and with colleagues, alone.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { RecordChange } from '../../shared/record-sync.ts';
import { isAccount } from '../accounts.ts';
import { decode } from '../open-sealed.ts';
import { teamRelay } from '../relay.ts';
import { _rsCfg } from '../view.ts';
import { _rsApply, readChange } from './incoming.ts';
import { _rsClockPut, clockId, merged } from './outgoing.ts';

const caughtUpId = 'recsync_put_back';

/** Whether a backup took the book's place since this was last seen to. */
export function isPutBack({ store }: App): boolean {
  return store.restoredAt > (Date.parse(store.get('sync_state', caughtUpId)?.at ?? '') || 0);
}
export async function notePutBack({ store }: App): Promise<void> {
  await store.put('sync_state', { id: caughtUpId, at: new Date(store.restoredAt).toISOString() });
}

/** The last word of this install on each record, and its links, up to the time of the restore. */
async function ownChanges(app: App): Promise<RecordChange[]> {
  const { installId } = app.use(_rsCfg)();
  const last = new Map<string, RecordChange>();
  for await (const items of app.use(teamRelay).pull('records', '')) {
    for (const item of items) {
      if (item.installId !== installId || item.t > app.store.restoredAt) continue;
      await pause();
      const opened = decode(app.loadConfig(), item.ct, installId);
      const change = opened.ok ? readChange(opened.obj) : undefined;
      if (!change) continue;
      const key = 'rid' in change ? clockId(change.type, change.rid) : `${change.a}|${change.b}`;
      const before = last.get(key);
      last.set(key, change.k === 'rec' && before?.k === 'rec' ? merged(before, change) : change);
    }
  }
  return [...last.values()];
}

/**
 * What the user made after the backup was written comes back, as colleagues still have it. Accounts and deals that they deleted
 * since are in the book again, and so go out as new; what is about a person may have been erased at that one's wish. Everything
 * else stays as the backup has it.
 */
export async function takeBackOwn(app: App): Promise<void> {
  const view = app.use(_rsCfg)();
  const found = await ownChanges(app);
  const back = new Set<string>();
  for (const change of found) {
    await pause();
    if (!('rid' in change)) continue;
    const record = app.store.get(change.type as TableName, change.rid) as AnyRecord | null;
    const isWork = isAccount(change.type) || change.type === 'opportunity';
    if (change.k === 'del' && isWork && record && !change.into && !record.syncedFromInstall) {
      const times = Object.keys(record).map((field) => [field, app.now()]);
      _rsClockPut(app, change.type, record.id, { f: Object.fromEntries(times) });
    }
    const isOwn = change.k === 'rec' && 'createdAt' in change.f && (!change.by || change.by === view.installId);
    if (isOwn && !record && (await _rsApply(app, change, view.installId, view))) back.add(change.rid);
  }
  for (const change of found)
    if ('a' in change && (back.has(change.a) || back.has(change.b))) await _rsApply(app, change, view.installId, view);
  if (back.size) app.log(`[recsync] ${back.size} record(s) that were made after the backup are back from the team`);
}
