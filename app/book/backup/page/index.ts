import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'backup',
  label: 'Backups',
  also: 'restore undo recover save copy',
  icon: 'archive',
  open: async (place) => (await import('./card/index.ts')).openBackups(place),
});
