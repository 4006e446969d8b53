// Measures what people wait for on a large book: `npm run bench`. `-- mail start` measures these sections alone,
// `--strict` fails where a target is missed, `--fresh` makes the book anew. `--sweep` measures no figure, but tells what is
// slowest of all that the app can be asked.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { root } from '../tools/build-page.ts';
import { buildApp } from '../tools/build-server.ts';
import { largeBook } from './book.ts';
import { duplicateFigures } from './duplicates.ts';
import { isKept, type Figure, type Section } from './figure.ts';
import { gridFigures } from './grid.ts';
import { jobFigures } from './jobs.ts';
import { mailFigures } from './mail.ts';
import { firstScreenFigure, windowFigures } from './windows.ts';
import { serveFigures } from './serve.ts';
import { restFigures, startFigures } from './start.ts';
import { textOf, writeTable } from './table.ts';
import { teamFigures } from './team.ts';
import { unchangedFigure } from './unchanged.ts';
import { writeFigure } from './write.ts';

type Measure = (dataDir: string) => Promise<Figure | Figure[]> | Figure;

const plan: Record<string, { title: string; measures: Measure[] }> = {
  store: { title: 'The store', measures: [writeFigure, unchangedFigure] },
  server: { title: 'The server', measures: [serveFigures, jobFigures] },
  start: { title: 'The start', measures: [startFigures, firstScreenFigure, restFigures] },
  records: { title: 'Lists, search and duplicates', measures: [gridFigures, duplicateFigures] },
  windows: { title: 'In the window', measures: [windowFigures] },
  mail: { title: 'Mail', measures: [mailFigures] },
  team: { title: 'Zones and the team', measures: [teamFigures] },
};

const flag = { type: 'boolean' } as const;
const { values, positionals } = parseArgs({ options: { strict: flag, fresh: flag, sweep: flag }, allowPositionals: true });

/** Each section has a process of its own: what one leaves in memory would be cleaned up at the cost of the next. */
async function measureApart(name: string): Promise<Figure[]> {
  const child = fork(import.meta.filename, [name], { timeout: 600_000 });
  let figures: Figure[] | undefined;
  child.on('message', (told: Figure[]) => (figures = told));
  await once(child, 'close');
  if (!figures) throw new Error(`The section "${name}" failed, or this machine does too much else to measure anything.`);
  return figures;
}

async function measureHere(name: string): Promise<void> {
  const book = await largeBook(false);
  const figures: Figure[] = [];
  for (const measure of plan[name]?.measures ?? []) figures.push(...[await measure(book)].flat());
  process.send?.(figures, () => process.exit());
}

async function measureAll(): Promise<void> {
  const began = performance.now();
  await buildApp();
  await largeBook(values.fresh ?? false);
  const sections: Section[] = [];
  for (const [name, { title }] of Object.entries(plan)) {
    if (positionals.length && !positionals.includes(name)) continue;
    console.log(`${title} …`);
    sections.push({ title, figures: await measureApart(name) });
  }
  console.log(`\n${textOf(sections)}\n\nMeasured in ${Math.round((performance.now() - began) / 1000)} s.`);
  if (!positionals.length) writeTable(join(root, 'docs/speed.md'), sections);
  if (values.strict && !sections.every(({ figures }) => figures.every(isKept))) process.exitCode = 1;
}

async function sweepAll(): Promise<void> {
  await buildApp();
  await (await import('./sweep.ts')).sweep(positionals);
}

await (process.send ? measureHere(positionals[0] ?? '') : values.sweep ? sweepAll() : measureAll());
