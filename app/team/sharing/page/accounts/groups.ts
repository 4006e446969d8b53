// The shared accounts, by the organization or the person at their other end.
import { firstText } from '#book/records/shared/first-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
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
  /** What the user shared with them, and they with the user. */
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

export function groupRooms(all: readonly SharedRoom[]): Grouped {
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
      const [org, who] = [firstText(recipient, 'company', 'partnerRef'), firstText(recipient, 'contactId', 'email', 'name') || 'unknown'];
      const [name, email] = [firstText(recipient, 'name', 'email') || 'Unknown', plainAddress(recipient.email)];
      const group = org ? groupOf(`org:${org.toLowerCase()}`, org, true) : groupOf(`person:${who}`, name, false);
      if (!group.rooms.includes(room)) group.rooms.push(room);
      const person = group.contacts.get(who) ?? { name, email, accepted: false, rooms: new Set() };
      person.accepted ||= hasAccepted(recipient);
      person.declined = hasDeclined(recipient) && person.declined !== false;
      person.rooms.add(room.id);
      group.contacts.set(who, person);
      for (const known of [email, org && companyDomain(email)]) if (known && !cards.has(known)) cards.set(known, group);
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

  const accounts = all.filter(isAccountShare);
  for (const room of accounts) if (room.mine !== false) fileOut(room);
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
