// The shared accounts, by the organization or the person at their other end.
import { firstText } from '#book/records/shared/first-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Collaborator } from '../../shared/room-view.ts';
import { hasAccepted, hasDeclined, isAccountShare, isAwaited } from '../../shared/room-rules.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { accountName } from '../pieces.ts';

interface Person {
  name: string;
  email: string;
  accepted: boolean;
  /** They turned down all that they were offered. */
  declined?: boolean;
  /** They share with the user. */
  inbound?: boolean;
  rooms: Set<string>;
}
export interface Group {
  key: string;
  label: string;
  isOrg: boolean;
  /** What the user shared with them, each with its recipients among them alone; and what they shared with the user. */
  rooms: SharedRoom[];
  inRooms: SharedRoom[];
  contacts: Map<string, Person>;
}
export interface Grouped {
  groups: Group[];
  /** Shared with nobody yet, and shared in by somebody who belongs to no group. */
  unaddressed: SharedRoom[];
  strays: SharedRoom[];
}

export function _saRoomAccepted({ collaborators = [] }: SharedRoom): boolean {
  return collaborators.some(hasAccepted);
}

export function markOf({ inbound, accepted, declined }: Person): string {
  if (inbound) return '↙';
  if (accepted) return '✓';
  return declined ? '✕' : '○';
}

function companyDomain(address: string): string {
  const [, domain = ''] = address.split('@');
  return isFreeMail(domain) ? '' : domain;
}

interface Known {
  name: string;
  org: string;
}
const knownOf = (recipient: Collaborator): Known => ({
  name: firstText(recipient, 'name'),
  org: firstText(recipient, 'company', 'partnerRef'),
});

/** By address, who the latest shares say that it is: between two of them people get a name and a company, and companies another name. */
function recipientsOf(rooms: readonly SharedRoom[]): Map<string, Known> {
  const people = new Map<string, Known>();
  for (const { collaborators = [] } of rooms.toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? '')))
    for (const recipient of collaborators) {
      const [email, { name, org }] = [plainAddress(recipient.email), knownOf(recipient)];
      const before = people.get(email);
      if (email) people.set(email, { name: name || before?.name || '', org: org || before?.org || '' });
    }
  return people;
}

export function groupRooms(all: readonly SharedRoom[]): Grouped {
  const accounts = all.filter(isAccountShare);
  const outgoing = accounts.filter(({ mine }) => mine !== false);
  const recipients = recipientsOf(outgoing);
  const groups = new Map<string, Group>();
  /** By an address, or a company's domain. */
  const cards = new Map<string, Group>();
  const [unaddressed, strays]: [SharedRoom[], SharedRoom[]] = [[], []];
  function groupOf(key: string, label: string, isOrg: boolean): Group {
    if (!groups.has(key)) groups.set(key, { key, label, isOrg, rooms: [], inRooms: [], contacts: new Map() });
    return groups.get(key)!;
  }

  function fileOut(room: SharedRoom): void {
    if (!room.collaborators?.length) unaddressed.push(room);
    for (const recipient of room.collaborators ?? []) {
      const email = plainAddress(recipient.email);
      const { name: known, org } = recipients.get(email) ?? knownOf(recipient);
      const [name, who] = [known || email || 'Unknown', email || firstText(recipient, 'contactId', 'name') || 'unknown'];
      const group = org ? groupOf(`org:${org.toLowerCase()}`, org, true) : groupOf(`person:${who}`, name, false);
      const filed = group.rooms.find(({ id }) => id === room.id);
      const called = { ...recipient, name: known };
      if (filed) filed.collaborators?.push(called);
      else group.rooms.push({ ...room, collaborators: [called] });
      const person = group.contacts.get(who) ?? { name, email, accepted: false, rooms: new Set() };
      person.accepted ||= hasAccepted(recipient);
      person.declined = hasDeclined(recipient) && person.declined !== false;
      person.rooms.add(room.id);
      group.contacts.set(who, person);
      for (const mark of [email, org && companyDomain(email)]) if (mark && !cards.has(mark)) cards.set(mark, group);
    }
  }

  function fileIn(room: SharedRoom): void {
    const email = plainAddress(room.ownerEmail);
    const domain = companyDomain(email);
    const label = firstText(room, 'ownerCompany', 'sharedByCompany') || domain;
    const group = cards.get(email) ?? cards.get(domain) ?? (domain ? groupOf(`org:${domain}`, label, true) : undefined);
    if (!group) return void strays.push(room);
    group.inRooms.push(room);
    let sender = [...group.contacts.values()].find((person) => person.email === email);
    if (!sender) group.contacts.set(`in:${email}`, (sender = { name: room.ownerName || email, email, accepted: false, rooms: new Set() }));
    sender.inbound = true;
    sender.rooms.add(room.id);
  }

  for (const room of outgoing) fileOut(room);
  for (const room of accounts) if (room.mine === false) fileIn(room);
  return { groups: [...groups.values()], unaddressed, strays };
}

interface Count {
  label: string;
  tip: string;
}
const namesOf = (rooms: readonly SharedRoom[]): string => rooms.map(accountName).join(', ');

/** What a group's card says of the accounts that were shared with it. */
export function countsOf({ rooms }: Group): { accepted: Count; pending: Count; firstPending?: string | undefined } {
  const [taken, waiting] = [rooms.filter(_saRoomAccepted), rooms.filter(isAwaited)];
  const asked = waiting.flatMap(({ collaborators = [] }) => collaborators.filter((one) => !hasDeclined(one)));
  const people = new Set(asked.flatMap(({ name, email }) => name || email || []));
  const answered = rooms.some(({ collaborators }) => collaborators?.some(hasDeclined)) ? 'answered' : 'accepted';
  const named = `○ ${namesOf(waiting)} — waiting on ${[...people].join(', ') || 'them'} to accept`;
  const opens = waiting.length === 1 ? 'Click to open it.' : 'Click to open the first.';
  return {
    accepted: {
      label: `✓ ${taken.length} accepted`,
      tip: taken.length ? `They accepted: ${namesOf(taken)}` : 'Nothing you shared out has been accepted yet.',
    },
    pending: {
      label: [1, 2].includes(waiting.length) ? named : `○ ${waiting.length} pending`,
      tip: waiting.length ? `Waiting on them to accept: ${namesOf(waiting)}\n${opens}` : `Everything you shared out has been ${answered}.`,
    },
    firstPending: waiting[0]?.id,
  };
}
