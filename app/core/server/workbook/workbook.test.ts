import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { afterAll, expect, test } from 'vitest';
import { saveCells } from './save-cells.ts';
import { readWorkbook } from './workbook.ts';

const folder = mkdtempSync(join(tmpdir(), 'workbook-'));
afterAll(() => rmSync(folder, { recursive: true }));

function write(name: string, parts: Record<string, string>): string {
  const path = join(folder, name);
  writeFileSync(path, zipSync(Object.fromEntries(Object.entries(parts).map(([part, xml]) => [part, strToU8(xml)]))));
  return path;
}

test('a workbook reads as people see it', async () => {
  const path = write('log.xlsx', {
    'xl/workbook.xml':
      '<workbook><workbookPr/><sheets><sheet name="R&amp;D" r:id="rId7"/><sheet name="Empty" r:id="rId8"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="rId7" Target="worksheets/sheet1.xml"/><Relationship Target="/xl/worksheets/sheet2.xml" Id="rId8"/></Relationships>',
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
      ['name', '', 'a\r\n<b>'],
      ['Ilsa ', '2026-03-02', '2026-03-02 13:45', '19.99', 'TRUE'],
      ['', 'in place', ...' '.repeat(23).split(' '), 'made'],
    ],
  });
  expect(empty).toEqual({ name: 'Empty', rows: [] });
});

test('cells are changed in the file, and nothing else is', async () => {
  const path = write('plan.xlsx', {
    'xl/workbook.xml':
      '<workbook><sheets><sheet name="Plan" r:id="r1"/><sheet name="New" r:id="r2"/></sheets><calcPr calcId="1"/></workbook>',
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Target="worksheets/sheet2.xml"/></Relationships>',
    'xl/styles.xml': '<styleSheet><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/></cellXfs></styleSheet>',
    'xl/worksheets/sheet1.xml':
      '<x:worksheet xmlns:x="m"><x:cols/><x:sheetData><x:row r="2" ht="30"><x:c r="A2" s="1"><x:v>46083</x:v></x:c><x:c r="C2"><x:f>D2*2</x:f><x:v>8</x:v></x:c><x:c r="D2"><x:v>4</x:v></x:c></x:row>' +
      '<x:row r="5"/><x:row r="6"><x:c r="A6" t="str"><x:v>007</x:v></x:c></x:row></x:sheetData><x:mergeCells/></x:worksheet>',
    'xl/worksheets/sheet2.xml': '<worksheet><sheetData/></worksheet>',
  });
  expect(await saveCells({ path, sheet: 0, grid: [['2026-03-05', 'R&D', '99', '12.5'], ['', 'late'], null, ['008']] })).toBe('Plan');
  await saveCells({ path, sheet: 1, grid: [[null, 'first']] });
  const [plan, made] = await readWorkbook(path);
  expect([plan?.rows, made?.rows]).toEqual([[['2026-03-05', 'R&D', '8', '12.5'], ['', 'late'], ['007'], ['008']], [['', 'first']]]);
  const files = unzipSync(readFileSync(path));
  const xml = strFromU8(files['xl/worksheets/sheet1.xml']!);
  expect(xml).toMatch(
    /^<x:worksheet xmlns:x="m"><x:cols\/><x:sheetData><x:row r="2" ht="30"><x:c r="A2" s="1"><x:v>46086<.*<x:f>D2\*2<\/x:f>.*<x:c r="D2"><x:v>12.5<.*<x:row r="7">.*<x:mergeCells\/><\/x:worksheet>$/,
  );
  expect(strFromU8(files['xl/workbook.xml']!)).toContain('<calcPr fullCalcOnLoad="1" calcId="1"/>');
  await expect(saveCells({ path, sheet: 4, grid: [] })).rejects.toThrow('no such sheet');
});

test('a small file can’t ask for more memory than its cells are worth', async () => {
  const book = (name: string, rows: string): string =>
    write(name, {
      'xl/workbook.xml': '<workbook><sheets><sheet name="One" r:id="a"/></sheets></workbook>',
      'xl/_rels/workbook.xml.rels': '<Relationships><Relationship Id="a" Target="one.xml"/></Relationships>',
      'xl/one.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
    });
  const [sheet] = await readWorkbook(book('far.xlsx', '<row><c r="B1"><v>1</v></c><c r="ZZZZZZZ1"><v>2</v></c></row>'));
  expect(sheet?.rows).toEqual([['', '1']]);
  await expect(readWorkbook(book('wide.xlsx', '<row><c r="XFD1"><v>1</v></c></row>'.repeat(2000)))).rejects.toThrow('too many cells');
});

test('another file is refused', async () => {
  await expect(readWorkbook(write('notes.xlsx', { 'notes.txt': 'x' }))).rejects.toThrow('This file is no workbook.');
});
