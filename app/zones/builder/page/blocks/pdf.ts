// Draws the pages of PDF files. The library and the files that it asks for are loaded when the first PDF is.
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { ask } from '#core/page/ask.ts';
import { loader, type Loader } from '#core/page/handlers.ts';
import { request } from '#core/shared/route.ts';
import { documentBytes, nameOf, setThumb, type Document, type ListedDocument } from '#book/documents/shared/document.ts';
import { _PDF_THUMB_W } from './pictures.ts';

const thumbQuality = 0.72;

export const _pdfLib: Loader<typeof import('./pdf-lib.ts')> = loader(() => import('./pdf-lib.ts'));

async function drawPage(pdf: PDFDocumentProxy, number: number, width: number, quality: number): Promise<string> {
  const page = await pdf.getPage(number);
  const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width });
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.round(viewport.width),
    height: Math.round(viewport.height),
  });
  // For the screen it would draw with the window's frames, and so stand still in a window that is hidden.
  await page.render({ canvas, viewport, background: '#ffffff', intent: 'print' }).promise;
  page.cleanup();
  return canvas.toDataURL('image/jpeg', quality);
}

/** The first pages of a PDF as JPEG data addresses, and how many it has. */
export async function _pdfPagesFromBuf(
  bytes: ArrayBuffer,
  mostPages: number = 12,
  width: number = 640,
  quality: number = 0.66,
): Promise<{ pages: string[]; total: number }> {
  const pdf = await (await _pdfLib()).openPdf(bytes);
  try {
    const pages: string[] = [];
    for (let number = 1; number <= Math.min(pdf.numPages, mostPages); number += 1) pages.push(await drawPage(pdf, number, width, quality));
    return { pages, total: pdf.numPages };
  } finally {
    await pdf.loadingTask.destroy();
  }
}

export async function _pdfThumbFromBuf(bytes: ArrayBuffer): Promise<string> {
  return (await _pdfPagesFromBuf(bytes, 1, _PDF_THUMB_W, thumbQuality)).pages[0] ?? '';
}

export function isPdf({ type = '', name = '' }: { type?: string | undefined; name?: string | undefined }): boolean {
  return /pdf/i.test(type) || /\.pdf$/i.test(name);
}

/** The bytes of a stored document; fails with a sentence. */
export async function bytesOf(docId: string): Promise<Blob> {
  const answer = await fetch(request(documentBytes, { docId }).path);
  if (answer.ok) return answer.blob();
  const refused = (await answer.json().catch(() => ({}))) as { error?: string };
  throw new Error(refused.error ?? `The file could not be read (HTTP ${answer.status}).`);
}

/** The picture of a stored document's first page, stored on it unless `noStore` is set; empty where it can't be made. */
export async function _pdfMakeThumb(docId: string, { noStore = false }: { noStore?: boolean } = {}): Promise<string> {
  if (!docId) return '';
  try {
    const dataUrl = await _pdfThumbFromBuf(await (await bytesOf(docId)).arrayBuffer());
    const stored = noStore ? undefined : await ask(setThumb, { docId, dataUrl });
    if (stored?.ok === false) console.warn(`[thumb] store failed for ${docId}: ${stored.error}`);
    return dataUrl;
  } catch (error) {
    console.warn(`[thumb] ${docId}: ${(error as Error).message}`);
    return '';
  }
}

type Listed = Pick<ListedDocument & Document, 'id' | 'filename' | 'name' | 'mimeType' | 'thumb' | 'hasThumb'>;

/** Makes the missing pictures of PDFs, one after another; gives their number. */
export async function _pdfBackfillThumbs(documents: Listed[], most: number = 12): Promise<number> {
  const lacking = documents.filter((one) => one.id && !one.thumb && !one.hasThumb && isPdf({ type: one.mimeType, name: nameOf(one) }));
  let made = 0;
  for (const document of lacking.slice(0, most)) {
    const thumb = await _pdfMakeThumb(document.id);
    if (!thumb) continue;
    document.thumb = thumb;
    made += 1;
  }
  if (made) console.info(`[thumb] generated ${made} preview(s)`);
  return made;
}
