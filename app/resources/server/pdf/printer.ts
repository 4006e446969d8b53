import type { PdfPrinter } from '../door.ts';
import { browserPrint } from './browser-print.ts';
import { showPage } from './shown-page.ts';

export function makePdfPrinter(): PdfPrinter {
  return {
    async htmlToPdfBuffer(html) {
      await using page = await showPage(html);
      return await browserPrint(page.address);
    },
  };
}
