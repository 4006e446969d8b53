/** Who the user is, and what the others of a thread are called. */
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { ownName } from '#core/shared/self.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { type PersonParts, splitName } from '#book/contacts/shared/person-name.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { leavingFrom } from '#mail/mailbox/shared/senders.ts';
import type { InboxMessage } from '../../shared/message.ts';
import {
  _inboxAddrsIn,
  _ZV_GENERIC_LOCALS,
  _zvBareAddr,
  _zvCutMailto,
  _zvNameFlip,
  domainOf,
  nameFromLocal,
  writtenName,
} from '../../shared/turns/names.ts';
import { _mailDirOf, _mailMsgIds, bare } from '../../shared/turns/threads.ts';
import { inbox } from '../state.ts';

/** What was read last: every row of a list asks for it several times. */
let own: { line: string; addresses: readonly string[] } = { line: '', addresses: [] };

/** Those of the view on screen first; the configured ones always, so that a reply never goes to the user. */
export function ownAddresses(): readonly string[] {
  const config = inbox._zvCfgCache ?? {};
  const line = [...inbox._inboxMeEmails, ..._ownMailIdentity(config).emails, config.outlookAccount].join(',');
  if (own.line !== line) own = { line, addresses: _inboxAddrsIn(line) };
  return own.addresses;
}

export function _zvMeSet(): Record<string, 1> {
  return Object.fromEntries(ownAddresses().map((address) => [address, 1]));
}

/** Whether a domain is the user's organisation's. Having an address at a free provider makes nobody a colleague. */
export function isOwnDomain(domain: string): boolean {
  const own = [...inbox._inboxMeDomains, ...ownAddresses().map(domainOf)];
  return !isFreeMail(domain) && own.some((one) => one.toLowerCase() === domain.toLowerCase());
}

/** Those who are neither the user nor a colleague. */
function outsiders(addresses: readonly string[]): string[] {
  const own = ownAddresses();
  return addresses.filter((address) => !own.includes(address) && !isOwnDomain(domainOf(address)));
}

const peopleOn = ({ from, to, cc }: Partial<InboxMessage>): string[] => [from, to, cc].flatMap(_inboxAddrsIn);

/**
 * What of a conversation an answer to one of its messages may quote: what that message came out of, and what the people who
 * have it were sent. A word to one of them doesn't go to another with the next answer, nor what colleagues said among themselves.
 */
export function _zvQuotableWith(answered: InboxMessage, msgs: readonly InboxMessage[]): InboxMessage[] {
  const [writer, everybody] = [outsiders(_inboxAddrsIn(answered.from)), outsiders(peopleOn(answered))];
  if (!everybody.length) return [...msgs];
  const readers = writer.length ? writer : everybody;
  const idsOf = (message: Partial<InboxMessage>): string[] => _mailMsgIds(message).map(bare);
  const line = new Set(idsOf(answered));
  // What answers another is the later one.
  for (const message of msgs.toReversed())
    if (idsOf({ messageId: message.messageId }).some((id) => line.has(id))) for (const id of idsOf(message)) line.add(id);
  return msgs.filter((message) => {
    const people = peopleOn(message);
    if (message === answered || !people.length) return true;
    if (!outsiders(people).length) return false;
    const isBefore = idsOf({ messageId: message.messageId }).some((id) => line.has(id));
    return isBefore || !(message.to || message.cc) || readers.every((address) => people.includes(address));
  });
}

export function userName(): string {
  return ownName(inbox._zvCfgCache ?? {});
}

/** The user's address for a thread. The order of the configured ones says nothing about it, so it counts last. */
export function _zvSelfEmailFor(msgs: readonly Partial<InboxMessage>[]): string {
  const chosen = inbox._inboxAcct.includes(',') ? '' : _zvBareAddr(inbox._inboxAcct);
  const landed = msgs.map(({ accountEmail }) => _zvBareAddr(accountEmail)).find(Boolean);
  const own = ownAddresses();
  const named = msgs.flatMap(({ to, cc, from }) => {
    const envelope = _inboxAddrsIn([to, cc, from].join(','));
    return own.filter((address) => envelope.includes(address));
  });
  return chosen || landed || named[0] || own[0] || '';
}

/** The mailbox that an answer to a thread leaves from. */
export function _zvAnswersFrom(msgs: readonly Partial<InboxMessage>[], chosen = ''): string {
  return leavingFrom(inbox._zvCfgCache ?? {}, _zvBareAddr(chosen) || _zvSelfEmailFor(msgs));
}

/** The bare address of a message's other party; empty when everybody on it is the user. */
export function _mailCounterparty(message: Partial<InboxMessage>): string {
  const { from, to, addr, contactEmail } = message;
  const lines = { in: [from, addr, to], out: [to, contactEmail, addr], '': [to, from, addr] }[_mailDirOf(message)];
  const own = ownAddresses();
  // One after the other: a mail to a whole company names thousands, and each row that is drawn asks.
  for (const line of lines) {
    const other = _inboxAddrsIn(line).find((address) => !own.includes(address));
    if (other) return other;
  }
  return '';
}

/** A domain's entry, else that of the nearest domain above it. Domains come from outside: `constructor` names nothing. */
function filedUnder(map: Record<string, string>, domain: string): string {
  const labels = domOf(domain).split('.');
  const found = labels.map((_, at) => labels.slice(at).join('.')).find((site) => Object.hasOwn(map, site));
  return found === undefined ? '' : (map[found] ?? '').trim();
}

/** The id of the account that the loaded inbox files a mail domain under, or the empty text. */
export function accountOfDomain(domain: string): string {
  return filedUnder(inbox._inboxDomainCompanyId, domain);
}

/** The name of the account that is filed for a domain, or the empty text. */
export const accountNameOfDomain = (domain: string): string => filedUnder(inbox._inboxDomainCompany, domain);

export function _zvDomBrand(domain: string): string {
  return _domainBrand(domain).brand;
}

/** The account filed for a domain, as its record names it, else the domain's brand. A `budget` cuts only very long names. */
export function _zvOrgOfDomain(domain: string, budget = 0): string {
  const name = accountNameOfDomain(domain);
  const cap = Math.max(48, budget * 3);
  if (!name) return _zvDomBrand(domain ?? '');
  return budget && name.length > cap ? `${name.slice(0, cap - 1).replace(/[\s,.-]+$/, '')}…` : name;
}

/** A name for an address that came without one; a role mailbox is called after its company. */
export function _zvPrettyLocal(address: string): string {
  const [local = ''] = address.toLowerCase().split('@');
  return _ZV_GENERIC_LOCALS.has(local) ? _zvOrgOfDomain(domainOf(address)) : nameFromLocal(address);
}

export function _msgDisplayName(token: unknown): string {
  const address = _zvBareAddr(token);
  const known = address && (inbox._zvPeopleInfo[address]?.name || nameFromLocal(address));
  return _zvNameFlip(writtenName(token), address) || known || _zvCutMailto(token);
}

/** Who a row is from or to. A whole name on record wins over the header's. */
export function _zvMsgPersonOf({ dir, from, to, contactEmail }: Partial<InboxMessage>): { name: string; email: string; inb: boolean } {
  const inb = dir === 'in';
  const header = (inb ? from : to)?.trim() ?? '';
  const email = _zvBareAddr(header) || _zvBareAddr(contactEmail);
  const [first = ''] = header.startsWith('"') ? [header] : header.split(',');
  const known = (email && inbox._zvPeopleInfo[email]?.name?.trim()) || '';
  return { name: /\s/.test(known) ? known : _zvNameFlip(writtenName(first)) || _zvPrettyLocal(email), email, inb };
}

/** A person's names for a form. "info@" writes by the name of its firm, and nobody is greeted by that. */
export function partsOfPerson(name: string, email: string): PersonParts {
  const domain = domainOf(email);
  const firm = _zvOrgOfDomain(domain) || _domainBrand(domain).brand;
  return name.includes('@') || _coNameCanon(name) === _coNameCanon(firm) ? { first: '', last: '' } : splitName(name);
}

/** The same as a row says it; some mail names no sender, or has its recipients in Bcc alone. */
export function partyLabel(message: Partial<InboxMessage>): string {
  const { name, inb } = _zvMsgPersonOf(message);
  return inb ? name || 'Unknown sender' : `to ${name || 'undisclosed recipients'}`;
}

/** The photograph of a person, where the book has one. */
export function photoOf(address: string): string | undefined {
  return (ownAddresses().includes(address) && inbox._zvCfgCache?.avatar) || (address && inbox._zvPeopleInfo[address]?.photo) || undefined;
}
