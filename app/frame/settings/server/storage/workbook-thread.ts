import { utils, write } from '@e965/xlsx';
import { answerThread } from '#core/server/thread.ts';

const cell = (value: unknown): unknown => (typeof value === 'object' && value !== null ? JSON.stringify(value) : value);

await answerThread((records: object[]): Uint8Array => {
  const rows = records.map((record) => Object.fromEntries(Object.entries(record).map(([field, value]) => [field, cell(value)])));
  return write(utils.book_new(utils.json_to_sheet(rows), 'Records'), { type: 'buffer', bookType: 'xlsx' }) as Uint8Array;
});
