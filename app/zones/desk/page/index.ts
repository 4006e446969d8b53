import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({
  key: 'shared-accounts',
  label: 'Shares',
  also: 'zones',
  icon: 'share',
  tables: ['prospect_room'],
  open: () => on.loadSharesPage(),
  refresh: () => on._zvSharesRefresh(),
});
