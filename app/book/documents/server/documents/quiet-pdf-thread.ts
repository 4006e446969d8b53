import { readFile } from 'node:fs/promises';
import { answerThread } from '#core/server/thread.ts';
import { withPdf } from '../pdf/open-pdf.ts';
import { isQuietPdf, isSealedPdf, runsNothing } from './quiet-pdf.ts';

export interface PdfLook {
  isPdf: boolean;
  isQuiet: boolean;
}

/** Readers look for its mark in the first kilobyte. */
const startBytes = 1024;

await answerThread(async (path: string): Promise<PdfLook> => {
  const bytes = await readFile(path);
  const isPdf = bytes.subarray(0, startBytes).includes('%PDF-');
  return { isPdf, isQuiet: isQuietPdf(bytes) || (isPdf && isSealedPdf(bytes) && (await withPdf(path, runsNothing))) };
});
