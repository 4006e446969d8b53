import { decodePage } from '#core/server/outbound/body-up-to.ts';
import { readFile } from 'node:fs/promises';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { answerThread } from '#core/server/thread.ts';
import type { Extraction } from '../../shared/extraction.ts';
import { locked, withPdf } from '../pdf/open-pdf.ts';
import { plainText } from '../web/read-page.ts';
import { mostChars, type ReadJob } from './extract-text.ts';
import { _ooxmlToText, pptxSlides } from './office.ts';

/** A protected text document or presentation is a compound file that holds the sealed one. */
async function isSealed(path: string): Promise<boolean> {
  const bytes = await readFile(path);
  return bytes.readUInt32BE(0) === 0xd0_cf_11_e0 && bytes.includes('EncryptedPackage', 0, 'utf16le');
}

interface Annotation {
  subtype?: string;
  fieldType?: string;
  fieldName?: string;
  alternativeText?: string;
  fieldValue?: unknown;
  password?: boolean;
  contentsObj?: { str?: string };
}

/** What somebody wrote into the fields of a form, or typed onto the page, is no part of the page's own text. */
function filledIn(annotations: readonly Annotation[]): string[] {
  return annotations.flatMap(({ subtype, fieldType = '', fieldName, alternativeText, fieldValue, password, contentsObj }) => {
    if (subtype === 'FreeText') return contentsObj?.str?.trim() || [];
    const value = /^(?:Tx|Ch)$/.test(fieldType) && !password ? [fieldValue ?? ''].flat().join(', ').trim() : '';
    return value ? `${alternativeText || fieldName || 'Field'}: ${value}` : [];
  });
}

async function pdfText(pdf: PDFDocumentProxy): Promise<Extraction> {
  let text = '';
  for (let number = 1; number <= pdf.numPages && text.length < mostChars; number += 1) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    text += `${items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')}\n`;
    for (const line of filledIn(await page.getAnnotations())) text += `${line}\n`;
  }
  return { text: text.trim(), method: 'pdf', numpages: pdf.numPages };
}

const coverPixels = 1400;

async function pdfCover(pdf: PDFDocumentProxy): Promise<Extraction> {
  type Canvas = Parameters<Awaited<ReturnType<PDFDocumentProxy['getPage']>>['render']>[0]['canvas'] & { toBuffer(type: string): Buffer };
  const page = await pdf.getPage(1);
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: coverPixels / Math.max(width, height) });
  const { canvas } = (pdf.canvasFactory as { create(width: number, height: number): { canvas: Canvas } }).create(
    viewport.width,
    viewport.height,
  );
  await page.render({ canvas, viewport }).promise;
  return { text: canvas.toBuffer('image/jpeg').toString('base64'), method: 'cover' };
}

const readers: Record<ReadJob['want'], (path: string) => Promise<Extraction>> = {
  pdf: (path) => withPdf(path, pdfText),
  cover: (path) => withPdf(path, pdfCover),
  docx: async (path) => ({ text: await _ooxmlToText(path), method: 'docx' }),
  async 'docx-html'(path) {
    const { default: mammoth } = await import('mammoth');
    const withoutPictures = mammoth.images.imgElement(async () => ({ src: '' }));
    return { text: (await mammoth.convertToHtml({ path }, { convertImage: withoutPictures })).value, method: 'docx' };
  },
  async pptx(path) {
    const slides = await pptxSlides(path);
    return {
      text: slides.map(({ n, lines }) => [`--- Slide ${n} ---`, ...lines].join('\n')).join('\n\n'),
      method: 'pptx',
      slides: slides.length,
    };
  },
  async sheet(path) {
    const { openBook } = await import('#core/server/workbook/read-sheets.ts');
    const { names, rowsOf } = await openBook(path);
    const lines = (sheet: number): string[] =>
      rowsOf(sheet)
        .map((row) => row.join('\t').trimEnd())
        .filter(Boolean);
    return {
      text: names.map((name, sheet) => [`--- ${name} ---`, ...lines(sheet)].join('\n')).join('\n\n'),
      method: 'sheet',
      sheets: names.length,
    };
  },
  html: async (path) => ({ text: plainText(decodePage(await readFile(path), '')), method: 'html' }),
};

await answerThread(async ({ path, want }: ReadJob) => {
  const read = await readers[want](path).catch(async (error: unknown) => {
    throw (await isSealed(path).catch(() => false)) ? new Error(locked) : error;
  });
  return want === 'cover' ? read : { ...read, text: read.text.slice(0, mostChars) };
});
