import Database from 'better-sqlite3';
import type { WorkerJob } from '../host.ts';
import { audit } from './audit.ts';
import { detect } from './detect.ts';
import { followUps } from './follow-ups.ts';
import { say } from './link.ts';
import { overview } from './overview.ts';
import { sync } from './sync.ts';

const { mode, path, reportsFolder, atOnce } = JSON.parse(process.argv[2] ?? '{}') as WorkerJob;

const work: { readonly [mode: string]: (db: Database.Database) => unknown } = {
  sync,
  followups: () => followUps(mode === 'followups'),
  detect: (db) => detect(db, atOnce),
  audit: (db) => audit(db, reportsFolder, atOnce),
  reports: (db) => overview(db, reportsFolder),
};

say(`outreach-worker running in mode ${mode}`);
const db = new Database(path, { readonly: true });
for (const one of work[mode] ? [mode] : Object.keys(work)) await work[one]?.(db);
db.close();
say('Done.', 'ok');
process.disconnect?.();
