import { answerThread } from '../thread.ts';
import { readSheets } from './read-sheets.ts';

await answerThread(readSheets);
