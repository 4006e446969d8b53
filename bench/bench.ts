// Measures what people wait for on a large book: `npm run bench`. `-- mail start` measures these sections alone,
// `--strict` fails where a target is missed, `--fresh` makes the book anew.
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { buildPage, root } from '../tools/build-page.ts';
import { largeBook } from './book.ts';
import { duplicateFigures } from './duplicates.ts';
import { isKept, type Figure, type Section } from './figure.ts';
import { gridFigures } from './grid.ts';
import { jobFigures } from './jobs.ts';
import { mailFigures } from './mail.ts';
import { firstScreenFigure, windowFigures } from './windows.ts';
import { serveFigures } from './serve.ts';
import { restFigures, startFigure } from './start.ts';
import { textOf, writeTable } from './table.ts';
import { unchangedFigure } from './unchanged.ts';
import { writeFigure } from './write.ts';

type Measure = (dataDir: string) => Promise<Figure | Figure[]> | Figure;

const plan: Record<string, { title: string; measures: Measure[] }> = {
  store: { title: 'The store', measures: [writeFigure, unchangedFigure] },
  server: { title: 'The server', measures: [serveFigures, jobFigures] },
  start: { title: 'The start', measures: [startFigure, firstScreenFigure, restFigures] },
  records: { title: 'Lists, search and duplicates', measures: [gridFigures, duplicateFigures] },
  windows: { title: 'In the window', measures: [windowFigures] },
  mail: { title: 'Mail', measures: [mailFigures] },
};

const { values, positionals } = parseArgs({ options: { strict: { type: 'boolean' }, fresh: { type: 'boolean' } }, allowPositionals: true });
const began = performance.now();
setTimeout(() => {
  console.error('Ten minutes are over: this machine does too much else to measure anything.');
  process.exit(1);
}, 600_000).unref();
await buildPage();
const book = await largeBook(values.fresh ?? false);
const sections: Section[] = [];
for (const [name, { title, measures }] of Object.entries(plan)) {
  if (positionals.length && !positionals.includes(name)) continue;
  console.log(`${title} …`);
  const figures: Figure[] = [];
  for (const measure of measures) figures.push(...[await measure(book)].flat());
  sections.push({ title, figures });
}
console.log(`\n${textOf(sections)}\n\nMeasured in ${Math.round((performance.now() - began) / 1000)} s.`);
if (!positionals.length) writeTable(join(root, 'README.md'), sections);
if (values.strict && !sections.every(({ figures }) => figures.every(isKept))) process.exitCode = 1;
