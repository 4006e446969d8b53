import { posix } from 'node:path';
import { openZip, type ZipReader } from '../zip-reader.ts';
import { dateStyles, sharedTexts } from './parts.ts';
import { readSheet, type Looks } from './sheet.ts';
import type { Sheet } from './workbook.ts';
import { readXml, type Piece } from './xml.ts';

const tags = (xml: string, wanted: string): Piece['attributes'][] =>
  [...readXml(xml)].filter(({ name, closes }) => name === wanted && !closes).map(({ attributes }) => attributes);

/** The sheets of a workbook by name, each with the part of the file that holds it, and what their cells refer to. */
export interface Book {
  sheets: { name: string; part: string }[];
  looks: Looks;
  read(part: string): Promise<string>;
}

export async function openBook(zip: ZipReader): Promise<Book> {
  const read = async (name: string): Promise<string> => {
    const entry = zip.entries.find((one) => one.name.toLowerCase() === name.toLowerCase());
    return (entry && (await zip.read(entry))?.toString('utf8')) ?? '';
  };
  const book = await read('xl/workbook.xml');
  if (!book) throw new Error('This file is no workbook.');
  const targets = new Map(
    tags(await read('xl/_rels/workbook.xml.rels'), 'Relationship').map(({ Id, Target = '' }) => [
      Id,
      posix.resolve('/xl', Target).slice(1),
    ]),
  );
  const looks = {
    shared: sharedTexts(await read('xl/sharedStrings.xml')),
    dates: dateStyles(await read('xl/styles.xml')),
    from1904: /^(?:1|true)$/.test(tags(book, 'workbookPr')[0]?.['date1904'] ?? ''),
  };
  return {
    sheets: tags(book, 'sheet').map((sheet) => ({ name: sheet['name'] ?? '', part: targets.get(sheet['r:id']) ?? '' })),
    looks,
    read,
  };
}

/** Reads a workbook where it is called: for threads. */
export async function readSheets(path: string): Promise<Sheet[]> {
  const zip = await openZip(path);
  try {
    const { sheets, looks, read } = await openBook(zip);
    const all: Sheet[] = [];
    for (const { name, part } of sheets) all.push({ name, rows: readSheet(await read(part), looks) });
    return all;
  } finally {
    await zip.close();
  }
}
