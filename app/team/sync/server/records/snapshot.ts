// Everything that this install would send, queued at once: when sharing begins, and when the user asks for it.
import type { App } from '#core/server/app.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { Audience } from '../../shared/record-sync.ts';
import type { Seeded } from '../../shared/routes.ts';
import { teammates } from '../door.ts';
import { _rsCfg } from '../view.ts';
import { _rsQueue, _rsQueueRecord } from './queue.ts';
import { both, leavesFor } from './audience.ts';
import { linkedAt } from './clocks.ts';
import { tellDeletedMeanwhile } from './losses.ts';
import { recordCycles } from './services.ts';
import { _rsSyncableTypes } from './types.ts';
import { writeEach } from './write-each.ts';

/** The computers that have what goes to their users by name, or is theirs alone. */
export const computersKnownId = 'recsync_own';

const idsAtOnce = 200;
const mostAwaitedMs = 3000;

/** Each field goes at the time it last changed: a colleague's newer edit still wins. */
async function queueAll(
  app: App,
  only?: readonly string[],
  isFor: (aud: 'org' | string[]) => boolean = () => true,
): Promise<{ records: number; links: number }> {
  const view = app.use(_rsCfg)();
  const sideOf = await app.use(wall)._wallSideMap();
  const reached = new Map<string, 'org' | string[]>();
  for (const type of _rsSyncableTypes(app)) {
    if (view.send[type] === false || (only && !only.includes(type))) continue;
    const rows = await app.store.findLiteSoon(type, []);
    for (let from = 0; from < rows.length; from += idsAtOnce) {
      const ids = rows.slice(from, from + idsAtOnce).map(({ id }) => id);
      await writeEach(app, app.store.findLeanIds(type as Table, ids) as AnyRecord[], (record) => {
        const aud = leavesFor(app, type, record, view, sideOf);
        if (aud && isFor(aud) && _rsQueueRecord(app, type, record, aud, view)) reached.set(record.id, aud);
      });
    }
  }
  return { records: reached.size, links: await queueLinks(app, (id) => reached.get(id)) };
}

export async function _rsSnapshot(app: App, only?: readonly string[]): Promise<Seeded> {
  if (!app.use(_rsCfg)().on) return { ok: false, skipped: 'pair this install with your team first' };
  const queued = await queueAll(app, only);
  if (app.use(_rsCfg)().enabled) await tellDeletedMeanwhile(app);
  if (!only) await app.saveConfig(({ recSync }) => ({ recSync: { ...recSync, snapshotAt: new Date(app.now()).toISOString() } }));
  app.log(`[recsync] queued everything: ${queued.records} record(s), ${queued.links} link(s)`);
  return { ok: true, ...queued };
}

/** What is not for everybody can be read only at the computers that it was sealed for, so another one of the same person gets it again. */
export async function fillNewComputers(app: App): Promise<void> {
  const { store, use } = app;
  const { enabled, installId } = use(_rsCfg)();
  const { computersOf, knownMembers, ownInstalls } = use(teammates);
  const all = [...new Set([...ownInstalls(), ...Object.keys(knownMembers())])];
  const known = [installId, ...(store.get('sync_state', computersKnownId)?.key ?? '').split(',')];
  const late = all.filter((id) => !known.includes(id));
  if (!enabled || !late.length) return;
  const second = late.filter((id) => ownInstalls().has(id) || computersOf(id).some((other) => known.includes(other)));
  if (second.length) await queueAll(app, undefined, (aud) => aud !== 'org' && second.some((id) => aud.includes(id)));
  await store.put('sync_state', { id: computersKnownId, key: all.join(), at: new Date(app.now()).toISOString() });
}

/** Links stand in both directions; one of them is enough. */
async function queueLinks(app: App, reach: (id: string) => Audience): Promise<number> {
  let count = 0;
  let last = { a: '', b: '' };
  const page = (): { a: string; b: string }[] =>
    app.store.rawAll('SELECT from_id AS a, to_id AS b FROM _links WHERE (from_id, to_id) > (?, ?) ORDER BY from_id, to_id LIMIT 500', [
      last.a,
      last.b,
    ]);
  for (let rows = page(); rows.length; rows = page()) {
    await writeEach(app, rows, ({ a, b }) => {
      const aud = a < b && both(reach(a), reach(b));
      if (!aud) return;
      _rsQueue(app, { k: 'link', a, b, t: linkedAt(app, a, b), aud });
      count += 1;
    });
    last = rows.at(-1)!;
  }
  return count;
}

/** Sharing begins. A large book takes minutes, so the answer doesn't wait for its end. */
export function beginSharing(app: App): Promise<Seeded | undefined> {
  return new Promise((told) => {
    app.after('everything for the team', 0, async () => {
      told(await _rsSnapshot(app));
      await app.use(recordCycles)._rsPushCycle();
      await app.use(recordCycles)._rsPullCycle();
    });
    setTimeout(() => told(undefined), mostAwaitedMs).unref();
  });
}

/** Goes on with what a stop cut short. */
export async function finishBeginning(app: App): Promise<void> {
  const { enabled, snapshotAt } = app.loadConfig().recSync ?? {};
  if (enabled && snapshotAt === '') await _rsSnapshot(app);
}
