import { parentPort, workerData } from 'node:worker_threads';
import { runCopyJob, type CopyJob, type Removed } from './database-copy.ts';

export type ThreadAnswer = { ok: true; removed: Removed } | { ok: false; error: string };

function answer(): ThreadAnswer {
  try {
    return { ok: true, removed: runCopyJob(workerData as CopyJob) };
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) };
  }
}
parentPort?.postMessage(answer());
