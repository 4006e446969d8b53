/** The tables of annual percentage rates that banking supervisors publish each week. */
import type { RateRow } from '../../shared/rates.ts';

const dayMs = 86_400_000;

export interface AporTable {
  asOf: string;
  /** The two latest rates of loans over so many years. */
  get(years: number): Pick<RateRow, 'apr' | 'aprPrev'>;
}

export function _aporParse(text: string): AporTable | undefined {
  const [header = '', ...rows] = text.split('\n').flatMap((line) => line.trim() || []);
  const columns = new Map(header.split('|').map((cell, at) => [at ? Number(cell) : 0, at]));
  const dated = rows.flatMap((row) => {
    const cells = row.split('|').map((cell) => cell.trim());
    const [, month, day, year] = /^(\d\d)\/(\d\d)\/(\d{4})$/.exec(cells[0] ?? '') ?? [];
    return year ? [{ day: `${year}-${month}-${day}`, cells }] : [];
  });
  const [before, newest] = dated.toSorted((a, b) => a.day.localeCompare(b.day)).slice(-2);
  if (!before || !newest) return undefined;
  const cell = ({ cells }: { cells: string[] }, years: number): number | undefined => {
    const rate = years > 0 ? Number(cells[columns.get(years) ?? -1]) : 0;
    return rate > 0 ? rate : undefined;
  };
  return {
    asOf: newest.day,
    get(years) {
      const [apr, aprPrev] = [cell(newest, years), cell(before, years)];
      return { ...(apr && { apr }), ...(aprPrev && { aprPrev }) };
    },
  };
}

/** A table holds from the Monday after the survey that it was worked out from. */
export function _aporPairs(surveyDay: string, tableDay: string): boolean {
  const days = (Date.parse(tableDay) - Date.parse(surveyDay)) / dayMs;
  return days >= 0 && days < 7;
}

/** Puts the APRs onto an entry when the latest week has one; gives whether it has. */
export function _aprOnto(entry: RateRow, { apr, aprPrev }: Pick<RateRow, 'apr' | 'aprPrev'>): boolean {
  if (apr) Object.assign(entry, { apr, ...(aprPrev && { aprPrev }) });
  return apr !== undefined;
}
