import Database from 'better-sqlite3';
import { grouped } from '#core/shared/counted.ts';
import type { WorkerJob } from '../host.ts';
import { audit } from './audit.ts';
import { detect } from './detect.ts';
import { count, host, say } from './link.ts';
import { overview } from './overview.ts';

const { mode, path, reportsFolder, atOnce } = JSON.parse(process.argv[2] ?? '{}') as WorkerJob;

const peopleAtOnce = 100;

/** Lets the mails that wait for people follow their status, where a change came by another way than the app. */
async function sync(db: Database.Database): Promise<void> {
  const sql = `SELECT DISTINCT contact.id, contact.data ->> '$.status' AS status FROM contact
    JOIN scheduled_email ON scheduled_email.data ->> '$.contactId' = contact.id
    WHERE coalesce(contact.data ->> '$.status', '') <> '' AND scheduled_email.data ->> '$.status' IN ('pending', 'paused', 'handed')`;
  const people = db.prepare<[], { id: string; status: string }>(sql).all();
  let settled = 0;
  for (const [status, those] of Map.groupBy(people, (person) => person.status)) {
    for (let at = 0; at < those.length; at += peopleAtOnce)
      settled += await host.settleMails(
        status,
        those.slice(at, at + peopleAtOnce).map(({ id }) => id),
      );
  }
  count('emails', settled);
  say(
    settled
      ? `${settled === 1 ? 'One queued email follows the status of its person' : `${grouped(settled)} queued emails follow the status of their people`} now.`
      : 'Every queued email follows the status of its person.',
    'ok',
  );
}

async function followUps(withTodays: boolean): Promise<void> {
  const { sent, drafted, failed, waiting } = await host.sendDue(withTodays);
  count('emails', sent + drafted);
  count('errors', failed);
  if (sent) say(`Follow-ups sent: ${sent}.`, 'ok');
  if (drafted) say(`Follow-ups written to out/, because no mailbox is set up: ${drafted}.`, 'ok');
  if (waiting) say(`Follow-ups that stay in the queue for now: ${waiting}.`);
  if (failed) say(`Follow-ups that could not be sent: ${failed}. The Scheduled queue says why.`, 'error');
  if (!(sent + drafted + waiting + failed)) say('No follow-up is due.', 'ok');
}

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
