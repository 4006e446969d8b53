/** Bounces and automatic replies to relayed mail reach the relay, and never the user's mailbox: here they come home. */
import type { Contact } from '#book/contacts/shared/contact.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { bounces, sendQueue } from '#outreach/sequences/server/door.ts';
import type { RelayReport } from '../shared/hosted.ts';
import { classify, codeOf, hasFailed, type RelayOutcome, type ReportKind } from '../shared/relay-bounce.ts';
import { _trackParseTs } from '../shared/open-suspect.ts';
import { _oooParse } from '../shared/replies.ts';
import { systemMail } from './door.ts';
import { peopleAt } from './people.ts';
import { _oooApply, markBounced, markLeft, needsUser, tellOfOutcome } from './reply-effects.ts';
import { askRelay } from './system-mail.ts';

export interface RelayRun extends Record<ReportKind | 'seen' | 'applied' | 'cancelled', number> {
  contacts: string[];
  items: RelayOutcome[];
}

const bySystem = { actor: 'system' };

/** Without a day of return the steps are held, for the user to resume. */
async function takeAbsence(app: App, contact: Contact, { subject = '', reason: body = '', at }: RelayReport): Promise<void> {
  const date = new Date(_trackParseTs(at) || app.now()).toISOString();
  if (_oooParse(subject, body, new Date(date))?.returnAt) await _oooApply(app, contact, { subject, body, date });
  else await app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: contact }, 'ooo');
}

async function applyOne(app: App, token: string, report: RelayReport): Promise<RelayOutcome> {
  const { store, use } = app;
  const [to, kind, at] = [comparable(report.to), classify(report), String(report.at ?? '')];
  const track = await store.patch('email_track', token, { bounce: { kind, at }, ...(kind === 'hard' && { bounced: true }) }, bySystem);
  const sends = await use(bounces).sendsTo(to);
  const send = sends.find(({ trackId }) => trackId === token);
  const person = (await peopleAt(app, to, track?.contactId || (send ?? sends[0])?.contactId)).find(({ type }) => type === 'contact');
  const contact = store.get('contact', person?.rec.id ?? '');
  if (kind === 'soft' && send && hasFailed(report)) await markBounced(app, send, at, kind);
  const outcome: RelayOutcome = { to, kind, contactId: contact?.id ?? '', retargeted: false, exhausted: false, cancelled: 0 };
  if (!contact) return outcome;

  if (kind === 'hard') {
    const resend = send && (await markBounced(app, send, at)) ? send : null;
    Object.assign(outcome, await use(bounces).handleBounce(contact.id, to, resend));
  } else if (kind === 'left') outcome.cancelled = await markLeft(app, contact.id);
  else if (kind === 'ooo') await takeAbsence(app, contact, report);
  await tellOfOutcome(app, contact, report, outcome);
  return outcome;
}

/** Handles each report once, however often the relay repeats it. */
export async function apply(app: App, reports: unknown): Promise<RelayRun> {
  const run: RelayRun = { seen: 0, applied: 0, hard: 0, soft: 0, left: 0, ooo: 0, cancelled: 0, contacts: [], items: [] };
  for (const [token, report] of Object.entries(Object(reports) as { [token: string]: RelayReport | null })) {
    if (!token || token.startsWith('_') || !report?.to) continue;
    run.seen += 1;
    // A delay may yet end in a failure.
    const handled = app.store.get('relay_bounce', token);
    if (handled && !(handled.kind === 'soft' && classify(report) === 'hard')) continue;
    const outcome = await applyOne(app, token, report);
    const { auto = false, reason = '', subject = '', at = '' } = report;
    const told = { auto, code: codeOf(report), reason: reason.slice(0, 300), subject: subject.slice(0, 160), at: String(at) };
    await app.store.put('relay_bounce', { id: token, ...outcome, ...told, handledAt: new Date(app.now()).toISOString() }, bySystem);
    run.applied += 1;
    run[outcome.kind] += 1;
    run.cancelled += outcome.cancelled;
    if (outcome.contactId) run.contacts.push(outcome.contactId);
    run.items.push(outcome);
  }
  return run;
}

/** Tells the user of the addresses that they have to mend, since no bounce reaches their mailbox. */
async function issueMail(app: App, { items }: RelayRun): Promise<void> {
  const config = app.loadConfig();
  const lines = items
    .filter(needsUser)
    .map(({ to, kind }) => `${to}: ${kind === 'left' ? 'no longer with the company' : 'bounced, and no other address is known'}`);
  if (!lines.length || config.bounceMailOff || !config.userEmail) return;
  const subject = `${counted(lines.length, 'address', 'addresses')} to fix`;
  await app.use(systemMail)._sendSystemEmail(config, {
    purpose: 'service',
    to: config.userEmail,
    subject,
    text: `${lines.join('\n')}\n\nEach has a task in zovira.`,
    kind: 'bounces',
  });
}

export async function pollRelay(app: App): Promise<RelayRun | undefined> {
  const config = app.loadConfig();
  if (!config.appToken) return undefined;
  const answer = await askRelay<{ ok: true; bounces: unknown }>(app, config, { op: 'bounces' });
  if (!answer.ok) return undefined;
  const run = await apply(app, answer.bounces);
  await issueMail(app, run);
  return run;
}
