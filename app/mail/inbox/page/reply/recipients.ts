/** Whom a quick reply goes to: the people of the newest mail, never the user and never a machine. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { answerLine, type InboxMessage } from '../../shared/message.ts';
import { addContact } from '../../shared/routes.ts';
import { _inboxAddrsIn, _msgvIsRobot, domainOf } from '../../shared/turns/names.ts';
import { _mailDirOf, timeOf } from '../../shared/turns/threads.ts';
import { isAccountKey } from '../../shared/bucket.ts';
import { messagesOf, openAccount } from '../conversation/context.ts';
import { firmBeside } from '../conversation/firm.ts';
import { _msgDisplayName, _zvMsgPersonOf, _zvOrgOfDomain, accountOfDomain, isOwnDomain, ownAddresses } from '../conversation/identity.ts';
import { _inboxPeopleFromMsgs } from '../conversation/people.ts';
import { inbox } from '../state.ts';

export interface Recipient {
  email: string;
  name: string;
  title: string;
  company: string;
  companyId: string;
  /** They need no filing: a contact, a colleague, a machine, somebody whose details are known, or whom the user writes to privately. */
  known: boolean;
}

const mostRecipients = 12;

/** Of equal times the later in the list. */
export function newestOf(hash: string): InboxMessage | undefined {
  return messagesOf(hash)
    .toSorted((a, b) => timeOf(a.at) - timeOf(b.at))
    .at(-1);
}

/** Only the envelope counts: a quoted notice that lists three mailboxes puts nobody on the reply. */
export function _msgRecipients(hash: string): string[] {
  const newest = newestOf(hash);
  if (!newest) return [];
  const sent = messagesOf(hash).filter((message) => _mailDirOf(message) === 'out');
  const own = [...ownAddresses(), ...sent.flatMap(({ from }) => _inboxAddrsIn(from))];
  const envelope = [answerLine(newest), newest.to, newest.cc].flatMap(_inboxAddrsIn);
  const others = (addresses: string[]): string[] => [...new Set(addresses)].filter((one) => !own.includes(one));
  const people = (addresses: string[]): string[] => others(addresses).filter((one) => !_msgvIsRobot(one));
  // Where nobody is named, somebody reads what comes to support@.
  const served = others(envelope).filter((one) => one.startsWith('support@'));
  const found = [people(envelope), people(Object.keys(_inboxPeopleFromMsgs(messagesOf(hash)))), served].find(({ length }) => length);
  return found?.slice(0, mostRecipients) ?? [];
}

/** The account at which somebody's own mail of a conversation was filed. */
function filedAt(email: string, hash: string): string {
  const own = messagesOf(hash).filter(({ dir, from, addr }) => dir === 'in' && _inboxAddrsIn(from || addr).includes(email));
  return own.map(({ companyId }) => companyId).findLast(isAccountKey) ?? '';
}

/** By address, as the user wrote them beside it. */
export const typedNames: Map<string, string> = new Map();

export function _msgvPerson(address: string, hash: string = inbox._inboxCurThreadHash): Recipient {
  const email = address.trim().toLowerCase();
  const domain = domainOf(email);
  const filed = inbox._zvPeopleInfo[email];
  const met = _inboxPeopleFromMsgs(messagesOf(hash))[email];
  const title = filed?.title || met?.jobTitle || '';
  const isPrivate = on._zvUiMode() === 'life';
  return {
    email,
    name: filed?.name || met?.name || typedNames.get(email) || _msgDisplayName(email),
    title,
    company: _zvOrgOfDomain(domain),
    // The window may not have heard yet whose address that is by now.
    companyId: accountOfDomain(domain) || filedAt(email, hash),
    known: Boolean(isPrivate || _msgvIsRobot(email) || filed?.contactId || met?.inDb || isOwnDomain(domain) || title || filed?.phone),
  };
}

/** The account that a reply is filed under: a real one, never a virtual bucket. */
export function _msgvCompanyId(hash: string = inbox._inboxCurThreadHash): string {
  const msgs = messagesOf(hash).toReversed();
  const own = ownAddresses();
  const others = msgs
    .flatMap(({ dir, from, addr, to }) => _inboxAddrsIn(dir === 'in' ? from || addr : to))
    .filter((one) => !own.includes(one));
  return [...msgs.map(({ companyId }) => companyId), ...others.map(domainOf).map(accountOfDomain)].find(isAccountKey) ?? openAccount();
}

/** Makes a contact of every recipient who is none yet. One who can't be filed is tried again the next time. */
export async function fileNewPeople(recipients: readonly Recipient[], hash: string): Promise<void> {
  for (const person of recipients) {
    const { email, name, companyId, known } = person;
    if (known || ownAddresses().includes(email)) continue;
    const answer = await ask(addContact, { email, name, companyId, company: firmBeside(email, messagesOf(hash)) });
    if (!answer.ok) continue;
    person.known = true;
    delete inbox._zvPeopleInfoAt[email];
    const company = answer.contact.company || person.company;
    const msg = `${answer.contact.name || name || email}${company && ` — filed under ${company}`}`;
    if (!answer.already) on.showToast({ kind: 'success', title: 'Contact added', msg });
  }
}

/** "Dana and Tomas +1". */
export function firstNames(people: readonly string[]): string {
  const names = [...new Set(people.flatMap((name) => firstNameOf(name) || name.split(' ')[0] || []))];
  return (names.slice(0, 2).join(' and ') || 'the thread') + (names.length > 2 ? ` +${names.length - 2}` : '');
}

/** Who wrote in, as a short phrase. */
export function _msgFirstNames(hash: string): string {
  const received = messagesOf(hash).filter(({ dir }) => dir === 'in');
  return firstNames(received.map((message) => _msgDisplayName(message.contactName || _zvMsgPersonOf(message).name || message.from)));
}
