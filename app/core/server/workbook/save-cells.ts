import { rename } from 'node:fs/promises';
import { posix } from 'node:path';
import { openZip, type ZipReader } from '../zip-reader.ts';
import { writeZip } from '../zip-writer.ts';
import { shownBy } from './dates.ts';
import { openBook } from './read-sheets.ts';
import type { Looks } from './sheet-xml.ts';
import { writeCells, type Grid } from './write-cells.ts';
import { readXml, type Piece } from './xml.ts';

export interface CellsJob {
  path: string;
  /** From 0. */
  sheet: number;
  grid: Grid;
}

const tags = (xml: string, wanted: string): Piece['attributes'][] =>
  [...readXml(xml)].filter(({ name, closes }) => name === wanted && !closes).map(({ attributes }) => attributes);

/** The sheets of a workbook by name, each with the part of the file that holds it, and what their cells refer to. */
interface Book {
  sheets: { name: string; part: string }[];
  looks: Looks;
  read(part: string): Promise<string>;
}

async function openParts(zip: ZipReader): Promise<Book> {
  const read = async (name: string): Promise<string> => {
    const entry = zip.entries.find((one) => one.name.toLowerCase() === name.toLowerCase());
    return (entry && (await zip.read(entry))?.toString('utf8')) ?? '';
  };
  const book = await read('xl/workbook.xml');
  if (!book) throw new Error('Only an .xlsx workbook can be written to.');
  const targets = new Map(
    tags(await read('xl/_rels/workbook.xml.rels'), 'Relationship').map(({ Id, Target = '' }) => [
      Id,
      posix.resolve('/xl', Target).slice(1),
    ]),
  );
  const looks = {
    shown: shownBy(await read('xl/styles.xml')),
    from1904: /^(?:1|true)$/.test(tags(book, 'workbookPr')[0]?.['date1904'] ?? ''),
  };
  return {
    sheets: tags(book, 'sheet').map((sheet) => ({ name: sheet['name'] ?? '', part: targets.get(sheet['r:id']) ?? '' })),
    looks,
    read,
  };
}

/** Only the texts that differ from what the cells show: the others keep what they hold. */
function changesIn(grid: Grid, shown: string[][]): Grid {
  return grid.map((texts, row) => texts?.map((text, column) => (text === (shown[row]?.[column] ?? '') ? null : text)) ?? null);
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
    const { sheets, looks, read } = await openParts(zip);
    const target = sheets[sheet];
    if (!target) throw new Error('This workbook has no such sheet any more.');
    const changes = changesIn(grid, (await openBook(path)).rowsOf(sheet));
    const changed = new Map([
      [target.part.toLowerCase(), writeCells(await read(target.part), changes, looks)],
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
