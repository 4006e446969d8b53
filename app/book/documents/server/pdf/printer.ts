import type { App } from '#core/server/app.ts';
import type { PdfPrinter } from '../door.ts';
import { browserPrint } from './browser-print.ts';
import { _shellPdf, _shellPdfAvailable } from './shell-print.ts';
import { showPage } from './shown-page.ts';

/** The app's own shell prints; without it, or when it fails, a browser of this computer does. */
export function makePdfPrinter({ log }: Pick<App, 'log'>): PdfPrinter {
  return {
    async htmlToPdfBuffer(html, { page: size, hardTimeoutMs } = {}) {
      await using page = await showPage(html, size);
      if (_shellPdfAvailable()) {
        try {
          return await _shellPdf(page.address, hardTimeoutMs);
        } catch (error) {
          log(`[print] not by the shell: ${String(error)}`);
        }
      }
      return await browserPrint(page.address, hardTimeoutMs);
    },
  };
}
