import { html, type Html } from '#core/page/html.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { definitionOf } from './destinations.ts';
import type { SheetRow } from './state.ts';

/** One column of the file as the map has it. */
export interface Mapped {
  field: string;
  /** Its cell in a row, as text. */
  of(row: SheetRow): string;
}

const shown = 3;

/** What is wrong with the cells of a row, for one who can mend it in the file. */
function wrongIn(row: SheetRow, columns: readonly Mapped[], type: string): string | undefined {
  const { matchKey } = definitionOf(type);
  const cells = columns.map(({ field, of }) => ({ field, text: of(row).trim() }));
  if (cells.every(({ text }) => !text)) return undefined;
  const bad = cells.find(({ field, text }) => field === 'email' && text && !isFullAddress(text));
  if (bad) return `“${bad.text}” is no e-mail address`;
  const key = cells.filter(({ field }) => field === matchKey);
  return key.length && key.every(({ text }) => !text) ? `${labelOf(matchKey)} is empty` : undefined;
}

/** The rows that will come in worse than their owner thinks, by their number in the file. */
export function rowProblems(rows: readonly SheetRow[], columns: readonly Mapped[], type: string): Html | '' {
  const found = rows.flatMap((row, at) => {
    const wrong = wrongIn(row, columns, type);
    return wrong ? [`Row ${at + 2}: ${wrong}`] : [];
  });
  const more = found.length - shown;
  return found.length
    ? html`<span title="${found.slice(0, 40).join('\n')}">${found.slice(0, shown).join(' · ')}${more > 0 && ` · and ${more.toLocaleString()} more`}</span>`
    : '';
}
