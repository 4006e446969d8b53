import { expose } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { loadSummary, openHome, refreshHome } from './home.ts';
import * as sideWidths from './side-widths.ts';
import './home.css';

type Own = typeof sideWidths & { loadSummary: typeof loadSummary };
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ ...sideWidths, loadSummary });

panel({
  key: 'summary',
  label: 'Dashboard',
  icon: 'dashboard',
  early: true,
  open: openHome,
  tables: ['activity', 'company', 'contact', 'lead', 'opportunity', 'scheduled_email', 'email', 'home_cards'],
  refresh: refreshHome,
});
panel({
  key: 'home',
  label: 'Home',
  icon: 'home',
  // It stands in for the dashboard while the personal side shows.
  within: () => 'summary',
  open: async (place) => (await import('./life.ts')).openLifeHome(place),
  tables: ['company'],
});
