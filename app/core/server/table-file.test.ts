import { expect, test } from 'vitest';
import { _sheetParse, readTableFile } from './table-file.ts';
import { workbookOf } from './workbook/testing.ts';

test('a text file is read from its first line that holds anything, and counted to its end', async () => {
  const bytes = Buffer.from(`\r\n,\r\nName,City\r\n${'Harlow,Bath\r\n,\r\n'.repeat(3000)}`);
  expect(JSON.parse(Buffer.from(await readTableFile(bytes, 'book.CSV', 2)).toString())).toEqual({
    headers: ['Name', 'City'],
    rows: [
      ['Harlow', 'Bath'],
      ['', ''],
    ],
    above: 2,
    total: 3000,
  });
  expect((await _sheetParse(bytes, 'book.csv')).rows).toHaveLength(5000);
  expect(await _sheetParse(Buffer.from('\n,\n'), 'empty.csv')).toEqual({ headers: [], rows: [], above: 0, total: 0 });
});

test('whose a report is stands at its end, and is none of its rows; a name that was added there is one', async () => {
  const report = 'Account,City\nHarlow,Astoria\nMarsvik,Ilwaco\n\n';
  const footer =
    '"Accounts in Oregon"\n"Copyright (c) 2000-2026 A Maker, inc. All rights reserved."\n"Confidential Information - Do Not Distribute"\n';
  expect(await _sheetParse(Buffer.from(report + footer), 'report.csv')).toMatchObject({
    total: 2,
    rows: [
      ['Harlow', 'Astoria'],
      ['Marsvik', 'Ilwaco'],
    ],
  });
  expect(await _sheetParse(Buffer.from(`${report}Tarn Ice\n`), 'report.csv')).toMatchObject({ total: 3 });
});

test('a title and the names of groups stand above the heading', async () => {
  const heading = ['First name', 'Last name', 'City', 'E-mail'];
  const people = [['Ann', 'Tern', 'Bath', 'ann@tern.example']];
  const titled = workbookOf({ One: [['Customers 2026'], [], ['Person', '', 'Place'], heading, ...people] });
  expect(await _sheetParse(titled, 'book.xlsx')).toEqual({ headers: heading, rows: people, above: 4, total: 1 });
  const german = Buffer.from('Kunden 2026\n\nName;Ort;Land\nTern;Bonn;DE\nGull;Köln;DE');
  expect(await _sheetParse(german, 'book.csv')).toMatchObject({ headers: ['Name', 'Ort', 'Land'], above: 3, total: 2 });
  const list = Buffer.from('Company\nHarlow\nMarsvik,a friend,of Ann\nTern\nOslin');
  expect(await _sheetParse(list, 'book.csv')).toMatchObject({ headers: ['Company'], total: 4 });
  const unquoted = Buffer.from('Company,City\nTern, Gull, Ltd, Bath\nOslin, Marsh, Ltd, Bath\nHarlow, Orme, Ltd, Bath');
  expect(await _sheetParse(unquoted, 'book.csv')).toMatchObject({ headers: ['Company', 'City'], total: 3 });
});

test('what is merged over several rows stands in each of them', async () => {
  const rows = [['Name', 'Firm'], ['Ann', 'Tern'], ['Bo'], [], ['Cy', 'Gull']];
  const book = workbookOf({ One: rows }, { bookType: 'xlsx' }, ['B2:B4']);
  expect((await _sheetParse(book, 'book.xlsx')).rows).toEqual([['Ann', 'Tern'], ['Bo', 'Tern'], [], ['Cy', 'Gull']]);
});

test('a cover, a hidden sheet and how to fill in the list are passed over for the rows, and other rows are named', async () => {
  const rows = [
    ['Company', 'City'],
    ['Tern', 'Bath'],
  ];
  const guide = [['How to fill in this list'], ['Write one company a line.'], ['Leave the first line as it is.']];
  const book = workbookOf(
    { Words: [['Status'], ['Open'], ['Won']], Guide: guide, Accounts: rows, Lost: rows },
    { bookType: 'xlsx' },
    [],
    ['Words'],
  );
  const names = workbookOf({
    Names: [['Company'], ['The Tern Cold Storage Company Inc.'], ['Gull Inc.'], ['Orme Co.'], ['Harlow Ltd.']],
    Rest: rows,
  });
  expect(await _sheetParse(names, 'book.xlsx')).toMatchObject({ headers: ['Company'], total: 4, otherSheets: ['Rest'] });
  expect(await _sheetParse(book, 'book.xlsx')).toMatchObject({
    headers: ['Company', 'City'],
    total: 1,
    sheet: 'Accounts',
    otherSheets: ['Lost'],
  });
});

test('links that are all called alike give their addresses', async () => {
  const link = (name: string): object => ({ t: 's', v: 'Profile', l: { Target: `https://${name}.example` } });
  const book = workbookOf({
    One: [
      ['Company', 'Web'],
      ['Tern', link('tern')],
      ['Gull', link('gull')],
    ],
  });
  expect(await _sheetParse(book, 'book.xlsx')).toMatchObject({
    rows: [
      ['Tern', 'https://tern.example'],
      ['Gull', 'https://gull.example'],
    ],
  });
});

test.each([
  [
    'sums below the rows and below each group',
    'Firm,City,Sales\nTern,Bath,1\n,Wells,2\nTern Total,,3\nTotal Ice,Bath,4\n\nGrand Total,Count,"$1,007.00"',
    'book.csv',
    3,
  ],
  ['a list that begins with its first row', 'Ann Lee,ann@tern.example\nBo Lund,bo@gull.example', 'book.csv', 2],
  ['rows of text that are called a workbook', 'Firm\tCity\r\nTern\tBath', 'export.xls', 1],
])('%s are read as people mean them', async (_, text, name, total) => {
  expect(await _sheetParse(Buffer.from(text), name)).toMatchObject({ total });
});

test('a workbook gives its first sheet; what is neither is refused with a sentence', async () => {
  const book = workbookOf({ One: [['Name'], [null, 7]], Two: [['Other']] });
  expect(await _sheetParse(book, 'book.xlsx')).toEqual({ headers: ['Name'], rows: [['', '7']], above: 1, total: 1 });
  await expect(_sheetParse(Buffer.from('%PDF-1.7'), 'offer.pdf')).rejects.toThrow(
    '“offer.pdf” is no table that can be read here. Save it as .xlsx or .csv and choose it again.',
  );
});
