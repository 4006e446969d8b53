/** A table as its file holds it, with the row that names the columns. Rows may be cut to the number asked for. */
export interface TableFile {
  headers: string[];
  rows: string[][];
  /** The lines of the file above those rows: a title, blank ones, the heading. */
  above: number;
  /** The rows that the whole file has below its heading. */
  total: number;
  /** Of a workbook with several sheets of rows: the one that was read, and the others. */
  sheet?: string;
  otherSheets?: string[];
}

const holdsText = (row: readonly unknown[]): boolean => row.some((cell) => String(cell ?? '').trim());

/** How many rows of the file a table that was cut lacks; blank ones count in neither. */
export function rowsLeftOut({ rows, total }: Pick<TableFile, 'rows' | 'total'>): number {
  return total - rows.filter(holdsText).length;
}

const isFigure = (cell: string): boolean => /^[\d$€£,. %()-]+$/.test(cell);
const sumWord = /^(?:(?:grand |sub)?totals?|total général|(?:gesamt)?(?:summe|ergebnis)|gesamt|count|anzahl):?$/i;

/** Whether a row adds others up, and is no record; one that is called Total has more to say than figures. "Harlow Total" adds up the rows of Harlow. */
export function isSum(row: readonly string[] = [], above: readonly string[] = []): boolean {
  const cells = row.map((cell = '', at) => {
    const group = above[at]?.trim();
    return group && [`${group} Total`, `Total ${group}`, `${group} Ergebnis`].includes(cell.trim()) ? 'Total' : cell.trim();
  });
  const filled = cells.filter(Boolean);
  return filled.some((cell) => sumWord.test(cell)) && filled.every((cell) => sumWord.test(cell) || isFigure(cell));
}

/** What a choice of such a file offers. */
export const tableFileEndings = '.csv,.tsv,.txt,.xlsx,.xlsm,.xls,.ods,.numbers';
