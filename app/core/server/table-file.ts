import type { TableFile } from '#core/shared/table-file.ts';
import { mostRows } from './csv.ts';
import type { TableJob } from './table-file-thread.ts';
import { inThread } from './thread.ts';
import { workbookLimits } from './workbook/workbook.ts';

/**
 * Reads the first sheet of a workbook, or a text file of rows, in a thread of its own. Gives the JSON text of a
 * `TableFile`, which a window can be sent as it is. Throws a sentence for any other file.
 */
export function readTableFile(bytes: Uint8Array, name: string, most: number = mostRows): Promise<Uint8Array> {
  return inThread<TableJob, Uint8Array>(new URL('./table-file-thread.ts', import.meta.url), { bytes, name, most }, workbookLimits);
}

/** The first rows of a table; `total` tells how many the file has. */
export async function _sheetParse(bytes: Uint8Array, name: string): Promise<TableFile> {
  return JSON.parse(new TextDecoder().decode(await readTableFile(bytes, name))) as TableFile;
}
