// Offers to put the meetings on the timeline that nobody logged.
import { nearDay } from '#book/records/shared/near-day.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, empty, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { logMeetings, unloggedMeetings } from '../../shared/rating-routes.ts';

const from = { logged: '', note: 'from a note', transcript: 'recorded', detected: 'detected', document: 'from a document' };

export async function _zvMeetBackfillOpen(companyId: string): Promise<void> {
  const answer = await ask(unloggedMeetings, { companyId });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The meetings could not be read', msg: answer.error });
  const lines = answer.meetings.map(({ at, kind, label }) =>
    checkbox({ label: `${nearDay(at)} · ${label} (${from[kind]})`, checked: true, more: { value: at } }),
  );
  openDialog({
    title: 'Meetings that nobody logged',
    width: 560,
    body: html`${lines.length ? lines : empty({ text: 'Every meeting is on the timeline' })}`,
    actions: html`${button({ label: 'Cancel', press: call('_dialogClose', element) })}
      ${lines.length > 0 && button({ label: 'Log them', kind: 'primary', press: call('_dealMeetingsLog', companyId, element) })}`,
  });
}

export async function _dealMeetingsLog(companyId: string, pressed: Element): Promise<void> {
  const chosen = [...(pressed.closest('dialog')?.querySelectorAll<HTMLInputElement>('input:checked') ?? [])];
  const answer = await ask(logMeetings, { companyId, at: chosen.map(({ value }) => value) });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Nothing was logged', msg: answer.error });
  on._dialogClose(pressed);
  showToast({ kind: 'success', title: `${counted(answer.logged, 'meeting')} logged` });
  if (on._entityDetailState) await on._entityDetailRefresh();
}
