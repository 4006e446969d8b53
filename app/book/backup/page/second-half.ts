import { wrap } from '#core/page/handlers.ts';
import { showStagedNotice } from './staged-notice.ts';

wrap('onEvent', 'backup', (before) => (event) => {
  before(event);
  if (event.type === 'restore_staged') void showStagedNotice();
});
void showStagedNotice();
