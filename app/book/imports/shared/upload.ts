import type { TableName } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { TableFile } from '#core/shared/table-file.ts';
import type { ImportSummary } from './import-log.ts';
import type { Doubt } from './read-rows.ts';

/** Takes the file as the request's body; `whole` gives all its rows and not just the first five thousand. */
export const readTable: Route<{ name: string; whole?: 1 }, TableFile> = route('POST', '/api/table-file');

export interface Upload {
  type: TableName;
  /** What the history names it by: the file. */
  source: string;
  /** The number of records that the body brings, each as JSON on a line of its own. */
  total: number;
  /** Records on file keep what they say, and take only what they lack. */
  fill?: 1 | undefined;
}
export interface Uploaded {
  ok: true;
  summary: ImportSummary;
  /** The entry in the import history. */
  logId: string;
  /** How many rows were left out for want of a name, how many cells as unreadable, and how many dates may mean another day. */
  doubts?: { [Kind in Doubt['kind']]?: number };
  /** How many of the people name a company that is not on file. */
  withoutAccount?: number;
}
export const saveUpload: Route<Upload, Uploaded> = route('POST', '/api/save-upload');
