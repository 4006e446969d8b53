// What the user does with an event's own people and guests, on its page: roles, costs, mails to the hosts, attendance.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import { sumsInWords } from '#book/documents/shared/receipt.ts';
import {
  addCost,
  checkinInvite,
  eventSummary,
  hostBrief,
  sendSummaryNow,
  setTeamRole,
  shareFeedback,
} from '../../shared/evening/routes.ts';
import { sendKickoff } from '../../shared/kickoff.ts';
import { summaryTo } from '../../shared/new-event.ts';
import { eventAttendees, markAttendance } from '../../shared/routes.ts';
import { drawAgain, readAgain } from '../card/open-page.ts';

type Button = HTMLButtonElement;
const openId = (): string => on._entityDetailState?.id ?? '';
const hosts = (count: number): string => `${count} host${count === 1 ? '' : 's'}`;
const missed = (failed: readonly string[]): string => (failed.length ? ` · failed: ${failed.length}` : '');
const fail = (title: string, { error }: Refused): void => void on.showToast({ kind: 'error', title, msg: error });
const dollars = (amount: number): string => `$${amount.toFixed(2)}`;

async function sending<Sent, Answer extends { ok: true }>(
  pressed: Button,
  route: Route<Sent, Answer>,
  sent: Sent,
): Promise<Answer | Refused> {
  const rest = atWork(pressed, 'Sending…');
  const answer = await ask(route, sent);
  rest();
  return answer;
}

export function _epCostForm(recId: string): void {
  const place = document.getElementById(`epCostAdd_${recId}`);
  if (!place) return;
  place.innerHTML = html`<form class="event-cost" onsubmit="${call('_epCostSave', recId, event)}">
    ${field({ label: 'What (venue, catering…)', more: { id: `epCostWhat_${recId}`, maxlength: 80 } })}
    ${field({ label: 'Amount', more: { id: `epCostAmount_${recId}`, inputmode: 'decimal' } })}
    ${button({ label: 'Add', small: true, kind: 'primary', more: { type: 'submit' } })}
    ${button({ label: 'cancel', small: true, press: call('_entityDetailRefresh') })}
  </form>`.text;
  document.getElementById(`epCostWhat_${recId}`)?.focus();
}

export async function _epCostSave(recId: string, submit?: Event): Promise<void> {
  submit?.preventDefault();
  const add = document.querySelector<Button>(`#${CSS.escape(`epCostAdd_${recId}`)} [type=submit]`);
  if (add?.disabled) return;
  const rest = atWork(add, 'Adding…');
  const typed = (id: string): string => document.querySelector<HTMLInputElement>(`#${CSS.escape(`${id}_${recId}`)}`)?.value ?? '';
  const answer = await ask(addCost, { recordId: recId, what: typed('epCostWhat'), amount: typed('epCostAmount') });
  rest();
  if (!answer.ok) return fail('Not added', answer);
  const { amount, currency, total, sums } = answer;
  const added = currency === 'USD' ? dollars(amount) : sumsInWords({ [currency]: amount });
  const now = Object.keys(sums).some((one) => one !== 'USD') ? sumsInWords(sums) : dollars(total);
  on.showToast({ kind: 'success', title: 'Cost added', msg: `${added} — the event now costs ${now}.` });
  await readAgain();
}

export async function _epTeamRole(recId: string, personId: string, role: string): Promise<void> {
  const answer = await ask(setTeamRole, { recordId: recId, personId, role });
  if (!answer.ok) return fail('Role not saved', answer);
  await readAgain();
}

export async function _epCheckinInvite(pressed: Button): Promise<void> {
  const line = 'The link lets them mark attendance, rate people and add notes on their phone during the event.';
  if (!(await on.showConfirm('Email every host their own check-in link?', [line], 'Send'))) return;
  const answer = await sending(pressed, checkinInvite, { recordId: openId() });
  if (!answer.ok) return fail('Could not send', answer);
  const { sent, hosts: all, failed } = answer;
  on.showToast({
    kind: 'success',
    title: 'Check-in links sent',
    msg: `${sent} of ${hosts(all)}${failed > 0 ? ` · ${failed} failed` : ''}.`,
  });
}

export async function _epHostBrief(pressed: Button): Promise<void> {
  const line =
    'It includes who’s registered, the venue with a map link, the event details, and a reminder to use their check-in link on the night.';
  if (!(await on.showConfirm('Email every host the event brief?', [line], 'Send'))) return;
  const answer = await sending(pressed, hostBrief, { recordId: openId() });
  if (!answer.ok) return fail('Could not send', answer);
  const { sent, hosts: names, failed } = answer;
  on.showToast({ kind: 'success', title: 'Host brief sent', msg: `${hosts(sent)}: ${names.join(', ')}${missed(failed)}` });
}

export async function _epFeedbackShare(recId: string, pressed: Button): Promise<void> {
  const answer = await sending(pressed, shareFeedback, { recordId: recId });
  if (!answer.ok) return fail('Not sent', answer);
  const { sent, to, failed } = answer;
  on.showToast({ kind: 'success', title: 'Feedback sent', msg: `To ${hosts(sent)}: ${to.join(', ')}${missed(failed)}` });
}

export async function _epAttendMark(pressed: Button, recId: string, mode: 'attended' | 'noshow' | 'clear' = 'attended'): Promise<void> {
  const leadIds = [...document.querySelectorAll<HTMLInputElement>('.ep-att-cb:checked')].map((box) => box.value);
  if (!leadIds.length) return void on.showToast({ kind: 'warning', title: 'Check people first' });
  // A redraw that comes with what is written keeps the ticks that it finds.
  const tick = (isOn: boolean): void => {
    for (const box of document.querySelectorAll<HTMLInputElement>('.ep-att-cb')) if (leadIds.includes(box.value)) box.checked = isOn;
  };
  tick(false);
  pressed.disabled = true;
  const answer = await ask(markAttendance, { recordId: recId, leadIds, mode });
  pressed.disabled = false;
  if (!answer.ok) {
    tick(true);
    return fail('Attendance failed', answer);
  }
  const { marked, enrolled, elsewhere } = answer;
  const words = { attended: 'marked attended', noshow: 'marked no-show', clear: 'cleared' }[mode];
  const follows = elsewhere
    ? 'Their emails leave from the computer that published the event’s page.'
    : `${enrolled} enrolled in the ${mode === 'noshow' ? 'No-show' : 'Follow-up'} sequence.`;
  const msg = mode === 'clear' ? 'Pending follow-up/no-show emails cancelled.' : follows;
  on.showToast({ kind: 'success', title: `${marked} ${words}`, msg });
  await drawAgain();
}

export async function _epRegsCopy(pressed: Button): Promise<void> {
  const guests = on._epRegs;
  if (!(await copyText(guests.flatMap(({ email }) => email || []).join(', ')))) return;
  pressed.textContent = `Copied ${guests.length}!`;
  setTimeout(() => (pressed.textContent = 'Copy all emails'), 1500);
}

export async function _epSummaryTo(recId: string, personId: string, isOn: boolean, box?: HTMLInputElement): Promise<void> {
  const answer = await ask(summaryTo, { recordId: recId, personId, on: isOn });
  if (!answer.ok) {
    if (box) box.checked = !isOn;
    return fail('Not saved', answer);
  }
  await readAgain();
}

export async function _epSummaryPreview(recId: string): Promise<void> {
  const answer = await ask(eventSummary, { recordId: recId });
  if (!answer.ok) return fail('No preview', answer);
  const { to, lastDay, subject, html: body } = answer;
  const readers = to.length ? `To: ${to.map(({ name, email }) => `${name} <${email}>`).join(', ')}` : 'No one is ticked yet.';
  const last = lastDay ? ` · last sent ${lastDay}` : '';
  on._roomMiniModal(
    'Daily summary',
    html`<p class="muted">${readers}${last}</p>
      <p><b>${subject}</b></p>
      <iframe class="event-summary" title="Daily summary" sandbox="" srcdoc="${body}"></iframe>`,
  );
}

export async function _epSummarySendNow(pressed: Button, recId: string): Promise<void> {
  const answer = await sending(pressed, sendSummaryNow, { recordId: recId });
  if (!answer.ok) return fail('Not sent', answer);
  const { sent, failed, held } = answer;
  const left = [...failed, ...held].join('; ');
  const msg = left ? `Not sent: ${left}` : 'The morning one still goes out tomorrow.';
  on.showToast({ kind: left ? 'warning' : 'success', title: `Summary sent to ${sent}`, msg });
}

/** The event that the open kickoff dialog is about. */
export const _epKoState = { recId: '' };

export async function _epKickoff(recId: string): Promise<void> {
  const answer = await ask(eventAttendees, { recordId: recId });
  if (!answer.ok) return fail('The team could not be read', answer);
  _epKoState.recId = recId;
  const team = answer.attendees.filter(({ email }) => email);
  const ticks = team.map(
    ({ id, name, email }) =>
      html`<label class="event-tick"><input type="checkbox" class="epKoPick chk" value="${id}" checked /> ${name} <span class="muted">${email}</span></label>`,
  );
  const intro = team.length
    ? 'They hear that the page is live, each with their own link, so you see who brought whom.'
    : 'Nobody with an email address is linked to this event yet.';
  on._roomMiniModal(
    'Tell the team',
    html`<p>${intro}</p>${ticks}
    ${team.length > 0 && html`<p>${button({ label: 'Send to the ticked people', kind: 'primary', press: call('_epKickoffSend', element) })}</p>`}`,
  );
}

export async function _epKickoffSend(pressed: Button): Promise<void> {
  const personIds = [...document.querySelectorAll<HTMLInputElement>('.epKoPick:checked')].map((box) => box.value);
  if (!personIds.length) return void on.showToast({ kind: 'warning', title: 'Tick at least one person' });
  const answer = await sending(pressed, sendKickoff, { recordId: _epKoState.recId, personIds });
  if (!answer.ok) return fail('Not sent', answer);
  const { sent, failed } = answer;
  const msg = failed.length ? `Not sent: ${failed.join('; ')}` : 'Each person got their own link.';
  on.showToast({ kind: failed.length ? 'warning' : 'success', title: `Sent to ${sent}`, msg });
  on._roomCloseMini();
  await drawAgain();
}
