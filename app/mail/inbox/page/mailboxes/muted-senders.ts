import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, row, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import type { MutedSender } from '#mail/mailbox/shared/config.ts';
import { mutedSenders, unmuteSender } from '../../shared/senders.ts';

/** Fills the card of muted senders, where it is open. */
export async function _loadMutedSenders(): Promise<void> {
  if (!document.getElementById('cfgMutedList')) return;
  const answer = await ask(mutedSenders, {});
  const one = ({ email, mutedAt }: MutedSender): Html =>
    row({
      title: email,
      detail: _cfDayOf(mutedAt),
      actions: button({ label: 'Unmute', small: true, press: call('_unmuteSender', email) }),
    });
  if (!answer.ok)
    return drawInto('cfgMutedList', empty({ text: 'Could not load.', alert: true, action: tryAgain(call('_loadMutedSenders')) }));
  drawInto('cfgMutedList', answer.muted.length ? html`${answer.muted.map(one)}` : empty({ text: 'No muted senders.' }));
}

export async function _unmuteSender(email: string): Promise<void> {
  const answer = await ask(unmuteSender, { email });
  if (answer.ok) showToast({ kind: 'success', title: `Unmuted ${email}`, msg: `${counted(answer.shown, 'message')} restored.` });
  else showToast({ kind: 'error', title: `${email} is still muted`, msg: answer.error });
  await _loadMutedSenders();
}

export function _mutedOpen(place: HTMLElement): Promise<void> {
  place.innerHTML = card({ title: 'Muted senders', body: html`<div id="cfgMutedList"></div>` }).text;
  return _loadMutedSenders();
}
