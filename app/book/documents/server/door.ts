import { service, type Service } from '#core/server/feature.ts';

export interface PdfPrinter {
  /** Prints a complete HTML page on A4. No script in it runs, and it loads nothing from elsewhere. */
  htmlToPdfBuffer(html: string): Promise<Uint8Array>;
}
export const pdfPrinter: Service<PdfPrinter> = service('the printing of pages as PDF');
