import { panel } from '#core/page/panels.ts';
import { followed } from './summary/followed.ts';

panel({
  key: 'summary-pages',
  label: 'Summary pages',
  icon: 'grid',
  tables: followed,
  open: async (place) => (await import('./summary/pages.ts')).openSummaryPages(place),
  refresh: async (place, changed) => (await import('./summary/pages.ts')).refreshSummaryPages(place, changed),
});
