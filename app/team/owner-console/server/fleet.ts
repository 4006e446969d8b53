import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { transport } from '#team/sharing/server/door.ts';
import { ownerReports, syncSignupLeads } from '#team/usage/server/door.ts';
import { windowOf } from '#team/usage/shared/trend-like.ts';
import { metrics, notesOf, USAGE_METRICS } from '#team/usage/shared/usage-report.ts';
import {
  ownerInstall,
  ownerNetwork,
  ownerUsage,
  removeInstall,
  restoreInstall,
  usageTrend,
  type OwnerUsage,
  type Removed,
} from '../shared/owner-routes.ts';
import { installRow, network, signupRoster, type InstallRow, type LastPull } from '../shared/rosters.ts';
import { fleetDays, snapshotsOf } from './history.ts';
import { ownerAnswer } from './secret.ts';

const dayMs = 86_400_000;
const installId = z.string().trim().min(1).max(100);

/** Installs report from everywhere, so the days of the history are those of universal time. */
function daysBack({ now }: App, days: number): string {
  return new Date(now() - days * dayMs).toISOString().slice(0, 10);
}

const hints: readonly [RegExp, string][] = [
  [/others report to/, 'Enter the ID of this install under System, as the install that reports go to. It stands in Settings → My Info.'],
  [/secret/i, 'The secret that you typed here must be the one that the cloud was started with. Change it under System.'],
  [/did not answer|can’t be read/i, 'Check the internet connection, and the address of the transport function under System.'],
];
function pullOf(last: LastPull | undefined): LastPull | undefined {
  const hint = last?.error && hints.find(([of]) => of.test(last.error ?? ''))?.[1];
  return last && { ...last, ...(hint && { hint }) };
}

async function usageOf(app: App, ownerSecret: string): Promise<OwnerUsage> {
  const { store } = app;
  const owner = app.use(ownerReports);
  // The card of the sign-ups makes the leads, and tells how many.
  const listed = app.use(syncSignupLeads)(app.loadConfig(), ownerSecret, true);
  await owner.collect();
  await owner._backfillLastUsed();
  await owner._upsertCustomers();
  const { ok, signups, error = '' } = await listed;

  const reports = (await store.find('usage_report')).filter((report) => report.installId);
  const removed = await store.find('removed_install');
  const when = { now: app.now(), week: daysBack(app, 7), month: daysBack(app, 30) };
  const before = await snapshotsOf(
    app,
    reports.map((report) => report.installId),
    [when.week, when.month],
  );
  const days = new Map([...before].map(([id, own]) => [id, own.days]));
  const reporting = new Set(reports.map((report) => report.installId.toLowerCase()));
  const gone = new Set(removed.map(({ id }) => id));
  const { roster, pending, tombstoned } = signupRoster(signups, reporting, gone);
  const failed = {
    ...roster,
    ok: false as const,
    reason: error ? 'the sign-ups could not be read' : 'no transport function is set',
    error,
  };
  // A removed install that no sign-up names has its way back too.
  const named = new Set(tombstoned.map((row) => row.installId.toLowerCase()));
  const others = removed
    .filter(({ id }) => !named.has(id))
    .map(({ name, company, email, installId: own }) => ({ installId: own, email, name, company, verifiedAt: '' }));
  const installs: InstallRow[] = [];
  await eachInSteps(reports, (report) => installs.push(installRow(report, before.get(report.installId)!, when)));
  return {
    ok: true,
    reports,
    installs,
    windows: { wow: windowOf(reports, days, when.week, metrics), mom: windowOf(reports, days, when.month, metrics) },
    labels: USAGE_METRICS,
    usagePull: pullOf(owner.lastCollected()),
    signupRoster: ok ? roster : failed,
    pendingSignups: pending,
    tombstoned: [...tombstoned, ...others],
  };
}

async function removeRows(app: App, id: string): Promise<Pick<Removed, 'usageReports' | 'customers'>> {
  const { store } = app;
  const count = async (table: 'usage_report' | 'usage_history' | 'customer'): Promise<number> => {
    const rows = await store.find(table, { installId: id });
    for (const row of rows) {
      await store.remove(table, row.id);
      await pause();
    }
    return rows.length;
  };
  await count('usage_history');
  return { usageReports: await count('usage_report'), customers: await count('customer') };
}

/** Takes an install off the owner's network; the app on it goes on working. */
async function remove(app: App, id: string, emailKey: string | undefined, ownerSecret: string): Promise<Removed> {
  const [customer] = await app.store.find('customer', { installId: id });
  const [report = customer] = await app.store.find('usage_report', { installId: id });
  // One that was removed before is known from then alone.
  const before = app.store.get('removed_install', id.toLowerCase());
  const { name = '', company = '', email = emailKey ?? '' } = report ?? before ?? {};
  const notes = customer ? notesOf(customer) : before?.notes;
  // First, so that a report on its way does not bring it back.
  await app.store.put('removed_install', { id: id.toLowerCase(), installId: id, name, company, email, ...(notes && { notes }) });
  const rows = await removeRows(app, id);
  try {
    const asked = { ownerSecret, removed: id, ...(emailKey && { emailKey }) };
    const { records = 0 } = await app
      .use(transport)
      .ask<{ records?: number }>('Remove an install from the owner’s network', 'installRemove', asked);
    return { ...rows, transportRecords: records, errors: [], cloud: { ok: true } };
  } catch (error) {
    const reason = reasonOf(error);
    return { ...rows, transportRecords: 0, errors: [`the cloud kept its side: ${reason}`], cloud: { ok: false, error: reason } };
  }
}

/** Lifts the tombstone: the customer stands in the list at once, and the install with its next heartbeat. */
async function restore(app: App, id: string, ownerSecret: string): Promise<boolean> {
  const removed = app.store.get('removed_install', id.toLowerCase());
  if (!removed) return false;
  const { installId, name, company, email, notes } = removed;
  const untold = { phone: '', appVersion: '', registeredAt: '', lastActive: '', ownedAccounts: 0, emailsSent: 0, retentionDays: 0 };
  if (notes) await app.store.put('customer', { id: `cust_${installId}`, installId, name, company, email, ...untold, ...notes });
  await app.store.remove('removed_install', removed.id);
  // Without it only the sign-up stays away, until its address is verified again.
  await app
    .use(transport)
    .ask('Put an install back on the owner’s network', 'installRestore', { ownerSecret, restored: installId })
    .catch((error: unknown) => app.log(`[owner] the cloud did not hear that ${installId} is back: ${reasonOf(error)}`));
  return true;
}

export const fleetRoutes: Answered[] = [
  ownerAnswer(ownerUsage, {}, (_, app, ownerSecret) => usageOf(app, ownerSecret)),
  ownerAnswer(ownerNetwork, {}, async (_, { store }) => ({ ok: true, roots: network(await store.find('usage_report')) })),
  ownerAnswer(ownerInstall, { installId }, async ({ installId: id }, app) => {
    const [report] = await app.store.find('usage_report', { installId: id });
    if (!report) return refuse(404, 'this install has sent no report yet');
    const week = daysBack(app, 7);
    const days = new Map([...(await snapshotsOf(app, [id], [week]))].map(([own, found]) => [own, found.days]));
    return { ok: true, ...report, changes: windowOf([report], days, week, metrics).metrics };
  }),
  ownerAnswer(usageTrend, {}, async (_, app) => {
    const past = await app.use(fleetDays)(daysBack(app, 0));
    return { ok: true, series: past.points(await app.store.find('usage_report')), metrics, labels: USAGE_METRICS };
  }),
  ownerAnswer(
    removeInstall,
    { installId, emailKey: z.string().max(320).optional() },
    async ({ installId: id, emailKey }, app, ownerSecret) => ({
      ok: true,
      removed: await remove(app, id, emailKey, ownerSecret),
    }),
  ),
  ownerAnswer(restoreInstall, { installId }, async ({ installId: id }, app, ownerSecret) => {
    const untombstoned = await restore(app, id, ownerSecret);
    await app.use(ownerReports).collect();
    return { ok: true, untombstoned, synced: (await app.store.find('usage_report', { installId: id })).length };
  }),
];
