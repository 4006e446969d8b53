/** The app's changes to linked records, on their way to the other systems. */
import type { App } from '#core/server/app.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import type { OutboxRow, Pair, SyncLink, SyncMap, Values } from '../shared/sync.ts';

const mostTries = 6;
const longestWaitMs = 6 * 3_600_000;
/** Once the system is there again, nobody should have to wait half a day. */
const longestPauseMs = 3_600_000;

export function linkId({ system, object, extId }: Pick<Pair, 'system' | 'object' | 'extId'>): string {
  return `${system}:${object}:${extId}`;
}

function rowId({ system, object, extId }: Pair): string {
  return `Out-${system}-${[object, extId].map((part) => part.replace(/[^\w-]/g, '')).join('-')}`;
}

/** Values compare as they read: a number as its digits, a list as its items, nothing as the empty text. */
export function isSame(a: unknown, b: unknown): boolean {
  return String(a ?? '').trim() === String(b ?? '').trim();
}

export function linksOf({ store }: App, ztype: string, zid: string): SyncLink[] {
  store.ensureTable('sync_link');
  const rows = store.rawAll<{ data: string }>(`SELECT data FROM sync_link WHERE ${indexedValue('zid')} = ?`, [zid]);
  return rows.map(({ data }) => JSON.parse(data) as SyncLink).filter((link) => link.ztype === ztype);
}

/** Gathers a change into the one row that waits for this pair, and makes it due. Nothing when no changed field is carried. */
export function queue({ store, now }: App, pair: Pair, map: SyncMap | null, updates: Values): Promise<unknown> | undefined {
  const { system, object, extId, ztype, zid } = pair;
  const sourceOf = new Map(Object.entries(map?.objects[object]?.fields ?? {}).map(([source, key]) => [key, source]));
  const fields = Object.fromEntries(
    Object.entries(updates).flatMap(([key, value]) => (sourceOf.has(key) ? [[sourceOf.get(key), value]] : [])),
  );
  if (!Object.keys(fields).length) return undefined;
  const stored = store.get('sync_outbox', rowId(pair));
  const row =
    stored?.status === 'pending' ? stored : { id: rowId(pair), tries: 0, at: new Date(now()).toISOString(), fields: {}, values: {} };
  const change = { fields: { ...row.fields, ...fields }, values: { ...row.values, ...updates } };
  return store.put('sync_outbox', { ...row, system, object, extId, ztype, zid, ...change, status: 'pending', nextAt: 0 });
}

/** Takes back changes that the other system's own have overruled. */
export function withdraw({ store }: App, pair: Pair, sources: string[]): Promise<unknown> | undefined {
  const row = store.get('sync_outbox', rowId(pair));
  if (row?.status !== 'pending' || !sources.some((source) => source in row.fields)) return undefined;
  const fields = Object.fromEntries(Object.entries(row.fields).filter(([source]) => !sources.includes(source)));
  return Object.keys(fields).length ? store.patch('sync_outbox', row.id, { fields }) : store.remove('sync_outbox', row.id);
}

/** What waits for a record there goes to the one that took its place. */
export async function moveWaiting({ store }: App, from: Pair, to: Pair): Promise<void> {
  const row = store.get('sync_outbox', rowId(from));
  if (!row) return;
  await store.remove('sync_outbox', row.id);
  if (row.status !== 'sent')
    await store.put('sync_outbox', { ...row, id: rowId(to), extId: to.extId, status: 'pending', tries: 0, nextAt: 0 });
}

export function dueIds({ store, now }: App, systems: string[], most: number): string[] {
  store.ensureTable('sync_outbox');
  // What is further away than the longest wait was put off by a clock that has been set back since.
  const due = `${indexedValue('status')} = 'pending' AND coalesce(${indexedValue('nextAt')}, 0) NOT BETWEEN ? AND ? AND ${indexedValue('system')} IN (SELECT value FROM json_each(?))`;
  return store
    .rawAll<{ id: string }>(`SELECT id FROM sync_outbox WHERE ${due} ORDER BY rowid LIMIT ?`, [
      now() + 1,
      now() + longestWaitMs,
      JSON.stringify(systems),
      most,
    ])
    .map(({ id }) => id);
}

/** Ends a row that was sent. What was changed again while it was on its way stays, and waits. */
export function markSent({ store, now }: App, sent: OutboxRow): Promise<unknown> {
  const fields = Object.entries(store.get('sync_outbox', sent.id)?.fields ?? {});
  const since = fields.filter(([source, value]) => !(source in sent.fields) || !isSame(value, sent.fields[source]));
  const outcome = since.length
    ? { fields: Object.fromEntries(since), tries: 0 }
    : { status: 'sent' as const, sentAt: new Date(now()).toISOString() };
  return store.patch('sync_outbox', sent.id, outcome);
}

/**
 * Counts a failed attempt; true when it was the row's last. A change that came meanwhile starts its count anew, and one that
 * only met a system that was away, or a sign-in that had ended, waits for as long as that takes.
 */
export async function markFailed(
  { store, now }: App,
  sent: OutboxRow,
  { error, willPass = false }: { error: string; willPass?: boolean },
): Promise<boolean> {
  const hasNews = JSON.stringify(store.get('sync_outbox', sent.id)?.fields) !== JSON.stringify(sent.fields);
  const isLast = sent.tries + 1 >= mostTries;
  const tries = isLast && willPass ? sent.tries : isLast && hasNews ? 0 : sent.tries + 1;
  const wait = Math.min(willPass ? longestPauseMs : longestWaitMs, 60_000 * 4 ** tries);
  const next = tries >= mostTries ? { status: 'failed' as const } : { nextAt: now() + wait };
  await store.patch('sync_outbox', sent.id, { tries, error: error.slice(0, 300), ...next });
  return tries >= mostTries;
}
