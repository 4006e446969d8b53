// The Privacy page brings the same by itself when it is opened first.
import './screens.ts';
import { call, on, wrap } from '#core/page/handlers.ts';

wrap('onEvent', 'privacy', (before) => (event) => {
  before(event);
  if (event.type !== 'person_left') return;
  on.showToast({
    id: 'personLeft',
    persistent: true,
    title: 'A colleague erased somebody on request',
    msg: 'Your own mail or notes still name them.',
    actionLabel: 'See who',
    onclickJs: call('goPanel', 'privacy'),
  });
});
