import { readXml } from './xml.ts';

/** What a number stands for in a cell, by its style. */
export type Shown = 'date' | 'percent' | 'number';

/** For each style of a cell, what it shows a number as. */
export function shownBy(xml: string): Shown[] {
  const formats = new Map<string, string>();
  const styles: Shown[] = [];
  let inCells = false;
  for (const { name, closes, attributes } of readXml(xml)) {
    if (name === 'numFmt') formats.set(attributes['numFmtId'] ?? '', attributes['formatCode'] ?? '');
    else if (name === 'cellXfs') inCells = !closes;
    else if (name === 'xf' && inCells && !closes) styles.push(shownAs(attributes['numFmtId'] ?? '', formats));
  }
  return styles;
}

function shownAs(id: string, formats: Map<string, string>): Shown {
  const known = Number(id);
  if ((known >= 14 && known <= 22) || (known >= 45 && known <= 47)) return 'date';
  const format = formats.get(id) ?? '';
  if (known === 9 || known === 10 || isPercent(format)) return 'percent';
  const code = signsOf(format);
  return /[ymdhs]/i.test(code) && !/[0#]/.test(code.replace(/s\.0+/gi, '')) ? 'date' : 'number';
}

/** A format without the texts that it adds. */
const signsOf = (format: string): string => format.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, '');

export function isPercent(format: string): boolean {
  return signsOf(format).includes('%');
}

/** The file holds every digit of the binary number; a spreadsheet shows fifteen. */
export function fifteenDigits(number: number): number {
  return Number(number.toPrecision(15));
}

/** Day 25,569 is the first of January 1970. */
const unixDay = 25_569;

/** The number by which a spreadsheet keeps a day and time written like `2026-03-02 13:45`; undefined for any other text. */
export function dateSerial(text: string, from1904: boolean): number | undefined {
  if (!/^\d{4}-\d\d-\d\d(?: \d\d:\d\d(?::\d\d)?)?$/.test(text)) return undefined;
  const time = Date.parse(`${text.length === 10 ? text : text.replace(' ', 'T')}Z`);
  return Number.isNaN(time) ? undefined : time / 86_400_000 + unixDay - (from1904 ? 1462 : 0);
}

/** A day, a time, or both, as text that sorts: `2026-03-02`, `13:45`, `2026-03-02 13:45`. */
export function dateText(serial: number, from1904: boolean): string {
  const days = serial + (from1904 ? 1462 : 0);
  const [day = '', time = ''] = new Date(Math.round((days - unixDay) * 86_400) * 1000).toISOString().slice(0, 19).split('T');
  const shown = time.endsWith(':00') ? time.slice(0, 5) : time;
  if (serial < 1) return shown;
  return Number.isInteger(serial) ? day : `${day} ${shown}`;
}
