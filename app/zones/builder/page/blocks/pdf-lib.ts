import { getDocument, GlobalWorkerOptions, type PDFDocumentProxy } from 'pdfjs-dist';

/** The worker, and the fonts, character maps and decoders that some PDFs need, by the address at which the app serves each. */
const files = import.meta.glob<string>(
  ['/node_modules/pdfjs-dist/build/pdf.worker.min.mjs', '/node_modules/pdfjs-dist/{cmaps,standard_fonts,wasm}/*.{bcmap,pfb,ttf,wasm}'],
  {
    query: '?url',
    import: 'default',
    eager: true,
  },
);

function addressOf(filename: string): string {
  const [, address] = Object.entries(files).find(([path]) => path.endsWith(`/${filename}`)) ?? [];
  if (!address) throw new Error(`${filename} is not served`);
  return address;
}
GlobalWorkerOptions.workerSrc = addressOf('pdf.worker.min.mjs');

class ServedFiles {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    return new Uint8Array(await (await fetch(addressOf(filename))).arrayBuffer());
  }
}

/** Takes the bytes over: they are gone for the caller. */
export function openPdf(bytes: ArrayBuffer): Promise<PDFDocumentProxy> {
  const served = { BinaryDataFactory: ServedFiles, useWorkerFetch: false, cMapUrl: '/', standardFontDataUrl: '/', wasmUrl: '/' };
  return getDocument({ ...served, data: new Uint8Array(bytes), disableAutoFetch: true, disableStream: true }).promise;
}
