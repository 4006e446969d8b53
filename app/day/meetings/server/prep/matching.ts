/** Works out whom a meeting is with, from the addresses of its people and from its title. */
import { LargeMap } from '#core/server/large-map.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { phrase } from '#core/shared/phrase.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { line as partnerLine, type AccountPartner } from '#book/companies/shared/account-partners.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { _msgvIsRobot } from '#mail/inbox/shared/turns/names.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { MailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { Meeting } from '#day/calendar/shared/meeting.ts';
import type { External, Match, MeetingCandidate, RecordRef } from '../../shared/prep.ts';

export type Row = { id: string } & { readonly [field: string]: unknown };

const siteFields = ['url', 'companyUrl', 'website', 'companyWebsite', 'domain', 'companyDomain', 'emailDomain'] as const;
export const companyFields: readonly string[] = ['companyName', 'name', ...siteFields];
export const contactFields: readonly string[] = [
  'firstName',
  'lastName',
  'name',
  ...addressFields,
  'companyId',
  'partnerId',
  'company',
  'jobTitle',
];

/** Words of legal forms, which people leave out of titles. */
const SUFFIX = new RegExp(
  rawLines`
    \b(?:
      inc|incorporated|llc|llp|ltd|limited|corp|corporation|company|co|gmbh|kgaa|kg|ag|se|sa|sas|sarl|srl|spa|bv|nv|ab|as|oy|plc|
      pty|pte|group|holdings?
    )\b
  `,
  'g',
);
/** Company names of one word that titles hold for other reasons. */
const STOP = new Set(
  'account action agenda annual budget business calendar center check client contact contract customer daily delta design digital direct demo event events family final first focus forward future general global group health house impact insight international launch logic market marketing matrix media meeting metro model monthly network office online orange partner partners people pilot planning platform power price prime product program progress project quality quarterly query review sales security service services share solution solutions source space spring square staff stage standard start status store strategy studio summit support switch system systems target team tech technology training travel union unity update value vision weekly works world'.split(
    ' ',
  ),
);
/** A call for everybody is no meeting to prepare for. */
const BROADCAST = 25;

const text = (value: unknown): string => (typeof value === 'string' ? value : '');
const single = (value: string): string => value.replace(/\s+/g, ' ');
/** Letters and digits alone, in lower case, without accents. */
const norm = (value: string): string =>
  single(
    value
      .normalize('NFKD')
      .replace(/\p{M}/gu, '')
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' '),
  );

/** Where people and accounts are read: all of them once for the index, and those of a meeting again by their ids. */
export interface BookRecords {
  eachPerson(work: (person: Row) => unknown): Promise<void>;
  /** The companies and then the partners, marked `isPartner`. */
  eachAccount(work: (account: Row) => unknown): Promise<void>;
  person(id: string): Row | undefined;
  account(id: string): Row | undefined;
}

export interface Book {
  personAt(address: string): Row | undefined;
  ownerOf(domain: string): Row | undefined;
  account(id: string): Row | undefined;
  /** The longest first, so that a name that contains a shorter one is tried before it. */
  names: { key: string; id: string }[];
  isOwn(address: string): boolean;
}

function nameKey(company: Row): string {
  const key = single(norm(displayName('company', company)).replace(SUFFIX, ' ')).trim();
  const isVague = !key.includes(' ') && (STOP.has(key) || key.length < 5);
  return key.length < 4 || isVague ? '' : key;
}

function domainsOf(company: Row): string[] {
  return siteFields.flatMap((field) => {
    const value = text(company[field]).trim();
    const host = ownDomain(value) || (/domain/i.test(field) ? value.toLowerCase().replace(/^@/, '') : '');
    return host ? [host] : [];
  });
}

/** By what the people and the accounts of the book are known. It holds no more than their ids, for a book may be large. */
export async function indexBook(records: BookRecords, own: MailIdentity): Promise<Book> {
  const ownDomains = new Set(own.domains);
  const ownAddresses = new Set(own.emails.map((address) => address.toLowerCase()));
  const tellsNothing = (domain: string): boolean => !domain || ownDomains.has(domain) || isFreeMail(domain);
  const ownNames = new Set([...ownDomains].map((domain) => domain.split('.')[0]));
  const [people, owners, accounts] = [new LargeMap<string>(), new LargeMap<string>(), new LargeMap<true>()];
  const names: Book['names'] = [];
  await records.eachAccount((account) => {
    const { id } = account;
    if (!id) return;
    accounts.set(id, true);
    for (const domain of domainsOf(account)) if (!tellsNothing(domain) && !owners.has(domain)) owners.set(domain, id);
    const key = nameKey(account);
    if (key && !ownNames.has(key)) names.push({ key, id });
  });
  const votes = new Map<string, Map<string, number>>();
  await records.eachPerson((person) => {
    const address = text(person['email']).trim().toLowerCase();
    for (const other of addressesHeld(person)) if (!people.has(other)) people.set(other, person.id);
    if (!address) return;
    people.set(address, person.id);
    const domain = _domainFromEmail(address);
    const employer = accountIdOf(person);
    if (!accounts.has(employer) || tellsNothing(domain) || owners.has(domain)) return;
    const counted = votes.get(domain) ?? new Map<string, number>();
    votes.set(domain, counted.set(employer, (counted.get(employer) ?? 0) + 1));
  });
  for (const [domain, counted] of votes) {
    const [winner] = [...counted].reduce((best, one) => (one[1] > best[1] ? one : best));
    owners.set(domain, winner);
  }
  return {
    personAt: (address) => records.person(people.get(address) ?? ''),
    ownerOf: (domain) => records.account(owners.get(domain) ?? ''),
    account: (id) => records.account(id),
    names: await sortInSteps(names, (a, b) => b.key.length - a.key.length),
    isOwn: (address) => ownAddresses.has(address.toLowerCase()) || ownDomains.has(_domainFromEmail(address)),
  };
}

/** The domain that most meetings have in common is the user's own. */
export function inferOwn(rows: readonly Pick<Meeting, 'organizer' | 'attendees'>[]): string {
  const counts = new Map<string, number>();
  let counted = 0;
  for (const { organizer, attendees = [] } of rows) {
    const domains = new Set([organizer, ...attendees].map((person) => _domainFromEmail(person?.email ?? '')));
    const work = [...domains].filter((domain) => domain && !isFreeMail(domain));
    if (work.length) counted += 1;
    for (const domain of work) counts.set(domain, (counts.get(domain) ?? 0) + 1);
  }
  const [domain, most] = [...counts].reduce((best, one) => (one[1] > best[1] ? one : best), ['', 0]);
  return counted >= 3 && most / counted >= 0.6 ? domain : '';
}

function accountRef(account: Row): RecordRef {
  const name = displayName('company', account);
  return { type: account['isPartner'] ? 'partner' : 'company', id: account.id, name, company: name, companyId: account.id };
}

/** The id of the company or partner where a person works. */
const accountIdOf = (contact: Row | undefined): string => text(contact?.['companyId']) || text(contact?.['partnerId']);

function recordOf(external: readonly External[], subject: string, book: Book): { rec: RecordRef; via: Match['via'] } | undefined {
  const known = external.flatMap(({ email }) => book.personAt(email) ?? []);
  const employers = known.flatMap((contact) => book.account(accountIdOf(contact)) ?? []);
  const owners = external.flatMap(({ domain }) => book.ownerOf(domain) ?? []);
  // A partner who comes along to a customer is not whom the meeting is with.
  const isCustomer = (account: Row): boolean => !account['isPartner'];

  const customer = employers.find(isCustomer);
  if (customer) return { rec: accountRef(customer), via: 'contact' };
  const person = known.find((contact) => !book.account(accountIdOf(contact)));
  if (person) {
    const rec = { type: 'contact', id: person.id, name: displayName('contact', person), company: text(person['company']), companyId: '' };
    return { rec, via: 'contact' };
  }
  const owner = owners.find(isCustomer);
  if (owner) return { rec: accountRef(owner), via: 'domain' };
  if (employers[0]) return { rec: accountRef(employers[0]), via: 'contact' };
  if (owners[0]) return { rec: accountRef(owners[0]), via: 'domain' };
  const title = ` ${single(norm(subject).replace(SUFFIX, ' ')).trim()} `;
  const named = title.trim() && book.names.find(({ key }) => title.includes(` ${key} `));
  const account = named && book.account(named.id);
  return account ? { rec: accountRef(account), via: 'subject' } : undefined;
}

/** Whom a meeting is with; `direct` is a record that is known to be it. */
export function matchMeeting(
  { organizer, attendees = [], attendeeCount, subject = '', isPrivate = false }: Partial<Meeting>,
  book: Book,
  direct?: RecordRef | undefined,
): Match {
  const people = new Map<string, string>();
  for (const person of [organizer, ...attendees]) {
    const address = person?.email?.trim().toLowerCase();
    // What takes notes, or sends the invitations, is nobody to meet.
    if (!address || (_msgvIsRobot(address) && !book.personAt(address))) continue;
    if (!people.has(address)) people.set(address, person?.name ?? '');
  }
  const declined = new Set(attendees.flatMap(({ email, response }) => (response === 'declined' ? email.trim().toLowerCase() : [])));
  const external = [...people].flatMap(([email, name]): External[] => {
    if (book.isOwn(email)) return [];
    const contact = book.personAt(email);
    return [
      {
        email,
        name: name || (contact ? displayName('contact', contact) : ''),
        domain: _domainFromEmail(email),
        contactId: contact?.id ?? '',
        title: text(contact?.['jobTitle']),
        companyId: accountIdOf(contact),
        ...(declined.has(email) && { declined: true }),
      },
    ];
  });
  const found = direct?.type && direct.id ? { rec: direct, via: 'record' as const } : recordOf(external, subject, book);
  const count = attendeeCount || people.size;
  const broadcast = count > BROADCAST;
  return {
    rec: found?.rec ?? null,
    ...(found && { via: found.via }),
    external,
    internalPeople: people.size - external.length,
    attendeeCount: count,
    broadcast,
    customer: Boolean(found) || external.length > 0,
    worth: Boolean(found) && !broadcast && !isPrivate,
  };
}

const clock = localFormat('en-US', { hour: 'numeric', minute: '2-digit' });
const weekday = localFormat('en-US', { weekday: 'long', month: 'short', day: 'numeric' });
const clockOf = (at: Date): string => clock.format(at).replace(/\s/g, ' ');

/** A start as people say it: "tomorrow at 3:05 PM". */
export function whenWords(iso: string, now: number): string {
  const at = new Date(instantOf(iso));
  if (Number.isNaN(at.getTime())) return iso;
  const day = localDay(at);
  const tomorrow = new Date(now);
  tomorrow.setDate(tomorrow.getDate() + 1);
  const near = day === localDay(new Date(now)) ? 'today' : day === localDay(tomorrow) ? 'tomorrow' : '';
  return `${near || weekday.format(at)}${day === iso ? '' : ` at ${clockOf(at)}`}`;
}

/** What stands below every prompt of a prep: the meeting itself. */
export function meetingBlock(candidate: Partial<MeetingCandidate> & { partners?: readonly AccountPartner[] }, now: number): string {
  const {
    subject = '',
    startsAt = '',
    endsAt = '',
    location = '',
    url,
    external = [],
    internalPeople = 0,
    partners = [],
    agenda = '',
  } = candidate;
  const end = new Date(endsAt);
  const coming = external.filter(({ declined }) => !declined);
  const theirs = coming.slice(0, 12).map(({ name, email, title, contactId }) => {
    return `${name || email}${phrase(' (', title, ')')}${contactId ? '' : ' -- not on file yet'}`;
  });
  const lines = [
    'THIS MEETING -- prepare me for it specifically:',
    `Title: ${subject}`,
    `When: ${whenWords(startsAt, now)}${Number.isNaN(end.getTime()) ? '' : ` to ${clockOf(end)}`}`,
    location && location.toLowerCase() !== 'microsoft teams meeting' && `Where: ${location}`,
    url && 'Joining by video',
    theirs.length && `Attending from their side: ${theirs.join('; ')}`,
    internalPeople && `From our side: ${internalPeople} ${internalPeople === 1 ? 'person' : 'people'}`,
    partners.length &&
      `Partner on this account: ${partnerLine(partners)}. Say how the partner fits into this meeting and what to align on with them beforehand.`,
    agenda && `Agenda from the invite: ${single(agenda).trim().slice(0, 700)}`,
  ];
  return `\n\n${lines.filter(Boolean).join('\n')}`;
}
