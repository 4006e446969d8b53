import { changedById } from '#core/page/changed-fields.ts';
import { isAdrift } from '#core/page/focus-again.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, field, select, type Choice } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _isMeetingType, typesFrom } from '../../shared/activity-types.ts';
import { taggable } from './cache.ts';
import { _actCalConflictCheck, valueOf } from './conflicts.ts';

export function typeChoices(chosen = ''): Choice[] {
  const known = typesFrom(on._activityTypes).map(({ key, label }) => ({ value: key, label: label || key }));
  return !chosen || known.some(({ value }) => value === chosen) ? known : [...known, { value: chosen, label: chosen }];
}

const invite = (people: number): string => `Invite sends ${people ? 'the people tagged ' : ''}an invitation.`;
const log = 'Without a due date it is logged as done.';

/** Who takes part; the people of a large account wait behind their title. */
function whom(count: number): Html {
  return html`<details class="full" ${count <= 6 && 'open'}><summary>With</summary><div class="note-chips" id="actContactChips"></div></details>`;
}

/** An account may have hundreds, and the form is seldom opened. */
function offerPeople(form: Element): void {
  const place = form.querySelector('#actContactChips:empty');
  const chips = taggable().map(({ id, name }) =>
    chip({ label: name, press: call('_actToggleContact', element), more: { 'data-cid': id, 'data-sel': '0' } }),
  );
  if (place) place.innerHTML = html`${chips}`.text;
}

/** The fields of a new activity; shown when the card is asked for one. */
export function addForm({ id, type, activityContacts = [] }: CardContext): Html {
  const check = call('_actCalConflictCheck');
  const record = { 'data-cid': id, 'data-etype': type };
  return html`<div class="form activity-form" hidden data-record="${id}" oninput="${call('_actFormTyped', element)}" onkeydown="${call('_actFormKey', event)}">
    ${select({ label: 'Type', over: true, choices: typeChoices(), change: call('_actTypeChanged'), more: { id: 'actNewType' } })}
    ${field({ label: 'Due', over: true, type: 'date', change: check, more: { id: 'actNewDue' } })}
    ${field({ label: 'Description', over: true, full: true, more: { id: 'actNewSubject' } })}
    ${field({ label: 'Time', over: true, type: 'time', change: check, more: { id: 'actNewTime' } })}
    ${field({ label: 'Minutes', over: true, type: 'number', value: 30, change: check, more: { id: 'actNewDur', min: 5, step: 5 } })}
    <div class="full" id="actNewVideoRow">${checkbox({ label: 'Video call', more: { id: 'actNewVideo' } })}</div>
    <p class="full num" id="actCalConflict" role="status" hidden></p>
    ${activityContacts.length > 0 && whom(activityContacts.length)}
    <p class="full hint" id="actMeetingHint">${invite(activityContacts.length)}</p><p class="full hint" id="actDefaultHint">${log}</p>
    <div class="full note-ways">
      ${button({ label: 'Cancel', small: true, press: call('_actAddClose', element) })}
      ${button({ label: 'Invite', icon: 'calendar', small: true, press: call('_activityInvite', element), more: { id: 'actInviteBtn', ...record } })}
      ${button({ label: 'Add', small: true, kind: 'primary', press: call('_activityAdd', element), more: record })}
    </div>
  </div>`;
}

/** Opens the form at the top of its card; nobody else's news redraws the card while it is open. */
export function _actAddOpen(from: Element): void {
  const card = from.closest('.card');
  const form = card?.querySelector<HTMLElement>('.activity-form');
  if (!card || !form) return;
  showForm(form);
  document.getElementById('actNewSubject')?.focus();
  form.scrollIntoView({ block: 'nearest' });
}

function showForm(form: HTMLElement): void {
  offerPeople(form);
  form.hidden = false;
  for (const one of [form.closest('.card'), form]) one?.classList.add('editing');
  _actTypeChanged();
}

/** What was typed and neither added nor given up, by record. */
const begun = new Map<string, Record<string, string>>();
const lines = {
  actNewType: 'actNewType',
  actNewDue: 'actNewDue',
  actNewSubject: 'actNewSubject',
  actNewTime: 'actNewTime',
  actNewDur: 'actNewDur',
};

/**
 * What is planned and has no day never stands on the list: the first words of a task, and the time of anything else, bring
 * today along. Whoever logs what has happened takes it away.
 */
export function _actFormTyped(form: HTMLElement): void {
  const record = form.dataset['record'] ?? '';
  const planned = valueOf('actNewType') === 'task' ? 'actNewSubject' : 'actNewTime';
  const due = document.getElementById('actNewDue') as HTMLInputElement | null;
  if (due && valueOf(planned) && !begun.get(record)?.[planned]) due.value ||= localDay(new Date());
  begun.set(record, changedById(lines));
}

/** Whoever left the record with a description typed finds the form open again, as it was. */
export function resumeForm(root: ParentNode): void {
  const form = root.querySelector<HTMLElement>('.activity-form[hidden]');
  const typed = begun.get(form?.dataset['record'] ?? '');
  if (!form || !typed?.['actNewSubject']) return;
  for (const [id, value] of Object.entries(typed)) (document.getElementById(id) as HTMLInputElement).value = value;
  showForm(form);
}

/** Puts the form away; the card then shows what has changed meanwhile. */
export function _actAddClose(from: Element): void {
  const card = from.closest('.card');
  if (!card) return;
  leaveForm(card);
  void on._zvCardRefresh(['activities']);
}

/** Whoever was in the form goes on at the button that opened it. */
export function leaveForm(card: Element): void {
  const form = card.querySelector<HTMLElement>('.activity-form');
  const wasHere = isAdrift() || form?.contains(document.activeElement);
  if (form) form.hidden = true;
  begun.delete(form?.dataset['record'] ?? '');
  for (const one of [card, form]) one?.classList.remove('editing');
  if (wasHere) card.querySelector<HTMLElement>('header [onclick^=_actAddOpen]')?.focus();
}

/** Enter in one of its lines adds the activity, Escape leaves a form in which nothing is described yet. */
export function _actFormKey(press: KeyboardEvent): void {
  const typed = press.target as HTMLElement;
  if (document.querySelector('select:open')) return;
  if (press.key === 'Escape' && !valueOf('actNewSubject')) _actAddClose(typed);
  else if (press.key !== 'Enter' || !typed.matches('input:not([type=checkbox])')) return;
  else typed.closest('.activity-form')?.querySelector<HTMLElement>('.btn.primary')?.click();
  press.preventDefault();
}

/** A meeting has a time and can be sent as an invitation; anything else has neither. */
export function _actTypeChanged(): void {
  const isMeeting = _isMeetingType((document.getElementById('actNewType') as HTMLSelectElement | null)?.value ?? '');
  const show = (id: string, shown: boolean): void => {
    const control = document.getElementById(id);
    const holder = control?.closest<HTMLElement>('.cell') ?? control;
    if (holder) holder.hidden = !shown;
  };
  for (const id of ['actNewTime', 'actNewDur', 'actInviteBtn', 'actNewVideoRow', 'actMeetingHint']) show(id, isMeeting);
  show('actDefaultHint', !isMeeting);
  void _actCalConflictCheck();
}

export function _actToggleContact(tag: HTMLElement): void {
  const chosen = tag.dataset['sel'] !== '1';
  tag.dataset['sel'] = chosen ? '1' : '0';
  tag.classList.toggle('on', chosen);
  tag.ariaPressed = String(chosen);
}
