import { ask } from '#core/page/ask.ts';
import { showToast, type ToastOptions } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { markMessage } from '#mail/inbox/shared/routes.ts';

/** Says that a reply was settled, with a press that has it wait again; `shown` then draws the list that it left. */
export function _replySayDone(id: string, said: ToastOptions, shown: () => unknown): void {
  async function waitAgain(): Promise<void> {
    const answer = await ask(markMessage, { id, flag: 'noreply_off' });
    if (answer.ok) await shown();
    else showToast({ kind: 'error', title: 'Could not bring it back', msg: answer.error });
  }
  offerUndo({ kind: 'success', ...said }, waitAgain, 'reply-done');
}
