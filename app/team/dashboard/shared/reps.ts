// The people whose numbers a manager answers for, and those numbers.
import type { BaseRecord } from '#core/shared/records.ts';

/** Somebody on this manager's team. */
export interface TeamMember extends BaseRecord {
  name: string;
  email: string;
  /** Other spellings, such as the name of a deal's owner in a CRM. */
  aliases?: string[];
}

/** The stage weights and the targets, each in one row. */
export interface QuotaRow extends BaseRecord {
  weights?: Record<string, number>;
  /** By fiscal year and name: one figure a quarter. */
  targets?: Record<string, Record<string, number[]>>;
  metric?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    team_member: TeamMember;
    quota: QuotaRow;
  }
}

/** What is counted for each rep, with its heading. */
export const counters = {
  calls: 'Calls made',
  callMinutes: 'Call minutes',
  callsBooked: 'Calls booked',
  meetingsHeld: 'Meetings held',
  emails: 'Emails',
  activities: 'Activity',
  notes: 'Notes',
  contacts: 'New contacts',
  leadsConverted: 'Leads converted',
  leadsNew: 'New leads',
  opsNew: 'New deals',
  opsAdvanced: 'Advanced',
  won: 'Won',
  lost: 'Lost',
  wonAmount: 'Booked $',
  stops: 'Opt-outs',
} as const;
export type Counter = keyof typeof counters;

export interface RepRow extends Record<Counter, number> {
  name: string;
  email: string;
  installId: string;
  /** Counts by kind of journal entry. */
  kinds: Record<string, number>;
  /** In milliseconds. */
  lastAt: number;
}

export function repRow(who: Pick<RepRow, 'name' | 'email' | 'installId'>): RepRow {
  const zeros = Object.fromEntries(Object.keys(counters).map((key) => [key, 0])) as Record<Counter, number>;
  return { ...who, ...zeros, kinds: {}, lastAt: 0 };
}

/** The categories of the Activity tab, in their order. */
export const metrics = {
  revenue: 'Revenue',
  won: 'Deals won',
  opsNew: 'New deals',
  opsAdvanced: 'Stage advances',
  calls: 'Calls',
  callsBooked: 'Calls booked',
  meetingsHeld: 'Meetings held',
  emails: 'Emails',
  leadsConverted: 'Leads converted',
  contacts: 'New contacts',
  notes: 'Notes',
} as const;
export type Metric = keyof typeof metrics;
export const isMetric = (key: unknown): key is Metric => typeof key === 'string' && Object.hasOwn(metrics, key);
export const valueOf = (row: RepRow, metric: Metric): number => (metric === 'revenue' ? row.wonAmount : row[metric]);

/** Whom a name or an address denotes: the first member who goes by it. */
export function _tsRosterMatch(roster: readonly TeamMember[], who: unknown): TeamMember | undefined {
  const wanted = String(who ?? '')
    .trim()
    .toLowerCase();
  if (!wanted) return undefined;
  return roster.find(({ email, name, aliases = [] }) => [email, name, ...aliases].some((own) => own?.toLowerCase() === wanted));
}

/** The roster's form of a name comes first, so that nobody shows twice. */
export function repName(roster: readonly TeamMember[], authorEmail: string): string {
  const member = _tsRosterMatch(roster, authorEmail);
  if (member) return member.name || member.email;
  const [local = ''] = authorEmail.split('@');
  return local.replace(/[._-]+/g, ' ').replace(/(^|\s)\S/g, (first) => first.toUpperCase());
}
