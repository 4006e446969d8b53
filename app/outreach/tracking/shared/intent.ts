/** What a reply means, told from fixed phrases: the same text always gets the same intent. */
import { _emailHeaderAddrs, everyAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { inOneWidth } from '#core/shared/searched.ts';
import { _mailHappened, timeOf, wasSent, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { calendarInvitation, calendarPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import { bareLinks } from '#mail/filing/shared/links.ts';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';
import { wantsNoMail } from './opt-out-words.ts';
import { autoReplySubject } from './replies.ts';

export interface Intent {
  cat: 'ooo' | 'unsubscribe' | 'objection' | 'interested' | 'not_now' | 'question' | 'reply';
  label: string;
  color: string;
  suggestion: string;
}

/** The first that matches wins: "not interested" is an objection. */
const intents: readonly [intent: Intent, phrases: string][] = [
  [
    { cat: 'ooo', label: 'Out of office', color: '#94a3b8', suggestion: 'Auto-reply — snooze until they are back.' },
    rawLines`
      out of office|out of the office|on vacation|on holiday|annual leave|away from my desk|maternity leave|paternity leave|
      currently away|i am away|will be back|auto-reply|automatic reply|autoreply|ooo
    `,
  ],
  [
    { cat: 'unsubscribe', label: 'Unsubscribe', color: '#ef4444', suggestion: 'Opt-out request — suppress this contact.' },
    'unsubscribe|remove me|take me off|stop emailing|stop contacting|opt out|opt-out|do not contact|no longer wish|please remove',
  ],
  [
    { cat: 'objection', label: 'Objection', color: '#f97316', suggestion: 'Address the objection or close out gracefully.' },
    rawLines`
      not interested|no thanks|no thank you|not a fit|not a good fit|already have|already use|we use|too expensive|no budget|
      please stop|not for us|no need
    `,
  ],
  [
    { cat: 'interested', label: 'Interested', color: '#22c55e', suggestion: 'Strike now — propose a specific time.' },
    rawLines`
      interested|sounds good|sounds great|let's talk|lets talk|happy to chat|set up a call|schedule a call|book a|book time|
      set up a demo|a demo|send more|tell me more|love to|keen|count me in|yes please|looks good|works for me|let us connect
    `,
  ],
  [
    { cat: 'not_now', label: 'Not now', color: '#eab308', suggestion: 'Set a reminder to re-engage on their timeline.' },
    rawLines`
      next quarter|next month|circle back|reach back out|follow up in|check back|not right now|busy right now|reconnect in|
      later this|early next|in a few months
    `,
  ],
  [
    { cat: 'question', label: 'Question', color: '#06b6d4', suggestion: 'Answer directly to keep momentum.' },
    '?|how much|what is the|can you|could you|pricing|what does it cost|more info|more information|ですか|ますか|でしょうか',
  ],
];
const plainReply: Intent = { cat: 'reply', label: 'Reply', color: '#7b6dff', suggestion: 'They replied — keep the thread going.' };

/** What the sender wrote, without the mail that they quote: its footer says "Unsubscribe". */
export function ownWords(body: string, from = ''): string {
  return bareLinks((_emailThreadSegments(body, from)[0]?.text ?? '').replace(/^>.*$/gm, '')).trim();
}

export const _triageClassify = (subject: string, body: string, from = ''): Intent => intentOf(subject, ownWords(body, from));

/** The intent of a reply whose `written` words are known to be its sender's own. */
export function intentOf(subject: string, written: string): Intent {
  // The question mark in a link asks nothing.
  const own = written.replace(/https?:\/\/\S+/gi, '');
  const text = inOneWidth(`${subject} \n ${own}`).toLowerCase().replaceAll('’', "'");
  // The phrases are English; a machine's subject and a wish for no more mail are known in other languages too.
  const told = autoReplySubject.test(subject) ? 'ooo' : wantsNoMail(subject, own) ? 'unsubscribe' : '';
  const found = intents.find(([{ cat }, phrases]) => cat === told || phrases.split('|').some((phrase) => text.includes(phrase)));
  return found?.[0] ?? plainReply;
}

/** Whether a reply says that its sender wants no more mail, as the footer asks them to. */
export function asksToUnsubscribe(subject: string, body: string): boolean {
  return wantsNoMail(subject, ownWords(body));
}

/** What a mail asks of the user, as an AI read it. */
export interface MailAsks {
  asks: string[];
  /** `request`, `question`, `fyi`, `thanks`, `calendar` or `other`. */
  kind: string;
}
declare module '#mail/mailbox/shared/message.ts' {
  interface MailRow {
    asks?: string[];
    asksKind?: string;
    asksAt?: string;
  }
}

export const calendarAnswer: RegExp = new RegExp(`^\\s*${calendarPrefix('accepted', 'declined', 'cancelled', 'changed')}`, 'i');

export interface ImportedReply extends Record<
  'id' | 'asksKind' | 'from' | 'fromName' | 'subject' | 'body' | 'date' | 'companyId' | 'messageId' | 'snoozedUntil',
  string
> {
  _tbl: 'email_send';
  direction: 'in';
  asks?: string[];
  triaged: boolean;
  inboxHidden: boolean;
}

const isIncoming = ({ status = '', direction = '' }: AnyMail): boolean => /^received$/i.test(status) || /^in/i.test(direction);

function lastWritten(sends: readonly AnyMail[], mails: readonly AnyMail[]): Map<string, number> {
  const last = new Map<string, number>();
  for (const mail of [...sends.filter((send) => !isIncoming(send) && _mailHappened(send)), ...mails.filter(wasSent)]) {
    const to = String(mail.to || mail.contactEmail || mail.addr || '').toLowerCase();
    for (const address of to.match(everyAddress) ?? []) last.set(address, Math.max(last.get(address) ?? 0, Date.parse(timeOf(mail)) || 0));
  }
  return last;
}

/** The replies that came in as send rows and still wait for an answer. */
export function _triageImports(
  sends: readonly AnyMail[],
  mails: readonly AnyMail[],
  days = 21,
  ownDomains: ReadonlySet<string> = new Set(),
): ImportedReply[] {
  const [since, wroteAt] = [Date.now() - days * 86_400_000, lastWritten(sends, mails)];
  return sends.filter(isIncoming).flatMap((row): ImportedReply | [] => {
    const { id, subject = '', asks, asksKind = '', companyId = '', messageId = '', snoozedUntil = '' } = row;
    const [sender] = _emailHeaderAddrs(row.from || row.fromAddr || row.contactEmail);
    const at = Date.parse(timeOf(row));
    if (!sender || !(at >= since) || ownDomains.has(sender.email.replace(/^.*@/, ''))) return [];
    if (calendarAnswer.test(subject) || calendarInvitation.test(subject) || (wroteAt.get(sender.email) ?? 0) > at) return [];
    const name =
      /^([^<]*)</
        .exec(row.from ?? '')?.[1]
        ?.replaceAll('"', '')
        .trim() ?? '';
    return {
      id,
      _tbl: 'email_send',
      ...(Array.isArray(asks) && { asks }),
      asksKind,
      direction: 'in',
      from: sender.email,
      fromName: name.replace(/^([^,]+), *([^\s,]+)$/, '$2 $1'),
      subject,
      body: row.bodyText || row.body || row.html || '',
      date: new Date(at).toISOString(),
      companyId,
      messageId,
      snoozedUntil,
      triaged: Boolean(row.triaged),
      inboxHidden: Boolean(row.inboxHidden),
    };
  });
}
