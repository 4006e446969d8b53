import { setTimeout } from 'node:timers/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { behindTheScenes } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { appVersion } from '#core/server/version.ts';
import type { Config } from '#core/shared/config.ts';
import { installIdentity } from '#frame/security/server/door.ts';
import { transport } from '#team/sharing/server/door.ts';
import { bumpStats, pushUsageNow, usageHeartbeat, usageSummary } from '../shared/heartbeat.ts';
import type { BootError, UsageReport } from '../shared/usage-report.ts';
import { ownerReports, teamStats, usageReports } from './door.ts';
import { isReportTarget } from './reports.ts';
import { registration } from './registration.ts';

/** Windows that open together share one report. */
const togetherMs = 500;
/** A window tells its failed steps every half hour, so one that was told longer ago is gone. */
const toldMs = 35 * 60_000;
const mostErrors = 8;

type Beat = { ok: true; partial?: true; error?: string };
export const heartbeat: Service<(bootErrors: BootError[]) => Promise<Beat>> = service('the usage heartbeat');

/** The configuration, once this install has an id and knows since when it is used. */
async function registered(app: App): Promise<Config> {
  await app.use(installIdentity)._ensureInstallId();
  if (app.loadConfig().registeredAt) return app.loadConfig();
  return app.saveConfig((now) => ({ registeredAt: now.registeredAt || new Date(app.now()).toISOString() }));
}

export function makeHeartbeat(app: App): (bootErrors: BootError[]) => Promise<Beat> {
  const errors = new Map<string, BootError & { at: number }>();
  let next: Promise<Beat> | undefined;

  function bootErrors(): BootError[] {
    for (const [key, { at }] of errors) if (app.now() - at > toldMs) errors.delete(key);
    return [...errors.values()].slice(0, mostErrors).map(({ step, error }) => ({ step, error }));
  }

  async function beat(): Promise<Beat> {
    await setTimeout(togetherMs);
    next = undefined;
    await registered(app);
    // The fleet's addresses come with it, so it is read again even where they are known.
    await app.use(transport)._ensurePlatformConfig(true);
    const config = app.loadConfig();
    const { installId = '', userEmail = '' } = config;
    const reports = app.use(usageReports);
    const report = await reports.computeUsage(config).catch((error: unknown): UsageReport => {
      const lastActive = new Date(app.now()).toISOString();
      return { installId, appVersion, lastActive, partial: true, computeError: reasonOf(error) };
    });
    report.bootErrors = bootErrors();
    if (isReportTarget(config)) await app.use(ownerReports).receive(report, { installId, email: userEmail });
    else await reports.pushUsageReport(report, config);
    await app.use(registration).tell(config);
    await app
      .use(teamStats)
      .pushTeamStats()
      .catch((error: unknown) => app.log(`[usage] the team scorecard did not go out: ${reasonOf(error)}`));
    return { ok: true, ...(report.partial && { partial: true, error: report.computeError }) };
  }

  return (told) => {
    for (const { step, error } of told) errors.set(`${step}|${error}`, { step, error, at: app.now() });
    return (next ??= behindTheScenes(beat));
  };
}

const bootErrors = z
  .array(z.object({ step: z.string().transform((text) => text.slice(0, 100)), error: z.string().transform((text) => text.slice(0, 200)) }))
  .max(mostErrors);
/** More than a minute's flush can hold is no meter's figure. */
const whole = z.number().int().min(0).max(100_000);

export const heartbeatRoutes: Answered[] = [
  answer(usageHeartbeat, { bootErrors }, ({ bootErrors }, app) => app.use(heartbeat)(bootErrors)),
  answer(bumpStats, { clicks: whole, minutes: whole, miles: z.number().min(0).max(10_000) }, async ({ clicks, minutes, miles }, app) => {
    await app.saveConfig(({ statClicks = 0, statMinutes = 0, statMiles = 0 }) => ({
      ...(clicks && { statClicks: statClicks + clicks }),
      ...(minutes && { statMinutes: statMinutes + minutes }),
      ...(miles && { statMiles: Math.round((statMiles + miles) * 1000) / 1000 }),
    }));
    return { ok: true };
  }),
  answer(pushUsageNow, {}, async (_, app) => {
    const reports = app.use(usageReports);
    try {
      const config = await registered(app);
      const report = await reports.computeUsage(config);
      if (isReportTarget(config)) return { ok: true, sent: false, last: undefined, error: 'this is the install that all others report to' };
      const sent = await reports.pushUsageReport(report, config);
      return { ok: true, sent, last: reports.lastPush() };
    } catch (error) {
      return { ok: false, sent: false, last: reports.lastPush(), error: reasonOf(error) };
    }
  }),
  answer(usageSummary, {}, async (_, app) => {
    const reports = app.use(usageReports);
    return { ok: true, report: await reports.computeUsage(await registered(app)), last: reports.lastPush() };
  }),
];
