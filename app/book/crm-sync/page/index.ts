import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'crm',
  label: 'Migrate & sync',
  icon: 'link',
  open: async (place) => (await import('./card.ts')).openSyncCard(place),
});
