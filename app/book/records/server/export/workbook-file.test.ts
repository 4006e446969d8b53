import { read, utils } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { workbookFile } from './workbook-file.ts';

test('a workbook holds numbers and days that can be worked with, and times as this computer’s clock showed them', async () => {
  const noon = new Date(2026, 2, 1, 12, 30);
  const rows = [['Müller', 1250.5, '2026-03-01', noon.toISOString(), '01067', '2026-02-30']];
  const bytes = await workbookFile({ name: 'Kunden', headings: ['Name', 'Revenue', 'Since', 'Created at', 'ZIP', 'Odd'], rows });
  const { Sheets, SheetNames } = read(bytes, { cellDates: true, UTC: false });
  const [, row] = utils.sheet_to_json<unknown[]>(Sheets[SheetNames[0]!]!, { header: 1 });
  expect(row).toEqual(['Müller', 1250.5, new Date(2026, 2, 1), noon, '01067', '2026-02-30']);
});
