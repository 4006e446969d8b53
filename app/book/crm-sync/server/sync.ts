import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import { importLog } from '#book/imports/server/door.ts';
import { edit, type Plan, type PlanEdits } from '../shared/plan.ts';
import {
  pullEvery,
  type OutboxRow,
  type PullEvery,
  type PushCounts,
  type RunSummary,
  type SyncMap,
  type SyncRun,
  type SyncStatus,
  type Values,
} from '../shared/sync.ts';
import { failed, NotThere, type Adapter, type Pushed } from './adapters/adapter.ts';
import { addedFields, makeFields, makePlan, makeType, mapOf } from './make-plan.ts';
import { dueIds, isSame, linkId, linksOf, markFailed, markSent, queue, unsentNotes } from './outbox.ts';
import { ownValue, Pass, rememberExchange, withoutObject, type WriteFrom } from './pass.ts';

/** Brings another CRM over and keeps the two in step. It knows no single system: each is an adapter. */
export interface Sync {
  adapters: Map<string, Adapter>;
  register(adapter: Adapter): void;
  plan(system: string): Promise<Plan>;
  apply(planId: string, edits: PlanEdits): Promise<RunSummary>;
  prefsOf(system: string): { push: boolean; pull: PullEvery };
  savePrefs(system: string, push: boolean, pull: PullEvery): Promise<void>;
  /** Queues a change of a record for the systems that it is linked to; gives the number of rows written. */
  enqueue(ztype: string, zid: string, updates: Values, options?: { systems?: string[] }): Promise<number>;
  /** Queues what a write changed for the systems that take the app's changes. */
  follow(write: Write): Promise<number> | undefined;
  drain(options?: { max?: number }): Promise<PushCounts>;
  /** Reads again each system whose time has come. */
  pullDue(): Promise<void>;
  /** After a new sign-in: what waited for one goes and comes with the next round. */
  goOn(): Promise<void>;
  status(): SyncStatus;
}

const againMs = 15 * 60_000;
/** Shorter than a day, so that a daily reading always knows what the fields and stages are called by now. */
const schemaMs = 20 * 3_600_000;
/** An outage that passes within the hour is nobody's concern. */
const longStuckMs = 3_600_000;

export function makeSync(app: App): Sync {
  const { store } = app;
  const adapters = new Map<string, Adapter>();
  const mapFor = (system: string): SyncMap => store.get('sync_map', `map:${system}`) ?? { id: `map:${system}`, objects: {} };
  const changeMap = (system: string, change: Partial<SyncMap>): Promise<SyncMap> => store.put('sync_map', { ...mapFor(system), ...change });
  const pushing = new Set(store.getAll('sync_map').flatMap(({ id, push }) => (push ? id.slice('map:'.length) : [])));

  /** What the user has moved to their own life is none of their company's business. */
  const isOwnLife = (ztype: string, zid: string): boolean => {
    const account = ztype === 'company' ? zid : String(store.get(tableName(ztype), zid)?.['companyId'] ?? '');
    return store.get('company', account)?.space === 'life';
  };

  let writer = '';
  const writeFrom: WriteFrom = (system, write) => {
    writer = system;
    try {
      return write();
    } finally {
      writer = '';
    }
  };

  // One pass at a time: a page that was read before a change went out would take it back.
  let last: Promise<unknown> = Promise.resolve();
  function inTurn<Result>(pass: () => Promise<Result>): Promise<Result> {
    const next = last.then(pass);
    last = next.catch(() => {});
    return next;
  }

  function adapterOf(system: string): Adapter {
    const adapter = adapters.get(system);
    if (!adapter) throw new Error(`There is no system called “${system}”.`);
    return adapter;
  }

  async function noteRun(run: Omit<SyncRun, 'id' | 'at'>): Promise<void> {
    await store.put('sync_run', { id: newId('Run-', 5), at: new Date(app.now()).toISOString(), ...run });
  }

  async function noteInHistory({ label }: Adapter, { read, items, summary }: Pass): Promise<void> {
    const { created, updated, errors } = summary;
    const counts = { created, updated, failed: errors.length, total: read };
    const duplicate = Math.max(0, read - created - updated - errors.length);
    const named = { kind: label, source: label, label: `${label} import` };
    await app.use(importLog)._recordImportLog({ ...named, summary: { ...counts, duplicate }, items });
  }

  /** Tells the windows once a system has been out of reach for long, and when it is back. */
  async function noteReach({ id, label }: Adapter, trouble: string): Promise<void> {
    const { stuckSince } = mapFor(id);
    if (!trouble && !stuckSince) return;
    if (!trouble || !stuckSince) await changeMap(id, { stuckSince: trouble ? app.now() : undefined });
    if (!trouble || app.now() - (stuckSince ?? app.now()) >= longStuckMs) app.broadcast({ type: 'crm_reach', system: label, trouble });
  }

  const describedAt = new Map<string, number>();
  /** Fields and stages that were renamed or deleted there since would come under their old names, or not at all. */
  async function describeAnew(adapter: Adapter): Promise<void> {
    if (Math.abs(app.now() - (describedAt.get(adapter.id) ?? 0)) < schemaMs) return;
    const { objects } = mapFor(adapter.id);
    // The reading itself will say what is wrong.
    const plan = await makePlan(app, adapter, objects).catch(() => undefined);
    if (!plan) return;
    describedAt.set(adapter.id, app.now());
    await changeMap(adapter.id, { added: addedFields(plan, objects) });
  }

  async function apply(planId: string, edits: PlanEdits): Promise<RunSummary> {
    const stored = store.get('sync_plan', planId);
    if (!stored) throw new Error('This dry run is not on file any more. Make a new one.');
    const { system, objects } = edit(stored, edits);
    const adapter = adapterOf(system);
    const made = { typesMade: [] as string[], fieldsMade: 0 };
    for (const object of objects) {
      if (await makeType(app, object, adapter.label)) made.typesMade.push(object.label);
      made.fieldsMade += await makeFields(app, object, system);
    }
    const map = await changeMap(system, {
      objects: Object.fromEntries(objects.map((object) => [object.name, mapOf(app, object)])),
      pulledAt: app.now(),
      added: undefined,
    });
    const pass = new Pass(app, adapter, map, writeFrom);
    await pass.readAll();
    await noteReach(adapter, pass.reasonUnread);
    await noteRun({ kind: 'import', system, ...pass.summary, ...made });
    await noteInHistory(adapter, pass);
    return { ...pass.summary, ...made };
  }

  async function pull(adapter: Adapter): Promise<void> {
    await describeAnew(adapter);
    const map = mapFor(adapter.id);
    const pass = new Pass(app, adapter, map, writeFrom);
    await pass.readAll();
    if (pass.summary.errors.length) describedAt.delete(adapter.id);
    // A pass that could read nothing, as without a network, is made again soon, and one that a stop cut short at the next start.
    const wait = pullEvery[map.pull ?? 'manual'] * 60_000;
    await changeMap(adapter.id, { pulledAt: app.now() - (pass.reasonUnread ? Math.max(0, wait - againMs) : 0) });
    await noteReach(adapter, pass.reasonUnread);
    await noteRun({ kind: 'pull', system: adapter.id, ...pass.summary });
  }

  async function enqueue(ztype: string, zid: string, updates: Values, { systems }: { systems?: string[] } = {}): Promise<number> {
    const links = linksOf(app, ztype, zid).filter(({ system }) => adapters.get(system)?.push && (!systems || systems.includes(system)));
    return (await Promise.all(links.flatMap((link) => queue(app, link, mapFor(link.system), updates) ?? []))).length;
  }

  /** Queues what was changed here while the system took no changes. */
  async function catchUp(system: string): Promise<void> {
    const map = mapFor(system);
    const waiting: unknown[] = [];
    await eachInSteps(await store.find('sync_link', { system }), (link) => {
      const record: AnyRecord | null = store.get(tableName(link.ztype), link.zid);
      const differing = Object.keys(link.vals).filter((key) => record && !isSame(record[key], link.vals[key]));
      if (!record || !differing.length) return;
      const others = linksOf(app, link.ztype, link.zid).filter((other) => other.system !== system);
      // What another CRM says was not changed here, and may be older.
      const isTold = (key: string): boolean =>
        others.some(({ vals, readsAs = {} }) => key in vals && !(key in readsAs) && isSame(vals[key], record[key]));
      const changed = differing.filter((key) => !isTold(key));
      if (changed.length) waiting.push(queue(app, link, map, Object.fromEntries(changed.map((key) => [key, record[key] ?? null]))));
    });
    await Promise.all(waiting);
  }

  /** Only what went out counts as agreed. */
  function rememberSent(row: OutboxRow, sent: Values): Promise<unknown> | undefined {
    const [link, object] = [store.get('sync_link', linkId(row)), mapFor(row.system).objects[row.object]];
    if (!link || !object) return undefined;
    const carried = Object.entries(object.fields).filter(([source]) => source in sent);
    const theirs = Object.fromEntries(carried.map(([source, key]) => [key, ownValue(app, object, source, sent[source])]));
    return rememberExchange(app, link, theirs, Object.fromEntries(carried.map(([source, key]) => [key, row.fields[source]])));
  }

  /** The record is read first, so that what changed there meanwhile is decided and not written over. */
  async function send(id: string): Promise<keyof PushCounts | undefined> {
    let row = store.get('sync_outbox', id);
    if (!row) return undefined;
    const { system, object, extId, ztype, zid } = row;
    if (isOwnLife(ztype, zid)) {
      await store.remove('sync_outbox', id);
      return undefined;
    }
    const adapter = adapterOf(system);
    const config = app.loadConfig();
    let result: Pushed | undefined;
    try {
      const there = await adapter.read?.(config, object, extId);
      // One that was merged there answers as the record that stays, under the id of that.
      if (there) await new Pass(app, adapter, mapFor(system), writeFrom).take(object, { ...there, id: extId });
      row = store.get('sync_outbox', id);
      // A reason for closing a deal is often written just after its stage.
      if (row) result = await adapter.push?.(config, object, extId, row.fields, { ...store.get(tableName(ztype), zid), ...row.values });
    } catch (error) {
      // Who was deleted there is a record of the app alone from now on.
      if (error instanceof NotThere) {
        await Promise.all([store.remove('sync_outbox', id), store.remove('sync_link', linkId({ system, object, extId }))]);
        return undefined;
      }
      result = failed(error);
    }
    if (!row || !result) return undefined;
    if (result.ok || result.willPass) await noteReach(adapter, result.ok ? '' : result.error);
    if (!result.ok) return (await markFailed(app, row, result)) ? 'failed' : 'retry';
    await Promise.all([rememberSent(row, result.sent), markSent(app, row, result.notes)]);
    return 'sent';
  }

  async function drain(max: number): Promise<PushCounts> {
    const counts = { sent: 0, failed: 0, retry: 0 };
    const config = app.loadConfig();
    const isOpen = (adapter: Adapter | undefined): boolean => Boolean(adapter?.push && adapter.connected(config));
    const due = dueIds(
      app,
      [...pushing].filter((system) => isOpen(adapters.get(system))),
      max,
    );
    for (const id of due) {
      const outcome = await send(id);
      if (outcome) counts[outcome] += 1;
    }
    if (due.length) await noteRun({ kind: 'push', ...counts });
    return counts;
  }

  function countsBy(table: 'sync_link' | 'sync_outbox', field: string): Record<string, number> {
    store.ensureTable(table);
    const rows = store.rawAll<{ key: string; count: number }>(
      `SELECT ${indexedValue(field)} AS key, count(*) AS count FROM ${table} GROUP BY 1`,
    );
    return Object.fromEntries(rows.map(({ key, count }) => [key, count]));
  }

  function newest<Row>(table: 'sync_conflict' | 'sync_run', most: number): Row[] {
    store.ensureTable(table);
    return store
      .rawAll<{ data: string }>(`SELECT data FROM ${table} ORDER BY rowid DESC LIMIT ?`, [most])
      .map(({ data }) => JSON.parse(data) as Row);
  }

  function troubles(): string[] {
    store.ensureTable('sync_outbox');
    store.ensureTable('sync_run');
    const stuck = store.rawAll<{ error: string }>(
      `SELECT DISTINCT data ->> 'error' AS error FROM sync_outbox WHERE ${indexedValue('status')} <> 'sent' AND error <> '' LIMIT 5`,
    );
    const unread = [...adapters.keys()].filter((system) => (mapFor(system).pull ?? 'manual') !== 'manual');
    const lastRead = `SELECT data ->> '$.errors[0]' AS error FROM sync_run WHERE data ->> 'kind' <> 'push' AND data ->> 'system' = ? ORDER BY rowid DESC LIMIT 1`;
    const read = unread.flatMap((system) => store.rawAll<{ error: string | null }>(lastRead, [system]));
    const failed = new Set([...stuck, ...read].flatMap(({ error }) => withoutObject(error ?? '') || []));
    const added = [...adapters.values()].flatMap(({ id, label }) =>
      (mapFor(id).added ?? []).map((field) => `New in ${label}: ${field}. Run the import again to bring it over.`),
    );
    return [...failed, ...added, ...unsentNotes(app, mapFor, (system) => adapters.get(system)?.label ?? system)];
  }

  return {
    adapters,
    register: (adapter) => void adapters.set(adapter.id, adapter),
    async plan(system) {
      const plan = await makePlan(app, adapterOf(system), mapFor(system).objects);
      for (const { id } of await store.find('sync_plan', { system })) await store.remove('sync_plan', id);
      await store.put('sync_plan', plan);
      return plan;
    },
    apply: (planId, edits) => inTurn(() => apply(planId, edits)),
    prefsOf: (system) => ({ push: mapFor(system).push ?? false, pull: mapFor(system).pull ?? 'manual' }),
    async savePrefs(system, push, pull) {
      await changeMap(adapterOf(system).id, { push, pull });
      if (push === pushing.has(system)) return;
      if (push) {
        pushing.add(system);
        await catchUp(system);
      } else {
        pushing.delete(system);
        // By the time that changes are sent again, these would be old.
        for (const { id } of await store.find('sync_outbox', { system, status: 'pending' })) await store.remove('sync_outbox', id);
      }
    },
    enqueue,
    follow({ action, table, record, previous }) {
      if (!pushing.size || action !== 'update' || !previous) return undefined;
      const changed = Object.keys({ ...previous, ...record }).filter((key) => !isSame(record[key], previous[key]));
      const updates = Object.fromEntries(changed.map((key) => [key, record[key] ?? null]));
      return enqueue(table, record.id, updates, { systems: [...pushing].filter((system) => system !== writer) });
    },
    drain: ({ max = 50 } = {}) => inTurn(() => drain(max)),
    async pullDue() {
      for (const adapter of adapters.values()) {
        const { pull: every = 'manual', pulledAt = 0 } = mapFor(adapter.id);
        const isDue = every !== 'manual' && Math.abs(app.now() - pulledAt) >= pullEvery[every] * 60_000;
        if (isDue && adapter.connected(app.loadConfig())) await inTurn(() => pull(adapter));
      }
    },
    async goOn() {
      for (const { id } of await store.find('sync_outbox', { status: 'pending' })) await store.patch('sync_outbox', id, { nextAt: 0 });
      for (const { id, stuckSince } of store.getAll('sync_map')) if (stuckSince) await store.patch('sync_map', id, { pulledAt: 0 });
    },
    status() {
      const linked = countsBy('sync_link', 'system');
      return {
        systems: [...adapters.values()].map(({ id, label, hint, push }) => ({
          id,
          label,
          hint,
          push: Boolean(push),
          linked: linked[id] ?? 0,
        })),
        outbox: countsBy('sync_outbox', 'status'),
        conflicts: newest('sync_conflict', 50),
        runs: newest('sync_run', 20),
        troubles: troubles(),
      };
    },
  };
}
