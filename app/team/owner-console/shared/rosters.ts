/** Who uses the app, who only leaves it open, who signed up and never came, and who came through whom. */
import { asOf, figureOf } from '#team/usage/shared/trend-like.ts';
import type { Metric, StoredReport, UsageDay } from '#team/usage/shared/usage-report.ts';
import { metrics } from '#team/usage/shared/usage-report.ts';
import type { Verified } from './onboarding.ts';

const dayMs = 86_400_000;

/** The last attempt to collect the reports. */
export interface LastPull {
  ok: boolean;
  at: string;
  error?: string;
  hint?: string;
}

export interface InstallRow {
  installId: string;
  email: string;
  name: string;
  company: string;
  appVersion: string;
  lastActive: string;
  /** Whole days since a heartbeat, and since a counter moved. */
  daysSinceSeen: number | null;
  lastUsedAt: string;
  daysSinceUsed: number | null;
  /** How many days its history holds. */
  snapshots: number;
  firstSeenDay: string;
  now: Record<Metric, number>;
  /** Null where no day that old is known. */
  wow: Record<Metric, number | null>;
  mom: Record<Metric, number | null>;
}

function daysSince(time: string | undefined, now: number): number | null {
  const at = Date.parse(time ?? '');
  return Number.isNaN(at) ? null : Math.floor((now - at) / dayMs);
}

const perMetric = <Value>(value: (metric: Metric) => Value): Record<Metric, Value> =>
  Object.fromEntries(metrics.map((metric) => [metric, value(metric)])) as Record<Metric, Value>;

/** What an install's history holds: how many days, since which, and those that it is compared with, the latest first. */
export interface Snapshots {
  count: number;
  firstDay: string;
  days: readonly UsageDay[];
}

/** The cuts are the days a week and a month back. */
export function installRow(
  report: StoredReport,
  { count, firstDay, days }: Snapshots,
  { now, week, month }: { now: number; week: string; month: string },
): InstallRow {
  const change = (cut: string): Record<Metric, number | null> => {
    const before = asOf(days, cut);
    return perMetric((metric) => (before ? figureOf(report, metric) - figureOf(before, metric) : null));
  };
  const { installId, email = '', name = '', company = '', appVersion = '', lastActive, lastUsedAt = '' } = report;
  return {
    installId,
    email,
    name,
    company,
    appVersion,
    lastActive,
    lastUsedAt,
    daysSinceSeen: daysSince(lastActive, now),
    daysSinceUsed: daysSince(lastUsedAt, now),
    snapshots: count,
    firstSeenDay: firstDay,
    now: perMetric((metric) => figureOf(report, metric)),
    wow: change(week),
    mom: change(month),
  };
}

/** An install that verified an address and has sent no report. */
export interface Pending {
  installId: string;
  email: string;
  name: string;
  company: string;
  verifiedAt: string;
  emails?: string[];
  firstVerifiedAt?: string;
}
export type SignupRoster =
  | { ok: true; count: number; installsSeen: number; alreadyReporting: number }
  | { ok: false; count: number; installsSeen: number; alreadyReporting: number; reason: string; error: string };

const plain = (id: string): string => id.trim().toLowerCase();

/** Counts each install once, however many sign-ups name it. */
export function makeSeen(): {
  install(id: string): boolean;
  reporting(id: string): boolean;
  counts(): { installs: number; reporting: number };
} {
  const [installs, reporting] = [new Set<string>(), new Set<string>()];
  const first = (seen: Set<string>, id: string): boolean => {
    const key = plain(id);
    if (!key || seen.has(key)) return false;
    seen.add(key);
    return true;
  };
  return {
    install: (id) => first(installs, id),
    reporting: (id) => first(reporting, id),
    counts: () => ({ installs: installs.size, reporting: reporting.size }),
  };
}

/** One row for each computer, with every address that was verified on it. */
export function mergePending(rows: readonly Pending[]): Pending[] {
  const merged = new Map<string, Pending & { emails: string[] }>();
  for (const [at, row] of rows.entries()) {
    const key = plain(row.installId) || `no install ${at}`;
    const before = merged.get(key);
    if (!before) {
      merged.set(key, { ...row, emails: row.email ? [row.email] : [], firstVerifiedAt: row.verifiedAt });
      continue;
    }
    if (row.email && !before.emails.some((email) => plain(email) === plain(row.email))) before.emails.push(row.email);
    before.name ||= row.name;
    before.company ||= row.company;
    if (row.verifiedAt > before.verifiedAt) before.verifiedAt = row.verifiedAt;
    if (row.verifiedAt < (before.firstVerifiedAt ?? '')) before.firstVerifiedAt = row.verifiedAt;
  }
  return [...merged.values()].map(({ firstVerifiedAt, ...row }) => ({
    ...row,
    email: row.emails.join(', '),
    ...(firstVerifiedAt !== row.verifiedAt && { firstVerifiedAt }),
  }));
}

type Listed = Pick<Verified, 'email'> & Partial<Verified> & { at?: string; createdAt?: string };

/** Tells the sign-ups apart by what became of their computers. */
export function signupRoster(
  signups: readonly Listed[],
  reporting: ReadonlySet<string>,
  removed: ReadonlySet<string>,
): { roster: SignupRoster; pending: Pending[]; tombstoned: Pending[] } {
  const seen = makeSeen();
  const pending: Pending[] = [];
  const tombstoned: Pending[] = [];
  for (const signup of signups) {
    const { email, name = '', company = '', installIds = [], installSeen = {} } = signup;
    const ids = installIds.length ? installIds : [signup.installId ?? ''];
    for (const installId of new Map(ids.filter(Boolean).map((id) => [plain(id), id])).values()) {
      seen.install(installId);
      const verifiedAt = installSeen[installId] || signup.verifiedAt || signup.at || signup.createdAt || '';
      const row = { installId, email, name, company, verifiedAt };
      if (removed.has(plain(installId))) tombstoned.push(row);
      else if (reporting.has(plain(installId))) seen.reporting(installId);
      else pending.push(row);
    }
  }
  const { installs: installsSeen, reporting: alreadyReporting } = seen.counts();
  return {
    roster: { ok: true, count: signups.length, installsSeen, alreadyReporting },
    pending: mergePending(pending),
    tombstoned: mergePending(tombstoned),
  };
}

export interface NetworkNode {
  installId: string;
  email: string;
  level: number;
  outboundShares: number;
  sharedRoomCount: number;
  retentionDays: number;
  children: NetworkNode[];
}
const deepest = 5;

/** Who joined through whom, from those who came by themselves. */
export function network(reports: readonly StoredReport[]): NetworkNode[] {
  const byId = new Map(reports.map((report) => [report.installId, report]));
  const through = Map.groupBy(reports, ({ referredBy = '' }) => referredBy);
  const buildNode = (installId: string, level: number): NetworkNode => {
    const { email = '', outboundShares = 0, sharedRoomCount = 0, retentionDays = 0 } = byId.get(installId) ?? {};
    const joined = level < deepest ? (through.get(installId) ?? []) : [];
    const children = joined.filter((one) => one.installId !== installId).map((one) => buildNode(one.installId, level + 1));
    return { installId, email, level, outboundShares, sharedRoomCount, retentionDays, children };
  };
  return reports
    .filter(({ installId, referredBy }) => !referredBy || referredBy === installId || !byId.has(referredBy))
    .map(({ installId }) => buildNode(installId, 1));
}
