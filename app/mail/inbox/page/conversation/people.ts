/** The people of a thread, and what the book knows of them. */
import { ask } from '#core/page/ask.ts';
import { _emailHeaderAddrs, firstAddress } from '#core/shared/header-addresses.ts';
import { typedIn } from '#mail/mailbox/shared/reading/form-fields.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { enrichPeople } from '../../shared/routes.ts';
import { _zvRicherName } from '../../shared/turns/names.ts';
import { inbox } from '../state.ts';
import { _zvPrettyLocal, ownAddresses } from './identity.ts';
import { afterFrame } from './places.ts';

const freshMs = { unknown: 15_000, known: 60_000 };

const learners: (() => void)[] = [];
/** `listener` runs when a lookup has found people who are on record. */
export function onPeopleKnown(listener: () => void): void {
  learners.push(listener);
}

export function tellLearners(): void {
  for (const learn of learners) learn();
}

function isFresh(address: string): boolean {
  const entry = inbox._zvPeopleInfo[address];
  return entry !== undefined && Date.now() - (inbox._zvPeopleInfoAt[address] ?? 0) < (entry ? freshMs.known : freshMs.unknown);
}

async function lookUp(emails: string[]): Promise<void> {
  const answer = await ask(enrichPeople, { emails });
  if (!answer.ok) return;
  Object.assign(inbox._zvPeopleInfo, answer.people);
  Object.assign(inbox._inboxCompanyParents, answer.companyParents);
  Object.assign(inbox._inboxDomainCompany, answer.domainCompany);
  for (const address of Object.keys(answer.people)) inbox._zvPeopleInfoAt[address] = Date.now();
  // The mail that waits for them is drawn first.
  if (Object.values(answer.people).some((person) => person?.contactId || person?.companyId)) afterFrame(tellLearners);
}

/** Asks in the background for the addresses that are not fresh in the cache; gives nothing when all are. */
export function _zvEnrichPeople(emails: readonly string[]): Promise<void> | undefined {
  const wanted = new Set(emails.map((address) => address.trim().toLowerCase()));
  const needed = [...wanted].filter((address) => address.indexOf('@') > 0 && !isFresh(address));
  for (const address of needed) {
    inbox._zvPeopleInfo[address] ??= null;
    inbox._zvPeopleInfoAt[address] = Date.now();
  }
  return needed.length ? lookUp(needed) : undefined;
}

export interface ThreadPerson {
  email: string;
  name: string;
  jobTitle: string;
  /** One of the user's addresses. */
  own: boolean;
  inDb: boolean;
  /** The time of the latest message that involves them. */
  last: string;
}

/** Who is on file with a whole name is called by that: the user may have corrected what the mail says. */
export function personName({ email, name }: ThreadPerson): string {
  const filed = inbox._zvPeopleInfo[email]?.name?.trim() ?? '';
  return /\s/.test(filed) ? filed : _zvRicherName(name, filed) || _zvPrettyLocal(email);
}

/** Whose words a message brings: where a website passes on what was typed into its form, the visitor's. */
function writersOf({ from, replyTo = '', body = '' }: Partial<InboxMessage>): Partial<ThreadPerson>[] {
  const visitor = replyTo && typedIn(body);
  return visitor && visitor.email && visitor.email === firstAddress(replyTo) ? [visitor] : _emailHeaderAddrs(from);
}

/** Everybody on the messages, by address, in the order in which they appear. */
export function _inboxPeopleFromMsgs(msgs: readonly Partial<InboxMessage>[]): Record<string, ThreadPerson> {
  const own = ownAddresses();
  const found: Record<string, ThreadPerson> = {};
  for (const message of msgs) {
    const { to, cc, people = [], at = '' } = message;
    const named: Partial<ThreadPerson>[] = [...writersOf(message), ...[to, cc].flatMap(_emailHeaderAddrs), ...people];
    for (const { email: written = '', name = '', jobTitle = '', inDb = false } of named) {
      const email = written.toLowerCase();
      if (!email.includes('@')) continue;
      const person = (found[email] ??= { email, name, jobTitle, own: own.includes(email), inDb, last: at });
      person.name = _zvRicherName(person.name, name);
      person.jobTitle ||= jobTitle;
      person.inDb ||= inDb;
      if (at > person.last) person.last = at;
    }
  }
  return found;
}
