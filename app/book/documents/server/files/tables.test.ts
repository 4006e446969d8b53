import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { workbookOf } from '#core/server/workbook/testing.ts';
import { features } from '#features.server.ts';
import { orgShelf } from '../../shared/document.ts';
import { documentRoster } from '../../shared/roster.ts';
import { documentFiling } from '../door.ts';
import { _ftHtmlTables, _ftTablesFromFile } from './tables.ts';

let app: TestApp;
beforeAll(async () => void (app = await startTestApp(features)));
afterAll(() => app.close());

const file = (filename: string, bytes: string | Buffer) =>
  app.use(documentFiling).file({ ...orgShelf, filename, mimeType: '' }, Buffer.from(bytes));
const tables = async (filename: string, bytes: string | Buffer, sheet?: string) =>
  _ftTablesFromFile((await file(filename, bytes)).absPath!, sheet).catch((error: Error) => error.message);

test('a report’s layout is no table, and a header printed twice is one', () => {
  const html = `<table role='presentation'><tr><td>Logo<table><tr><th>A &amp; B</th></tr><tr><td>A & B</td></tr><tr><td> 1 </td></tr></table></td></tr></table>`;
  expect(_ftHtmlTables(html)).toEqual([{ header: ['A & B'], rows: [['1']] }]);
});

test('a file gives its tables, or a sentence', async () => {
  expect(await tables('a.json', '{"records":[{"a":1},{"b":null}]}')).toEqual([
    {
      header: ['a', 'b'],
      rows: [
        ['1', ''],
        ['', ''],
      ],
    },
  ]);
  expect(await tables('a.xlsx', workbookOf({ One: [['x']], Summary: [['y']] }), 'SUMMARY')).toMatchObject([
    { header: ['y'], sheets: ['One', 'Summary'] },
  ]);
  expect([await tables('b.json', '[1]'), await tables('a.zip', '')]).toEqual([
    'that .json file is a list, but not of objects with fields',
    'there is no table reader for .zip files',
  ]);
});

test('a sheet’s people are found by their address, or by their name at their company', async () => {
  await app.store.put('company', { id: 'co-1', companyName: 'Varden Inc.' });
  await app.store.put('contact', { id: 'ct-1', firstName: 'Dana', lastName: 'Ruiz', email: 'dana@varden.example', companyId: 'co-1' });
  const { id } = await file(
    'Roster.csv',
    'Fair 2026,,\nName,Company,E-mail\nBen Orr,,dana@varden.example\nD R,,DANA@varden.example\nDana Ruiz,Varden,\nDana Ruiz,Varden Labs,\nNobody,,@x',
  );
  expect(await app.api(documentRoster, { id })).toMatchObject({
    people: [{ match: '' }, { match: 'email' }, { match: 'name and company', companyKnown: true }, { match: '', companyKnown: false }],
  });
});
