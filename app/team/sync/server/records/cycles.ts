import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Waiting } from '../../shared/record-sync.ts';
import type { TeamItem } from '../../shared/streams.ts';
import type { Cycle } from '../door.ts';
import { decode } from '../open-sealed.ts';
import { oneAtATime, teamRelay } from '../relay.ts';
import { _rsCfg } from '../view.ts';
import { readChange, takeIn } from './incoming.ts';
import { narrowedId, withdrawNarrowed } from './narrowed.ts';
import { makeSendLost } from './lost-stream.ts';
import { isPrivate, reachedNow } from './audience.ts';
import { definitionOf, ownFieldsOf } from './types.ts';
import { isPutBack, notePutBack, ownChanges, takeBackEdits, takeBackOwn, takeOwn } from './put-back.ts';
import { _rsSnapshot, fillNewComputers } from './snapshot.ts';
import { writeEach } from './write-each.ts';

const changesAtOnce = 200;
const largestBatch = 4 * 1024 * 1024;

export interface RecordCycles {
  /** Sends what waits. `waiting` are changes for somebody who can't be sealed for yet. */
  _rsPushCycle(): Promise<Cycle<{ pushed: number; waiting: number }> & { busy?: boolean }>;
  /** Takes in what colleagues sent since the last time. */
  _rsPullCycle(): Promise<Cycle<{ applied: number }> & { busy?: boolean }>;
  /** What both did since the server started. */
  done: { pushed: number; applied: number; unreadable: number };
}

const notPaired = { ok: false, skipped: 'pair this install with your team first' } as const;

export function makeRecordCycles(app: App): RecordCycles {
  const { store, use } = app;
  const done = { pushed: 0, applied: 0, unreadable: 0 };
  const sendLost = makeSendLost(app);
  /** What was sent since the last look at the stream, where it stands as well. */
  const sentNow = new Set<string>();
  const now = (): string => new Date(app.now()).toISOString();

  function nextWaiting(after: number): { n: number; row: Waiting }[] {
    const rows = store.rawAll<{ n: number; data: string }>(
      `SELECT rowid AS n, data FROM rec_outbox WHERE rowid > ? ORDER BY rowid LIMIT ${changesAtOnce}`,
      [after],
    );
    return rows.map(({ n, data }) => ({ n, row: JSON.parse(data) as Waiting }));
  }

  /** Gives the sealed changes, and the rows that they came from. */
  async function sealAll(rows: Waiting[]): Promise<{ items: Omit<TeamItem, 'key' | 'installId'>[]; sealed: Waiting[] }> {
    const items: Omit<TeamItem, 'key' | 'installId'>[] = [];
    const sealed: Waiting[] = [];
    for (const row of rows) {
      await pause();
      const { change } = row;
      // It may have waited for hours without a network. Once it is shared again, all of it goes.
      const aud = reachedNow(app, change);
      if (!aud) {
        await store.remove('rec_outbox', row.id);
        continue;
      }
      const known = change.k === 'rec' && { def: definitionOf(app, change.type), fieldDefs: ownFieldsOf(app, change) };
      const ct = await use(teamRelay).sealFor(aud, { ...change, aud, ...known }, isPrivate(app, change));
      if (!ct) continue;
      // A push whose answer was lost is repeated under the same name.
      items.push({ id: `${row.id}@${row.updatedAt}`, t: change.t, ct });
      sealed.push(row);
    }
    return { items, sealed };
  }

  async function send({ items, sealed }: Awaited<ReturnType<typeof sealAll>>): Promise<void> {
    for (let from = 0; from < items.length;) {
      let [to, chars] = [from, 0];
      while (to < items.length && (to === from || chars + items[to]!.ct.length < largestBatch)) chars += items[to++]!.ct.length;
      await use(teamRelay).push('records', items.slice(from, to));
      for (const { id } of items.slice(from, to)) sentNow.add(id);
      await writeEach(app, sealed.slice(from, to), ({ id, change }) => {
        // What was changed meanwhile goes with the next push.
        if (JSON.stringify(store.get('rec_outbox', id)?.change) === JSON.stringify(change)) void store.remove('rec_outbox', id);
      });
      from = to;
    }
  }

  async function push(): Promise<Cycle<{ pushed: number; waiting: number }>> {
    if (!use(_rsCfg)().on) return notPaired;
    store.ensureTable('rec_outbox');
    // What is withdrawn may be the last that was sent.
    let last = store.get('sync_state', narrowedId) ? '' : store.get('sync_state', 'recsync_push')?.key;
    await withdrawNarrowed(app);
    await fillNewComputers(app);
    let [pushed, waiting] = [0, 0];
    for (let rows = nextWaiting(0); rows.length; rows = nextWaiting(rows.at(-1)!.n)) {
      const batch = await sealAll(rows.map(({ row }) => row));
      await send(batch);
      last = batch.items.at(-1)?.id ?? last;
      pushed += batch.items.length;
      waiting += rows.length - batch.items.length;
    }
    await store.put('sync_state', { id: 'recsync_push', key: last, at: now() });
    done.pushed += pushed;
    return { ok: true, pushed, waiting };
  }

  async function takeItem({ key, id, installId, ct }: TeamItem): Promise<boolean> {
    const isOwn = installId === use(_rsCfg)().installId;
    if (isOwn && sentNow.delete(id)) return false;
    const opened = decode(app.loadConfig(), ct, installId);
    const change = opened.ok ? readChange(opened.obj) : undefined;
    if (change) return isOwn ? takeOwn(app, change) : takeIn(app, change, installId, key);
    if (!isOwn && !('notMine' in opened)) done.unreadable += 1;
    return false;
  }

  async function pull(): Promise<Cycle<{ applied: number }>> {
    if (!use(_rsCfg)().on) return notPaired;
    await sendLost();
    let applied = 0;
    const wasPutBack = isPutBack(app);
    const own = wasPutBack ? await ownChanges(app) : [];
    // First, for a colleague's change to one of these tells only a part of it.
    await takeBackOwn(app, own);
    await takeBackEdits(app, own);
    const closedNow = (): string[] => {
      const { enabled, hub, recv } = use(_rsCfg)();
      return [...(enabled || hub ? [] : ['all']), ...Object.keys(recv).filter((type) => recv[type] === false)];
    };
    const closed = new Set(closedNow());
    const keep = (key = ''): Promise<unknown> => store.put('sync_state', { id: 'recsync_cursor', key, at: now(), closed: [...closed] });
    const from = store.get('sync_state', 'recsync_cursor');
    const isOpened = from?.closed?.some((type) => !closed.has(type));
    if (isOpened) await keep();
    let last = (!isOpened && from?.key) || '';
    for await (const items of use(teamRelay).pull('records', last)) {
      for (const item of items) {
        await pause();
        if (await takeItem(item)) applied += 1;
        // What the settings shut out from now on is let go by too, and is read again once they let it in.
        for (const type of closedNow()) closed.add(type);
      }
      // Widening whom one follows meanwhile has both streams read from their start.
      if ((store.get('sync_state', 'recsync_cursor')?.key ?? '') !== last) break;
      last = items.at(-1)!.key;
      await keep(last);
    }
    await keep(store.get('sync_state', 'recsync_cursor')?.key);
    if (wasPutBack) {
      // The backup may lack what colleagues made, and then it has only now come.
      await takeBackEdits(app, own);
      // What was written between the restore and now was noted down nowhere.
      if (use(_rsCfg)().enabled) await _rsSnapshot(app);
      await notePutBack(app);
    }
    done.applied += applied;
    return { ok: true, applied };
  }

  return {
    done,
    _rsPushCycle: oneAtATime(app, 'the push of records', push),
    _rsPullCycle: oneAtATime(app, 'the pull of records', pull),
  };
}
