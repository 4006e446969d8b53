import { panel } from '#core/page/panels.ts';

panel({
  key: 'widgets',
  label: 'Widgets',
  icon: 'puzzle',
  open: async (place) => (await import('./widgets/screen.ts')).openWidgets(place),
});
