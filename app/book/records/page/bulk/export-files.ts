import type { AsyncZippable } from 'fflate';
import { workbookFiles, type Sheet } from '../../shared/sheet-files.ts';

/** An Excel workbook with a sheet for each list. */
export async function toWorkbook(sheets: Sheet[]): Promise<Uint8Array<ArrayBuffer>> {
  const { strToU8, zip } = await import('fflate');
  const bytes: AsyncZippable = Object.fromEntries(Object.entries(workbookFiles(sheets)).map(([path, text]) => [path, strToU8(text)]));
  return new Promise((done, failed) => zip(bytes, { level: 6 }, (error, data) => (error ? failed(error) : done(data))));
}
