import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { _ownMailIdentity } from '../../shared/own-mail.ts';
import { plainSubject, replyPrefix, subjectPrefixes } from '../../shared/reading/languages.ts';
import { noSubject, type HistoryMail, type MailThread, type RecordMail } from '../../shared/record-mail.ts';
import { _zvMailTrimQuote } from './own-words.ts';

/** Replies of one conversation have the same key. */
export function _zvMailThreadKey(subject: string): string {
  return plainSubject(subject).toLowerCase();
}

/** Mail that somebody wrote to somebody, and no notice, receipt or newsletter. */
export function _zvMailIsCorrespondence({ mailClass }: HistoryMail): boolean {
  return !mailClass;
}

const isOut = ({ direction, status }: HistoryMail): boolean => direction === 'outbound' || status === 'sent';

function threadOf(key: string, given: HistoryMail[]): MailThread {
  const msgs = given.toSorted((a, b) => a.sentAt.localeCompare(b.sentAt));
  const count = (fits: (mail: HistoryMail) => unknown): number => msgs.filter(fits).length;
  const out = count(isOut);
  const subject = plainSubject(msgs[0]?.subject || msgs.at(-1)?.subject || '') || '(no subject)';
  const people = new Set(msgs.flatMap(({ contactName, contactEmail }) => contactName || contactEmail || [])).size;
  const [opened, clicked, seq] = [count((mail) => mail.opened), count((mail) => mail.clicked), count((mail) => mail.sequenceName) > 0];
  return { key, subject, msgs, n: msgs.length, out, in: msgs.length - out, people, opened, clicked, seq, last: msgs.at(-1)?.sentAt ?? '' };
}

/** An account's mails, given newest first, as conversations in the same order. */
export function _zvMailThreads(emails: readonly HistoryMail[]): MailThread[] {
  const timed = emails.filter((mail) => mail.sentAt && _zvMailIsCorrespondence(mail));
  // Mails without a subject have nothing in common.
  const threads = Map.groupBy(timed, ({ id, subject }) => (subject !== noSubject && _zvMailThreadKey(subject)) || `no subject ${id}`);
  return [...threads].map(([key, mails]) => threadOf(key, mails));
}

export function _zvMailAddrOf(header = ''): string {
  return _emailHeaderAddrs(header)[0]?.email ?? '';
}
export function _zvMailHeaderName(header = ''): string {
  return _emailHeaderAddrs(header)[0]?.name ?? '';
}

/** Whether an address is one of the user's own; one that can't be placed never is. */
export function _zvMailIsMine(address: string): boolean {
  const wanted = address.trim().toLowerCase();
  const linked = on._inboxMeEmails;
  const own = [...linked, ..._ownMailIdentity(on._zvCfgCache ?? {}).emails];
  return wanted !== '' && own.some((one) => one.trim().toLowerCase() === wanted);
}

/** Names a colleague who sent it; the user's own mails are headed as everywhere. */
function senderOf(mail: HistoryMail): string {
  return isOut(mail) && !_zvMailIsMine(_zvMailAddrOf(mail.from)) ? _zvMailHeaderName(mail.from) : '';
}

/** Who sends a mail on without a word of their own says what it says. */
function wordsOf({ subject, text, snippet = '' }: HistoryMail): string {
  const whole = text ?? snippet;
  const isSentOn = subjectPrefixes.test(subject) && !replyPrefix.test(subject);
  return _zvMailTrimQuote(whole) || (isSentOn && whole.trim()) || '(no text)';
}

export function filesOf({ id, files = [] }: Pick<HistoryMail, 'id' | 'files'>): Html | false {
  const one = ({ idx, name, mime }: (typeof files)[number]): Html =>
    button({ label: name, icon: 'paperclip', small: true, kind: 'line', press: call('_mailFileOpen', id, idx, name, mime) });
  return files.length > 0 && html`<div class="letter-files">${files.map(one)}</div>`;
}

/** A conversation as it is read, each message with its writer's own words alone; `photos` are people's, by their address. */
export function _zvMailThreadDetailHtml({ key, msgs }: MailThread, photos: RecordMail['photos'] = {}): Html {
  if (!msgs.length) return html`<p class="muted">No messages in this thread.</p>`;
  const turns = msgs.map((mail) => ({
    dir: isOut(mail) ? ('out' as const) : ('in' as const),
    who: mail.from || mail.contactName || '',
    whoOut: senderOf(mail),
    text: wordsOf(mail),
    date: mail.sentAt,
    picture: photos[_zvMailAddrOf(mail.from)],
    files: filesOf(mail),
  }));
  const hash = `zvtl_${key.replace(/[^\p{L}\p{N}]+/gu, '_').slice(0, 40)}`;
  return html`<div class="thread-box">${on._msgConvoBodyHtml(turns.toReversed(), hash)}</div>
    <p class="muted">Quoted reply chains are trimmed — each message shows what that person actually wrote.</p>`;
}
