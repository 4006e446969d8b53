import { utils, write, type WritingOptions } from '@e965/xlsx';

/** The file of a workbook that holds these rows, by the names of its sheets. */
export function workbookOf(sheets: { [name: string]: unknown[][] }, options: WritingOptions = { bookType: 'xlsx' }): Buffer {
  const book = utils.book_new();
  for (const [name, rows] of Object.entries(sheets)) utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name);
  return write(book, { ...options, type: 'buffer' });
}
