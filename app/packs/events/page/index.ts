import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({
  key: 'event-pages',
  label: 'Event pages',
  icon: 'globe',
  open: async (place) => (await import('./pages/list.ts')).openEventPages(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'advanced',
  label: 'Your website',
  icon: 'globe',
  open: async (place) => (await import('./web/panels.ts')).openWebPanels(place),
});
