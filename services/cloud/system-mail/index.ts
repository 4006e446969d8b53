// Sends invites, receipts and support requests for verified installs, and keeps what comes back for them to fetch.
// Settings: MAIL_DAILY, the mails that a user may send in a day; MAIL_RETURN, an address whose `name+id@` forms the mail server
// hands to /system-mail/inbound, with MAIL_INBOUND_SECRET as its bearer token and the recipient as `?to=`.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { readBody } from '#core/server/http/body.ts';
import { Reply, type Asked } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { _imapParseMessage } from '#mail/mailbox/server/mime/parse-message.ts';
import { diagnosisOf, isDeliveryReport, isFinalFailure, statusOf } from '#outreach/tracking/shared/bounce.ts';
import type { RelayReport } from '#outreach/tracking/shared/hosted.ts';
import { _oooParse, autoReplySubject, hasLeft } from '#outreach/tracking/shared/replies.ts';
import { hashOf, type Caller } from '../callers.ts';
import { forAnyone, forInstalls, movesWithInstall, operation, Refusal, type Cloud, type CloudService } from '../cloud.ts';
import { addressOf, sentFor } from '../mail.ts';

const path = cloudPaths.systemEmailUrl;
const dayMs = 86_400_000;
const keptMs = 30 * dayMs;
const usualAllowance = 500;
export const largestMail: number = 10 * 1024 * 1024;

const line = (longest: number): z.ZodType<string, string | undefined> =>
  z
    .string()
    .default('')
    .transform((given) =>
      given
        .replace(/[\r\n]+/g, ' ')
        .trim()
        .slice(0, longest),
    );
const picture = z.object({
  cid: z.string().regex(/^[\w.@-]{1,100}$/),
  mime: z.string().regex(/^image\/(?:png|jpeg|gif|webp)$/),
  b64: z.base64().max(2_000_000),
});
const file = z.object({ name: line(100), mime: z.enum(['text/calendar', 'text/csv']), text: z.string().max(2_000_000) });
const message = z.object({
  /** The guests of an event know their host: in its mail the name stands alone. */
  kind: line(40),
  /** Under one a mail goes once. */
  once: line(80),
  to: line(320),
  subject: line(300),
  html: z.string().default(''),
  text: z.string().default(''),
  fromName: line(80),
  fromEmail: line(320),
  replyTo: line(1000),
  attachments: z.array(picture).max(4).default([]),
  files: z.array(file).max(2).default([]),
  headers: z
    .object({ 'List-Unsubscribe': line(1000), 'List-Unsubscribe-Post': line(100) })
    .partial()
    .default({}),
});

/** By this parameter a mail program tells an invitation from a cancellation. */
export function calendarType(text: string): string {
  const [, method = 'PUBLISH'] = /^METHOD:(\w+)\s*$/m.exec(text) ?? [];
  return `text/calendar; charset=utf-8; method=${method}`;
}

/** A tracked mail is reported under the token in its pixel's address. */
const tokenIn = (html: string): string | undefined => [...html.matchAll(/\bp=[0-9a-f]{24}&(?:amp;)?t=([0-9a-f]{24})/g)].at(-1)?.[1];

/** Counts a mail before it goes, so that many at once can't all slip under the allowance. */
function admit({ db, now, setting }: Cloud, { email, installId }: Caller, id: string, to: string, html: string): void {
  const sent = db
    .prepare('SELECT count(*) FROM system_mails WHERE email = ? AND sentAt > ?')
    .pluck()
    .get(email, now() - dayMs) as number;
  if (sent >= Number(setting('MAIL_DAILY') ?? usualAllowance))
    throw new Refusal(429, 'Today’s allowance of the mail relay is used up. Try again tomorrow.');
  db.prepare('INSERT INTO system_mails VALUES (?, ?, ?, ?, ?, ?, NULL)').run(id, email, installId, tokenIn(html) ?? id, to, now());
}

/** A failure for good is never replaced by a later word. */
function report({ db, now }: Cloud, id: string, told: Omit<RelayReport, 'to'>): void {
  const text = JSON.stringify({ ...told, at: new Date(now()).toISOString() });
  db.prepare(`UPDATE system_mails SET report = ? WHERE id = ? AND coalesce(report ->> 'status', '') NOT LIKE '5%'`).run(text, id);
}

/** It leaves from the cloud's own address under the user's name, and answers go to the user: nobody can write as another. */
async function send(sent: z.infer<typeof message>, cloud: Cloud, caller: Caller): Promise<{ ok: true; messageId: string }> {
  const { kind, subject, html, text, fromName, fromEmail, attachments, files, headers } = sent;
  const [recipient, ...others] = _emailHeaderAddrs(sent.to);
  if (!recipient || others.length) throw new Refusal(400, 'The relay sends each email to one address.');
  if (!subject || !(html || text).trim()) throw new Refusal(400, 'An email needs a subject and a text.');
  const [to, returnTo] = [recipient.email, cloud.setting('MAIL_RETURN')];
  const replyTo = _emailHeaderAddrs(sent.replyTo || fromEmail || caller.email).map(({ email }) => email);
  const id = (sent.once ? hashOf(`${caller.email} ${sent.once}`) : randomBytes(12).toString('hex')).slice(0, 24);
  // It has gone, and the answer did not arrive.
  if (cloud.db.prepare('SELECT 1 FROM system_mails WHERE id = ?').get(id)) return { ok: true, messageId: '' };
  admit(cloud, caller, id, to, html);
  try {
    const { messageId } = await cloud.sendMail({
      to,
      subject,
      replyTo,
      ...(kind === 'event' && fromName ? { from: { name: fromName, address: addressOf(cloud.sender) } } : sentFor(cloud.sender, fromName)),
      ...(returnTo && { envelope: { from: returnTo.replace('@', `+${id}@`), to } }),
      ...(html && { html }),
      ...(text && { text }),
      attachments: [
        ...attachments.map(({ cid, mime, b64 }) => ({ cid, contentType: mime, content: Buffer.from(b64, 'base64') })),
        ...files.map(({ name: filename, mime, text: content }) => ({
          filename,
          contentType: mime === 'text/calendar' ? calendarType(content) : `${mime}; charset=utf-8`,
          content,
        })),
      ],
      headers: Object.entries(headers).flatMap(([key, value]) => (value ? { key, value } : [])),
    });
    return { ok: true, messageId };
  } catch (error) {
    const {
      responseCode = 0,
      response = '',
      command,
      message: reason,
    } = error as Error & { responseCode?: number; response?: string; command?: string };
    if (command !== 'RCPT TO' || responseCode < 500) {
      cloud.db.prepare('DELETE FROM system_mails WHERE id = ?').run(id);
      cloud.log(`[system-mail] not sent: ${reason}`);
      throw new Refusal(502, 'The mail relay could not hand this email on. Try again later.');
    }
    report(cloud, id, { status: String(responseCode), reason: response.replace(/^\d+[ -]/, ''), subject });
    throw new Refusal(422, `${to} was refused: ${response}`);
  }
}

/** Why a mail could never be sent; empty for one that can. */
export function faultOf(given: unknown): string {
  const { error } = message.safeParse(given);
  return error?.issues.map((issue) => `${issue.path.join('.')}: ${issue.message}`).join('; ') ?? '';
}

/** The same for a mail that was kept until its time. */
export function sendKept(given: unknown, cloud: Cloud, caller: Caller): Promise<{ ok: true; messageId: string }> {
  return send(message.parse(given), cloud, caller);
}

function reportsFor(_: object, { db }: Cloud, { email, installId }: Caller): { ok: true; bounces: { [token: string]: RelayReport } } {
  const rows = db
    .prepare<[string, string], { token: string; recipient: string; report: string }>(
      'SELECT token, recipient, report FROM system_mails WHERE email = ? AND installId = ? AND report IS NOT NULL',
    )
    .all(email, installId);
  return {
    ok: true,
    bounces: Object.fromEntries(rows.map((row) => [row.token, { ...(JSON.parse(row.report) as object), to: row.recipient }])),
  };
}

/** What a mail to the return address says; nothing for one that tells of no failure, delay, absence or departure. */
function readReturn(raw: Buffer): Omit<RelayReport, 'to'> | undefined {
  const { headers, ...parsed } = _imapParseMessage(raw);
  const subject = headers.get('subject') ?? '';
  const mail = { ...parsed, subject, from: headers.get('from') ?? '' };
  const reason = (diagnosisOf(mail) || parsed.body).slice(0, 1000);
  if (!isDeliveryReport(mail)) {
    const isAutomatic = autoReplySubject.test(subject) || headers.get('auto-submitted')?.startsWith('auto-');
    // A help desk's receipt is automatic too.
    const tells = _oooParse(subject, parsed.body) !== null || hasLeft(`${subject}\n${parsed.body}`);
    return isAutomatic && tells ? { auto: true, subject, reason } : undefined;
  }
  const [status, kind] = [statusOf(mail), isFinalFailure(mail) ? '5' : '4'];
  return status.startsWith('2') ? undefined : { status: status.startsWith(kind) ? status : `${kind}.0.0`, subject, reason };
}

async function takeReturn({ to }: { to: string }, cloud: Cloud, { req }: Asked): Promise<{ ok: true } | Reply> {
  const secret = cloud.setting('MAIL_INBOUND_SECRET');
  if (!secret || hashOf(req.headers.authorization ?? '') !== hashOf(`Bearer ${secret}`))
    throw new Refusal(401, 'This is for the cloud’s own mail server.');
  const raw = await readBody(req, largestMail);
  if (raw instanceof Reply) return raw;
  const [id, told] = [/[+ ]([0-9a-f]{24})@/.exec(to)?.[1], readReturn(raw)];
  if (id && told) report(cloud, id, told);
  return { ok: true };
}

export const systemMail: CloudService = {
  tables: `CREATE TABLE IF NOT EXISTS system_mails (
      id TEXT PRIMARY KEY, email TEXT NOT NULL, installId TEXT NOT NULL, token TEXT NOT NULL, recipient TEXT NOT NULL,
      sentAt INTEGER NOT NULL, report TEXT);
    CREATE INDEX IF NOT EXISTS system_mails_by_user ON system_mails (email, sentAt)`,
  readdress: [movesWithInstall('system_mails')],
  endpoints: [
    forInstalls({ method: 'POST', path, maxBytes: largestMail }, message, send),
    forInstalls(operation(path, 'bounces'), {}, reportsFor),
    forAnyone({ method: 'POST', path: `${path}/inbound`, rawBody: true }, { to: z.string() }, takeReturn),
  ],
  start({ db, every, now }) {
    every('forgetting old system mail', dayMs, () => db.prepare('DELETE FROM system_mails WHERE sentAt < ?').run(now() - keptMs));
  },
};
