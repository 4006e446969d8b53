import { ask } from '#core/page/ask.ts';
import { showToast, type ToastOptions } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { markMessage } from '#mail/inbox/shared/routes.ts';

/** Says that replies were settled, with a press that has them wait again; `shown` then draws the list that they left. */
export function _replySayDone(ids: string | readonly string[], said: ToastOptions, shown: () => unknown): void {
  async function waitAgain(): Promise<void> {
    let why = '';
    for (const id of [ids].flat()) {
      const answer = await ask(markMessage, { id, flag: 'noreply_off' });
      if (!answer.ok) why = answer.error;
    }
    if (why) showToast({ kind: 'error', title: 'Could not bring it back', msg: why });
    await shown();
  }
  offerUndo({ kind: 'success', ...said }, waitAgain, 'reply-done');
}
