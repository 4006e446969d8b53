import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { PDFDocumentProxy } from 'pdfjs-dist';

export const locked = 'it is protected by a password';

/** Opens a PDF for as long as `read` takes; for threads alone. */
export async function withPdf<Result>(path: string, read: (pdf: PDFDocumentProxy) => Promise<Result>): Promise<Result> {
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  const assets = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  const loading = getDocument({
    data: new Uint8Array(await readFile(path)),
    cMapUrl: join(assets, 'cmaps/'),
    standardFontDataUrl: join(assets, 'standard_fonts/'),
    wasmUrl: join(assets, 'wasm/'),
    verbosity: 0,
  });
  try {
    return await read(await loading.promise);
  } catch (error) {
    throw (error as Error).name === 'PasswordException' ? new Error(locked) : error;
  } finally {
    await loading.destroy();
  }
}
