import { route, type Route } from '#core/shared/route.ts';
import type { ListCounts } from './list-table.ts';

export interface ListImport {
  headers: string[];
  rows: string[][];
  /** Leaves out who is not at an account on file. */
  existingOnly?: boolean;
}
/** Brings a list of people, companies and dated notes in; what is on file keeps its values. `unread` names the columns that were left out. */
export const importList: Route<ListImport, { ok: true; unread: string[] } & ListCounts> = route('POST', '/api/import-list');
