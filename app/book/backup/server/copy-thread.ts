import { answerThread } from '#core/server/thread.ts';
import { runCopyJob } from './database-copy.ts';

await answerThread(runCopyJob);
