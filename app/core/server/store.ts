import type { AuditRow } from '#core/shared/audit.ts';
import type { AnyRecord, BaseRecord, RecordOf, Table } from '#core/shared/records.ts';

export interface WriteOptions {
  /** Who writes: `user` (when absent), `system`, `sync` (a colleague's install), `import` (another system), `privacy` or `zone`. */
  actor?: string;
  /** Why, for the audit log. */
  reason?: string;
  /** The record that takes the place of a deleted one. */
  into?: string;
  /** Writes nothing when the record, brought into its shape, is as it is stored; it is given back as it stands. */
  onlyChanges?: boolean;
  /** When each field was written, in milliseconds, where a colleague's change may come long after. */
  times?: Readonly<Record<string, number>>;
}

/** A record about to be stored, as the features that shape it are given it. */
export interface Incoming {
  table: string;
  /** To be changed in place. */
  record: AnyRecord;
  previous?: AnyRecord;
  actor: string;
}

/** One audited write, as the features that react to it are told. */
export interface Write {
  action: 'create' | 'update' | 'delete';
  table: string;
  /** The record as written; for a deletion, the one removed. */
  record: AnyRecord;
  previous?: AnyRecord;
  actor: string;
  /** Why it was written or deleted, where that was said. */
  reason?: string;
  /** The record that a deleted one was merged into. */
  into?: string;
  /** When a colleague wrote the fields, of a write that brings in theirs. */
  times?: Readonly<Record<string, number>>;
}

export interface LinkChange {
  action: 'link' | 'unlink';
  a: string;
  b: string;
}

/** A row of a projection: the id and the named fields, objects and lists as their JSON text. */
export type Lite<Field extends string = string> = { id: string } & { [Key in Field]?: string | number | null };

/** Stands in a record's cells where the caller adds a value of its own; no JSON text holds it. */
export const hole = '\u001f';
/** A record's id and some of its fields, as the text of a JSON list. */
export type Cells = string;

export function idOf(cells: Cells): string {
  const [, id = '""'] = /^\[("(?:[^"\\]|\\.)*")/.exec(cells) ?? [];
  return JSON.parse(id) as string;
}

export interface SideStatement<Row> {
  all(...params: unknown[]): Row[];
  /** Gives the number of rows changed. */
  run(...params: unknown[]): number;
}

/** A record on its way in: without an id it gets none, and the write is refused. */
export type Written<Type extends Table> = Omit<RecordOf<Type>, keyof BaseRecord> & Partial<BaseRecord> & { id: string };

/**
 * Every record, one table a type. Reads are plain values of the caller's own and never fail for a table that nobody
 * has written yet. A write is done, audit row included, when the call returns; the promise tells whether it succeeded,
 * so what reads, merges and writes without an `await` between can't lose another's change.
 */
export interface Store {
  get<Type extends Table>(type: Type, id: string): RecordOf<Type> | null;
  getAll<Type extends Table>(type: Type): RecordOf<Type>[];
  /** The records whose fields equal the query's, type and value, read in steps that never hold the server for long. */
  find<Type extends Table>(type: Type, query?: Partial<RecordOf<Type>>): Promise<RecordOf<Type>[]>;
  /** The records that hold, in any of these fields, one of the texts given for it; read in the same way. */
  findAny<Type extends Table>(
    type: Type,
    wanted: { readonly [Field in keyof RecordOf<Type>]?: readonly string[] },
  ): Promise<RecordOf<Type>[]>;
  /** The records that hold, in any of these indexed fields, a text between two, such as the time when a meeting begins; read in the same way. */
  findBetween<Type extends Table>(
    type: Type,
    fields: readonly (keyof RecordOf<Type>)[],
    from: string,
    to: string,
  ): Promise<RecordOf<Type>[]>;
  /** The id and the named fields of every record, from a kept copy that only re-reads what changed. */
  findLite<Field extends string>(type: Table, fields: readonly Field[]): Lite<Field>[];
  findLiteIds<Field extends string>(type: Table, fields: readonly Field[], ids: readonly string[]): Lite<Field>[];
  /** The same rows for a pass over a large table: read in steps, and shared by all who ask, so change none. */
  findLiteSoon<Field extends string>(type: Table, fields: readonly Field[]): Promise<readonly Readonly<Lite<Field>>[]>;
  /** One pass over the same rows, in steps, for work that is done once: it leaves nothing in memory. */
  eachLite<Field extends string>(type: Table, fields: readonly Field[], work: (row: Readonly<Lite<Field>>) => unknown): Promise<void>;
  /** Builds the copy that `findLite` answers from, in steps; gives its number of rows. */
  findLiteWarm(type: Table, fields: readonly string[]): Promise<number>;
  /**
   * What grids are sent, kept in the same way and never parsed. A field is given with every name that it may have; one
   * without a name leaves a `hole`.
   */
  cellTexts(type: Table, fields: readonly (readonly string[])[]): Promise<readonly Cells[]>;
  /** One pass over the same texts, in steps, for work that is done once: it leaves nothing in memory. */
  eachCells(type: Table, fields: readonly (readonly string[])[], work: (row: Cells) => unknown): Promise<void>;
  /** Whole records by id, in table order; heavy fields, such as the bodies of mails, are read when somebody looks. */
  findLeanIds<Type extends Table>(type: Type, ids: readonly string[]): RecordOf<Type>[];
  /** The stored JSON of a record, or of a whole table as one list in pieces: to be sent without parsing. */
  text(type: Table, id: string): string | null;
  texts(type: Table): Iterable<Uint8Array>;
  count(type: Table): number;

  put<Type extends Table>(type: Type, record: Written<Type>, options?: WriteOptions): Promise<RecordOf<Type>>;
  /** Changes only the given fields of a stored record; null when there is none. A field set to undefined goes. */
  patch<Type extends Table>(
    type: Type,
    id: string,
    fields: Partial<RecordOf<Type>>,
    options?: WriteOptions,
  ): Promise<RecordOf<Type> | null>;
  remove(type: Table, id: string, options?: WriteOptions): Promise<void>;
  /** The fields as a new record would be stored with them; nothing is written. */
  shape(type: Table, fields: { readonly [field: string]: unknown }): AnyRecord;

  /** Links run both ways and outlive their records. */
  link(a: string, b: string): Promise<void>;
  unlink(a: string, b: string): Promise<void>;
  getLinked(id: string): string[];

  ensureTable(type: Table): void;
  /** Changes with every write of the table: the key of whatever is derived from it. */
  tableVersion(type: Table): number;
  /** Changes with every write of any table, for what is derived from many of them. */
  version(): number;
  /** A text that changes with every write of these tables and also holds after a restart: the key of what is derived from them and stored. */
  stampOf(types: readonly Table[]): string;
  /** A mark of this moment for `writesSince`. It also holds after a restart. */
  markOf(types: readonly Table[]): string;
  /** The log's rows of all writes of these tables since a mark, in their order; null where the log doesn't tell of all. */
  writesSince(mark: string, types: readonly Table[]): Promise<AuditRow[] | null>;
  /** Lets go of kept copies that nobody read for this long; gives their number. */
  dropKept(idleMs: number): number;

  /** Direct statements, for side tables, indexes and repairs. Values go in as parameters, never as text. */
  rawAll<Row = Record<string, unknown>>(sql: string, params?: readonly unknown[]): Row[];
  rawRun(sql: string, params?: readonly unknown[]): number;
  rawExec(sql: string): void;
  /**
   * Statements that write side tables alone. Where `rawRun` counts a write against every table whose name stands in the
   * statement, a column's included, these move no table's version and drop no kept copy.
   */
  sideExec(sql: string): void;
  sidePrepare<Row = Record<string, unknown>>(sql: string): SideStatement<Row>;
  /** What `work` writes to side tables stands as a whole or, when it throws, not at all. */
  sideTransaction(work: () => void): void;
  backupTo(path: string): Promise<void>;

  /** When a backup last took the database's place, 0 where none did: what was done shortly before is not on file, and what was due by then has been seen to. */
  restoredAt: number;
  /** No database stood there when this one was opened. */
  isNew: boolean;
  /** The folder of the database, and its file. */
  folder: string;
  path: string;
  close(): void;
}
