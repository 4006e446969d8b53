// The Privacy page brings the same by itself when it is opened first.
import './screens.ts';
import { call, on, wrap } from '#core/page/handlers.ts';

wrap('onEvent', 'privacy', (before) => (event) => {
  before(event);
  if (event.type !== 'person_erased') return;
  on._pruneRecentlyViewed(event.was, event.id);
  if (!event.isLeft) return;
  on.showToast({
    id: 'personLeft',
    duration: 60_000,
    title: 'Somebody was erased on request',
    msg: 'Mail or notes on this computer still name them.',
    actionLabel: 'See who',
    onclickJs: call('goPanel', 'privacy'),
  });
});
