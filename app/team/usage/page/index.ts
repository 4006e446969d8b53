import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'AI usage',
  icon: 'sparkle',
  open: async (place) => (await import('./api-usage-card.ts')).openApiUsage(place),
});
settingsCard({
  tab: 'system',
  label: 'Usage report',
  icon: 'chart',
  open: async (place) => (await import('./report-card.ts')).openUsageReport(place),
});
addEventListener('load', () => requestIdleCallback(async () => (await import('./telling.ts')).startTelling(), { timeout: 5000 }));
