// A table of people, companies and dated notes that somebody hands over in one piece.
import { counted } from '#core/shared/counted.ts';

const MAX_COLS = 40;
const MAX_ROWS = 500;
const MAX_CELL = 8000;
const mostHeader = 80;

export interface ToolTable {
  headers: string[];
  /** Exactly one cell for each header. */
  rows: string[][];
  /** How many rows were left out because there were too many. */
  cut: number;
}

const asText = (cell: unknown): string =>
  cell === null || cell === undefined ? '' : typeof cell === 'object' ? JSON.stringify(cell) : String(cell);

/** The table in what an assistant handed over, whose rows are lists of cells or objects by header; null without anything in it. */
export function toolTable(input: { headers?: unknown; rows?: unknown } | null | undefined): ToolTable | null {
  const { headers: given, rows } = input ?? {};
  if (!Array.isArray(given) || !Array.isArray(rows)) return null;
  const keys = given.slice(0, MAX_COLS).map(asText);
  const headers = keys.map((header) => header.trim().slice(0, mostHeader));
  if (!headers.some(Boolean)) return null;
  const read = rows.slice(0, MAX_ROWS).flatMap((row: unknown) => {
    if (!row || typeof row !== 'object') return [];
    const cells = keys.map((key, at) => asText(Array.isArray(row) ? row[at] : (row as { [key: string]: unknown })[key]).slice(0, MAX_CELL));
    return cells.some((cell) => cell.trim()) ? [cells] : [];
  });
  return read.length ? { headers, rows: read, cut: Math.max(0, rows.length - MAX_ROWS) } : null;
}

const counters = {
  companiesCreated: ['company created', 'companies created'],
  contactsCreated: ['person added', 'people added'],
  contactsUpdated: ['person updated', 'people updated'],
  contactsUnchanged: ['person already there', 'people already there'],
  notesAdded: ['note added', 'notes added'],
  notesSkipped: ['note already there', 'notes already there'],
  notesBadDate: ['note left out because its date could not be read', 'notes left out because their dates could not be read'],
  skippedNoAccount: ['row left out (not at an existing company)', 'rows left out (not at existing companies)'],
} as const;
export type ListCounts = Record<keyof typeof counters, number>;
export type ListOutcome = ({ ok: true; unread?: string[] } & Partial<ListCounts>) | { ok: false; error?: string };

/** What became of an import, in a sentence for the assistant. */
export function toolResult(outcome: ListOutcome | null | undefined, cut = 0): string {
  if (!outcome?.ok) return `The import did not run: ${outcome?.error || 'no answer from zovira'}.`;
  const parts = Object.entries(counters).flatMap(([key, [one, many]]) => {
    const count = outcome[key as keyof ListCounts] ?? 0;
    return count > 0 ? counted(count, one, many) : [];
  });
  const { unread = [] } = outcome;
  const told = parts.length ? `✓ Imported: ${parts.join(', ')}.` : 'Nothing new: every row was already in zovira.';
  const said = unread.length ? `${told} Columns that zovira did not read: ${unread.join(', ')}.` : told;
  return cut > 0 ? `${said} ${cut} rows beyond the first ${MAX_ROWS} were not read: send them in another call.` : said;
}

/** Stands for a line break within a cell, where a line break would end the row. */
const HOLD = '\u2028';

/** A text copied from a spreadsheet, such that a line break or a tab within a quoted cell ends neither row nor cell. */
export function foldQuoted(text: string): string {
  const plain = text.replace(/\r\n?/g, '\n');
  if (!plain.includes('"') || !plain.includes('\t')) return plain;
  let isQuoted = false;
  let folded = '';
  for (let at = 0; at < plain.length; at += 1) {
    const [before, here, next] = [plain[at - 1] ?? '\n', plain[at]!, plain[at + 1] ?? '\n'];
    if (here !== '"') folded += isQuoted && here === '\n' ? HOLD : isQuoted && here === '\t' ? ' ' : here;
    else {
      folded += here;
      if (isQuoted && next === '"') folded += plain[(at += 1)];
      else if (isQuoted ? /[\t\n]/.test(next) : /[\t\n]/.test(before)) isQuoted = !isQuoted;
    }
  }
  return isQuoted ? plain : folded;
}

/** The same text as a table, its first line being the headers. */
export function pastedTable(text: string): { headers: string[]; rows: string[][] } {
  const cellOf = (cell: string): string => (/^".*"$/s.test(cell) ? cell.slice(1, -1).replaceAll('""', '"') : cell).replaceAll(HOLD, '\n');
  const lines = foldQuoted(text)
    .split('\n')
    .filter((line) => line.trim());
  const [headers = [], ...rows] = lines.map((line) => line.split('\t').map(cellOf));
  return { headers, rows };
}
