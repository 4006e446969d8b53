import { readFileSync, writeFileSync } from 'node:fs';
import { isKept, type Figure, type Section } from './figure.ts';

const heads = ['', 'ours', 'floor', 'figure', 'target', 'kept'];

function rowOf(figure: Figure): string[] {
  const { what, ours, floor = '', value, target, unit = '×' } = figure;
  const digits = unit === '×' ? 2 : unit === '%' ? 1 : 0;
  const [word, bound] = 'atMost' in target ? ['at most', target.atMost] : ['at least', target.atLeast];
  return [what, ours, floor, `${value.toFixed(digits)} ${unit}`, `${word} ${bound} ${unit}`, isKept(figure) ? 'yes' : 'NO'];
}

/** For the terminal. */
export function textOf(sections: readonly Section[]): string {
  const rows = sections.flatMap(({ figures }) => figures.map(rowOf));
  const widths = heads.map((head, column) => Math.max(head.length, ...rows.map((row) => row[column]!.length)));
  const line = (cells: string[]): string =>
    cells
      .map((cell, at) => (at ? cell.padStart(widths[at]!) : cell.padEnd(widths[0]!)))
      .join('   ')
      .trimEnd();
  return [line(heads), ...sections.flatMap(({ title, figures }) => ['', title, ...figures.map((figure) => line(rowOf(figure)))])].join(
    '\n',
  );
}

function markdownOf(sections: readonly Section[]): string {
  const line = (cells: string[]): string => `| ${cells.join(' | ')} |`;
  const rows = sections.flatMap(({ title, figures }) => [
    line([`**${title}**`, '', '', '', '', '']),
    ...figures.map((figure) => line(rowOf(figure))),
  ]);
  return [line(heads), '| --- | --: | --: | --: | --: | --- |', ...rows].join('\n');
}

/** Puts the table between the marks of a Markdown file. */
export function writeTable(file: string, sections: readonly Section[]): void {
  const [before, after] = readFileSync(file, 'utf8').split(/(?<=<!-- figures -->\n)[^]*(?=<!-- end of figures -->)/);
  writeFileSync(file, `${before}\n${markdownOf(sections)}\n\n${after}`);
}
