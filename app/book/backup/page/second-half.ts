import { wrap } from '#core/page/handlers.ts';
import { showFailedBackup } from './failed-notice.ts';
import { showStagedNotice } from './staged-notice.ts';

wrap('onEvent', 'backup', (before) => (event) => {
  before(event);
  if (event.type === 'restore_staged') void showStagedNotice();
  if (event.type === 'backup_tried') void showFailedBackup();
});
// The server that is back after a break may have completed the restore.
wrap('_zvDataChanged', 'backup', (before) => (tables = {}, by) => {
  before(tables, by);
  if ('*' in tables) void showStagedNotice();
});
void showStagedNotice();
