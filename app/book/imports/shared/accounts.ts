import { route, type Route } from '#core/shared/route.ts';

export type AccountStatus = 'known' | 'near' | 'duplicate' | 'new';
/** A row of a sheet as the import would take it. */
export interface PreviewRow {
  /** Its number in the sheet, from 1. */
  row: number;
  name: string;
  web: string;
  status: AccountStatus;
  /** The account on file that it is, or that has a close name. */
  account?: string;
  accountId?: string;
  accountType?: 'company' | 'partner';
  /** The fields that the row would fill there. */
  changes: number;
}
export interface AccountsPreview {
  ok: true;
  sheet: number;
  sheets: string[];
  /** The columns, with the field that each goes to. */
  columns: { header: string; key: string; custom: boolean }[];
  rows: PreviewRow[];
  counts: { known: number; nearMatched: number; new: number };
}
/** Reads a spreadsheet among the documents as a list of accounts. */
export const accountsPreview: Route<{ id: string; sheet?: string }, AccountsPreview> = route('GET', '/api/documents/:id/accounts-preview');

export interface AccountsImport {
  id: string;
  sheet?: number;
  /** By column, the field of the account that it goes to. */
  mapping: { [header: string]: string };
  createNew?: boolean;
  updateExisting?: boolean;
  /** Also replaces what an account holds. */
  overwrite?: boolean;
}
export interface AccountsImported {
  created: number;
  updated: number;
  fieldsSet: number;
  /** The cells that hold no amount or day that can be told for sure, and were left out. */
  unread?: number;
}
export const accountsImport: Route<AccountsImport, { ok: true } & AccountsImported> = route('POST', '/api/documents/:id/accounts-import');
