import { answerThread } from '../thread.ts';
import { saveCells } from './save-cells.ts';

await answerThread(saveCells);
