import { html, type Html } from '#core/page/html.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { valueKindOf } from '#book/records/shared/typed-field.ts';
import { rowReader } from '../../shared/read-rows.ts';
import { definitionOf } from './destinations.ts';
import { inFile, upload, type SheetRow } from './state.ts';

/** One column of the file as the map has it. */
export interface Mapped {
  field: string;
  /** Its cell in a row, as text. */
  of(row: SheetRow): string;
}

const shown = 3;

/** A row as a record; of two columns with one field the later counts. */
export function recordOf(row: SheetRow, columns: readonly Mapped[]): { [field: string]: string } {
  return Object.fromEntries(columns.map(({ field, of }) => [field, of(row).trim()]).filter(([, text]) => text));
}

/** The rows that will come in worse than their owner thinks, by their number in the file. */
export function rowProblems(rows: readonly SheetRow[], columns: readonly Mapped[], type: string): Html | '' {
  const { matchKey } = definitionOf(type);
  const declared = upload._uploadCustomDefs[type]?.fieldTypes ?? {};
  const records = rows.map((row) => recordOf(row, columns));
  const read = rowReader(records, { type, matchKey, kindOf: (field) => valueKindOf(field, declared[field]) });
  const hasKey = columns.some(({ field }) => field === matchKey);
  const wrongIn = (record: { [field: string]: string }): string | false => {
    const [doubt] = read(record).doubts;
    if (doubt) return doubt.sentence;
    if (record['email'] && !isFullAddress(record['email'])) return `“${record['email']}” is no e-mail address`;
    return hasKey && !record[matchKey] && `${labelOf(matchKey)} is empty`;
  };
  const found = records.flatMap((record, at) => {
    const wrong = Object.keys(record).length > 0 && wrongIn(record);
    return wrong ? [`Row ${at + inFile.above + 1}: ${wrong}`] : [];
  });
  const more = found.length - shown;
  return found.length
    ? html`<span title="${found.slice(0, 40).join('\n')}">${found.slice(0, shown).join(' · ')}${more > 0 && ` · and ${more.toLocaleString()} more`}</span>`
    : '';
}
