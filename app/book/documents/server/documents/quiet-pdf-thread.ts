import { readFile } from 'node:fs/promises';
import { answerThread } from '#core/server/thread.ts';
import { isQuietPdf } from './quiet-pdf.ts';

await answerThread(async (path: string) => isQuietPdf(await readFile(path)));
