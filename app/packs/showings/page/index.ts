import { panel } from '#core/page/panels.ts';
import { leftPage } from './left-page.ts';

panel({
  key: 'showing-day',
  label: 'Showing day',
  icon: 'home',
  within: () => leftPage.key,
  open: async (place) => (await import('./flow/index.ts')).openSheet(place),
  tables: ['showing_day', 'showing', 'on_market'],
  refresh: async () => (await import('./flow/index.ts')).refreshDay(),
});
