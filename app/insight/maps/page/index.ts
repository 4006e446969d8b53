import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({
  key: 'geomap',
  label: 'Mapper',
  icon: 'map',
  tables: ['company', 'partner', 'contact', 'lead', 'opportunity', 'marketing_event', 'on_market', 'property', 'contract'],
  open: async () => (await import('./mapper/mapper.ts')).openMapper(),
  refresh: async () => (await import('./mapper/mapper.ts')).refreshMapper(),
});

settingsCard({
  tab: 'integrations',
  sub: 'advanced',
  label: 'Apple Maps key',
  icon: 'map',
  open: async (place) => (await import('./apple/key-card.ts')).openKeyCard(place),
});
