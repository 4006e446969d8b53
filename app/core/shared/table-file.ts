/** A table as its file holds it: the first row names the columns. Rows may be cut to the number asked for. */
export interface TableFile {
  headers: string[];
  rows: string[][];
  /** The rows that the whole file has below its heading. */
  total: number;
}
