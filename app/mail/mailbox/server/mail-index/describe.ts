import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { mailboxOf, plainAddress } from '../../shared/account-query.ts';
import { bulkKey, leadsKey, unmatchedKey, type IndexedMail } from '../../shared/inbox-lists.ts';
import { _zvSendClass, directionOf, timeOf, type AnyMail, type MailTable } from '../../shared/message.ts';
import { noAnswerMail } from '../../shared/no-answer.ts';
import { contactAt, type MailContext } from '../filing/context.ts';
import { _mailResolveCompany } from '../filing/resolve.ts';
import type { IndexContext, SourceMail } from './sources.ts';

const flag = (value: unknown): 0 | 1 => (value ? 1 : 0);
const text = (value: unknown): string => String(value ?? '').trim();
/** Of subjects and names the index keeps no more. */
export const longestSortKey = 100;

function addressesIn(...lines: unknown[]): string[] {
  return [...new Set(lines.flatMap((line) => (line ? _emailHeaderAddrs(line) : [])).map(({ email }) => email))];
}

/** Every address on a mail. */
export function addressesOn({ from, fromAddr, addr, contactEmail, email, to, cc, bcc }: AnyMail): string[] {
  return addressesIn(from, fromAddr, addr, contactEmail, email, to, cc, bcc);
}

/** Whom a mail was written to. */
export function recipientsOf({ contactEmail, email, to, cc }: AnyMail): string[] {
  return addressesIn(contactEmail, email, to, cc);
}

/** The address of the other party. */
export function counterpartOf({ contactEmail, addr, email, from, fromAddr, to, bcc }: AnyMail, dir: 'in' | 'out'): string {
  const line = contactEmail || addr || (dir === 'in' ? from || fromAddr : to || email || bcc);
  return addressesIn(line)[0] ?? '';
}

/** The company of a mail. Where it names none on file, such as a deleted one or a bucket's key, it is told as if it named none. */
export function companyOf(mail: AnyMail, dir: 'in' | 'out', context: MailContext): string {
  return _mailResolveCompany(context.maps.byId.has(text(mail.companyId)) ? mail : { ...mail, companyId: '' }, dir, context);
}

/** Where the user put a mail comes first, then whose it is, then what it is. */
function bucketOf(mail: AnyMail, acct: string, leadId: string | undefined): string {
  if (mail.inboxFolder) return `folder:${mail.inboxFolder}`;
  if (acct) return acct;
  if (mail.inboxGroup) return `grp:${mail.inboxGroup}`;
  if (leadId) return `lead:${leadId}`;
  if (mail.mailClass === 'event') return leadsKey;
  return mail.mailClass || mail.listUnsub ? bulkKey : unmatchedKey;
}

const isUnsent = (mail: AnyMail, tbl: MailTable): boolean =>
  tbl === 'email_send' && directionOf(mail, tbl) === 'out' && _zvSendClass(mail) === 'unsent';

/** What a colleague sent, as their install told of it. */
export function isColleagues(mail: SourceMail, tbl: MailTable): boolean {
  return tbl === 'email_send' && Boolean(mail.syncedFromInstall) && !mail.inboxHidden && !mail.deletedAt && !isUnsent(mail, tbl);
}

/** Lists show what went out or came in and was not put away, and the user's own sends once. A colleague's stand on their account alone. */
export function isListed(mail: SourceMail, tbl: MailTable): boolean {
  return !mail.inboxHidden && !mail.deletedAt && !mail.isOwnCopy && !mail.syncedFromInstall && !isUnsent(mail, tbl);
}

/** Files one message: the one rule behind the index and behind the lists that are worked out without it. */
export function describe(mail: SourceMail, tbl: MailTable, context: IndexContext): IndexedMail {
  const dir = directionOf(mail, tbl);
  const [isIn, isSynced] = [dir === 'in', tbl === 'email'];
  const acct = companyOf(mail, dir, context);
  const addr = counterpartOf(mail, dir);
  const gone = mail.inboxHidden || mail.deletedAt;
  const listed = isListed(mail, tbl);
  const bk = bucketOf(mail, acct, context._mxLd.get(addr));
  const pty = text(mail.contactId) || contactAt(addr, context)?.id || (addr && `em:${addr}`);
  return {
    tbl,
    id: mail.id,
    acct,
    dir,
    at: timeOf(mail),
    addr,
    msgid: text(mail.messageId),
    irt: text(mail.inReplyTo),
    root: /\S*/.exec(text(mail.references))![0],
    gone: flag(gone),
    contact: text(mail.contactId),
    bk,
    bun: flag(isIn && mail.inboxUnread && !mail.inboxArchived && !mail.inboxDone),
    bok: flag(listed),
    ...mailboxOf(mail),
    pty,
    pok: flag(listed && pty && bk !== bulkKey),
    tri: flag(isSynced && isIn && listed && !mail.triaged && context._mxPeople.has(addr) && !noAnswerMail(mail)),
    imp: flag(!isSynced && isIn && !gone),
    drf: flag(isUnsent(mail, tbl) && mail.status !== 'scheduled'),
    snt: flag(listed && dir === 'out' && (isSynced || _zvSendClass(mail) === 'sent')),
    acc: isSynced && isIn ? plainAddress(mail.accountEmail) : '',
    folder: text(mail.inboxFolder),
    flag: text(mail.flagColor),
    archived: flag(mail.inboxArchived),
    done: flag(mail.inboxDone),
    subject: text(mail.subject).slice(0, longestSortKey),
    who: text((isIn ? mail.from : mail.to) || addr).slice(0, longestSortKey),
  };
}

/** A mail whose fields are not what they should be is filed by what no field can break, and stays in sight. */
export function describeSafely(mail: SourceMail, tbl: MailTable, context: IndexContext): IndexedMail {
  try {
    return describe(mail, tbl, context);
  } catch {
    const gone = Boolean(mail.inboxHidden || mail.deletedAt);
    return describe({ id: mail.id, dir: directionOf(mail, tbl), sentAt: timeOf(mail), inboxHidden: gone }, tbl, context);
  }
}
