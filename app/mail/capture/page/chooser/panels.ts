/** The form of each destination, and what the text says of an account's fields. */
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, empty } from '#core/page/kit.ts';
import type { FieldRow } from '../../shared/selection.ts';
import { listForm } from './list.ts';
import { meetingForm } from './meeting.ts';
import * as state from './state.ts';

function profilePanel(): Html {
  const { displayName, nameGuess, headline, profileUrl } = state._zvSelCapSugg?.linkedin ?? {
    displayName: '',
    nameGuess: '',
    headline: '',
    profileUrl: '',
  };
  return html`<p class="cap-line"><b>${displayName || nameGuess}</b> <span class="muted">${headline || profileUrl}</span></p>
    <p class="cap-line"><input type="radio" name="zvSelCapPersonR" id="zvSelCapPersonR" checked /> <label for="zvSelCapPersonR" id="zvSelCapPersonLbl"></label></p>`;
}

function peoplePanel(): Html {
  const rows = state._zvSelCapPpl.map(({ name, email = '', jobTitle }, at) => {
    const label = [name, jobTitle, email].filter(Boolean).join(' · ');
    return html`<div class="cap-line">${checkbox({ label, checked: true, more: { class: 'chk zvSelCapPick', 'data-i': at } })}</div>`;
  });
  return rows.length ? html`${rows}` : empty({ text: 'No person with an address was found in this text.' });
}

const aiNote = (): Html =>
  html`<div class="cap-line" id="zvSelCapAiRow" hidden>${checkbox({ label: 'Also save the model’s read as an intel note', checked: true, more: { id: 'zvSelCapAiNote' } })}</div>`;

const panels: { readonly [key: string]: () => Html } = {
  account: () => html`<div id="zvSelCapSugg"></div>
    <div class="cap-line">${checkbox({ label: 'Add the text to the account’s description', checked: true, more: { id: 'zvSelCapAppend' } })}</div>${aiNote()}`,
  intel: () => html`<p class="cap-line muted">Filed as an intel note on the account.</p>${aiNote()}`,
  note: () => html`<p class="cap-line muted">Filed as a note on the account.</p>`,
  meeting: meetingForm,
  people: peoplePanel,
  profile: profilePanel,
  list: listForm,
};

/** Draws the form of the chosen destination, unless it stands already. What a meeting's form proposes follows the account. */
export function _zvSelCapDestPanels(): void {
  const host = state.find('zvSelCapDestPanel');
  const dest = state._zvSelCapDest;
  const drawn = dest === 'meeting' ? `${dest} ${state._zvSelCapAcct?.id ?? ''}` : dest;
  if (!host || host.dataset['for'] === drawn) return;
  host.dataset['for'] = drawn;
  host.innerHTML = (panels[dest] ?? panels['note']!)().text;
  if (dest === 'meeting') {
    on._zvMeetTypeSync('zvMeetType');
    on._zvMeetKeepApply();
  }
  if (dest === 'profile') on._zvSelCapPersonPaint();
  if (dest === 'list') on._zvListActPrime();
  _zvSelCapSuggPaint();
}

/** Draws what the text says of the account's fields; ticks of the user's stay. A value on file is replaced only by a tick. */
export function _zvSelCapSuggPaint(): void {
  const { fields = [], dealFields = [], ai } = state._zvSelCapSugg ?? {};
  const row = state.find('zvSelCapAiRow');
  if (row) row.hidden = !ai?.facts.length;
  const place = state.find('zvSelCapSugg');
  if (!place) return;
  const before = new Map([...place.querySelectorAll<HTMLInputElement>('input')].map((box) => [box.dataset['row'], box.checked]));
  const line = (kind: string, { key, label, value, current, ai: byAi }: FieldRow): Html => {
    const words = `${label}: ${value}${current ? ` (now ${current})` : ''}${byAi ? ' ✦' : ''}`;
    const id = `${kind}:${key}:${value}`;
    return html`<div class="cap-line">${checkbox({ label: words, checked: before.get(id) ?? !current, more: { 'data-row': id } })}</div>`;
  };
  place.innerHTML =
    html`${fields.map((one) => line('field', one))}${dealFields.map((one) => line('deal', { ...one, label: `Deal, ${one.label.toLowerCase()}` }))}`.text;
}

/** What is filed follows the account that is chosen now. */
export function _zvSelCapContactFollowAcct(): void {
  if (state._zvSelCapDest === 'meeting') _zvSelCapDestPanels();
}
