import { expose, wrap } from '#core/page/handlers.ts';
import { followPages, shownPanel, touches } from '#core/page/panels.ts';
import { drawAccounts } from './accounts/list.ts';
import * as handlers from './handlers.ts';
import './shares-card.ts';
import './sharing.css';
import { _chatUnreadRoomCount } from './view/chat-badge.ts';
import { refreshOpenRoom } from './view/load.ts';
import './view/view.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** Absent until the second half of the page has come. */
    _chatUnreadRoomCount?: () => number;
  }
}
expose(handlers);
// The menus need the count at once or not at all, so it is not among the names that are announced before they are loaded.
expose({ _chatUnreadRoomCount });

wrap('_zvDataApply', 'shares', (before) => (changed) => {
  before(changed);
  if (!touches(changed, ['shared_update', 'shared_room', 'shared_with_me', 'zone_share'])) return;
  void handlers.refreshShareStatus();
  if (touches(changed, ['shared_room'])) void refreshOpenRoom();
  if (['shared', 'shared-accounts'].includes(shownPanel()))
    void Promise.all([drawAccounts(), handlers.loadSharesInbox(), handlers.loadSharedFeed()]);
});
wrap('onEvent', 'shares', (before) => (event) => {
  if (event.type === 'new_version') void handlers.refreshShareStatus();
  before(event);
});
// The home page draws its mark when it is first opened.
followPages(() => requestAnimationFrame(handlers._heroLogoSignal));
void handlers.refreshShareStatus();
