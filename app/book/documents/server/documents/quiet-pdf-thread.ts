import { readFile } from 'node:fs/promises';
import { answerThread } from '#core/server/thread.ts';
import { isQuietPdf } from './quiet-pdf.ts';

export interface PdfLook {
  isPdf: boolean;
  isQuiet: boolean;
}

/** Readers look for its mark in the first kilobyte. */
const startBytes = 1024;

await answerThread(async (path: string): Promise<PdfLook> => {
  const bytes = await readFile(path);
  return { isPdf: bytes.subarray(0, startBytes).includes('%PDF-'), isQuiet: isQuietPdf(bytes) };
});
