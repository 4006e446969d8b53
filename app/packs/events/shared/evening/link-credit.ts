/** Whom the visits count for that came without anybody's personal link. */
import { text } from '#book/records/shared/first-text.ts';
import type { EventRecord } from '../event.ts';

/** What one person on the event's team brought. */
export interface CreditRow {
  /** The person's id, which their link bears. */
  pid: string;
  name: string;
  /** Page views, and registrations. */
  v: number;
  n: number;
  /** The row took in what came without a link. */
  credited?: boolean;
}

export function creditFor({ rec, ownerPid, sentInvites }: { rec: EventRecord; ownerPid: string; sentInvites: boolean }): string {
  const chosen = text(rec.linkCreditTo);
  if (chosen) return chosen === 'none' ? '' : chosen;
  return sentInvites ? ownerPid : '';
}

export interface Credited {
  drove: CreditRow[];
  /** What is left without a link. */
  dV: number;
  dN: number;
  pid: string;
  note: string;
}

const plural = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`;

export function applyCredit(given: { drove: readonly CreditRow[]; dV?: number; dN?: number; pid: string }): Credited {
  const [dV, dN] = [Math.max(0, given.dV ?? 0), Math.max(0, given.dN ?? 0)];
  const drove = given.drove.map((row) => ({ ...row }));
  const row = given.pid ? drove.find(({ pid }) => pid === given.pid) : undefined;
  if (!row || (!dV && !dN)) return { drove, dV, dN, pid: row ? given.pid : '', note: '' };
  Object.assign(row, { v: row.v + dV, n: row.n + dN, credited: true });
  drove.sort((a, b) => b.n - a.n || b.v - a.v || a.name.localeCompare(b.name));
  const note = `includes ${plural(dV, 'view')} and ${plural(dN, 'registration')} from invites sent before links were personal — ${row.name || 'they'} sent those invites.`;
  return { drove, dV: 0, dN: 0, pid: given.pid, note };
}
