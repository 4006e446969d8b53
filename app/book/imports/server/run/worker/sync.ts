import type { Database } from 'better-sqlite3';
import { count, host, say } from './link.ts';

const atOnce = 100;

/** Lets the mails that wait for people follow their status, where a change came by another way than the app. */
export async function sync(db: Database): Promise<void> {
  const sql = `SELECT DISTINCT contact.id, contact.data ->> '$.status' AS status FROM contact
    JOIN scheduled_email ON scheduled_email.data ->> '$.contactId' = contact.id
    WHERE coalesce(contact.data ->> '$.status', '') <> '' AND scheduled_email.data ->> '$.status' IN ('pending', 'paused', 'handed')`;
  const people = db.prepare<[], { id: string; status: string }>(sql).all();
  let settled = 0;
  for (const [status, those] of Map.groupBy(people, (person) => person.status)) {
    for (let at = 0; at < those.length; at += atOnce)
      settled += await host.settleMails(
        status,
        those.slice(at, at + atOnce).map(({ id }) => id),
      );
  }
  count('emails', settled);
  say(
    settled ? `${settled} queued mails follow the status of their people now.` : 'Every queued mail follows the status of its person.',
    'ok',
  );
}
