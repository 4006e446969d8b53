import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerAuditedCompanies, auditedSites, auditRun, makeSites } from './audited-companies.ts';
import { answerAudits, auditAgain } from './audits.ts';

export const research: ServerFeature = {
  services: [provide(auditRun, () => ({ isRunning: false, isStopped: false, tried: new Set<string>() })), provide(auditedSites, makeSites)],
  routes: [...answerAudits, answerAuditedCompanies],
  tables: { indexed: { psi_audit: ['companyId'] } },
  wiping: { along: { company: ['psi_audit'] } },
  start(app) {
    const again = (): Promise<void> => auditAgain(app);
    // Many people close the app before six hours are over.
    app.after('old website audits', 15 * 60_000, again);
    app.every('old website audits', 6 * 3_600_000, again);
  },
  config: {
    secrets: ['psiApiKey'],
    defaults: (config) => ({
      psiBackend: config.psiBackend || 'api',
      psiApiKey: config.psiApiKey || process.env['PSI_API_KEY'] || '',
      psiAutoRefreshDays: typeof config.psiAutoRefreshDays === 'number' ? config.psiAutoRefreshDays : 0,
      psiConcurrency: config.psiConcurrency || 3,
    }),
  },
};
