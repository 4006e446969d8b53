/** Tells once of each closed account that is active again, and offers to score it without a new deal. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, empty, field, openDialog, sectionHead, tryAgain } from '#core/page/kit.ts';
import { takeOff } from '#core/page/take-off.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { capital } from '#core/shared/capital.ts';
import { grouped } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { accountReturns, trackAccount, type ReturnRow, type Tracking } from '../shared/account-routes.ts';
import { today } from '../shared/engagement-return.ts';

const announced = 'zv_engage_back_sig';
const toastId = 'zvEngageBack';

export async function _zvEngageCheck(): Promise<void> {
  // Told once the user is back at work.
  if (on._zvUiMode() === 'life') return;
  const answer = await ask(accountReturns, {});
  const [first, ...others] = answer.ok ? answer.back : [];
  if (!first) return;
  const names = [first, ...others].map(({ id, back }) => `${id}:${back?.last}`).toSorted();
  const before = new Set(kept(announced)?.split('|'));
  if (names.every((name) => before.has(name))) return;
  keep(announced, names.join('|'));
  const told = others.length
    ? { title: `${grouped(names.length)} closed accounts are active again`, msg: 'Their deals are closed, so they are not being scored.' }
    : {
        title: `${first.name || 'A closed account'} is active again`,
        msg: `${first.back?.what} since ${nearDay(first.back?.since)}. It is not being scored.`,
      };
  showToast({ id: toastId, kind: 'info', persistent: true, ...told, actionLabel: 'Review', onclickJs: call('_zvEngageReturns') });
}

function choice(label: string, id: string, tracking: Tracking | 'picked', kind: 'line' | 'quiet' = 'line'): Html {
  return button({ label, small: true, kind, press: call('_zvErAct', id, tracking, element) });
}

/** It closes the window that it stands in, as whoever opens the account is to see it. */
function accountLink({ id, name }: ReturnRow): Html {
  return html`<button type="submit" class="link" onclick="${call('_openEntityPage', 'company', id)}">${name || 'A closed account'}</button>`;
}

function returnHtml(account: ReturnRow): Html {
  const { id, back, closed } = account;
  const day = field({ label: 'Another day', type: 'date', bare: true, value: back?.since, more: { min: closed?.day, max: today() } });
  return html`<div class="engagement-return">
    <p><b>${accountLink(account)}</b> <span class="muted">${closed?.won ? 'won' : 'closed'} on ${nearDay(closed?.day)}</span></p>
    <p class="muted">${capital(back?.why ?? '')}: ${back?.what} since ${nearDay(back?.since)}.</p>
    <div class="row">${choice('Track from their return', id, { from: back?.since })}${choice('From today', id, { from: '' })}${day}${choice('From that day', id, 'picked')}
      <span class="grow"></span>${choice('Put aside', id, { dismiss: true }, 'quiet')}</div>
  </div>`;
}

function trackedHtml(account: ReturnRow): Html {
  const { id, score, tracking } = account;
  return html`<div class="li"><span class="cut grow">${accountLink(account)} <span class="muted">since ${nearDay(tracking?.from)}${score ? `, scores ${score}` : ''}</span></span>${choice('Stop tracking', id, { off: true }, 'quiet')}</div>`;
}

async function load(): Promise<void> {
  const answer = await ask(accountReturns, {});
  const place = document.getElementById('zvErBody');
  if (!place) return;
  place.innerHTML = !answer.ok
    ? empty({ text: answer.error, action: tryAgain(call('_zvEngageReturns')), alert: true }).text
    : html`${answer.back.length ? answer.back.map(returnHtml) : empty({ text: 'No closed account has become active again.' })}
        ${answer.tracked.length > 0 && sectionHead({ title: 'Tracked again without a deal' })}${answer.tracked.map(trackedHtml)}`.text;
}

export function _zvEngageReturns(): Promise<void> {
  dismissToast(toastId);
  if (!document.querySelector('dialog[open] #zvErBody'))
    openDialog({
      title: 'Closed accounts that are active again',
      width: 720,
      body: html`<div id="zvErBody">${empty({ text: 'Loading…' })}</div>`,
    });
  return load();
}

/** `picked` takes the day from the field beside the button. */
export function _zvErAct(companyId: string, wanted: Tracking | 'picked', pressed: HTMLButtonElement): Promise<void> {
  return takeOff(companyId, () => act(companyId, wanted, pressed));
}

async function act(companyId: string, wanted: Tracking | 'picked', pressed: HTMLButtonElement): Promise<void> {
  const tracking = wanted === 'picked' ? { from: pressed.closest('.row')?.querySelector('input')?.value } : wanted;
  if (wanted === 'picked' && !tracking.from) return void showToast({ kind: 'error', title: 'Not changed', msg: 'Pick the day first.' });
  pressed.disabled = true;
  const answer = await ask(trackAccount, { companyId, ...tracking });
  pressed.disabled = false;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Not changed', msg: answer.error });
  const { off, dismiss }: Tracking = tracking;
  showToast({ kind: 'success', title: off ? 'No longer tracked' : dismiss ? 'Put aside' : 'Being scored again' });
  await load();
}
