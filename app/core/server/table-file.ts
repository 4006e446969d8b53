import { mostRows, type Table } from './csv.ts';
import type { TableJob } from './table-file-thread.ts';
import { inThread } from './thread.ts';

/** A table as its file holds it, cut to the rows asked for. */
export interface TableFile extends Table {
  /** The rows that the whole file has below its heading. */
  total: number;
}

/**
 * Reads the first sheet of a workbook, or a text file of rows, in a thread of its own. Gives the JSON text of a
 * `TableFile`, which a window can be sent as it is. Throws a sentence for any other file.
 */
export function readTableFile(bytes: Uint8Array, name: string, most: number = mostRows): Promise<Uint8Array> {
  return inThread<TableJob, Uint8Array>(new URL('./table-file-thread.ts', import.meta.url), { bytes, name, most });
}

export async function _sheetParse(bytes: Uint8Array, name: string): Promise<Table> {
  const { headers, rows } = JSON.parse(new TextDecoder().decode(await readTableFile(bytes, name))) as TableFile;
  return { headers, rows };
}
