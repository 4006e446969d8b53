import { expose, on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { _briefTodayGrid } from './morning/today-grid.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _briefTodayGrid: typeof _briefTodayGrid;
  }
}
expose({ _briefTodayGrid });

panel({
  key: 'brief',
  label: 'Morning brief',
  icon: 'sun',
  open: (place) => on.openBrief(place),
  tables: ['activity', 'opportunity', 'lead', 'contact', 'email_send'],
  refresh: () => on._briefRenderPage(),
});
panel({
  key: 'triage',
  label: 'Reply triage',
  icon: 'reply',
  open: (place) => on.openTriage(place),
  tables: ['email', 'email_send', 'company', 'contact'],
  refresh: () => on._triageRenderPage(),
});
panel({
  key: 'wrap',
  label: 'Session Wrap-up',
  icon: 'check',
  open: (place) => on.openWrap(place),
  tables: ['activity', 'opportunity'],
  refresh: () => on._wrapRenderPage(),
});
