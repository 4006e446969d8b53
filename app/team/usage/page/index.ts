import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'AI usage',
  icon: 'sparkle',
  open: async (place) => (await import('./api-usage-card.ts')).openApiUsage(place),
});
