import type { App } from '#core/server/app.ts';
import { memoUsage } from '#core/server/perf/memo-usage.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { appVersion } from '#core/server/version.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { transport } from '#team/sharing/server/door.ts';
import { _transportActive, _transportMode, _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import { _telemetryOn } from '../shared/config.ts';
import type { PushOutcome } from '../shared/heartbeat.ts';
import type { UsageReport } from '../shared/usage-report.ts';
import { countedTables, makeCount, packsOf } from './count.ts';
import type { UsageReports } from './door.ts';

const dayMs = 86_400_000;

/** The install that reports and registrations are addressed to; empty until it is known. */
export function reportTarget({ ownerReportId = '' }: Config): string {
  return ownerReportId.trim().toLowerCase();
}
export function isReportTarget(config: Config): boolean {
  return reportTarget(config) !== '' && reportTarget(config) === config.installId?.toLowerCase();
}

/** Only these keys count for the kept report: the meters of the windows change the configuration each minute. */
function personOf(config: Config): Config {
  const { installId, userEmail, companyName, orgName, userPhone, registeredAt, referredBy, statPackReads } = config;
  return { installId, userEmail, userName: ownName(config), companyName, orgName, userPhone, registeredAt, referredBy, statPackReads };
}

export function makeUsageReports(app: App): UsageReports {
  const count = makeCount(app);
  const describe = async (config: Config): Promise<UsageReport> => ({
    installId: config.installId ?? '',
    email: config.userEmail ?? '',
    name: config.userName ?? '',
    company: config.companyName || config.orgName || '',
    phone: config.userPhone ?? '',
    appVersion,
    registeredAt: config.registeredAt ?? '',
    referredBy: config.referredBy ?? '',
    lastActive: '',
    ...(await count()),
  });
  const extra = (): string => JSON.stringify(Object.entries(packsOf(app).loaded));
  const described = memoUsage(describe, { db: app.store, tables: countedTables, extra });
  let last: PushOutcome | undefined;

  async function send(report: UsageReport, config: Config): Promise<Omit<PushOutcome, 'at'> | undefined> {
    if (!_telemetryOn(config)) return { ok: false, skipped: 'telemetry is off on this install' };
    if (!_transportActive(config)) return { ok: false, skipped: 'no transport is configured, so there is nowhere to send it' };
    let target = reportTarget(config);
    if (!target) {
      await app.use(transport)._ensurePlatformConfig(true);
      target = reportTarget(app.loadConfig());
    }
    const unknown = 'no owner install id to report to yet — the platform config has not been read on this install';
    if (!target) return { ok: false, skipped: unknown };
    const { installId } = report;
    if (installId.toLowerCase() === target) return undefined;
    const via = _transportProxyUrl(config) ? 'platform proxy' : _transportMode(config) || 'hub';
    try {
      const record = { kind: 'usage_report', id: `usage_${installId}`, toEmail: target, installId, payload: report };
      const { waiting } = await app.use(transport).shareHubPush(record);
      const keyless = 'the install that it goes to has no key on the cloud yet, so it waits here';
      return waiting ? { ok: false, via, target, skipped: keyless } : { ok: true, via, target };
    } catch (error) {
      app.log(`[usage] push FAILED: ${reasonOf(error)}`);
      return { ok: false, via, target, error: reasonOf(error).slice(0, 300) };
    }
  }

  return {
    lastPush: () => last,
    async computeUsage(config) {
      const report = await described(personOf(config));
      const { registeredAt = '', statClicks = 0, statMinutes = 0, statMiles = 0 } = config;
      const days = Math.floor((app.now() - Date.parse(registeredAt)) / dayMs);
      return {
        ...report,
        retentionDays: Math.max(0, days || 0),
        clicks: statClicks,
        minutes: statMinutes,
        miles: Math.round(statMiles),
        lastActive: new Date(app.now()).toISOString(),
      };
    },
    async pushUsageReport(report, config) {
      const outcome =
        report && (await send(report, config).catch((error: unknown) => ({ ok: false, error: reasonOf(error).slice(0, 300) })));
      if (outcome) last = { ...outcome, at: new Date(app.now()).toISOString() };
      return outcome?.ok ?? false;
    },
  };
}
