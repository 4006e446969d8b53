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

/** What a choice of such a file offers. */
export const tableFileEndings = '.csv,.tsv,.txt,.xlsx,.xlsm,.xls,.ods,.numbers';
