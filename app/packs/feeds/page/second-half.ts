import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'crm',
  label: 'MLS feeds',
  icon: 'home',
  open: async (place) => (await import('./feeds-card.ts')).openFeeds(place),
});
