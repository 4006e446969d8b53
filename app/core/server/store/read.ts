import type { AnyRecord } from '#core/shared/records.ts';
import { eachInSteps, mapInSteps } from '../pause.ts';
import type { Cells, Lite } from '../store.ts';
import type { Database } from './database.ts';
import type { KeptReads, View, Wanted } from './kept.ts';
import { leanView, patience } from './lean.ts';
import { sendable, type FieldsOfTables, type Tables } from './tables.ts';
import { cells, projection, whole } from './views.ts';

export interface ReadSettings {
  /** Large fields, by table, that reads of many records leave on disk until somebody looks. */
  heavy?: FieldsOfTables;
  /** Fields, by table, whose value finds records without a look at the others. */
  indexed?: FieldsOfTables;
}

export interface Reader {
  get(type: string, id: string): AnyRecord | null;
  getAll(type: string): AnyRecord[];
  find(type: string, query?: object): Promise<AnyRecord[]>;
  findAny(type: string, wanted: Wanted): Promise<AnyRecord[]>;
  findBetween(type: string, fields: readonly string[], from: string, to: string): Promise<AnyRecord[]>;
  findLite(type: string, fields: readonly string[]): Lite[];
  findLiteIds(type: string, fields: readonly string[], ids: readonly string[]): Lite[];
  findLiteSoon(type: string, fields: readonly string[]): Promise<readonly Lite[]>;
  findLiteWarm(type: string, fields: readonly string[]): Promise<number>;
  eachLite(type: string, fields: readonly string[], work: (row: Lite) => unknown): Promise<void>;
  cellTexts(type: string, fields: readonly (readonly string[])[]): Promise<readonly Cells[]>;
  eachCells(type: string, fields: readonly (readonly string[])[], work: (row: Cells) => unknown): Promise<void>;
  findLeanIds(type: string, ids: readonly string[]): AnyRecord[];
  text(type: string, id: string): string | null;
  texts(type: string): Iterable<Uint8Array>;
  count(type: string): number;
}

/** Reads of records. A type that was never saved has none. */
export function makeReader(db: Database, tables: Tables, kept: KeptReads, { heavy = {}, indexed = {} }: ReadSettings): Reader {
  const get = (type: string, id: string): AnyRecord | null => tables.find(type)?.get(String(id)) ?? null;
  const lean = new Map(Object.entries(heavy).map(([type, fields]) => [type, leanView(fields, (id) => get(type, id))]));
  const giveOf = ({ give = (row) => row }: View<AnyRecord>): ((row: AnyRecord) => AnyRecord) => give;
  const viewOf = (type: string): View<AnyRecord> => lean.get(type) ?? whole;
  // Whole texts that are heavy are not read for a few fields.
  const liteOf = (type: string, fields: readonly string[]): View<Lite> =>
    lean.has(type) ? { ...projection(fields), patience, from: undefined } : projection(fields);
  const counts = new Map<string, { version: number; count: number }>();

  async function find(type: string, query: object = {}): Promise<AnyRecord[]> {
    const wanted = Object.entries(query);
    if (!tables.find(type) || wanted.some(([, value]) => value === undefined)) return [];
    const view = wanted.some(([field]) => heavy[type]?.includes(field)) ? whole : viewOf(type);
    const fits = (record: AnyRecord): boolean => {
      for (const [field, value] of wanted) if (record[field] !== value) return false;
      return true;
    };
    const found: AnyRecord[] = [];
    const key = wanted.find(([field, value]) => typeof value === 'string' && indexed[type]?.includes(field)) as
      | [string, string]
      | undefined;
    const give = key ? giveOf(view) : view.copy;
    await eachInSteps(key ? await kept.where(type, view, { [key[0]]: [key[1]] }) : await kept.soon(type, view), (record) => {
      if (fits(record)) found.push(give(record));
    });
    return found;
  }

  async function findAny(type: string, wanted: Wanted): Promise<AnyRecord[]> {
    if (!tables.find(type)) return [];
    const view = viewOf(type);
    const fields = Object.entries(wanted).map(([field, values]) => ({ field, values: new Set<unknown>(values) }));
    const isIndexed = fields.every(({ field }) => indexed[type]?.includes(field));
    const give = isIndexed ? giveOf(view) : view.copy;
    const found: AnyRecord[] = [];
    await eachInSteps(await (isIndexed ? kept.where(type, view, wanted) : kept.soon(type, view)), (record) => {
      if (fields.some(({ field, values }) => values.has(record[field]))) found.push(give(record));
    });
    return found;
  }

  return {
    get,
    getAll: (type) => (tables.find(type) ? kept.now(type, viewOf(type)).map(viewOf(type).copy) : []),
    find,
    findAny,
    findBetween: async (type, fields, from, to) =>
      tables.find(type) ? mapInSteps(await kept.between(type, viewOf(type), fields, [from, to]), giveOf(viewOf(type))) : [],
    findLite(type, fields) {
      const view = liteOf(type, fields);
      return tables.find(type) ? kept.now(type, view).map(view.copy) : [];
    },
    findLiteIds: (type, fields, ids) => (tables.find(type) ? kept.some(type, projection(fields), ids) : []),
    findLiteSoon: async (type, fields) => (tables.find(type) ? kept.soon(type, liteOf(type, fields)) : []),
    findLiteWarm: async (type, fields) => (tables.find(type) ? (await kept.soon(type, liteOf(type, fields))).length : 0),
    eachLite: async (type, fields, work) => (tables.find(type) ? kept.once(type, liteOf(type, fields), work) : undefined),
    cellTexts: async (type, fields) => (tables.find(type) ? kept.soon(type, cells(fields)) : []),
    eachCells: async (type, fields, work) => (tables.find(type) ? kept.once(type, cells(fields), work) : undefined),
    findLeanIds: (type, ids) => (tables.find(type) ? kept.some(type, viewOf(type), ids).map(giveOf(viewOf(type))) : []),
    text: keepTexts(tables),
    texts: (type) => (tables.find(type) ? listText(db, type) : [Buffer.from('[]')]),
    count(type) {
      const version = tables.version(type);
      const known = counts.get(type);
      if (known?.version === version) return known.count;
      const count = tables.find(type)?.count() ?? 0;
      counts.set(type, { version, count });
      return count;
    },
  };
}

const mostTexts = 500;
const longestText = 10_000;

/** Windows ask for the same few records again and again: while a table is unchanged, that costs no statement. */
function keepTexts(tables: Tables): Reader['text'] {
  const kept = new Map<string, { version: number; texts: Map<string, string> }>();
  return (type, id) => {
    const version = tables.version(type);
    let known = kept.get(type);
    if (known?.version !== version) kept.set(type, (known = { version, texts: new Map() }));
    const text = known.texts.get(id) ?? tables.find(type)?.text(id) ?? null;
    if (known.texts.size >= mostTexts) known.texts.clear();
    if (text && text.length <= longestText) known.texts.set(id, text);
    return text;
  };
}

const pieceBytes = 128 * 1024;

/** A table's records as one JSON list, in pieces of about the same size, each on a line; each is read when it is asked for. */
function* listText(db: Database, table: string): Iterable<Uint8Array> {
  const page = db
    .prepare<[number, number], [last: number | null, text: Uint8Array | null]>(
      `SELECT max(row), CAST(group_concat(text) AS BLOB)
       FROM (SELECT rowid AS row, ${sendable} AS text FROM "${table}" WHERE rowid > ? ORDER BY rowid LIMIT ?)`,
    )
    .raw();
  let before = '[\n';
  let rows = 50;
  let [last, text] = page.get(0, rows)!;
  while (last !== null) {
    if (text) {
      yield Buffer.from(before);
      yield text;
      before = ',\n';
      rows = Math.min(1000, Math.ceil((rows * pieceBytes) / text.length));
    }
    [last, text] = page.get(last, rows)!;
  }
  yield Buffer.from(before === ',\n' ? '\n]' : '[]');
}
