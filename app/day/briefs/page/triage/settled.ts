import { ask } from '#core/page/ask.ts';
import { showToast, type ToastOptions } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { markMessage } from '#mail/inbox/shared/routes.ts';
import { allowSender, snoozeReply, type OptedOut } from '../../shared/reply-triage.ts';

/** Takes something back for each reply, says why one can't be, and draws the list that they left. */
async function bringBack(
  ids: readonly string[],
  back: (id: string) => Promise<{ ok: boolean; error?: string }>,
  shown: () => unknown,
): Promise<void> {
  let why = '';
  for (const id of ids) {
    const answer = await back(id);
    if (!answer.ok) why = answer.error ?? '';
  }
  if (why) showToast({ kind: 'error', title: 'Could not bring it back', msg: why });
  await shown();
}

/** Says that replies were settled, with a press that has them wait again; `shown` then draws the list that they left. */
export function _replySayDone(ids: string | readonly string[], said: ToastOptions, shown: () => unknown): void {
  const waitAgain = (id: string) => ask(markMessage, { id, flag: 'noreply_off' });
  offerUndo({ kind: 'success', ...said }, () => bringBack([ids].flat(), waitAgain, shown), 'reply-done');
}

export function _replySaySnoozed(id: string, said: ToastOptions, shown: () => unknown): void {
  const wake = () => ask(snoozeReply, { action: 'snooze', id, days: 0 });
  offerUndo({ kind: 'success', ...said }, () => bringBack([id], wake, shown), 'reply-snoozed');
}

export function _replySayOptedOut(id: string, optedOut: OptedOut[], shown: () => unknown, who = ''): void {
  const cancelled = optedOut.reduce((sum, one) => sum + one.cancelled, 0);
  const mails = counted(cancelled, 'scheduled email');
  async function allow(): Promise<{ ok: boolean; error?: string }> {
    const answer = await ask(allowSender, { id, optedOut });
    if (answer.ok && cancelled) showToast({ kind: 'info', title: 'They can be written to again', msg: `${mails} stayed cancelled.` });
    return answer;
  }
  const said = { kind: 'success', title: 'Opted out', msg: [who, cancelled && `${mails} cancelled`].filter(Boolean).join(' · ') } as const;
  offerUndo(said, () => bringBack([id], allow, shown), 'reply-opted-out');
}
