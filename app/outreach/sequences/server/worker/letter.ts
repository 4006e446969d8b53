/** The message of a queued row, as it goes to one person. */
import { readFile } from 'node:fs/promises';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { App } from '#core/server/app.ts';
import { atEndOfBody } from '#core/server/edit-html.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { Refusal } from '#core/server/reply.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { isWaitingDraft } from '#day/briefs/shared/send-draft.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import { timeOf, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { _bodyCarriesQuote } from '#mail/mailbox/shared/reading/quote.ts';
import { asHtml } from '#mail/mailbox/shared/signature.ts';
import { mergeValues } from '#mail/templates/server/door.ts';
import { _applyEmailVarMap as applyVars } from '#mail/templates/shared/merge-variables.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';
import { innerBody, normalizeBodyForEmail } from '../body/normalize.ts';
import { eventMail } from '../door.ts';

export interface Letter {
  subject: string;
  /** Its own words as HTML, without the history: what later steps quote. */
  body: string;
  html: string;
  text: string;
  /** The earlier send that it follows. */
  parent: EmailSend | undefined;
  /** The homes that it tells a buyer of. */
  matchListingIds?: string[] | undefined;
}

/** What the AI wrote about each account during one pass. Without it, no AI is asked. */
export type Insights = { [companyId: string]: string };

const mostQuoted = 5;

export const workingFolder = ({ loadConfig, dataDir }: App): string => loadConfig().scriptDir || dataDir;

export const withoutRe = (subject = ''): string => subject.replace(/^(?:re:\s*)+/i, '');

async function _readEmlBody(app: App, emlPath: string): Promise<string> {
  const path = await insideFolder(workingFolder(app), emlPath.replace(/^\/+/, ''));
  const raw = path ? await readFile(path, 'utf8').catch(() => '') : '';
  return raw && app.use(mailReading)._emlBestBody(raw).body;
}

/** What the person got before this row, the newest first: the steps of its sequence, or what it may follow up. */
async function earlierSends({ store }: App, { contactId = '', sequenceId, parentSendId, kind }: ScheduledEmail): Promise<EmailSend[]> {
  const sends = await store.find('email_send', { contactId });
  // A draft that waits for the user's yes has told nobody anything.
  const isFollowed = (send: EmailSend): boolean =>
    sequenceId ? send.sequenceId === sequenceId : !parentSendId && !kind && !send.isNotice && !isWaitingDraft(send);
  return sends
    .filter((send) => send.id === parentSendId || isFollowed(send))
    .filter(({ status = '' }) => ['sent', 'handed', 'generated'].includes(status))
    .toSorted((a, b) => timeOf(b).localeCompare(timeOf(a)));
}

async function historyOf(app: App, sends: readonly EmailSend[]): Promise<string> {
  const turns: string[] = [];
  for (const send of sends.slice(0, mostQuoted)) {
    const words = send.body || (send.emlPath ? await _readEmlBody(app, send.emlPath) : '');
    const head = [localDay(new Date(timeOf(send))), send.subject].filter(Boolean).join(' · ');
    if (words)
      turns.push(
        `<div style="margin-top:12px;padding-left:12px;border-left:2px solid #e5e5e5;color:#555"><div style="font-size:12px;color:#767676">${xmlText(head)}</div>${innerBody(asHtml(words))}</div>`,
      );
  }
  return turns.length
    ? `<div style="margin-top:24px;font-size:12px;font-weight:bold;color:#767676">Conversation history</div>${turns.join('')}`
    : '';
}

/** Throws a `Refusal` when the row has nothing to say. */
export async function composeLetter(app: App, row: ScheduledEmail, contact: Contact, insights?: Insights): Promise<Letter> {
  const template = app.store.get('followup', row.followupId ?? '');
  const source = template?.body || template?.htmlBody || row.inlineBody || '';
  if (!source.trim())
    throw new Refusal(row.followupId && !template ? 'The template of this email was deleted.' : 'This email has no text.');

  const earlier = await earlierSends(app, row);
  const [parent] = earlier;
  // Without a subject of its own it answers the mail before it, as in any mail program.
  const subject = row.subjectOverride || template?.subject || row.inlineSubject || (parent?.subject ? 'Re: {{prev_subject}}' : '');
  const { vars, table, markup, matchListingIds } = await app.use(mergeValues)({
    contact,
    companyId: contact.companyId ?? '',
    text: subject + source,
    ...(insights && { insights }),
  });
  if (/\{\{\s*homes\s*\}\}/i.test(source) && !vars['homes']) throw new Refusal('There is no new home that fits this person’s search.');
  const events = app.use(eventMail);
  const feedback = await events._evFeedbackFor(row, contact);
  const values = { ...vars, prev_subject: withoutRe(parent?.subject) };

  const filled = applyVars(asHtml(source), values, table, { into: 'html', markup });
  const body = feedback ? events.inject(filled, feedback, String(vars['signature'] ?? '')) : filled;
  // Below a reminder an earlier one would tell the day that its event had before.
  const hasHistory = row.sequenceId && !events.isEventMail(row) && !_bodyCarriesQuote(body);
  const html = await normalizeBodyForEmail(atEndOfBody(body, hasHistory ? await historyOf(app, earlier) : ''));
  return {
    subject: applyVars(subject, values, '', { into: 'subject', markup }).replace(/\s+/g, ' ').trim(),
    body,
    html,
    text: app.use(mailReading).textOfHtml(html),
    parent,
    matchListingIds,
  };
}
