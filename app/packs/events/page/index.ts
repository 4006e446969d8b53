import { panel } from '#core/page/panels.ts';

panel({
  key: 'event-pages',
  label: 'Event pages',
  icon: 'globe',
  open: async (place) => (await import('./pages/list.ts')).openEventPages(place),
});
