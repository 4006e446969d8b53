import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord, Table, TableName } from '#core/shared/records.ts';
import type { ColumnFilters } from '../shared/column-filter.ts';
import type { ColumnRegistry } from '../shared/column-registry.ts';
import type { ColumnConfig } from '../shared/columns.ts';
import type { FieldFormat } from '../shared/field-format.ts';
import type { NewNames } from '../shared/new-names.ts';
import type { FieldRename, TypeDefinition } from '../shared/type-definition.ts';
import type { ValueKind } from '../shared/typed-field.ts';
import { isUnderReview } from '../shared/under-review.ts';

export { contentLines, escapeText } from './export/content-lines.ts';
export { workbookFile } from './export/workbook-file.ts';
export { notesOf } from './notes-of.ts';
export { calledTypes, withNumber } from './with-number.ts';

/** Why a record is written whose fields only have other names: nothing was changed in it. */
export const fieldsRenamed = 'fields-renamed';

/** A write as it is to those who act on it or tell others: what waits for the user's review is no news, and what they confirm is new. */
export function afterReview(write: Write): Write | undefined {
  if (isUnderReview(write.record)) return undefined;
  const { previous, ...rest } = write;
  return previous && isUnderReview(previous) ? { ...rest, action: 'create' } : write;
}

export interface DuplicateCandidate {
  id: string;
  /** The display name in lower case. */
  name: string;
  /** A whole percentage. */
  score: number;
  record: AnyRecord;
}

export interface Duplicates {
  /** Records that the given one, about to be created, may repeat; the surest first. A failure finds none. */
  _findDuplicates(type: Table, record: { readonly [field: string]: unknown }, threshold?: number): Promise<DuplicateCandidate[]>;
  /** The record with the same name and company as a contact or lead that comes without an e-mail. */
  findRepeated(type: Table, record: { readonly [field: string]: unknown }): Promise<AnyRecord | null>;
}
export const duplicates: Service<Duplicates> = service('duplicates');

export interface MergeRequest {
  type: Table;
  keepId: string;
  mergeIds: readonly string[];
  /** Who decided, and on what evidence: for the note on the record that stays. */
  via?: string;
  reason?: string;
}
export interface Merged {
  /** Records folded into the keeper. */
  merged: number;
  /** Records that pointed at one of them, by table. */
  byTable: { [table: string]: number };
  /** A sentence for each that could not be moved; the record it points at stays until a later merge moves it. */
  errors: string[];
}
export interface Merges {
  merge(request: MergeRequest): Promise<Merged>;
  /**
   * A colleague merged the record into another: what only this install has of it moves there too, with its fields where it was
   * changed here since.
   */
  follow(type: Table, record: AnyRecord, to: string, wasChanged: boolean): Promise<void>;
  /** What a merge would move. */
  count(type: Table, id: string): Promise<Merged['byTable']>;
}
export const merges: Service<Merges> = service('merges');
/** The record that has taken the place of a merged one, whatever of it was named; the id itself where it was not merged. */
export type Heirs = (id: string) => string;
export const heirs: Service<Heirs> = service('what merged records became');

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    merged_record: BaseRecord & { into: string };
  }
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What names a record beside its id, such as the key in a person's links: always as many, in one order. */
    otherNames?(type: Table, id: string, app: App): string[];
    /** The records of a type that belong to another one without a link, as those do that a saved view puts on a list. */
    belongingTo?(id: string, type: Table, app: App): Promise<readonly string[]>;
    /** Fields that hold a list of things with an id, a key or a time of their own, or texts by a key: a merge keeps those of both records. */
    mergedLists?: readonly string[];
    /** Tables that keep one row for a record, and that row's id: a merge gives it to the record that stays. */
    rowsByRecord?: { readonly [table: string]: (recordId: string, type: string) => string };
    /** Fields of the user's own type got other names: what the feature keeps under the old ones follows. */
    onFieldsRenamed?(type: string, names: NewNames, app: App): Promise<unknown>;
    /** Fields that somebody else sets for everyone: what is typed here would stay on this computer. */
    setElsewhere?(app: App): readonly string[];
    /** A new record was typed in: what it names by its name alone can be found, or put on file, before its form closes. */
    afterTyped?(type: Table, record: AnyRecord, app: App): Promise<unknown>;
    /** The user deleted a type with all its records. */
    onTypeRemoved?(type: string, app: App): Promise<unknown>;
  }
}

/** The record types that users define, packs bring and imports make. */
export interface CustomTypes {
  /** By key, in the order they were added; not to be changed. */
  all(): ReadonlyMap<string, TypeDefinition>;
  /** Reads, changes and writes them in one turn: `edit` changes the map in place. */
  change(edit: (types: Map<string, TypeDefinition>) => void): Promise<void>;
  /** The built-in types and these: all whose records have a grid of their own. */
  withGrid(): TableName[];
  /** Whether a view or a list may be made of the type's records. */
  _svTypeKnown(type: string): boolean;
}
export const customTypes: Service<CustomTypes> = service('custom record types');
/** Has what a colleague's definition of a type says of its fields' new names take place here. */
export const fieldRenames: Service<(type: string, renames: readonly FieldRename[]) => Promise<void>> = service('new names of fields');

/** Joins the fields that name records of other types to these, as when the name is typed. */
export const refsByName: Service<(type: Table, ids: readonly string[]) => Promise<void>> = service('references by name');

export interface AnyFound {
  type: TableName;
  record: AnyRecord;
}
/** Records of whatever type by their ids, as links name them. */
export interface AnyRecords {
  find(ids: readonly string[]): Map<string, AnyFound>;
}
export const anyRecords: Service<AnyRecords> = service('records of any type');

/** Which fields a type's records have, and how its grid shows them. */
export interface Columns {
  getEntityAvailableFields(type: string): string[];
  /** Those of the available fields that are worked out and can't be written. */
  readonlyFields(type: string): readonly string[];

  loadEntityColumnConfig(type: string): ColumnConfig;
  _defaultColumnConfig(type: string): ColumnConfig;
  /** Refuses columns that are no list. */
  saveEntityColumnConfig(type: string, columns: unknown): Promise<ColumnConfig>;

  /** The fields that users added to built-in types. What reads, changes and saves it does so without an `await` between. */
  loadCustomColumnRegistry(): ColumnRegistry;
  saveCustomColumnRegistry(updates: Partial<Record<keyof ColumnRegistry, unknown>>): Promise<ColumnRegistry>;
}
export const columns: Service<Columns> = service('columns');

/** Money, counts and percentages are stored as plain numbers, and declared days as `YYYY-MM-DD`. Every write is put in that form by itself. */
export interface FieldFormats {
  _fieldFormatFor(type: string, field: string): FieldFormat | undefined;
  _fieldFmtNormValueFor(type: string, field: string, value: unknown): unknown;
  /** Changes the record in place; gives the number of values that changed. */
  _fieldFmtNormRec(type: string, record: AnyRecord): number;
  /** Which kind of value a field is read as when it comes in; nothing for a field that takes any text. */
  valueKind(type: string, field: string): ValueKind | undefined;
  /**
   * Reads the amounts and days among fields that somebody typed, apart from those that the record holds already. Gives
   * the fields to store, or the sentence that refuses them: also where the record would lose its name.
   */
  readTyped<Typed extends object>(type: string, typed: Typed, stored?: object | null): Typed | string;
  /** Puts the stored records, of all types or of these, in the form that their fields ask for now. */
  _fieldFmtMigrate(types?: Iterable<string>): Promise<{ rowsFixed: number; valsFixed: number }>;
}
export const fieldFormats: Service<FieldFormats> = service('field formats');

export interface Selection {
  filters?: ColumnFilters;
  /** Leaves the order of the table when absent. */
  sort?: { field: string; dir?: 'asc' | 'desc' };
  most?: number;
}

export interface Rows {
  /**
   * The ids of the records that a grid with these filters and this sort shows, in its order. Reads only the fields
   * named, in steps that never hold the server for long; page it, and take the records by their ids.
   */
  select(type: Table, selection: Selection): Promise<string[]>;
  /**
   * The named fields of every record, in the same way; a field that the record hasn't is absent. As listed, a person
   * without a status of their own has the one that their list shows ("Not enrolled").
   */
  read(type: Table, fields: readonly string[], how?: { isAsListed?: boolean }): Promise<AnyRecord[]>;
}
export const rows: Service<Rows> = service('record rows');

/** What it cost: the receipts filed on a record, added up and written onto it. */
export interface Receipts {
  _zvReceiptsRollup(type: TableName, id: string): Promise<{ total: number; count: number }>;
}
export const receipts: Service<Receipts> = service('receipts');

export interface RecordAddresses {
  /** Where a record is, in one line: at its own street, else at that of a place it names. `refsOnly` passes over its own. */
  _zvRecordAddress(entityType: string, record: object | null, refsOnly?: boolean): string;
}
export const recordAddresses: Service<RecordAddresses> = service('the addresses of records');
