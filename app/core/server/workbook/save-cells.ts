import { rename } from 'node:fs/promises';
import { openZip } from '../zip-reader.ts';
import { writeZip } from '../zip-writer.ts';
import { openBook } from './read-sheets.ts';
import { writeCells, type Grid } from './write-cells.ts';

export interface CellsJob {
  path: string;
  /** From 0. */
  sheet: number;
  grid: Grid;
}

/** A spreadsheet program then works out anew, as it opens the file, what depends on the changed cells. */
const recalculated = (book: string): string =>
  book.replace(
    /(<(?:\w+:)?calcPr\b)([^>]*)/,
    (_, tag: string, rest: string) => `${tag} fullCalcOnLoad="1"${rest.replace(/\s+fullCalcOnLoad="[^"]*"/, '')}`,
  );

/** Changes cells of a sheet in its file, which holds the old workbook or the new one at any moment; gives the sheet's name. */
export async function saveCells({ path, sheet, grid }: CellsJob): Promise<string> {
  const zip = await openZip(path);
  try {
    const { sheets, looks, read } = await openBook(zip);
    const target = sheets[sheet];
    if (!target) throw new Error('This workbook has no such sheet any more.');
    const changed = new Map([
      [target.part.toLowerCase(), writeCells(await read(target.part), grid, looks)],
      ['xl/workbook.xml', recalculated(await read('xl/workbook.xml'))],
    ]);
    const entries = [];
    for (const entry of zip.entries) {
      const text = changed.get(entry.name.toLowerCase());
      const data = text === undefined ? await zip.read(entry) : Buffer.from(text);
      if (!data) throw new Error('This workbook is damaged.');
      entries.push({ name: entry.name, data });
    }
    await writeZip(`${path}.new`, entries);
    await rename(`${path}.new`, path);
    return target.name;
  } finally {
    await zip.close();
  }
}
