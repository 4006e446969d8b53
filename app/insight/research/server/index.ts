import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerAuditedCompanies, auditedSites, makeSites } from './audited-companies.ts';
import { answerAudits, auditRun } from './audits.ts';

export const research: ServerFeature = {
  services: [provide(auditRun, () => ({ isRunning: false, isStopped: false })), provide(auditedSites, makeSites)],
  routes: [...answerAudits, answerAuditedCompanies],
  tables: { indexed: { psi_audit: ['companyId'] } },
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
