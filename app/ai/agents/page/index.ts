import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({
  key: 'qvl',
  label: 'Waiting on you',
  also: 'agents approvals',
  icon: 'check',
  tables: ['automation_pending', 'email_send', 'qvl_run', 'work_done'],
  open: (place) => on._qvlOpen(place),
});
