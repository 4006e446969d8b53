import { firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { agendaOf } from '#day/calendar/shared/agenda.ts';
import { billInMail } from '#mail/life/shared/bill-in-mail.ts';
import type { AnyMail } from './message.ts';
import { calendarPrefix, replyPrefix } from './reading/languages.ts';

const noReply = [
  'no[-_.]?reply|do[-_.]?not[-_.]?reply|ne[-_.]?pas[-_.]?repondre|nicht[-_.]?antworten|keine[-_.]?antwort',
  'no[-_.]?responder|nao[-_.]?responder?|non[-_.]?rispondere|niet[-_.]?(?:be)?antwoorden',
].join('|');
const NOREPLY_FROM = new RegExp(
  `(?:^|[._+-])(?:${noReply}|mailer-daemon|postmaster|bounces?|auto-?confirm|auto-?reply)(?:$|[._+-])|(?:${noReply})$`,
);

/** Whether a machine answers for an address, so that nobody reads a reply. */
export function noAnswerAddress(address: string): boolean {
  return NOREPLY_FROM.test(firstAddress(address).replace(/@.*/, ''));
}

type Sent = Pick<AnyMail, 'mailClass' | 'from' | 'addr' | 'fromAddr' | 'replyTo'>;

/** Whether a mail asks for no reply, so that it never counts as one that the user owes. What a website's form sent is answered to its visitor. */
export function noAnswerMail({ mailClass, from, addr, fromAddr, replyTo }: Sent): boolean {
  return mailClass === 'bulk' || noAnswerAddress((!mailClass && replyTo) || from || addr || fromAddr || '');
}

/** What calendars, mail servers and absent people send by themselves; an invitation's own words are a letter of their own. */
const NOREPLY_SUBJ = new RegExp(
  rawLines`
    ^\s*(?:
      (?:
        accepted|declined|tentative|canceled|cancelled|updated invitation|invitation|automatic reply|auto(?:matic)?[ -]?response|
        autoreply|out of (?:the )?office
      )\s*(?::|$)|
      undeliver|delivery (?:status notification|has failed|failure)|mail delivery (?:failed|subsystem)|returned mail
    )
  `,
  'i',
);

const foreignAnswer = new RegExp(`^\\s*${calendarPrefix('accepted', 'declined', 'cancelled', 'changed')}`, 'i');

/** People answer at billing@ and orders@ too, so there only a subject that programs write makes a mail a receipt. */
const RECEIPT_FROM = /^(?:receipts?|billing|invoices?|invoicing|orders?)(?:$|[._+-])/;
const RECEIPT_SUBJ = new RegExp(
  rawLines`
    ^\s*(?:
      (?:your|payment) .{0,60}\breceipt\b|receipt (?:for|from|#)|
      (?:your )?order (?:confirm|.{0,40}\b(?:confirmed|shipped|delivered|on its way))|payment (?:received|confirm|successful)|
      thank(?:s| you) for your (?:order|payment|purchase)|your .{0,40}\binvoice (?:from|is (?:ready|available))
    )
  `,
  'i',
);

/** The same of what was booked: at reservations@ a hotel asks when one arrives. */
const BOOKING_FROM =
  /^(?:bookings?|reservations?|appointments?|scheduling|calendar|notifications?|reminders?|check-?in|confirmations?)(?:$|[._+-])/;
const BOOKING_SUBJ = new RegExp(
  rawLines`
    ^\s*(?:
      (?:confirmed|updated|reminder|new event|booked|(?:booking|reservation|appointment) (?:confirmed|confirmation|reminder))\s*(?::|$)|
      your .{0,60}\b(?:confirmed|confirmation|booked|scheduled|rescheduled|itinerary|e-?ticket|boarding pass)\b|
      (?:it['’]s time to )?check[- ]in\b
    )
  `,
  'i',
);

function isReceipt({ from, addr, subject = '' }: Pick<AnyMail, 'from' | 'addr' | 'subject'>): boolean {
  const local = firstAddress(from || addr || '').replace(/@.*/, '');
  if (BOOKING_FROM.test(local) && BOOKING_SUBJ.test(subject)) return true;
  return RECEIPT_FROM.test(local) && (RECEIPT_SUBJ.test(subject) || (local.startsWith('receipt') && !/^\s*re:/i.test(subject)));
}

/** What a customer's accounts department writes of a bill, which it does from the same addresses as those who send one. */
const asksAboutBill = new RegExp(
  rawLines`
    (?<!\b(?:questions?|fragen)\b[^.?!]{0,40})\?(?=\s|$)|korrig|corrig|correct|\b(?:wrong|missing|lacks?|instead|fehl\w*|falsch\w*|storn\w*)\b|
    manque|erreur
  `,
  'i',
);
/** A bill is paid, and not answered. */
function isBill(mail: Readable): boolean {
  const { subject = '', body = '' } = mail;
  return body !== '' && !replyPrefix.test(subject) && billInMail(mail) !== undefined && !asksAboutBill.test(body);
}

interface Readable extends Pick<AnyMail, 'mailClass' | 'from' | 'addr' | 'subject' | 'body' | 'replyTo'> {
  attachments?: readonly { name?: string; mime?: string }[] | undefined;
  attMeta?: readonly { name?: string; mime?: string }[] | undefined;
}

/** Whether nobody answers a mail: what `noAnswerMail` tells, and what its subject and its files tell beside that. */
export function nobodyAnswers(mail: Readable): boolean {
  if (
    /^(?:bulk|event|notification)$/i.test(mail.mailClass ?? '') ||
    NOREPLY_SUBJ.test(mail.subject ?? '') ||
    foreignAnswer.test(mail.subject ?? '') ||
    noAnswerMail(mail) ||
    isReceipt(mail) ||
    isBill(mail)
  )
    return true;
  const files = mail.attachments?.length ? mail.attachments : (mail.attMeta ?? []);
  return !agendaOf(mail.body) && files.some(({ name = '', mime = '' }) => /\.ics$/i.test(name) || /calendar/i.test(mime));
}
