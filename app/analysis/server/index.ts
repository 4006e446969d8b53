import type { ServerFeature } from '#core/server/feature.ts';

export const analysis: ServerFeature = {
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
