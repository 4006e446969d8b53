// The seats of an event and who waits for one, on its card of registrations.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, pill, row, sectionHead } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';
import { counted } from '#core/shared/counted.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { promoteGuest, type SeatsAnswer, waitlistAdd } from '../../shared/routes.ts';
import { drawAgain } from './open-page.ts';

type Button = HTMLButtonElement;
const text = (value: unknown): string => String(value ?? '').trim();

/** As the seats line last told them. */
export let _evWlSeats: SeatsAnswer | null = null;

export function _evWlHead({ evSeats, record }: Partial<CardContext>): Html | '' {
  _evWlSeats = evSeats?.ok ? evSeats : null;
  if (!_evWlSeats?.cap) return '';
  const { cap, taken, full, waiting, invitesQueued } = _evWlSeats;
  const queued = invitesQueued ? ` (${counted(invitesQueued, 'invite')} still queued)` : '';
  const open = Math.max(0, cap - taken);
  const kept = Math.min(open, waiting);
  const { endsAt } = _evWindowMs(record ?? null);
  const isOver = endsAt > 0 && endsAt < Date.now();
  const hint = full
    ? `The page takes names for the waiting list now, and every invite that goes out is the waiting-list version until a seat opens${queued}. Move someone up below when a seat frees.`
    : kept > 0 && `The page keeps ${counted(kept, 'free seat')} for those who wait. Move someone up below.`;
  return html`<div class="${full ? 'event-seats soon' : 'event-seats'}">
    <b>${taken} of ${cap}</b> seats taken ${full ? pill('Full', 'amber') : `· ${open} open`}
    ${waiting > 0 && html`· ${button({ label: `${waiting} waiting`, small: true, press: call('_evWlShow', element) })}`}${!isOver && hint && html`<p>${hint}</p>`}
  </div>`;
}

export function _evWlBlock({ id = '', evWait = [] }: Partial<CardContext>): Html {
  const rows = evWait.map((lead) => {
    const name = displayName('lead', lead);
    const more = { 'data-lead': lead.id, 'data-name': name };
    return row({
      title: name,
      detail: [lead.email, lead.company].filter(Boolean).join(' · '),
      press: call('_openEntityPage', 'lead', lead.id),
      actions: button({ label: 'Move to registered', small: true, press: call('_epPromote', element), more }),
    });
  });
  const add = button({ label: '+ Add someone', small: true, press: call('_evWlForm', element, true) });
  return html`<div class="event-waiting">
    ${sectionHead({ title: 'Waiting list', count: evWait.length, actions: add })}${rows}
    <div class="form" data-evwl-form hidden oninput="${call('_evWlTyped', element)}">
      ${field({ label: 'Name', over: true, name: 'name' })} ${field({ label: 'Email', over: true, name: 'email', type: 'email' })}
      ${field({ label: 'Company', over: true, name: 'company' })}
      ${checkbox({ label: 'Email them that they are on the list', name: 'notify', checked: true })}
      <div class="event-buttons">
        ${button({ label: 'Cancel', small: true, press: call('_evWlForm', element, false) })}
        ${button({ label: 'Add', small: true, kind: 'primary', press: call('_evWlAdd', element, id) })}
      </div>
    </div>
  </div>`;
}

/** They stand under all guests, which may be a hundred. */
export function _evWlShow(pressed: Element): void {
  pressed.closest('.card')?.querySelector('.event-waiting')?.scrollIntoView({ block: 'center' });
}

export function _evWlForm(pressed: Element, isOn: boolean): void {
  let place: Element | null = pressed;
  while (place && !place.parentElement?.querySelector('[data-evwl-form]')) place = place.parentElement;
  const form = place?.parentElement?.querySelector<HTMLElement>('[data-evwl-form]');
  if (!form) return;
  form.hidden = isOn ? !form.hidden : true;
  if (!form.hidden) form.querySelector<HTMLInputElement>('[name=name]')?.focus();
}

/** What was half typed is put back after a redraw, and shows. */
export function _evWlTyped(form: Element): void {
  (form as HTMLElement).hidden = false;
}

/** The lines of the form as it stands now: it is drawn anew with every guest that comes. */
const formLines = (): HTMLInputElement[] => [
  ...document.querySelectorAll<HTMLInputElement>('[data-evwl-form] :is([name=name], [name=email], [name=company])'),
];

function fillForm(values: readonly string[]): void {
  for (const [at, line] of formLines().entries()) line.value = values[at] ?? '';
}

export async function _evWlAdd(pressed: Button, recordId: string): Promise<void> {
  const form = pressed.closest<HTMLElement>('[data-evwl-form]');
  const typed = (name: string): string => text(form?.querySelector<HTMLInputElement>(`[name=${name}]`)?.value);
  const given = [typed('name'), typed('email'), typed('company')] as const;
  const [name, email, company] = given;
  const notify = form?.querySelector<HTMLInputElement>('[name=notify]')?.checked ?? false;
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) return void on.showToast({ kind: 'error', title: 'An email address is needed' });
  const rest = atWork(pressed, 'Adding...');
  // A redraw that comes with what is written puts back whatever it finds typed. The next name can be typed meanwhile.
  fillForm([]);
  const answer = await ask(waitlistAdd, { recordId, name, email, company, notify });
  rest();
  const isTyped = formLines().some(({ value }) => value);
  const now = on._entityDetailState?.id === recordId && document.querySelector<HTMLElement>('[data-evwl-form]');
  if (now) now.hidden = answer.ok && !isTyped;
  if (!answer.ok) {
    if (now && !isTyped) fillForm(given);
    const title = 'registered' in answer && answer.registered ? 'Already registered' : 'Could not add them';
    return void on.showToast({ kind: 'error', title, msg: answer.error || 'try again' });
  }
  const { already, position, mailed, invitesStopped } = answer;
  const told = `${name || email} is number ${position}${mailed ? ', and has an email saying so.' : '.'}${invitesStopped ? ' Their invites stopped.' : ''}`;
  on.showToast({ kind: 'success', title: already ? 'Already on the waiting list' : 'On the waiting list', msg: told });
  await drawAgain();
}

export async function _epPromote(pressed: Button, over = false): Promise<void> {
  const { lead: leadId = '', name = '' } = pressed.dataset;
  if (!leadId) return;
  const who = name || 'them';
  const rest = atWork(pressed, '...');
  const answer = await ask(promoteGuest, { leadId, over });
  rest();
  if (answer.ok) {
    const queued = answer.untold ? 'this event has no emails yet, so tell them yourself.' : 'their confirmation is queued.';
    const told = answer.confirmed ? `${who} has their confirmation email.` : `${who} is registered; ${queued}`;
    const past = answer.over ? ' The event is now over its limit, by your choice.' : '';
    on.showToast({ kind: 'success', title: 'Registered', msg: told + past });
    return void (await drawAgain());
  }
  const isFull = 'full' in answer && answer.full === true;
  if (!isFull || over) {
    const msg = isFull
      ? 'Seating someone past the limit needs an update of the events function. Or free a seat first.'
      : answer.error || 'try again';
    return void on.showToast({ kind: 'error', title: 'Could not move them up', msg });
  }
  const { cap = 0, taken = 0 } = _evWlSeats ?? {};
  const question = cap
    ? `The event is full (${taken} of ${cap}). Register ${who} anyway? That makes it ${taken + 1} of ${cap}.`
    : `The event is full. Register ${who} anyway?`;
  if (await on.showConfirm('Past the limit', [question], 'Register')) await _epPromote(pressed, true);
}
