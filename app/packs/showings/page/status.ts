import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';
import { tableName } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { unpublishDay } from '../shared/showing-day.ts';

/** Sets how a day of showings stands; `closeZevir` also closes its page to new answers. */
export async function _sdSetStatus(id: string, status: string, closeZevir = false, pressed?: HTMLButtonElement): Promise<void> {
  const rest = atWork(pressed, 'Saving…');
  const answer = await ask(saveRecord, { type: tableName('showing_day'), record: { id: String(id), status }, existing: true });
  const closed = answer.ok && closeZevir ? await ask(unpublishDay, { id: String(id) }) : undefined;
  rest();
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not update the day', msg: answer.error });
  const msg =
    closed &&
    (closed.ok ? 'The Vozi Zevir is closed to new answers; what came in stays.' : `The Vozi Zevir is still open: ${closed.error}`);
  on.showToast({ kind: 'success', title: `Day ${status.toLowerCase()}`, msg });
  const state = on._entityDetailState;
  if (state?.id === id) state.record['status'] = status;
  await on._reRerenderPage();
}
