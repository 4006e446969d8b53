import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { _sheetParse, readTableFile } from './table-file.ts';

test('a text file is read from its first line that holds anything, and counted to its end', async () => {
  const bytes = Buffer.from(`\r\n,\r\nName,City\r\n${'Harlow,Bath\r\n,\r\n'.repeat(3000)}`);
  expect(JSON.parse(Buffer.from(await readTableFile(bytes, 'book.CSV', 2)).toString())).toEqual({
    headers: ['Name', 'City'],
    rows: [
      ['Harlow', 'Bath'],
      ['', ''],
    ],
    total: 3000,
  });
  expect((await _sheetParse(bytes, 'book.csv')).rows).toHaveLength(5000);
  expect(await _sheetParse(Buffer.from('\n,\n'), 'empty.csv')).toEqual({ headers: [], rows: [] });
});

test('a workbook gives its first sheet; what is neither is refused with a sentence', async () => {
  const cells = (text: string): string =>
    `<worksheet><sheetData><row><c r="A1" t="inlineStr"><is><t>${text}</t></is></c></row><row><c r="B2"><v>7</v></c></row></sheetData></worksheet>`;
  const book = zipSync({
    'xl/workbook.xml': strToU8('<workbook><sheets><sheet name="One" r:id="a"/><sheet name="Two" r:id="b"/></sheets></workbook>'),
    'xl/_rels/workbook.xml.rels': strToU8(
      '<Relationships><Relationship Id="a" Target="one.xml"/><Relationship Id="b" Target="two.xml"/></Relationships>',
    ),
    'xl/one.xml': strToU8(cells('Name')),
    'xl/two.xml': strToU8(cells('Other')),
  });
  expect(await _sheetParse(book, 'book.xlsx')).toEqual({ headers: ['Name'], rows: [['', '7']] });
  await expect(_sheetParse(Buffer.from('%PDF-1.7'), 'offer.pdf')).rejects.toThrow(
    '“offer.pdf” is no table that can be read here. Save it as .xlsx or .csv and choose it again.',
  );
});
