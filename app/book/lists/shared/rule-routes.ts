import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Done } from '#book/records/shared/record-routes.ts';
import type { CsvMark } from '#book/records/shared/sheet-files.ts';
import type { ListRules } from './list.ts';
import type { MatchedRecord } from './list-rules.ts';
import type { ListPlace } from './list-routes.ts';

/** The fields that a condition may look at. */
export const listFields: Route<{ entityType: string }, Done & { fields: string[] }> = route('GET', '/api/list-fields');
export const saveListRules: Route<ListPlace & { rules: ListRules }, Done> = route('POST', '/api/list-rules');
/** What the rules match now. */
export const evaluateList: Route<ListPlace, Done & { count: number; matched: MatchedRecord[] }> = route('GET', '/api/list-evaluate');
/** Puts what the rules match on the list; `added` counts those that are new there. */
export const syncList: Route<ListPlace, Done & { added: number; total: number }> = route('POST', '/api/list-sync');

/** A list as another install can take it in. */
export interface ListBundle {
  name: string;
  accounts: Partial<AnyRecord>[];
}
export interface ListFile {
  dataB64: string;
  /** The accounts in it. */
  count: number;
  mime: string;
  filename: string;
}
/** A file where a format is asked for, else the bundle. */
export const exportList: Route<
  ListPlace & { format?: 'xlsx' | 'csv'; mark?: CsvMark },
  Done & Partial<ListFile> & { bundle?: ListBundle }
> = route('GET', '/api/list-export');

export interface ListImport extends Done {
  listId: string;
  created: number;
  matched: number;
  failed: number;
  items: { name: string; outcome: 'created' | 'matched' | 'failed'; id?: string; error?: string }[];
}
export const importList: Route<{ bundle: ListBundle }, ListImport> = route('POST', '/api/list-import');
