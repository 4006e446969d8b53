import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { printPdf } from '../shared/print-route.ts';

export const answerPrint: Answered = answer(printPdf, { html: z.string().min(1) }, async ({ html }, { log, use }) => {
  try {
    return new Reply(200, { 'content-type': 'application/pdf' }, await use(pdfPrinter).htmlToPdfBuffer(html));
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    log(`[print] no PDF: ${reason}`);
    return refuse(500, reason);
  }
});
