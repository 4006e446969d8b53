import { answerThread } from '#core/server/thread.ts';
import { readXml } from '#core/server/workbook/xml.ts';
import { openZip } from '#core/server/zip-reader.ts';

const breaks: { readonly [tag: string]: string } = { p: '\n', br: '\n', tab: '\t', tc: '\t' };

/** The words of one part of an office file, a paragraph a line. */
function wordsOf(xml: string): string {
  let words = '';
  let inText = false;
  for (const { name, closes, text } of readXml(xml)) {
    if (name === 't') inText = !closes;
    else if (!name) words += inText ? text : '';
    else if (closes) words += breaks[name] ?? '';
  }
  // A cell ends in a paragraph of its own.
  return words.replaceAll('\n\t', '\t').trim();
}

/** The words of a text document, or of a presentation slide by slide. */
async function readWords(path: string): Promise<string> {
  const zip = await openZip(path);
  try {
    const slide = ({ name }: { name: string }): number => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1] ?? 0);
    const slides = zip.entries.filter(slide).toSorted((a, b) => slide(a) - slide(b));
    const parts = slides.length ? slides : zip.entries.filter(({ name }) => name === 'word/document.xml');
    if (!parts.length) throw new Error('no office file');
    const texts: string[] = [];
    for (const part of parts) texts.push(wordsOf((await zip.read(part))?.toString('utf8') ?? ''));
    return texts.join('\n\n');
  } finally {
    await zip.close();
  }
}

await answerThread(readWords);
