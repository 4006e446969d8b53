import { createHash } from 'node:crypto';
import { _emailHeaderAddrs, firstAddress, type HeaderAddress } from '#core/shared/header-addresses.ts';
import type { Email, StoredFile } from '../../shared/message.ts';
import { _domainFromEmail } from '../../shared/domain-from-email.ts';
import { isFreeMail } from '../../shared/free-mail.ts';
import { noAnswerAddress } from '../../shared/no-answer.ts';
import { beginningOf } from '../../shared/reading/segments.ts';
import { _zvAttMetaOf } from '../../shared/slim-files.ts';
import { noticeAbout } from '../../shared/system-mail.ts';
import type { ParsedMessage } from '../mime/parse-message.ts';
import { formMailOf } from './form-mail.ts';

/** How a mailbox finds a message again, whichever way the app reaches it. */
export type Handle = Pick<Email, 'imapUid' | 'imapMailbox' | 'imapValidity' | 'graphId' | 'gmailId' | 'gmailThreadId'>;

/** A message as a mailbox gave it. */
export interface Arrival {
  message: ParsedMessage;
  direction: 'in' | 'out';
  /** The mailbox's address. */
  account: string;
  handle: Handle;
  isUnread: boolean;
  isFlagged: boolean;
  /** When the mailbox took it in. */
  receivedAt: Date;
}

/** The colour of a flag that was set in another mail program. */
export const mailboxFlag = 'var(--amber)';

export function bareMessageId(messageId: string): string {
  return messageId.trim().replace(/^</, '').replace(/>$/, '');
}

/** One message has one id, whichever way and from whichever mailbox it comes. */
export function mailId({ headers, body }: Pick<ParsedMessage, 'headers' | 'body'>): string {
  const messageId = bareMessageId(headers.get('message-id') ?? '');
  const written = ['date', 'from', 'to', 'subject'].map((name) => headers.get(name) ?? '');
  return `em_${createHash('sha256')
    .update(messageId || JSON.stringify([...written, body]))
    .digest('hex')
    .slice(0, 32)}`;
}

/** Whether the user wrote a mail to somebody else: copies of such lie in the inbox, and in folders of the mailbox, too. */
function isOwnLetter({ headers }: ParsedMessage, own: ReadonlySet<string>): boolean {
  const people = (...names: string[]): string[] => names.flatMap((name) => _emailHeaderAddrs(headers.get(name))).map(({ email }) => email);
  return own.has(people('from')[0] ?? '') && people('to', 'cc', 'bcc').some((email) => !own.has(email));
}

/** The first whom the user wrote to: somebody else, where they are on the mail in any way. */
export function writtenTo(lines: readonly string[], own: ReadonlySet<string>): HeaderAddress | undefined {
  const reached = lines.flatMap(_emailHeaderAddrs);
  return reached.find(({ email }) => !own.has(email)) ?? reached[0];
}

/** `own` are the user's addresses. */
export function storedMail(arrival: Arrival, own: ReadonlySet<string> = new Set([arrival.account])): Email {
  const { message, account, handle, isUnread, isFlagged } = arrival;
  const header = (name: string): string => message.headers.get(name) ?? '';
  const form = arrival.direction === 'in' ? formMailOf(message, account) : undefined;
  const direction = !form && isOwnLetter(message, own) ? 'out' : arrival.direction;
  const from = (form?.isOwnSite && form.visitor) || writerToGroup(message.headers, account) || header('from');
  const about = noticeAbout(from, header('reply-to'));
  const sender = about ?? _emailHeaderAddrs(from)[0];
  // Whom the user wrote to unseen, from whichever mail program, has that mail as well: many write to themselves with copies to all.
  const bcc = direction === 'out' ? header('bcc') : '';
  const other = direction === 'in' ? sender : writtenTo([header('to'), header('cc'), bcc], own);
  const isForFirm = cameByOwnGroup(message.headers, account);
  const mail: Email = {
    id: mailId(arrival.message),
    messageId: header('message-id'),
    inReplyTo: header('in-reply-to'),
    references: header('references'),
    accountEmail: account.trim().toLowerCase(),
    ...handle,
    from,
    replyTo: answersElsewhere(from, header('reply-to') || (form?.visitor ?? '')),
    fromName: sender?.name ?? '',
    to: header('to'),
    cc: header('cc'),
    bcc,
    addr: other?.email ?? '',
    dir: direction,
    date: sentAt(header('date'), arrival.receivedAt).toISOString(),
    subject: header('subject'),
    ...contentOf(message),
    // A program sends it, but a person waits for an answer.
    mailClass: (!form && mailClassOf(message.headers, isForFirm)) || (about && direction === 'in' ? 'event' : ''),
    listUnsub: isForFirm ? '' : header('list-unsubscribe'),
    inboxUnread: direction === 'in' && isUnread,
    ...(isFlagged && { flagColor: mailboxFlag }),
    ...(arrival.direction === 'in' && isForged(header('authentication-results')) && { isForged: true }),
  };
  return Object.fromEntries(Object.entries(mail).filter(([, value]) => value !== '' && value !== undefined)) as unknown as Email;
}

/** What the receiving server writes above all that came with a mail. Addresses in quotes and remarks in brackets are the sender's own words. */
function isForged(results: string): boolean {
  const found = results.toLowerCase().replace(/"[^"]*"|\([^()]*\)/g, '');
  const resultsOf = (check: string): string[] =>
    [...found.matchAll(new RegExp(`;\\s*${check}\\s*=\\s*(\\w+)`, 'g'))].map(([, result = '']) => result);
  const [dmarc] = resultsOf('dmarc');
  if (dmarc === 'pass' || dmarc === 'fail') return dmarc === 'fail';
  // A domain without a policy of its own still says who may send for it.
  return resultsOf('spf').includes('fail') && !resultsOf('dkim').includes('pass');
}

function answersElsewhere(from: string, replyTo: string): string {
  const [sender, ...others] = [from, replyTo].flatMap((line) => _emailHeaderAddrs(line).map(({ email }) => email));
  return others.some((email) => email !== sender) ? replyTo : '';
}

/** What the message says, apart from its headers. */
export function contentOf({ headers, body, html, plainAll, dsnText, attachments }: ParsedMessage): Partial<Email> {
  const files: StoredFile[] | undefined = attachments.length ? attachments : undefined;
  const attMeta = _zvAttMetaOf(files);
  const texts = { body, html, snippet: beginningOf(body, headers.get('from')), ...(plainAll && { plainAll }), ...(dsnText && { dsnText }) };
  return { ...texts, ...(files && { attachments: files }), ...(attMeta && { attMeta }) };
}

/** A sender's clock may be wrong, but no mail was written after it came. */
function sentAt(date: string, receivedAt: Date): Date {
  const written = Date.parse(date);
  return written > 0 && written < receivedAt.getTime() ? new Date(written) : receivedAt;
}

/** Whether a mail came by a group address of the user's own firm, such as sales@: it has a list's headers, and a person wrote it to the firm. */
function cameByOwnGroup(headers: ParsedMessage['headers'], account: string): boolean {
  const domain = _domainFromEmail(account);
  const isOwn = (host: string): boolean => `.${host.toLowerCase()}`.endsWith(`.${domain}`);
  const list = /<([^<>]+)>/.exec(headers.get('list-id') ?? '')?.[1] ?? '';
  if (!domain || isFreeMail(domain) || !isOwn(list)) return false;
  // A newsletter that went to the group brings its own way out.
  const waysOut = headers.get('list-unsubscribe')?.matchAll(/<(?:mailto:[^<>@?]*@|https?:\/\/)([^<>/?:]+)/gi) ?? [];
  return [...waysOut].every(([, host = '']) => isOwn(host) || host === 'groups.google.com');
}

/** Where a sender's domain lets nobody pass its mail on, a group does so in its own name: "'Ann Lee' via Sales <sales@…>". */
function writerToGroup(headers: ParsedMessage['headers'], account: string): string {
  const [group] = _emailHeaderAddrs(headers.get('from'));
  const isGroups = group && / via /i.test(group.name) && _domainFromEmail(group.email) === _domainFromEmail(account);
  const writer = headers.get('x-original-from') || headers.get('reply-to') || '';
  return isGroups && headers.has('list-id') && firstAddress(writer) !== group.email ? writer : '';
}

/** Mail that no person wrote to the user alone. */
function mailClassOf(headers: ParsedMessage['headers'], isForFirm: boolean): string {
  const sentBy = headers.get('auto-submitted')?.toLowerCase() ?? 'no';
  // Some programs mark the note of an absent person as bulk, too.
  const isReadReceipt = /report-type="?disposition-notification/i.test(headers.get('content-type') ?? '');
  if (sentBy.startsWith('auto-replied') || isReadReceipt) return 'notification';
  if (!isForFirm && (headers.has('list-unsubscribe') || /bulk|list|junk/i.test(headers.get('precedence') ?? ''))) return 'bulk';
  return sentBy.startsWith('auto-') || noAnswerAddress(headers.get('from') ?? '') ? 'notification' : '';
}
