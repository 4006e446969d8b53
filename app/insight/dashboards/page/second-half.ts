import { expose, on, wrap } from '#core/page/handlers.ts';
import { shownPanel, touches } from '#core/page/panels.ts';
import './slots/slots.css';
import './summary/summary.css';
import * as handlers from './handlers.ts';
import { refreshSuggestions } from './slots/lists.ts';
import { refreshSlots } from './slots/slot.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

wrap('_zvSuggestRefreshAll', 'dashboard slots', (before) => async () => {
  await before();
  refreshSuggestions();
});
// The chat, or another window, may have filled a slot, or changed what one shows.
wrap('_zvDataApply', 'dashboard slots', (before) => (changed) => {
  before(changed);
  if (shownPanel() !== 'summary') return;
  if (touches(changed, ['entity_def'])) void on._dashLoadSlots();
  else refreshSlots(changed);
});
