import { html, type Html } from '#core/page/html.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { valueKindOf } from '#book/records/shared/typed-field.ts';
import { identityOf } from '../../shared/identity.ts';
import { rowReader, saysNothing } from '../../shared/read-rows.ts';
import { definitionOf } from './destinations.ts';
import { inFile, upload, type SheetRow } from './state.ts';

type Row = { [field: string]: string };

/** One column of the file as the map has it. */
export interface Mapped {
  field: string;
  /** Its cell in a row, as text. */
  of(row: SheetRow): string;
}

const shown = 3;

/** A row as a record; of two columns with one field the later counts. */
export function recordOf(row: SheetRow, columns: readonly Mapped[]): Row {
  return Object.fromEntries(columns.map(({ field, of }) => [field, of(row).trim()]).filter(([, text]) => text));
}

/** Tells of a row whether an earlier one is of the same record and says something else there, which is lost. */
function lossReader(type: string, matchKey: string): (record: Row, row: number) => string | false {
  const { asked, isVague, mayMean } = identityOf(type, matchKey);
  const seen = new Map<string, { record: Row; row: number }>();
  return (record, row) => {
    const [key = ''] = isVague ? [] : asked(record);
    const before = seen.get(key);
    if (key) seen.set(key, { record, row });
    if (!before || mayMean?.(record, before.record) === false) return false;
    const isLoss = Object.entries(record).some(([field, text]) => before.record[field] && before.record[field] !== text);
    return isLoss && `“${displayName(type, record)}” stands in row ${before.row} with other values, and the later ones count`;
  };
}

/** The rows that will come in worse than their owner thinks, by their number in the file. */
export function rowProblems(rows: readonly SheetRow[], columns: readonly Mapped[], type: string): Html | '' {
  const { matchKey } = definitionOf(type);
  const declared = upload._uploadCustomDefs[type]?.fieldTypes ?? {};
  const filled = (record: Row): Row => Object.fromEntries(Object.entries(record).filter(([, text]) => !saysNothing(text)));
  const records = rows.map((row) => filled(recordOf(row, columns)));
  const read = rowReader(records, { type, matchKey, kindOf: (field) => valueKindOf(field, declared[field]) });
  const hasKey = columns.some(({ field }) => field === matchKey);
  const lossIn = lossReader(type, matchKey);
  const wrongIn = (record: Row, row: number): string | false => {
    const loss = lossIn(record, row);
    const [doubt] = read(record).doubts;
    if (doubt) return doubt.sentence;
    if (record['email'] && !isFullAddress(record['email'])) return `“${record['email']}” is no email address`;
    return loss || (hasKey && !record[matchKey] && `${labelOf(matchKey)} is empty`);
  };
  const found = records.flatMap((record, at) => {
    const row = at + inFile.above + 1;
    const wrong = Object.keys(record).length > 0 && wrongIn(record, row);
    return wrong ? [`Row ${row}: ${wrong}`] : [];
  });
  const more = found.length - shown;
  return found.length
    ? html`<span title="${found.slice(0, 40).join('\n')}">${found.slice(0, shown).join(' · ')}${more > 0 && ` · and ${more.toLocaleString()} more`}</span>`
    : '';
}
