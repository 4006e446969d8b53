import numbers from '@e965/xlsx/dist/xlsx.zahl';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { afterAll, expect, test } from 'vitest';
import { saveCells } from './save-cells.ts';
import { workbookOf } from './testing.ts';
import { readWorkbook } from './workbook.ts';

const folder = mkdtempSync(join(tmpdir(), 'workbook-'));
afterAll(() => rmSync(folder, { recursive: true }));

const office = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
const main = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const sheetType = 'Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/worksheet"';
const types = { workbook: 'sheet.main', sharedStrings: 'sharedStrings', styles: 'styles' };

/** A workbook of these parts, with what the format demands around them. */
function write(name: string, given: Record<string, string>): string {
  const listed = Object.entries(types)
    .filter(([part]) => given[`xl/${part}.xml`])
    .map(([part, type]) => `<Override PartName="/xl/${part}.xml" ContentType="${office}.${type}+xml"/>`);
  const parts = {
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${listed.join('')}</Types>`,
    ...given,
  };
  const path = join(folder, name);
  writeFileSync(path, zipSync(Object.fromEntries(Object.entries(parts).map(([part, xml]) => [part, strToU8(xml)]))));
  return path;
}

test('a workbook reads as people see it', async () => {
  const path = write('log.xlsx', {
    'xl/workbook.xml': `<workbook xmlns="${main}"><workbookPr/><sheets><sheet name="R&amp;D" r:id="rId7"/><sheet name="Empty" r:id="rId8"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships><Relationship ${sheetType} Id="rId7" Target="worksheets/sheet1.xml"/><Relationship ${sheetType} Target="/xl/worksheets/sheet2.xml" Id="rId8"/></Relationships>`,
    'xl/sharedStrings.xml':
      '<sst><si><t>name</t></si><si><r><t>Il</t></r><r><t xml:space="preserve">sa </t></r><rPh><t>aid</t></rPh></si><si><t>a_x000D_\n&lt;b&gt;</t></si><si/></sst>',
    'xl/styles.xml':
      '<styleSheet><numFmts><numFmt numFmtId="164" formatCode="dd/mm/yyyy hh:mm"/><numFmt numFmtId="165" formatCode="#,##0 &quot;yd&quot;"/></numFmts>' +
      '<cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="164"/><xf numFmtId="165"/></cellXfs></styleSheet>',
    'xl/worksheets/sheet1.xml':
      '<x:worksheet xmlns:x="m"><x:sheetData><x:row r="1"><x:c r="A1" t="s"><x:v>0</x:v></x:c><x:c r="C1" t="s"><x:v>2</x:v></x:c></x:row>' +
      '<x:row><x:c t="s"><x:v>1</x:v></x:c><x:c s="1"><x:v>46083</x:v></x:c><x:c s="2"><x:v>46083.57291666667</x:v></x:c><x:c s="3"><x:v>19.989999999999998</x:v></x:c><x:c t="b"><x:v>1</x:v></x:c></x:row>' +
      '<x:row><x:c r="B3" t="inlineStr"><x:is><x:t>in place</x:t></x:is></x:c><x:c r="AA3" t="str"><x:f>A1</x:f><x:v>made</x:v></x:c></x:row></x:sheetData></x:worksheet>',
    'xl/worksheets/sheet2.xml': '<worksheet><sheetData/></worksheet>',
  });
  const [sheet, empty] = await readWorkbook(path);
  expect(sheet).toEqual({
    name: 'R&D',
    rows: [
      ['name', '', 'a\n<b>'],
      ['Ilsa ', '2026-03-02', '2026-03-02 13:45', '19.99', 'TRUE'],
      ['', 'in place', ...' '.repeat(23).split(' '), 'made'],
    ],
  });
  expect(empty).toEqual({ name: 'Empty', rows: [] });
});

test('cells are changed in the file, and nothing else is', async () => {
  const path = write('plan.xlsx', {
    'xl/workbook.xml': `<workbook xmlns="${main}"><sheets><sheet name="Plan" r:id="r1"/><sheet name="New" r:id="r2"/></sheets><calcPr calcId="1"/></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships><Relationship ${sheetType} Id="r1" Target="worksheets/sheet1.xml"/><Relationship ${sheetType} Id="r2" Target="worksheets/sheet2.xml"/></Relationships>`,
    'xl/styles.xml': '<styleSheet><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="9"/></cellXfs></styleSheet>',
    'xl/worksheets/sheet1.xml':
      '<x:worksheet xmlns:x="m"><x:cols/><x:sheetData><x:row r="2" ht="30"><x:c r="A2" s="1"><x:v>46083</x:v></x:c><x:c r="C2"><x:f>D2*2</x:f><x:v>8</x:v></x:c><x:c r="D2"><x:v>4</x:v></x:c><x:c r="E2" s="2"><x:v>0.25</x:v></x:c></x:row>' +
      '<x:row r="5"/><x:row r="6"><x:c r="A6" t="str"><x:v>007</x:v></x:c></x:row></x:sheetData><x:mergeCells/></x:worksheet>',
    'xl/worksheets/sheet2.xml': '<worksheet><sheetData/></worksheet>',
  });
  expect(
    await saveCells({
      path,
      sheet: 0,
      grid: [null, ['2026-03-05', 'R&D', '99', '12.5', '7%'], ['gap'], [''], ['', 'late'], ['007'], ['008']],
    }),
  ).toBe('Plan');
  await saveCells({ path, sheet: 1, grid: [[null, 'first']] });
  const [plan, made] = await readWorkbook(path);
  expect([plan?.rows, made?.rows]).toEqual([
    [[], ['2026-03-05', 'R&D', '8', '12.5', '7%'], ['gap'], [], ['', 'late'], ['007'], ['008']],
    [['', 'first']],
  ]);
  const files = unzipSync(readFileSync(path));
  const xml = strFromU8(files['xl/worksheets/sheet1.xml']!);
  expect(xml).toMatch(
    /^<x:worksheet xmlns:x="m"><x:cols\/><x:sheetData><x:row r="2" ht="30"><x:c r="A2" s="1"><x:v>46086<.*<x:f>D2\*2<\/x:f>.*<x:c r="D2"><x:v>12.5<.*<x:v>0.07<.*<x:row r="7">.*<x:mergeCells\/><\/x:worksheet>$/,
  );
  expect(strFromU8(files['xl/workbook.xml']!)).toContain('<calcPr fullCalcOnLoad="1" calcId="1"/>');
  await expect(saveCells({ path, sheet: 4, grid: [] })).rejects.toThrow('no such sheet');
});

test('a new row is filled like the one above it, so that its days and shares are none of text', async () => {
  const path = write('prices.xlsx', {
    'xl/workbook.xml': `<workbook xmlns="${main}"><sheets><sheet name="Prices" r:id="r1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships><Relationship ${sheetType} Id="r1" Target="worksheets/sheet1.xml"/></Relationships>`,
    'xl/styles.xml': '<styleSheet><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="9"/></cellXfs></styleSheet>',
    'xl/worksheets/sheet1.xml':
      '<worksheet><sheetData><row r="1"><c r="A1" s="2" t="str"><v>Item</v></c></row>' +
      '<row r="2"><c r="A2" s="2" t="str"><v>Sensor</v></c><c r="B2" s="1"><v>46083</v></c><c r="C2" s="2"><v>0.25</v></c></row></sheetData></worksheet>',
  });
  await saveCells({ path, sheet: 0, grid: [null, null, ['7', '2026-04-15', '7.5%'], ['8', '2026-04-16']] });
  const xml = strFromU8(unzipSync(readFileSync(path))['xl/worksheets/sheet1.xml']!);
  expect(xml).toContain(
    '<row r="3"><c r="A3"><v>7</v></c><c r="B3" s="1"><v>46127</v></c><c r="C3" s="2"><v>0.075</v></c></row><row r="4"><c r="A4"><v>8</v></c><c r="B4" s="1"><v>46128</v></c></row>',
  );
});

test('a small file can’t ask for more memory than its cells are worth', async () => {
  const book = (name: string, rows: string): string =>
    write(name, {
      'xl/workbook.xml': `<workbook xmlns="${main}"><sheets><sheet name="One" r:id="a"/></sheets></workbook>`,
      'xl/_rels/workbook.xml.rels': `<Relationships><Relationship ${sheetType} Id="a" Target="one.xml"/></Relationships>`,
      'xl/one.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
    });
  const [sheet] = await readWorkbook(book('far.xlsx', '<row><c r="B1"><v>1</v></c><c r="ZZZZZZZ1"><v>2</v></c></row>'));
  expect(sheet?.rows).toEqual([['', '1']]);
  const wide = Array.from({ length: 2000 }, (_, at) => `<row r="${at + 1}"><c r="XFD${at + 1}"><v>1</v></c></row>`);
  await expect(readWorkbook(book('wide.xlsx', wide.join('')))).rejects.toThrow('too many cells');
});

test.each([
  ['book.xlsx', { bookType: 'xlsx' }],
  ['book.xls', { bookType: 'biff8' }],
  ['book.numbers', { bookType: 'numbers', numbers: String(numbers) }],
] as const)('%s is read', async (name, options) => {
  writeFileSync(join(folder, name), workbookOf({ People: [['Name', 'Seats'], [], [' Müller ', 12]] }, options));
  const [sheet] = await readWorkbook(join(folder, name));
  expect(sheet?.rows.map((row) => row.filter(Boolean))).toEqual([['Name', 'Seats'], [], [' Müller ', '12']]);
});

test('a postcode keeps its zero, a percentage its sign, and an odd cell costs no other', async () => {
  const cells = [
    { t: 'n', v: 2134, z: '00000' },
    { t: 'n', v: 0.075, z: '0.0%' },
    { t: 'n', v: 2, z: '0" %"' },
    { t: 'n', v: 1.5, z: '[h]:mm' },
    { t: 'n', v: 0, z: 'h:mm' },
    { t: 'n', v: 1e20, z: 'yyyy-mm-dd' },
    { t: 'e', v: 7 },
    'fine',
  ];
  writeFileSync(join(folder, 'odd.xlsx'), workbookOf({ One: [cells] }));
  expect((await readWorkbook(join(folder, 'odd.xlsx')))[0]?.rows).toEqual([
    ['02134', '7.5%', '2', '36:00', '00:00', '100000000000000000000', '', 'fine'],
  ]);
});

test('a sheet that is lost is no empty one', async () => {
  const path = write('lost.xlsx', {
    'xl/workbook.xml': `<workbook xmlns="${main}"><sheets><sheet name="One" r:id="a"/></sheets></workbook>`,
  });
  await expect(readWorkbook(path)).rejects.toThrow('The sheet “One” can’t be read.');
});

test('another file is refused', async () => {
  await expect(readWorkbook(write('notes.xlsx', { 'notes.txt': 'x' }))).rejects.toThrow('This file is no workbook.');
});
