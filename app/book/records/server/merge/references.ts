import { pause } from '#core/server/pause.ts';
import type { App } from '#core/server/app.ts';
import { recordTablesSql } from '#core/server/store/record-tables.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';

/** What the merge is about: the ids that go, and the record that takes their place. */
export interface Repointing {
  type: string;
  from: ReadonlySet<string>;
  to: string;
  /** What else names them, such as the keys in a person's links, and what takes its place. */
  keys?: ReadonlyMap<string, string>;
}
export interface Reference {
  table: TableName;
  id: string;
}

const stepMs = 5;

/**
 * Finds every record that holds one of the ids, whatever its type and field, in steps that leave the server free for
 * others. Each call goes on behind the rows that the last one saw, and so finds what was added since.
 */
export function makeReferenceScan({ store, gather }: App, ids: readonly string[]): () => AsyncGenerator<Reference> {
  const seen = new Map<string, number>();
  const patterns = ids.flatMap(writtenForms).map((form) => `*${form.replace(/[*?[]/g, '[$&]')}*`);
  // SQLite finds a text with GLOB in two thirds of the time that instr takes.
  const holds = patterns.map(() => 'data GLOB ?').join(' OR ');
  const left = new Set(['audit_log', ...gather('tables').flatMap(({ inTransit = [] }) => inTransit)]);
  return async function* () {
    for (const { name } of store.rawAll<{ name: string }>(recordTablesSql)) {
      if (!isTableName(name) || left.has(name)) continue;
      const last = store.rawAll<{ last: number | null }>(`SELECT max(rowid) AS last FROM "${name}"`)[0]?.last ?? 0;
      const sql = `SELECT id FROM "${name}" WHERE rowid > ? AND rowid <= ? AND (${holds})`;
      let rows = 100;
      for (let at = seen.get(name) ?? 0; at < last; await pause()) {
        const began = performance.now();
        const found = store.rawAll<{ id: string }>(sql, [at, at + rows, ...patterns]);
        at += rows;
        rows = Math.ceil(rows * Math.min(2, stepMs / (performance.now() - began)));
        for (const { id } of found) yield { table: name, id };
      }
      seen.set(name, last);
    }
  };
}

/** How an id stands in a record's text: by itself, or behind its type and a colon. Imports also wrote numbers as numbers. */
function writtenForms(id: string): string[] {
  return /^\d+$/.test(id) ? [`"${id}"`, `:${id}"`, `:${id},`, `:${id}}`] : [JSON.stringify(id).slice(1)];
}

/** The fields of a record that point at what goes, as they must be; nothing when none does. */
export function repointed(record: AnyRecord, change: Repointing): Partial<AnyRecord> | undefined {
  const fields = Object.entries(record).flatMap(([field, value]): [string, unknown][] => {
    const moved = field === 'id' ? value : move(value, field, record, change);
    return moved === value ? [] : [[field, moved]];
  });
  return fields.length ? Object.fromEntries(fields) : undefined;
}

/** The value itself when nothing in it points at what goes. */
function move(value: unknown, key: string, holder: { readonly [key: string]: unknown }, change: Repointing): unknown {
  if (typeof value === 'string' || typeof value === 'number') {
    const id = String(value);
    const heir = change.keys?.get(id);
    if (heir) return heir;
    const typed = /^[a-z_]+:/.exec(id)?.[0] ?? '';
    const bare = id.slice(typed.length);
    if (typed && change.from.has(bare)) return isLong(bare) || typed === `${change.type}:` ? typed + change.to : value;
    return change.from.has(id) && refers(id, key, holder, change.type) ? change.to : value;
  }
  if (Array.isArray(value)) {
    const moved = value.map((item) => move(item, key, holder, change));
    return moved.some((item, at) => item !== value[at]) ? [...new Set(moved)] : value;
  }
  if (!value || typeof value !== 'object') return value;
  const entries = Object.entries(value).map(
    ([inner, held]) => [inner, held, move(held, inner, value as { [key: string]: unknown }, change)] as const,
  );
  const isKept = (inner: string): boolean => heirOf(inner, change) === inner;
  if (entries.every(([inner, held, moved]) => held === moved && isKept(inner))) return value;
  const kept = new Map(entries.flatMap(([inner, , moved]) => (isKept(inner) ? [[inner, moved] as const] : [])));
  // What is kept by id, such as who has which role, goes to the record that stays, beside what that has itself.
  for (const [inner, , moved] of entries)
    if (!isKept(inner)) kept.set(heirOf(inner, change), joined(kept.get(heirOf(inner, change)), moved));
  return Object.fromEntries(kept);
}

const heirOf = (key: string, { from, to, keys }: Repointing): string => (isLong(key) && from.has(key) ? to : (keys?.get(key) ?? key));

/** Lists hold the items of both; of two values the first counts. */
function joined(own: unknown, more: unknown): unknown {
  return Array.isArray(own) && Array.isArray(more) ? [...new Set([...own, ...more])] : (own ?? more);
}

const shortNames: { readonly [type: string]: string } = {
  company: 'company|account',
  opportunity: 'opportunity|opp|deal',
  marketing_event: 'event',
};

/** The fields by which a record names another of any type. */
const typedPairs = [
  ['entityType', 'entityId'],
  ['type', 'id'],
  ['recType', 'recId'],
  ['rootType', 'rootOriginId'],
] as const;

const isLong = (id: string): boolean => id.length >= 8 && /[a-z]/i.test(id);

/** A long id is a reference wherever it stands; a short one, such as an import's number, only where a field says so. */
function refers(id: string, key: string, holder: { readonly [key: string]: unknown }, type: string): boolean {
  if (isLong(id)) return true;
  const [typeField] = typedPairs.find(([, idField]) => idField === key) ?? [];
  return typeField ? holder[typeField] === type : new RegExp(`(?:${shortNames[type] ?? type})_?ids?$`, 'i').test(key);
}

/** The fields of a record that name another by its type, as they must be once that is of another type. */
export function retyped(record: object, { id, from, to }: { id: string; from: string; to: string }): Partial<AnyRecord> {
  function turn(value: unknown): unknown {
    if (value === `${from}:${id}`) return `${to}:${id}`;
    if (!value || typeof value !== 'object') return value;
    if (Array.isArray(value)) {
      const items = value.map(turn);
      return items.some((item, at) => item !== value[at]) ? items : value;
    }
    const held = value as { [key: string]: unknown };
    const turned = Object.fromEntries(Object.entries(held).map(([key, inner]) => [key, turn(inner)]));
    for (const [type, key] of typedPairs) if (held[type] === from && held[key] === id) turned[type] = to;
    return Object.keys(held).some((key) => turned[key] !== held[key]) ? turned : value;
  }
  const turned = turn(record) as AnyRecord;
  return Object.fromEntries(Object.entries(turned).filter(([field, value]) => value !== (record as AnyRecord)[field]));
}
