import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { say } from '#core/page/form-lines.ts';
import { dismissToast, showToast, type ToastOptions } from '#core/page/toast.ts';
import { restorePending } from '../shared/routes.ts';

const id = 'restoreStaged';
const backAfterMs = 60_000;

/** What every toast that tells of a waiting restore has in common: there is one at a time, and closed, it comes back. */
export const whileStaged: Pick<ToastOptions, 'id' | 'persistent' | 'onDismiss'> = {
  id,
  persistent: true,
  onDismiss: () => setTimeout(showStagedNotice, backAfterMs),
};

function takeBack(): void {
  dismissToast(id);
  say('bkRestoreStatus', '');
}

/** Only a backup brings the records back, and an empty book doesn't say that it had any. */
function tellOfMissing(): void {
  showToast({
    id: 'bookMissing',
    kind: 'warning',
    title: 'Your records are missing',
    msg: 'The file that held them was gone when zovira started, so the book is empty. Restore your last backup to have them back.',
    persistent: true,
    actionLabel: 'Backups',
    onclickJs: call('_handleCmdNavigation', { page: 'config', tab: 'backup' }),
  });
}

/** Stands in every window while a restore waits for the next start, but for the one that was told of it as it began. */
export async function showStagedNotice(): Promise<void> {
  const answer = await ask(restorePending, {});
  if (!answer.ok) return;
  if (!answer.staged) {
    takeBack();
    return answer.missing ? tellOfMissing() : undefined;
  }
  dismissToast('bookMissing');
  if (document.getElementById(id)) return;
  showToast({
    ...whileStaged,
    kind: 'warning',
    title: 'A restore is waiting',
    msg: 'Quit zovira and start it again to complete it. Whatever you enter until then will not be in the restored book.',
  });
}
