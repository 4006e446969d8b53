import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { ImportEntry, ImportItem, ImportLog, ImportSummary } from '../shared/import-log.ts';
import type { Progress } from '../shared/import-progress.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What the row of a record on file says that is its own to hold, in the words in which it is kept. */
    ownOfRow?(type: Table, stored: AnyRecord, row: Row, app: App): Row;
    /** Records came in from a sheet, and what they name by its name was found. */
    afterImport?(type: Table, ids: readonly string[], app: App): Promise<void>;
  }
}

/** How far the running import is, for the bar that the page shows meanwhile. One runs at a time. */
export interface ImportProgress {
  importStart(total: number): void;
  importTick(done: number): void;
  importEnd(): void;
  importProgress(): Progress;
}
export const importProgress: Service<ImportProgress> = service('import progress');

/** What was imported, and what became of each record. */
export interface ImportLogs {
  /** Adds an entry and drops the oldest beyond a hundred. Gives its id, or an empty text when it could not be kept; never throws. */
  _recordImportLog(entry: ImportEntry): Promise<string>;
  newest(most: number): ImportLog[];
}
export const importLog: Service<ImportLogs> = service('import history');

/** A record as it comes from outside, all texts. */
export type Row = { [field: string]: string };
export interface GivenRows {
  type: Table;
  /** By which a row is found among the records. */
  matchKey: string;
  rows: readonly Row[];
  /** What becomes of a record on file: it takes what the row says, or only what it lacks, or nothing. */
  onFile?: 'update' | 'fill' | 'keep';
  /** Where new records come from whose rows don't say. */
  source?: string;
}
export interface Taken {
  summary: ImportSummary;
  items: ImportItem[];
  /** The record of each row. */
  ids: string[];
}

/** Writes records from outside: each is found among those on file or made, once, however often it comes. */
export interface RecordImports {
  take(given: GivenRows): Promise<Taken>;
}
export const recordImports: Service<RecordImports> = service('imports of records');

export interface AccountRow {
  company?: string;
  companyUrl?: string;
  companyIndustry?: string;
  email?: string;
}
export interface RowSettings {
  /** Where the accounts come from; given to those that don't say. */
  source?: string;
  /** Off where only people at known accounts are wanted. */
  mayCreate: boolean;
  /** Gives a partner for a row that means one, where no company is meant. It is not among the counts. */
  takesPartners?: boolean;
  /** Gives a row that names no company the account on file at its mail domain. */
  placesByMail?: boolean;
  /** The user picked them one by one: their rules take such accounts for new ones, and those of a list for imported. */
  oneByOne?: boolean;
}
export interface RowCounts {
  /** Rows that found an account on file, and those accounts. */
  companiesMatched: number;
  matchedIds: Set<string>;
  /** Accounts on file that got the import's source. */
  sourced: number;
  companiesCreated: number;
  companyIds: Set<string>;
}
export interface RowCompanies {
  /** The row's account, made where it is missing; null for a row that names none. */
  coFor(row: AccountRow): Promise<Company | null>;
  counts: RowCounts;
}
/** Accounts for the rows of a list. */
export interface ListAccounts {
  forRows(settings: RowSettings): Promise<RowCompanies>;
}
export const listAccounts: Service<ListAccounts> = service('accounts of a list');

export interface HubspotClient {
  /** One request with the saved token; it waits and tries again while HubSpot says that it is asked too often. */
  send(path: string, method?: string, body?: object): Promise<Response>;
}
export const hubspotClient: Service<HubspotClient> = service('HubSpot');
