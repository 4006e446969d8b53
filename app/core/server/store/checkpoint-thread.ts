import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';

const db = new Database(workerData as string, { fileMustExist: true });
parentPort?.on('message', () => void db.pragma('wal_checkpoint(PASSIVE)'));
