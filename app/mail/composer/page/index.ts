import { settingsCard } from '#core/page/settings-cards.ts';
import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import './state.ts';

panel({ key: 'lists', label: 'Lists', icon: 'list', tables: ['list'], open: () => on._listsPanelLoad() });
settingsCard({
  tab: 'me',
  label: 'Email signature',
  also: 'footer logo',
  first: true,
  icon: 'pencil',
  open: async (place) => (await import('./signature/card.ts')).openSignature(place),
});
