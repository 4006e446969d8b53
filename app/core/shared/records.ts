/** What every record carries once it is stored. */
export interface BaseRecord {
  id: string;
  createdAt?: string;
  createdByInstallId?: string;
  createdBy?: string;
  updatedAt?: string;
  updatedByInstallId?: string;
  /** The install a record came from, when a colleague shared it. */
  syncedFromInstall?: string;
}

/** The record types that the code knows; each feature adds its own where it defines them. */
export interface RecordTypes {}
export type RecordType = keyof RecordTypes & string;

/** A record whose fields are known only at run time: types that users define, routes that serve every type. */
export type AnyRecord = BaseRecord & { [field: string]: unknown };

declare const checked: unique symbol;
/** The checked name of a record type that came from outside; `tableName` makes it. */
export type TableName = string & { readonly [checked]: true };

export type Table = RecordType | TableName;
export type RecordOf<Type extends Table> = Type extends RecordType ? RecordTypes[Type] : AnyRecord;

/** SQLite keeps some names for itself, and objects by type have a `constructor` of their own. */
export function isTableName(text: string): text is TableName {
  return /^(?!sqlite_|constructor$)[a-z][a-z0-9_]*$/.test(text);
}

/** The only way from a text to a table: nothing else is ever placed into a statement. */
export function tableName(text: string): TableName {
  if (!isTableName(text)) throw new Error(`Invalid entity type name: ${text} (lowercase letters, numbers, underscores only)`);
  return text;
}

/** Stands among the tables that changed when records were linked or parted: no card may miss who is on a list. */
export const linksChanged = 'record_link';

/** A new record's id: what its type's ids begin with, and random hex digits. */
export function newId(prefix: string, bytes = 4): string {
  return prefix + Array.from(crypto.getRandomValues(new Uint8Array(bytes)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
