import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({
  key: 'shared-accounts',
  label: 'Shares',
  also: 'zones',
  icon: 'share',
  // A page that was taken down offline closes with its retry.
  tables: ['prospect_room', 'retry'],
  open: () => on.loadSharesPage(),
  refresh: () => on._zvSharesRefresh(),
});
