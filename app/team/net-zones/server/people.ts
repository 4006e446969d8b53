// Who is on a zone, who hears of its changes, and who may speak on it.
import type { Author } from '../shared/change.ts';
import type { Member, NetZone, Person } from '../shared/net-zone.ts';
import { sha256 } from './ledger.ts';

/** This user on this computer. */
export type Me = Required<Omit<Person, 'reachedAt'>>;

/** Who sent a record, as the hub stamped it. */
export interface Sender {
  fromEmail: string;
  fromInstallId: string;
  fromName?: string;
}

type People = Pick<NetZone, 'role' | 'status' | 'owner' | 'members' | 'former'>;

/** A person's reader key on the page. It names them, and opens nothing. */
export function refOf(address: string): string {
  return address && `nz${sha256(address.toLowerCase()).slice(0, 16)}`;
}

export function memberOf({ members }: People, address: string): Member | undefined {
  return members.find(({ email }) => email === address);
}

const known = ({ email, name, installId, pub, reachedAt }: Person): Person => ({ email, name, installId, pub, reachedAt });

export function rosterOf({ members }: People): Person[] {
  return members.filter(({ status }) => status === 'allowed').map(known);
}

/** Who was on it, and is no more: their keys prove what they signed to those who come later. */
export function formerOf({ members }: People): Person[] {
  return members.filter(({ status, pub }) => pub && (status === 'left' || status === 'removed')).map(known);
}

export function everyoneOf(zone: People): string[] {
  return [...new Set([zone.owner, ...rosterOf(zone)].map(({ email }) => email))];
}

export function namesOf({ owner, members }: People): Record<string, string> {
  return Object.fromEntries([owner, ...members].map(({ email, name }) => [email, name || email]));
}

/** A partner sends to every other partner itself, not through the owner. */
export function audience(zone: People, myAddress: string): string[] {
  if (zone.role === 'member' && zone.status !== 'live') return [];
  const people = zone.role === 'owner' ? rosterOf(zone) : [zone.owner, ...rosterOf(zone).filter(({ installId }) => installId)];
  return [...new Set(people.map(({ email }) => email))].filter((email) => email && email !== myAddress);
}

/** This user as the zone knows them. */
export function meOn({ owner, members }: People, me: Me): Me {
  const own = [owner, ...members].find(({ installId, reachedAt }) => installId === me.installId && reachedAt === me.email);
  return own ? { ...me, email: own.email } : me;
}

/** A sender as the zone knows them. */
export function senderOn<From extends Sender>({ owner, members }: People, sender: From): From {
  const { fromEmail, fromInstallId } = sender;
  const moved = [owner, ...members].find(
    ({ reachedAt, installId }) => reachedAt && reachedAt === fromEmail && (!installId || installId === fromInstallId),
  );
  return moved ? { ...sender, fromEmail: moved.email } : sender;
}

function isFrom({ email, installId }: Person, { fromEmail, fromInstallId }: Sender): boolean {
  return fromEmail !== '' && email === fromEmail && (!installId || !fromInstallId || installId === fromInstallId);
}

export function fromOwner(zone: People, sender: Sender): boolean {
  return zone.role === 'member' && isFrom(zone.owner, sender);
}

/** On the owner's install the sender must have one of the `statuses`, where they are named. */
export function fromOk(zone: People, sender: Sender, statuses?: readonly Member['status'][]): boolean {
  if (zone.role === 'member' && sender.fromEmail === zone.owner.email) return fromOwner(zone, sender);
  const member = memberOf(zone, sender.fromEmail);
  if (!member) return false;
  if (zone.role === 'owner') return isFrom(member, sender) && (statuses?.includes(member.status) ?? true);
  return member.status === 'allowed' && Boolean(member.installId) && member.installId === sender.fromInstallId;
}

/** The key that an author's changes must verify with; empty for a computer that is not on the zone. */
export function pubFor(zone: People, { email, installId }: Author, me: Me): string {
  if (!email || !installId) return '';
  const others = email === zone.owner.email ? (zone.role === 'member' ? [zone.owner] : []) : [...rosterOf(zone), ...(zone.former ?? [])];
  return [me, ...others].find((person) => person.email === email && person.installId === installId)?.pub ?? '';
}

/** Twelve digits that two people read aloud; the same on both computers only when each holds the other's true key. */
export function safetyCode(onePub: string, otherPub: string): string {
  const keys = [onePub.trim(), otherPub.trim()];
  if (keys.includes('')) return '';
  const digest = sha256(keys.sort().join('|'));
  return [0, 12, 24].map((from) => String(Number.parseInt(digest.slice(from, from + 12), 16) % 10_000).padStart(4, '0')).join(' ');
}
