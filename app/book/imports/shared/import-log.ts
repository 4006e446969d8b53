import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export type Outcome = 'created' | 'updated' | 'duplicate' | 'failed';

/** What an import did with one record of its source. */
export interface ImportItem {
  outcome: Outcome;
  name?: string;
  /** `email` for a message. */
  entityType?: string;
  /** The record that it made or changed. */
  id?: string;
  /** For a duplicate, the record on file and what they share. */
  matchedId?: string;
  matchedName?: string;
  via?: string;
  /** For a failure, why. */
  error?: string;
  /** The company or sender that a new record was filed under. */
  domain?: string;
}
export type ImportSummary = { [Key in Outcome | 'total']: number };

/** How many records an import made, changed, knew already and failed on. */
export function summaryOf(items: readonly ImportItem[]): ImportSummary {
  const summary: ImportSummary = { created: 0, updated: 0, duplicate: 0, failed: 0, total: items.length };
  for (const { outcome } of items) summary[outcome] += 1;
  return summary;
}

export interface ImportEntry {
  /** `upload` for a spreadsheet, `list`, `eml`, … */
  kind?: string;
  source?: string;
  /** The entry's title. */
  label?: string;
  entityType?: string;
  summary?: Partial<ImportSummary>;
  items?: ImportItem[];
}
export interface ImportLog extends BaseRecord, ImportEntry {
  at: string;
  /** What imports from another CRM count, in place of a summary. */
  counts?: { [what: string]: number };
  entity?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    import_log: ImportLog;
  }
}

/** The newest first. */
export const importLogs: Route<{ limit?: number }, { ok: true; logs: ImportLog[] }> = route('GET', '/api/import-logs');
export const addImportLog: Route<ImportEntry, { ok: true; id: string }> = route('POST', '/api/import-log');
