import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { transport } from '#team/sharing/server/door.ts';
import { plainAddress, type TransportRecord } from '#team/sharing/shared/transport.ts';
import { figureOf } from '../shared/trend-like.ts';
import { metrics, notesOf, type Customer, type StoredReport, type UsageDay, type UsageReport } from '../shared/usage-report.ts';
import type { LastCollected, OwnerReports, Sender } from './door.ts';
import { isReportTarget, reportTarget } from './reports.ts';

const dayMs = 86_400_000;
const mostKeys = 500;

const text = z.string().transform((given) => given.slice(0, 500));
const count = z.number().finite().nonnegative().catch(0);
const counts = z.record(z.string().max(100), count);
/** Nothing of it is vouched for: what is no number counts as 0, and what no report has is left out. */
const sent = z.object({
  ...Object.fromEntries(metrics.map((metric) => [metric, count])),
  ...Object.fromEntries(['retentionDays', 'eventsAhead', 'zonesLive', 'zonesDown'].map((name) => [name, count])),
  ...Object.fromEntries(
    ['appVersion', 'email', 'name', 'company', 'phone', 'registeredAt', 'referredBy', 'zoneLastPublishedAt', 'zoneLastActivityAt'].map(
      (name) => [name, text.catch('')],
    ),
  ),
  lastActive: text.catch(''),
  zonesByKind: z.record(z.string().max(100), z.object({ live: count, down: count })).catch({}),
  zoneActivity: counts.catch({}),
  packs: z
    .object({ loaded: z.record(z.string(), text), reads: z.record(z.string(), counts), syncedAt: text.optional() })
    .catch({ loaded: {}, reads: {} }),
  bootErrors: z
    .array(z.object({ step: text, error: text }))
    .transform((all) => all.slice(0, 8))
    .catch([]),
  partial: z.boolean().optional().catch(undefined),
  computeError: text.optional().catch(undefined),
});

const fingerprint = (from: object): string => metrics.map((metric) => figureOf(from, metric)).join();

function idleDays(since: string | undefined, until: string): number {
  return Math.max(0, Math.floor((Date.parse(until) - Date.parse(since ?? '')) / dayMs) || 0);
}

export function makeOwnerReports(app: App): OwnerReports {
  const { store } = app;
  let last: LastCollected | undefined;
  let collecting: Promise<LastCollected> | undefined;

  async function stored(installId: string): Promise<StoredReport | undefined> {
    return store.get('usage_report', `usage_${installId}`) ?? (await store.find('usage_report', { installId }))[0];
  }

  async function _stampLastUsed(report: UsageReport): Promise<StoredReport> {
    const own = { ...report, id: `usage_${report.installId}` };
    try {
      const now = report.lastActive || new Date(app.now()).toISOString();
      const before = await stored(report.installId);
      const isUntouched = before?.lastUsedAt && fingerprint(before) === fingerprint(report);
      const lastUsedAt = isUntouched ? before.lastUsedAt : now;
      return { ...own, lastUsedAt, idleDays: idleDays(lastUsedAt, now) };
    } catch {
      return { ...own, lastUsedAt: report.lastActive || '', idleDays: 0 };
    }
  }

  async function _lastUsedFromHistory(installId: string, report: UsageReport): Promise<string> {
    try {
      const days = (await store.find('usage_history', { installId })).sort((a, b) => (a.day < b.day ? 1 : -1));
      const [now, moved] = [fingerprint(report), days.findIndex((day) => fingerprint(day) !== fingerprint(report))];
      const since = moved === -1 ? days.at(-1) : days[moved - 1];
      return since && fingerprint(since) === now ? since.lastActive || since.day : '';
    } catch {
      return '';
    }
  }

  async function _usageHistoryWrite(report: UsageReport): Promise<void> {
    const { installId, lastActive, email = '', name = '', company = '', appVersion = '' } = report;
    if (!installId) return;
    const day = lastActive.slice(0, 10);
    const figures = Object.fromEntries(metrics.map((metric) => [metric, figureOf(report, metric)])) as Pick<
      UsageDay,
      (typeof metrics)[number]
    >;
    const row = { id: `${installId}|${day}`, installId, day, email, name, company, appVersion, lastActive, ...figures };
    await store.put('usage_history', row).catch(() => {});
  }

  /** The day's row moves on with each report, so the history knows the day and the stamp, where there is one, the hour. */
  async function withLastUse(report: UsageReport): Promise<StoredReport> {
    const [stamped, known] = [await _stampLastUsed(report), await _lastUsedFromHistory(report.installId, report)];
    const lastUsedAt = known && known < (stamped.lastUsedAt ?? '') ? known : stamped.lastUsedAt;
    return { ...stamped, lastUsedAt, idleDays: idleDays(lastUsedAt, report.lastActive) };
  }

  async function receive(given: unknown, sender: Sender): Promise<void> {
    const { installId, email } = sender;
    const read = sent.safeParse(given);
    if (!installId || !read.success || store.get('removed_install', installId.toLowerCase())) return;
    const now = new Date(app.now()).toISOString();
    const told = { ...read.data, installId, ...(email && { email }) } as UsageReport;
    const time = Date.parse(told.lastActive);
    const report = { ...told, lastActive: time < app.now() ? new Date(time).toISOString() : now };
    const before = await stored(installId);
    if (before && (before.lastActive > report.lastActive || isAnothers(before, sender, app.now()))) return;
    if (report.partial) {
      // It could not count, which is no sign of use and no fall to zero.
      const { appVersion, lastActive, bootErrors, partial, computeError } = report;
      const heard = { appVersion, lastActive, bootErrors, partial, computeError };
      const own = before ?? { id: `usage_${installId}`, installId, ...(email && { email }) };
      await store.put('usage_report', { ...own, ...heard, idleDays: idleDays(before?.lastUsedAt, lastActive) });
      return;
    }
    await store.put('usage_report', { ...(await withLastUse(report)), ...(before && { id: before.id }) });
    await _usageHistoryWrite(report);
  }

  async function collect(): Promise<LastCollected> {
    if (!reportTarget(app.loadConfig())) await app.use(transport)._ensurePlatformConfig(true);
    const config = app.loadConfig();
    const at = new Date(app.now()).toISOString();
    const { ownerSecret } = config;
    if (!isReportTarget(config)) return { ok: false, at, error: 'this is not the install that others report to' };
    if (!ownerSecret) return { ok: false, at, error: 'the owner secret is not set on this install' };
    // The hub gives out some thousand at a time.
    for (let released = Infinity; released > 0;) {
      released = 0;
      const records = await app.use(transport).shareHubPull(reportTarget(config), { ownerSecret });
      for (const record of records) {
        // One that was sealed for a computer of before goes too: its install tells anew within the hour.
        if (record.kind === 'usage_report' && !record._e2eSealed) await receive(record['payload'], senderOf(record));
        await pause();
      }
      // One that stays comes again, and changes nothing then.
      const done = records.flatMap(({ _k }) => _k ?? []);
      for (let from = 0; from < done.length; from += mostKeys) {
        const keys = done.slice(from, from + mostKeys);
        const purpose = 'Take usage reports that were read off the hub';
        released += (await app.use(transport).ask<{ deleted?: number }>(purpose, 'ack', { keys, ownerSecret })).deleted ?? 0;
      }
    }
    return { ok: true, at };
  }

  return {
    receive,
    _stampLastUsed,
    _lastUsedFromHistory,
    _usageHistoryWrite,
    lastCollected: () => last,
    collect() {
      const failed = (error: unknown): LastCollected => ({ ok: false, at: new Date(app.now()).toISOString(), error: reasonOf(error) });
      return (collecting ??= collect()
        .catch(failed)
        .then((outcome) => (last = outcome))
        .finally(() => (collecting = undefined)));
    },
    async _backfillLastUsed(byInstall) {
      for (const report of await store.find('usage_report')) {
        if (!report.installId || report.lastUsedAt) continue;
        const lastUsedAt = (await _lastUsedFromHistory(report.installId, report)) || report.lastActive;
        const idle = idleDays(lastUsedAt, report.lastActive);
        const row = await store.patch('usage_report', report.id, { lastUsedAt, idleDays: idle }).catch(() => null);
        if (!row) continue;
        byInstall?.set(row.installId, row);
        const untouched = idle > 0 ? ` — open but untouched for ${idle} day(s)` : '';
        app.log(`[usage] ${report.email || report.installId} last used ${lastUsedAt.slice(0, 10)}${untouched}`);
      }
    },
    async _upsertCustomers() {
      const known = new Map((await store.find('customer')).flatMap((one) => (one.installId ? [[one.installId, one]] : [])));
      // Who opted out did so on each of their computers, the next one included.
      const gone = (await store.find('removed_install')).map(({ email, notes }) => ({ email, unsubscribed: notes?.unsubscribed }));
      const optedOut = new Set([...known.values(), ...gone].flatMap((one) => (one.unsubscribed ? plainAddress(one.email) : [])));
      const list: Customer[] = [];
      for (const report of await store.find('usage_report')) {
        if (!report.installId) continue;
        const listed = known.get(report.installId);
        known.delete(report.installId);
        // The owner may have written on it since the list was read.
        const before = (listed && store.get('customer', listed.id)) ?? listed;
        const row = customerOf(report, before ?? { unsubscribed: optedOut.has(plainAddress(report.email)) });
        list.push((await store.put('customer', row, { actor: 'system', onlyChanges: true }).catch(() => before)) ?? row);
        await pause();
      }
      return [...list, ...known.values()];
    },
  };
}

/** What the relay stamped, not what the record says of itself. */
function senderOf({ fromInstallId = '', fromEmail, fromWas }: TransportRecord): Sender {
  return { installId: fromInstallId, ...(fromEmail && { email: fromEmail }), ...(fromWas && { was: fromWas }) };
}

const silentMs = 30 * dayMs;
/** Whether the install that somebody reports for is in use at another address. Its id is known to all who share with it; an address that fell silent was given up. */
function isAnothers(known: StoredReport, { email, was = [] }: Sender, now: number): boolean {
  const addresses = [email, ...was].map(plainAddress);
  return Boolean(email && known.email) && !addresses.includes(plainAddress(known.email)) && now - Date.parse(known.lastActive) < silentMs;
}

function customerOf(report: StoredReport, before: Partial<Customer>): Customer {
  const told = ['name', 'company', 'email', 'phone', 'appVersion', 'registeredAt', 'lastActive'] as const;
  const words = Object.fromEntries(told.map((field) => [field, report[field] || before[field] || ''])) as Pick<
    Customer,
    (typeof told)[number]
  >;
  // A report that could not count says nothing of these.
  const counted = report.partial ? { ...report, ...before } : report;
  return {
    id: `cust_${report.installId}`,
    installId: report.installId,
    ...words,
    ownedAccounts: Number(counted.ownedAccounts) || 0,
    emailsSent: Number(counted.emailsSent) || 0,
    retentionDays: Number(counted.retentionDays) || 0,
    ...notesOf(before),
  };
}
