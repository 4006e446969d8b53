// Measures the hot paths on a large book: `npm run bench`, with `-- --strict` to fail where a limit is broken and
// `-- --fresh` to make the book anew.
import { parseArgs } from 'node:util';
import { buildPage } from '../tools/build-page.ts';
import { largeBook } from './book.ts';
import { duplicateFigures } from './duplicates.ts';
import { holds, tableOf } from './figure.ts';
import { gridFigures } from './grid.ts';
import { listPageFigures } from './list-page.ts';
import { mailFigures } from './mail.ts';
import { paletteFigure } from './palette.ts';
import { serveFigures } from './serve.ts';
import { recordPageFigure } from './record-page.ts';
import { restFigures, startFigure } from './start.ts';
import { unchangedFigure } from './unchanged.ts';
import { writeFigure } from './write.ts';

const { values } = parseArgs({ options: { strict: { type: 'boolean' }, fresh: { type: 'boolean' } } });
await buildPage();
const book = await largeBook(values.fresh ?? false);
const figures = [
  await writeFigure(book),
  ...(await serveFigures(book)),
  ...(await gridFigures(book)),
  ...(await listPageFigures(book)),
  await paletteFigure(book),
  await recordPageFigure(book),
  ...(await restFigures(book)),
  await startFigure(book),
  ...(await duplicateFigures(book)),
  ...(await mailFigures(book)),
  unchangedFigure(book),
];
console.log(`\n${tableOf(figures)}`);
if (values.strict && !figures.every(holds)) process.exitCode = 1;
