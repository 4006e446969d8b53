import { utils, write } from '@e965/xlsx';
import { longestCell } from '#book/records/shared/sheet-files.ts';
import { answerThread } from '#core/server/thread.ts';

function cell(value: unknown): unknown {
  const written = typeof value === 'object' && value !== null ? JSON.stringify(value) : value;
  // Cut short, it would be read back as less than it was.
  if (typeof written === 'string' && written.length > longestCell)
    throw new Error(
      `A workbook takes ${longestCell.toLocaleString('en')} characters in a cell, and one of your texts is longer. Choose json.`,
    );
  return written;
}

await answerThread((records: object[]): Uint8Array => {
  const rows = records.map((record) => Object.fromEntries(Object.entries(record).map(([field, value]) => [field, cell(value)])));
  return write(utils.book_new(utils.json_to_sheet(rows), 'Records'), { type: 'buffer', bookType: 'xlsx' }) as Uint8Array;
});
