import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'team',
  label: 'Shared records',
  icon: 'users',
  open: async (place) => (await import('./settings/card.ts')).openSharedRecords(place),
});
