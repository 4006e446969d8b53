import { ask } from '#core/page/ask.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { restorePending } from '../shared/routes.ts';

const id = 'restoreStaged';
const backAfterMs = 60_000;

/** Stands in every window while a restore waits for the next start; closed, it comes back. */
export async function showStagedNotice(): Promise<void> {
  const answer = await ask(restorePending, {});
  if (!answer.ok) return;
  if (!answer.staged) return dismissToast(id);
  showToast({
    id,
    kind: 'warning',
    persistent: true,
    title: 'A restore is waiting',
    msg: 'Quit zovira and start it again to complete it. Whatever you enter until then will not be in the restored book.',
    onDismiss: () => setTimeout(showStagedNotice, backAfterMs),
  });
}
