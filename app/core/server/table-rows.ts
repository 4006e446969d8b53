/** Tells the rows of a table from what stands around them in people's files. */
const linesLookedAt = 12;

export const isFilled = (cell: string | undefined): boolean => Boolean(cell?.trim());
export const holdsText = (row: string[]): boolean => row.some(isFilled);

/** A title, or the names of groups of columns: one cell, or some with gaps between them. */
function isAboveHeading(row: string[]): boolean {
  const { length } = row.filter(isFilled);
  return length === 1 || row.findLastIndex(isFilled) >= length;
}

/** The first row that holds anything; or, where that is a title or the like, the row of words below that has twice as many, and more such rows under it. */
export function headingAt(rows: string[][]): number {
  const first = rows.findIndex(holdsText);
  const lines = rows.slice(0, linesLookedAt).map((row) => row.filter(isFilled));
  return lines.reduce((heading, cells, at) => {
    if (at <= first || cells.length < 3 || cells.length < 2 * lines[heading]!.length || !isAboveHeading(rows[heading]!)) return heading;
    const below = lines.slice(at + 1).filter(({ length }) => length);
    const isAlike = below.filter(({ length }) => length > cells.length / 2).length > below.length / 2;
    return isAlike && !cells.some((cell) => /[\d@]/.test(cell)) ? at : heading;
  }, first);
}

const ofFooter = /\bcopyright\b|\bconfidential\b|\ball rights reserved\b|^\s*(?:generated|exported|report run) (?:by|on|at)\b/i;

/** Reports end with whose they are: below an empty line, one cell to a row. */
function withoutFooter(rows: string[][]): string[][] {
  const last = rows.findLastIndex(holdsText);
  const start = rows.findLastIndex((row) => row.filter(isFilled).length > 1) + 1;
  const gap = rows.findIndex((row, at) => at >= start && !holdsText(row));
  const isFooter = start > 0 && gap >= 0 && gap < last && rows.slice(gap).some(([cell = '']) => ofFooter.test(cell));
  return isFooter ? rows.slice(0, gap) : rows;
}

/** A table may begin some columns to the right. */
export function dropMargin(rows: string[][], heading: number): void {
  const table = rows.slice(Math.max(0, heading));
  const margin = table.reduce((least, row) => (least && holdsText(row) ? Math.min(least, row.findIndex(isFilled)) : least), Infinity);
  if (margin && margin < Infinity) for (const row of table) row.splice(0, margin);
}

export const isFigure = (cell: string): boolean => /^[\d$€£,. %()-]+$/.test(cell);
const sumWord = /^(?:(?:grand |sub)?totals?|total général|(?:gesamt)?(?:summe|ergebnis)|gesamt|count|anzahl):?$/i;

/** Whether a row adds others up, and is no record; one that is called Total has more to say than figures. "Harlow Total" adds up the rows of Harlow. */
function isSum(row: readonly string[] = [], above: readonly string[] = []): boolean {
  const cells = row.map((cell = '', at) => {
    const group = above[at]?.trim();
    return group && [`${group} Total`, `Total ${group}`, `${group} Ergebnis`].includes(cell.trim()) ? 'Total' : cell.trim();
  });
  const filled = cells.filter(Boolean);
  return filled.some((cell) => sumWord.test(cell)) && filled.every((cell) => sumWord.test(cell) || isFigure(cell));
}

/** What adds others up stands below them all, or below each group. */
function withoutSums(rows: string[][]): string[][] {
  const last = rows.findLastIndex(holdsText);
  if (last > 0 && isSum(rows[last])) return withoutSums(rows.slice(0, last));
  const groups: string[] = [];
  return rows.map((row) => {
    if (!isSum(row) && isSum(row, groups)) return [];
    for (const [column, cell] of row.entries()) if (isFilled(cell)) groups[column] = cell;
    return row;
  });
}

/** The rows below a heading without their sums, and without the lines that tell whose the report is. Each keeps its place. */
export const withoutEnd = (rows: string[][]): string[][] => withoutSums(withoutFooter(rows));
