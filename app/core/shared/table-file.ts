/** A table as its file holds it: the first row names the columns. Rows may be cut to the number asked for. */
export interface TableFile {
  headers: string[];
  rows: string[][];
  /** The rows that the whole file has below its heading. */
  total: number;
}

/** What a choice of such a file offers. */
export const tableFileEndings = '.csv,.tsv,.txt,.xlsx,.xlsm,.xls,.ods,.numbers';
