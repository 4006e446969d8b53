import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { Connection, Member, Organization, Teammate } from './door.ts';

const isReachable = ({ it, status }: Member = {}): boolean => !it && status !== 'inactive';

/** The people of the organization who can be written to, by address. */
export function teammates(org: Organization | null, selfInstallId: string, selfEmail: string): Teammate[] {
  const members = org?.members ?? {};
  if (!isReachable(members[selfInstallId])) return [];
  const found = new Map<string, Teammate>();
  for (const [installId, member] of Object.entries(members)) {
    const email = (member.email ?? '').toLowerCase();
    if (!installId.startsWith('inst_') || installId === selfInstallId || !isReachable(member)) continue;
    if (!isFullAddress(email) || email === selfEmail.toLowerCase() || found.has(email)) continue;
    found.set(email, { email, name: (member.name ?? '').slice(0, 90).trim(), installId });
  }
  return [...found.values()].toSorted((a, b) => a.email.localeCompare(b.email));
}

/** The room in which the user talks with this address, once both have agreed. */
export function roomWith(connections: readonly Connection[], email: string): string | undefined {
  return connections.find(({ withEmail, status, roomId }) => withEmail?.toLowerCase() === email && status === 'accepted' && roomId)?.roomId;
}

/** The teammates who still need a connection. */
export function plan(mates: readonly Teammate[], connections: readonly Connection[], removed: readonly string[]): Teammate[] {
  const unwanted = new Set(removed.map((email) => email.toLowerCase()));
  return mates.filter(({ email }) => !unwanted.has(email) && !roomWith(connections, email));
}
