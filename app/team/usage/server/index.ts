import { provide, type ServerFeature } from '#core/server/feature.ts';
import { appVersion } from '#core/server/version.ts';
import { apiUsageRoutes } from './api-usage.ts';
import { ownerReports, syncSignupLeads, trackUsage, usageReports } from './door.ts';
import { makeTrackUsage } from './events.ts';
import { heartbeat, heartbeatRoutes, makeHeartbeat } from './heartbeat.ts';
import { makeOwnerReports } from './received.ts';
import { makeRegistration, registration } from './registration.ts';
import { isReportTarget, makeUsageReports } from './reports.ts';
import { makeSignupLeads } from './signup-leads.ts';

const minute = 60_000;

export const usage: ServerFeature = {
  services: [
    provide(usageReports, makeUsageReports),
    provide(heartbeat, makeHeartbeat),
    provide(registration, makeRegistration),
    provide(trackUsage, makeTrackUsage),
    provide(ownerReports, makeOwnerReports),
    provide(syncSignupLeads, makeSignupLeads),
  ],
  routes: [...apiUsageRoutes, ...heartbeatRoutes],
  tables: {
    unaudited: ['usage_report', 'usage_history', 'settled_signup'],
    indexed: { usage_report: ['installId'], usage_history: ['installId'] },
  },
  config: {
    secrets: ['usageUsers[].openaiKey', 'usageUsers[].anthropicKey', 'usageUsers[].googleKey'],
    mintedOnce: ['registeredAt'],
  },
  start(app) {
    app.after('the news that the app was started', minute, () => app.use(trackUsage)('start', { appVersion, platform: process.platform }));
    app.every('usage reports of other installs', 5 * minute, () => {
      if (!app.config.isLocked() && isReportTarget(app.loadConfig())) return app.use(ownerReports).collect();
    });
  },
};
