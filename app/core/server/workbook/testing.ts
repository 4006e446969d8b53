import { utils, write, type WritingOptions } from '@e965/xlsx';

/** The file of a workbook that holds these rows, by the names of its sheets; `merged` names ranges such as `B2:B4`. */
export function workbookOf(
  sheets: { [name: string]: unknown[][] },
  options: WritingOptions = { bookType: 'xlsx' },
  merged: readonly string[] = [],
  hidden: readonly string[] = [],
): Buffer {
  const book = utils.book_new();
  for (const [name, rows] of Object.entries(sheets)) {
    const sheet = utils.aoa_to_sheet(rows);
    if (merged.length) sheet['!merges'] = merged.map((range) => utils.decode_range(range));
    utils.book_append_sheet(book, sheet, name);
  }
  book.Workbook = { Sheets: book.SheetNames.map((name) => ({ name, Hidden: hidden.includes(name) ? 1 : 0 })) };
  return write(book, { ...options, type: 'buffer' });
}
