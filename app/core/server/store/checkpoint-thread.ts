import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';

const db = new Database(workerData as string, { fileMustExist: true });

/** Answers with the number of pages that the log has come to; ends the thread when that is asked. */
parentPort?.on('message', (asked) => {
  if (asked === 'end') {
    db.close();
    parentPort?.close();
    return;
  }
  const [moved] = db.pragma('wal_checkpoint(PASSIVE)') as { log: number }[];
  parentPort?.postMessage(moved?.log ?? 0);
});
