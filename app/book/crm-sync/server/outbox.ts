/** The app's changes to linked records, on their way to the other systems. */
import type { App } from '#core/server/app.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { tableName } from '#core/shared/records.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Notes, OutboxRow, Pair, SyncLink, SyncMap, Values } from '../shared/sync.ts';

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

/** The app's key for each source field that is carried, and for the reference that names a record's account. */
export function keysBySource(map: SyncMap | null, object: string): Map<string, string> {
  const { ztype, fields = {}, references = {} } = map?.objects[object] ?? {};
  const account = Object.keys(references).find((source) => map?.objects[references[source] ?? '']?.ztype === 'company');
  return new Map([...Object.entries(fields), ...(account && ztype !== 'company' ? [[account, 'companyId'] as const] : [])]);
}

/** Gathers a change into the one row that waits for this pair, and makes it due. Nothing when no changed field is carried. */
export function queue({ store, now }: App, pair: Pair, map: SyncMap | null, updates: Values): Promise<unknown> | undefined {
  const { system, object, extId, ztype, zid } = pair;
  const sourceOf = new Map([...keysBySource(map, object)].map(([source, key]) => [key, source]));
  const fields = Object.fromEntries(
    Object.entries(updates).flatMap(([key, value]) => (sourceOf.has(key) ? [[sourceOf.get(key), value]] : [])),
  );
  if (!Object.keys(fields).length) return undefined;
  const stored = store.get('sync_outbox', rowId(pair));
  const { unsent, unsentAt } = stored ?? {};
  const fresh = {
    id: rowId(pair),
    tries: 0,
    at: new Date(now()).toISOString(),
    fields: {},
    values: {},
    ...(unsent && { unsent, unsentAt }),
  };
  const row = stored?.status === 'pending' ? stored : fresh;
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
export function markSent({ store, now }: App, sent: OutboxRow, notes: Notes): Promise<unknown> {
  const { fields = {}, unsent: before = {} } = store.get('sync_outbox', sent.id) ?? {};
  const since = Object.entries(fields).filter(([source, value]) => !(source in sent.fields) || !isSame(value, sent.fields[source]));
  const at = new Date(now()).toISOString();
  const outcome = since.length ? { fields: Object.fromEntries(since), tries: 0 } : { status: 'sent' as const, sentAt: at };
  const unsent = { ...Object.fromEntries(Object.entries(before).filter(([source]) => !(source in sent.fields))), ...notes };
  return store.patch('sync_outbox', sent.id, { ...outcome, unsent, unsentAt: Object.keys(unsent).length ? at : undefined });
}

const mostTold = 5;

/** What the other systems could not take and still have otherwise, the newest first. */
export function unsentNotes(app: App, mapFor: (system: string) => SyncMap, labelFor: (system: string) => string): string[] {
  const { store } = app;
  const rows = store.rawAll<{ data: string }>(
    `SELECT data FROM sync_outbox WHERE ${indexedValue('unsentAt')} > '' ORDER BY ${indexedValue('unsentAt')} DESC LIMIT 200`,
  );
  const told: string[] = [];
  for (const { data } of rows) {
    const row = JSON.parse(data) as OutboxRow;
    const [record, link] = [store.get(tableName(row.ztype), row.zid), store.get('sync_link', linkId(row))];
    if (!record || !link) continue;
    const keys = keysBySource(mapFor(row.system), row.object);
    const isOpen = (source: string): boolean => !isSame(record[keys.get(source) ?? ''], link.vals[keys.get(source) ?? '']);
    const notes = Object.entries(row.unsent ?? {}).flatMap(([source, note]) => (isOpen(source) ? note : []));
    if (notes.length) told.push(`Not in ${labelFor(row.system)} · ${displayName(row.ztype, record)}: ${notes.join('; ')}`);
    if (told.length === mostTold) break;
  }
  return told;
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
