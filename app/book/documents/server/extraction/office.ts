import { readXml } from '#core/server/workbook/xml.ts';
import { openZip } from '#core/server/zip-reader.ts';

export interface Slide {
  /** Its position, from 1. */
  n: number;
  lines: string[];
}

const _ooxmlSlideNum = (name: string): number => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1] ?? 0);

/** The words of one slide, a paragraph a line. */
export function pptxSlideText(xml: string): string {
  const lines = [''];
  let inRun = false;
  for (const { name, closes, text } of readXml(xml)) {
    if (name === 't') inRun = !closes;
    else if (!name && inRun) lines[lines.length - 1] += text;
    else if (name === 'br' || (name === 'p' && closes)) lines.push('');
  }
  return lines
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join('\n');
}

/** Throws for a file that is no presentation. */
export async function pptxSlides(path: string): Promise<Slide[]> {
  const zip = await openZip(path);
  try {
    const parts = zip.entries
      .filter(({ name }) => _ooxmlSlideNum(name))
      .toSorted((a, b) => _ooxmlSlideNum(a.name) - _ooxmlSlideNum(b.name));
    if (!parts.length) throw new Error('it holds no slides');
    const slides: Slide[] = [];
    for (const part of parts) {
      const text = pptxSlideText((await zip.read(part))?.toString('utf8') ?? '');
      slides.push({ n: slides.length + 1, lines: text ? text.split('\n') : [] });
    }
    return slides;
  } finally {
    await zip.close();
  }
}

const marks: { readonly [tag: string]: string } = { p: '\n', br: '\n', cr: '\n', tab: '\t', tc: '\v', tr: '\n', noBreakHyphen: '-' };
/** Drawings stand there once more for older programs; and where tabs would stop is no tab. */
const passedOver = /^(?:Fallback|tabs)$/;

/** The words of a text document's markup, a paragraph or a table's row a line. */
function _ooxmlXmlToText(xml: string): string {
  let words = '';
  let inText = false;
  let isOver = false;
  for (const { name, closes, text } of readXml(xml)) {
    if (passedOver.test(name)) isOver = !closes;
    else if (isOver) continue;
    else if (name === 't') inText = !closes;
    else if (!name) words += inText ? text : '';
    else if (closes) words += marks[name] ?? '';
  }
  // A cell ends in a paragraph of its own.
  return words
    .replace(/\n*\v/g, '\t')
    .replace(/[ \t]+\n/g, '\n')
    .trim();
}

/** A letterhead comes first, and what stands below each page last. */
const textParts = [/^word\/header\d*\.xml$/, /^word\/document\d*\.xml$/, /^word\/(?:foot|end)notes\.xml$/, /^word\/footer\d*\.xml$/];

/** The words of a text document. Throws for a file that is none. */
export async function _ooxmlToText(path: string): Promise<string> {
  const zip = await openZip(path);
  try {
    if (!zip.entries.some(({ name }) => textParts[1]!.test(name))) throw new Error('it holds no text document');
    const texts: string[] = [];
    for (const part of textParts.flatMap((names) => zip.entries.filter(({ name }) => names.test(name))))
      texts.push(_ooxmlXmlToText((await zip.read(part))?.toString('utf8') ?? ''));
    return [...new Set(texts)].filter(Boolean).join('\n');
  } finally {
    await zip.close();
  }
}
