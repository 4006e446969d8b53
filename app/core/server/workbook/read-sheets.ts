import { posix } from 'node:path';
import { openZip } from '../zip-reader.ts';
import { dateStyles, sharedTexts } from './parts.ts';
import { readSheet } from './sheet.ts';
import type { Sheet } from './workbook.ts';
import { readXml, type Piece } from './xml.ts';

const tags = (xml: string, wanted: string): Piece['attributes'][] => [...readXml(xml)].filter(({ name, closes }) => name === wanted && !closes).map(({ attributes }) => attributes);

/** Reads a workbook where it is called: for threads. */
export async function readSheets(path: string): Promise<Sheet[]> {
  const zip = await openZip(path);
  const part = async (name: string): Promise<string> => {
    const entry = zip.entries.find((one) => one.name.toLowerCase() === name.toLowerCase());
    return (entry && (await zip.read(entry))?.toString('utf8')) ?? '';
  };
  try {
    const book = await part('xl/workbook.xml');
    if (!book) throw new Error('This file is no workbook.');
    const targets = new Map(tags(await part('xl/_rels/workbook.xml.rels'), 'Relationship').map(({ Id, Target = '' }) => [Id, posix.resolve('/xl', Target).slice(1)]));
    const looks = {
      shared: sharedTexts(await part('xl/sharedStrings.xml')),
      dates: dateStyles(await part('xl/styles.xml')),
      from1904: /^(?:1|true)$/.test(tags(book, 'workbookPr')[0]?.['date1904'] ?? ''),
    };
    const sheets: Sheet[] = [];
    for (const sheet of tags(book, 'sheet')) {
      sheets.push({ name: sheet['name'] ?? '', rows: readSheet(await part(targets.get(sheet['r:id']) ?? ''), looks) });
    }
    return sheets;
  } finally {
    await zip.close();
  }
}
