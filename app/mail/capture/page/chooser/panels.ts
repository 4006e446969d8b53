/** The form of each destination, and what the text says of an account's fields. */
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, empty } from '#core/page/kit.ts';
import { domOf } from '#core/shared/domain.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { stateCode } from '#insight/maps/shared/us-states.ts';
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

const beginningOf = (text: string): string => (text.length > 60 ? `${text.slice(0, 59)}…` : text);

/** Reads what the account says, then draws the fields beside it. */
async function readAccount(id: string): Promise<void> {
  const record = await on._resolveCompanyRef({ id });
  if (state._zvSelCapAcct?.id !== id) return;
  state.setOnFile({ id, ...(record && { record }) });
  _zvSelCapSuggPaint();
}

const plainly: { readonly [key: string]: (text: string) => string } = {
  companyUrl: domOf,
  companyState: (text) => stateCode(text) ?? text,
};

/** "https://www.tarn.example/" says the same as "tarn.example", "503-555-0142" as "(503) 555-0142", and "Oregon" as "OR". */
function saysSame(key: string, one: string, other: string): boolean {
  const plain = (text: string): string => (plainly[key]?.(text) ?? text).toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  return plain(one) === plain(other);
}

/** Draws what the text says of the account's fields; ticks of the user's stay. A value on file is replaced only by a tick. */
export function _zvSelCapSuggPaint(): void {
  const { fields = [], dealFields = [], ai } = state._zvSelCapSugg ?? {};
  const row = state.find('zvSelCapAiRow');
  if (row) row.hidden = !ai?.facts.length;
  const place = state.find('zvSelCapSugg');
  if (!place) return;
  const [account, { id: read, record }] = [state._zvSelCapAcct, state.onFile ?? { id: '' }];
  if (account && account.id !== read) {
    place.replaceChildren();
    return void readAccount(account.id);
  }
  const before = new Map([...place.querySelectorAll<HTMLInputElement>('input')].map((box) => [box.dataset['row'], box.checked]));
  const line = (kind: string, { key, label, value, ai: byAi }: FieldRow, current: string, isFree: boolean): Html => {
    const words = `${label}: ${value}${current ? ` (now ${beginningOf(current)})` : ''}${byAi ? ' ✦' : ''}`;
    const id = `${kind}:${key}:${value}`;
    return html`<div class="cap-line">${checkbox({ label: words, checked: before.get(id) ?? isFree, more: { 'data-row': id } })}</div>`;
  };
  const ofAccount = fields.flatMap((one) => {
    const current = account ? firstText(record ?? {}, one.key) : '';
    return current && saysSame(one.key, one.value, current)
      ? []
      : line('field', one, current, !current && (!account || record !== undefined));
  });
  const ofDeal = dealFields.map((one) => line('deal', { ...one, label: `Deal, ${one.label.toLowerCase()}` }, '', true));
  place.innerHTML = html`${ofAccount}${ofDeal}`.text;
}

/** What is filed follows the account that is chosen now. */
export function _zvSelCapContactFollowAcct(): void {
  if (state._zvSelCapDest === 'meeting') _zvSelCapDestPanels();
  else _zvSelCapSuggPaint();
}
