// Mail that an install hands over ahead of its time, and that leaves at it while the user's computer may be off.
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { QueuedMail, QueueFate, QueueResult } from '#outreach/tracking/shared/hosted.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, Refusal, type Cloud, type Endpoint, type Place } from '../cloud.ts';
import { faultOf, largestMail, sendKept } from '../system-mail/index.ts';

const everyMs = 10_000;
const againMs = 10 * 60_000;
const dayMs = 86_400_000;
const keptMs = 60 * dayMs;
const cutShort = 'The service was stopped just as this email was leaving. It has probably arrived, so it is not sent again.';

interface Row extends Caller {
  id: string;
  sendAt: number;
  /** When it is tried next; later than `sendAt` after a failure that may pass. */
  dueAt: number;
  status: QueueFate['status'];
  /** The message as JSON, until it has gone. */
  mail: string;
  sentAt: number | null;
  messageId: string | null;
  error: string | null;
}
export const queueTables = `CREATE TABLE IF NOT EXISTS queued_mails (
    email TEXT NOT NULL, id TEXT NOT NULL, installId TEXT NOT NULL, sendAt INTEGER NOT NULL, dueAt INTEGER NOT NULL, status TEXT NOT NULL,
    mail TEXT NOT NULL, sentAt INTEGER, messageId TEXT, error TEXT, PRIMARY KEY (email, id));
  CREATE INDEX IF NOT EXISTS queued_mails_due ON queued_mails (status, dueAt);`;

const rowOf = ({ db }: Cloud, { email }: Caller, id: string): Row | undefined =>
  db.prepare<[string, string], Row>('SELECT * FROM queued_mails WHERE email = ? AND id = ?').get(email, id);

const sentOf = ({ sentAt, messageId }: Row): { sentAt?: number; messageId?: string } => ({
  ...(sentAt && { sentAt }),
  ...(messageId && { messageId }),
});

const item = z.looseObject({ id: z.string().regex(/^[\w-]{1,80}$/), sendAt: z.number() });

function take(given: unknown, cloud: Cloud, caller: Caller): QueueResult {
  const sent = item.safeParse(given);
  const fault = sent.success ? faultOf(given) : 'A queued mail needs an id of letters, digits, “_” and “-”, and its time.';
  if (!sent.success || fault) return { ok: false, error: fault };
  const { id, sendAt, ...mail } = sent.data;
  const before = rowOf(cloud, caller, id);
  if (before?.status === 'sent' || before?.status === 'sending') return { ok: false, error: 'already sent', ...sentOf(before) };
  // Withdrawn for good before it came: the request was held up on its way.
  if (before?.status === 'cancelled' && before.error) return { ok: false, error: before.error };
  cloud.db
    .prepare("INSERT OR REPLACE INTO queued_mails VALUES (?, ?, ?, ?, ?, 'waiting', ?, NULL, NULL, NULL)")
    .run(caller.email, id, caller.installId, sendAt, sendAt, JSON.stringify(mail));
  return { ok: true };
}

function fateOf(cloud: Cloud, caller: Caller, id: string): QueueFate {
  const row = rowOf(cloud, caller, id);
  if (!row) return { id, status: 'unknown' };
  return {
    id,
    status: row.status,
    ...sentOf(row),
    ...(row.error && { error: row.error }),
    ...(row.error === cutShort && { mayHaveGone: true }),
  };
}

function cancel({ db, now }: Cloud, { email, installId }: Caller, id: string, isFinal: boolean): void {
  const why = isFinal ? 'This email was withdrawn.' : null;
  db.prepare("UPDATE queued_mails SET status = 'cancelled', mail = '', error = ? WHERE email = ? AND id = ? AND status = 'waiting'").run(
    why,
    email,
    id,
  );
  if (isFinal)
    db.prepare("INSERT OR IGNORE INTO queued_mails VALUES (?, ?, ?, ?, ?, 'cancelled', '', NULL, NULL, ?)").run(
      email,
      id,
      installId,
      now(),
      now(),
      why,
    );
}

/** Sends one that waits. It is marked before it goes, so that it goes once whatever happens to the service. */
async function sendOne(cloud: Cloud, { email, id, installId, sendAt }: Row): Promise<void> {
  const { db, now, log } = cloud;
  const mark = db.prepare("UPDATE queued_mails SET status = 'sending' WHERE email = ? AND id = ? AND status = 'waiting' AND dueAt <= ?");
  if (!mark.run(email, id, now()).changes) return;
  const settle = db.prepare(
    'UPDATE queued_mails SET status = ?, dueAt = ?, mail = ?, sentAt = ?, messageId = ?, error = ? WHERE email = ? AND id = ?',
  );
  const mail = rowOf(cloud, { email, installId }, id)?.mail ?? '';
  try {
    const { messageId } = await sendKept(JSON.parse(mail), cloud, { email, installId });
    settle.run('sent', sendAt, '', now(), messageId, null, email, id);
  } catch (error) {
    const passes = error instanceof Refusal && [429, 502].includes(error.status) && now() < sendAt + dayMs;
    const why = error instanceof Refusal ? error.message : 'The service could not send it.';
    if (passes) settle.run('waiting', now() + againMs, mail, null, null, null, email, id);
    else settle.run('failed', sendAt, '', null, null, why, email, id);
    if (!(error instanceof Refusal)) log(`[events] a queued mail failed: ${error instanceof Error ? error.stack : error}`);
  }
}

export async function sendQueued(cloud: Cloud): Promise<void> {
  const { db, now } = cloud;
  const due = db.prepare<[number], Row>("SELECT * FROM queued_mails WHERE status = 'waiting' AND dueAt <= ? ORDER BY dueAt").all(now());
  for (const row of due) await sendOne(cloud, row);
}

/** Sends at once, under the same ids: one that the queue holds goes now, and one that went is not sent again. */
async function sendNow(given: unknown, cloud: Cloud, caller: Caller): Promise<QueueResult> {
  const taken = take({ ...(given as object), sendAt: cloud.now() }, cloud, caller);
  const row = taken.ok && rowOf(cloud, caller, (given as QueuedMail).id);
  if (!row) return taken;
  await sendOne(cloud, row);
  const { status, error, ...sent } = fateOf(cloud, caller, row.id);
  if (status === 'sent') return { ok: true, ...sent };
  return {
    ok: false,
    error: error ?? 'The relay is busy, and sends this email a little later.',
    ...(status === 'waiting' && { waits: true }),
  };
}

const place = (operation: string): Place => ({ method: 'POST', path: cloudPaths.eventRoomsUrl + operation, maxBytes: largestMail });
const ids = z.array(z.string()).max(1000);

export const queueEndpoints: Endpoint[] = [
  forInstalls(
    place('/seqQueue'),
    { items: z.array(z.unknown()).max(200) as unknown as z.ZodType<QueuedMail[]> },
    ({ items }, cloud, caller) => ({
      ok: true,
      results: items.map((one) => take(one, cloud, caller)),
    }),
  ),
  forInstalls(
    place('/seqSend'),
    { items: z.array(z.unknown()).max(20) as unknown as z.ZodType<QueuedMail[]> },
    async ({ items }, cloud, caller) => ({ ok: true, results: await Promise.all(items.map((one) => sendNow(one, cloud, caller))) }),
  ),
  forInstalls(place('/seqFate'), { ids }, (sent, cloud, caller) => ({
    ok: true,
    items: sent.ids.map((id) => fateOf(cloud, caller, id)),
  })),
  forInstalls(place('/seqCancel'), { ids, final: z.boolean().default(false) }, (sent, cloud, caller) => {
    for (const id of sent.ids) cancel(cloud, caller, id, sent.final);
    return { ok: true, items: sent.ids.map((id) => fateOf(cloud, caller, id)) };
  }),
];

export function startQueue(cloud: Cloud): void {
  const { db, every, now } = cloud;
  db.prepare("UPDATE queued_mails SET status = 'failed', mail = '', error = ? WHERE status = 'sending'").run(cutShort);
  every('sending queued mail', everyMs, () => sendQueued(cloud));
  every('forgetting old queued mail', dayMs, () =>
    db.prepare("DELETE FROM queued_mails WHERE status <> 'waiting' AND dueAt < ?").run(now() - keptMs),
  );
}
