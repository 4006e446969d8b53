import { readXml } from './xml.ts';

/** For each style of a cell, whether it shows a number as a date or time. */
export function dateStyles(xml: string): boolean[] {
  const formats = new Map<string, string>();
  const styles: boolean[] = [];
  let inCells = false;
  for (const { name, closes, attributes } of readXml(xml)) {
    if (name === 'numFmt') formats.set(attributes['numFmtId'] ?? '', attributes['formatCode'] ?? '');
    else if (name === 'cellXfs') inCells = !closes;
    else if (name === 'xf' && inCells && !closes) styles.push(isDate(attributes['numFmtId'] ?? '', formats));
  }
  return styles;
}

function isDate(id: string, formats: Map<string, string>): boolean {
  const known = Number(id);
  if ((known >= 14 && known <= 22) || (known >= 45 && known <= 47)) return true;
  const code = (formats.get(id) ?? '').replace(/"[^"]*"|\\.|\[[^\]]*\]/g, '');
  return /[ymdhs]/i.test(code) && !/[0#]/.test(code.replace(/s\.0+/gi, ''));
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
  if (serial < 1 && serial > 0) return shown;
  return Number.isInteger(serial) ? day : `${day} ${shown}`;
}
