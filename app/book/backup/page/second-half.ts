import { wrap } from '#core/page/handlers.ts';
import { showStagedNotice } from './staged-notice.ts';

wrap('onEvent', 'backup', (before) => (event) => {
  before(event);
  if (event.type === 'restore_staged') void showStagedNotice();
});
// The server that is back after a break may have completed the restore.
wrap('_zvDataChanged', 'backup', (before) => (tables = {}, by) => {
  before(tables, by);
  if ('*' in tables) void showStagedNotice();
});
void showStagedNotice();
