/** Where a text from another program goes: a window that asks, and files it there. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, openDialog, radio, tabs, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { oneRecord, saveFieldValue, saveRecord } from '#book/records/shared/record-routes.ts';
import { addContact } from '#mail/inbox/shared/routes.ts';
import {
  installService,
  pendingCaptures,
  readCapture,
  resolveCapture,
  suggestCapture,
  type AccountRef,
  type CaptureSuggestion,
  type FieldRow,
  type PendingCapture,
} from '../../shared/selection.ts';
import { fileList, listForm } from './list.ts';
import { fileMeeting, meetingForm } from './meeting.ts';
import * as state from './state.ts';

export let _zvSelCapBusy = false;
/** What this window has settled: an answer that was on its way still lists it. */
const settled = new Set<string>();
const isPicking = (): boolean => document.querySelector('#zvSelAcctPick, dialog#recordPick') !== null;

function shut(): void {
  const open = state.modal();
  // Its closing then is no "no" of the user's.
  if (open) open.dataset['settled'] = '1';
  open?.close();
}

export async function _zvSelCapPoll(): Promise<void> {
  if (_zvSelCapBusy || isPicking()) return;
  _zvSelCapBusy = true;
  try {
    const answer = await ask(pendingCaptures, {});
    if (!answer.ok) return;
    const captures = answer.captures.filter(({ id = '' }) => !settled.has(id));
    const open = state.modal();
    const id = open?.dataset['capid'];
    if (open && (!id || captures.some((capture) => capture.id === id))) return;
    if (open) shut();
    const [first] = captures;
    // Whoever fills in a form is not interrupted; the text waits.
    if (first?.id && !isPicking() && !document.querySelector('dialog:modal')) on._zvSelCapShow(first, answer.count || 1);
  } finally {
    _zvSelCapBusy = false;
  }
}

/** Takes a capture off the list of those that wait. */
export async function _zvSelCapResolve(id: string, outcome: 'done' | 'dismissed'): Promise<void> {
  if (!id) return;
  settled.add(id);
  const answer = await ask(resolveCapture, { id, outcome });
  if (!answer.ok) settled.delete(id);
}

const plain: readonly (readonly [key: string, label: string])[] = [
  ['account', 'Account'],
  ['intel', 'Intel'],
  ['note', 'Note'],
  ['meeting', 'Meeting'],
];
const underAccount = new Set(['account', 'intel', 'note', 'meeting', 'people', 'profile']);

function radioOf(key: string, label: string): Html {
  return radio({ label, name: 'zvSelCapDestR', value: key, checked: key === state._zvSelCapDest, change: call('_zvSelCapDestSet', key) });
}

/** Opens the chooser. A text from inside the app has no id and no others that wait. */
export function _zvSelCapShow(capture: PendingCapture, waiting: number = 0): void {
  shut();
  state.begin(capture);
  on._zvMeetKeepReset();
  const more = waiting > 1 ? `${waiting - 1} more waiting` : '';
  const dialog = openDialog({
    id: 'zvSelCapModal',
    title: 'Where does this go?',
    width: 680,
    body: html`<div class="cap-text">${textArea({ label: 'Text', bare: true, rows: 5, value: capture.text, more: { id: 'zvSelCapText' } })}</div>
      <div id="zvSelCapTabs"></div><div id="zvSelCapDests" hidden>${plain.map(([key, label]) => radioOf(key, label))}</div>
      <div id="zvSelCapAcctRow" class="row cap-line"></div><div id="zvSelCapDestPanel"></div>`,
    actions: html`<span class="muted grow">${more}</span>${button({ label: 'Dismiss', press: call('_zvSelCapDismiss') })}${button({ label: 'File it', kind: 'primary', press: call('_zvSelCapFile'), more: { id: 'zvSelCapFileBtn' } })}`,
    closed: () => {
      if (!dialog.dataset['settled']) void on._zvSelCapResolve(capture.id ?? '', 'dismissed');
      if (state.shown === capture) state.begin(undefined);
    },
  });
  dialog.dataset['capid'] = capture.id ?? '';
  // Enter in a field must not close the window over what is typed.
  dialog.querySelector('form')?.addEventListener('submit', (sent) => sent.preventDefault());
  on._zvSelCapAcctRestore();
  _zvSelCapTabsPaint();
  _zvSelCapDestPanels();
  void on._zvSelCapSuggest(capture);
}

export function _zvSelCapDismiss(): void {
  state.modal()?.close();
}

export async function _zvSelCapSuggest(capture: PendingCapture): Promise<void> {
  const context = on._selCtxAccount();
  const answer = await ask(suggestCapture, { text: capture.text });
  if (state.shown !== capture) return;
  if (answer.ok) {
    state.setSuggestion(answer);
    if (answer.account?.id) state.setAccount({ id: answer.account.id, name: answer.account.name ?? '' });
    _zvSelCapShapePaint(answer);
  }
  // What the text says outranks what the screen shows: people of a firm that is no account yet are not at the one in view.
  const isOfOthers = answer.ok && answer.people.length > 0 && answer.newCompany !== undefined;
  if (!state._zvSelCapAcct && context && !isOfOthers) state.setAccount(context);
  on._zvSelCapAcctPaint();
  _zvSelCapSuggPaint();
  _zvSelCapTabsPaint();
  await on._zvSelCapAiPass(capture);
}

/** Adds what the model reads; what the text itself told keeps its rows. */
export async function _zvSelCapAiPass(capture: PendingCapture): Promise<void> {
  const answer = await ask(readCapture, { text: capture.text });
  if (!answer.ok || answer.skipped || state.shown !== capture) return;
  const before: CaptureSuggestion = state._zvSelCapSugg ?? { fields: [], people: [], dealFields: [] };
  const byAi = (rows: readonly Omit<FieldRow, 'current'>[]): FieldRow[] => rows.map((row) => ({ ...row, current: '', ai: true }));
  const fresh = answer.companyFields.filter(({ key }) => !before.fields.some((row) => row.key === key));
  state.setSuggestion({
    ...before,
    ai: answer,
    fields: [...before.fields, ...byAi(fresh)],
    dealFields: [...before.dealFields, ...byAi(answer.dealFields)],
  });
  _zvSelCapSuggPaint();
}

/** Offers a destination once. */
export function _zvSelCapAddDest(key: string, label: string, isChosen: boolean): void {
  const row = state.find('zvSelCapDests');
  if (!row || row.querySelector(`input[value="${key}"]`)) return;
  row.insertAdjacentHTML('beforeend', radioOf(key, label).text);
  if (isChosen) choose(key);
}

function choose(key: string): void {
  state.setDestination(key);
  for (const one of state.modal()?.querySelectorAll<HTMLInputElement>('input[name="zvSelCapDestR"]') ?? []) one.checked = one.value === key;
}

/** Offers what the text seems to be, the surest first. */
export function _zvSelCapShapePaint({ list, linkedin, person, people, meeting }: CaptureSuggestion): void {
  state.setPeople(people);
  state.setPerson(person);
  const shapes: [key: string, label: string, isThere: boolean][] = [
    ['list', 'List', Boolean(list)],
    ['profile', 'Profile', Boolean(linkedin)],
    ['people', `Contacts (${people.length})`, people.length > 0 && !list],
  ];
  const found = shapes.filter(([, , isThere]) => isThere);
  for (const [at, [key, label]] of found.entries()) _zvSelCapAddDest(key, label, at === 0 && !meeting);
  if (meeting) choose('meeting');
  _zvSelCapDestPanels();
}

export function _zvSelCapTabsPaint(): void {
  const place = state.find('zvSelCapTabs');
  const radios = [...(state.modal()?.querySelectorAll<HTMLInputElement>('input[name="zvSelCapDestR"]') ?? [])];
  const isPlain = ({ value }: HTMLInputElement): boolean => plain.some(([key]) => key === value);
  const all = [...radios.filter((one) => !isPlain(one)), ...radios.filter(isPlain)];
  const given = all.map((one) => ({ key: one.value, label: one.closest('label')?.textContent?.trim() || one.value }));
  if (place)
    place.innerHTML = tabs({
      label: 'Where it goes',
      tabs: given,
      on: state._zvSelCapDest,
      press: (key) => call('_zvSelCapDestSet', key),
    }).text;
  const row = state.find('zvSelCapAcctRow');
  if (row) row.hidden = !underAccount.has(state._zvSelCapDest);
}

export function _zvSelCapDestSet(key: string): void {
  choose(key);
  _zvSelCapTabsPaint();
  _zvSelCapDestPanels();
}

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

export function _zvSelCapNameGuess(): string {
  const { newCompany, people = [] } = state._zvSelCapSugg ?? {};
  return newCompany?.name || people.find(({ company }) => company)?.company || '';
}

const pollAgainMs = 500;

/** The text is filed: the next one that waits may show. */
async function finish(capture: PendingCapture): Promise<void> {
  shut();
  await on._zvSelCapResolve(capture.id ?? '', 'done');
  setTimeout(() => void on._zvSelCapPoll(), pollAgainMs);
}

export async function _zvSelCapApply(capture: PendingCapture, known?: AccountRef): Promise<void> {
  const account: typeof state._zvSelCapAcct = state._zvSelCapAcct ?? known;
  const at = account && { companyId: account.id, ...(account.isChosen && { explicitHint: true }) };
  const ticked = [...(state.modal()?.querySelectorAll<HTMLInputElement>('.zvSelCapPick') ?? [])].filter(
    (box) => box.checked && !box.disabled,
  );
  const people = ticked.flatMap((box) => state._zvSelCapPpl[Number(box.dataset['i'])] ?? []);
  if (!people.length) return void showToast({ kind: 'info', title: 'Nothing selected', msg: 'Tick at least one person first.' });
  let [added, already, failed] = [0, 0, 0];
  for (const { email = '', name = '', jobTitle = '', phone = '', company = '' } of people) {
    const answer = await ask(addContact, { email, name, jobTitle, phone, company, ...at });
    if (!answer.ok) failed += 1;
    else if (answer.already) already += 1;
    else added += 1;
  }
  const parts = [added && `${added} added`, already && `${already} already in zovira`, failed && `${failed} failed`].filter(Boolean);
  const msg = added ? 'Filed by email domain — open the account pages to see them.' : undefined;
  showToast({ kind: failed && !added ? 'error' : 'success', title: `Contacts: ${parts.join(', ') || 'no change'}`, msg });
  if (added || already) await finish(capture);
  else shut();
}

async function fileProfile(): Promise<boolean> {
  const { displayName = '', nameGuess = '', headline = '', profileUrl = '' } = state._zvSelCapSugg?.linkedin ?? {};
  const person = state._zvSelCapPerson;
  const failed = (error: string): false => {
    showToast({ kind: 'error', title: 'The profile was not saved', msg: error });
    return false;
  };
  if (person) {
    const stored = await ask(oneRecord, { type: 'contact', id: person.id });
    if (!stored.ok) return failed(stored.error);
    const writes = [
      ...(profileUrl ? [['linkedIn', profileUrl] as const] : []),
      ...(headline && !stored.record['jobTitle'] ? [['jobTitle', headline] as const] : []),
    ];
    for (const [key, value] of writes) {
      const saved = await ask(saveFieldValue, { entityType: tableName('contact'), entityId: person.id, key, value });
      if (!saved.ok) return failed(saved.error);
    }
    showToast({ kind: 'success', title: `LinkedIn set on ${person.name}` });
    return true;
  }
  const name = (displayName || nameGuess).trim();
  if (!name) return failed('The text names nobody. Pick an existing contact.');
  const account = state._zvSelCapAcct;
  const { first: firstName, last: lastName } = splitName(name);
  const record = {
    id: newId('Cont-'),
    firstName,
    lastName,
    linkedIn: profileUrl,
    jobTitle: headline,
    ...(account && { companyId: account.id, company: account.name }),
  };
  const saved = await ask(saveRecord, { type: 'contact', record: record as AnyRecord });
  if (!saved.ok) return failed(saved.error);
  showToast({
    kind: 'success',
    title: `Added ${name}`,
    actionLabel: 'Open',
    onclickJs: call('_openEntityPage', 'contact', saved.id),
  });
  return true;
}

/** Writes the ticked fields; gives why one could not be. */
async function fileFields(account: AccountRef): Promise<string> {
  const ticked = new Set(
    [...(state.find('zvSelCapSugg')?.querySelectorAll<HTMLInputElement>('input:checked') ?? [])].map((box) => box.dataset['row']),
  );
  const { fields = [], dealFields = [] } = state._zvSelCapSugg ?? {};
  for (const { key, value } of fields.filter((row) => ticked.has(`field:${row.key}:${row.value}`))) {
    const saved = await ask(saveFieldValue, { entityType: tableName('company'), entityId: account.id, key, value });
    if (!saved.ok) return saved.error;
  }
  // An account may have several deals: which one is meant is the user's to say.
  const ofDeal = dealFields.filter((row) => ticked.has(`deal:${row.key}:${row.value}`)).map(({ label, value }) => `${label}: ${value}`);
  if (ofDeal.length && !(await on._selCtxNoteDo(account, 'intel', `About a deal\n${ofDeal.join('\n')}`)))
    return 'The note about the deal was not saved.';
  return '';
}

async function fileOnAccount(account: AccountRef): Promise<boolean> {
  const [dest, text, facts] = [state._zvSelCapDest, state.textOf(), state._zvSelCapSugg?.ai?.facts ?? []];
  // The tick counts only while it is on screen.
  const withAi = facts.length > 0 && state.find('zvSelCapAiRow')?.hidden === false && state.isTicked('zvSelCapAiNote');
  if (dest === 'account') {
    const append = state.isTicked('zvSelCapAppend');
    const why = await fileFields(account);
    if (why) {
      showToast({ kind: 'error', title: 'Could not update the account', msg: why });
      return false;
    }
    if (append && !(await on._selCtxAcctDo(account, text))) return false;
    if (!append) showToast({ kind: 'success', title: `Updated ${account.name || 'the account'}` });
  } else if (!(await on._selCtxNoteDo(account, dest === 'intel' ? 'intel' : '', text))) return false;
  if (withAi) await on._selCtxNoteDo(account, 'intel', facts.join('\n'));
  return true;
}

/** Files the text where the chosen tab says. Until that is done, the window stays as it is. */
export async function _zvSelCapFile(): Promise<void> {
  const [capture, account, dest] = [state.shown, state._zvSelCapAcct, state._zvSelCapDest];
  const pressed = state.find<HTMLButtonElement>('zvSelCapFileBtn');
  if (!capture || pressed?.disabled) return;
  if (['account', 'intel', 'note'].includes(dest) && !account) {
    return void showToast({ kind: 'warning', title: 'Which account is this for?', msg: 'Pick an account first.' });
  }
  if (pressed) pressed.disabled = true;
  try {
    if (dest === 'people') return await on._zvSelCapApply(capture, account);
    const ways: { readonly [key: string]: () => Promise<boolean> } = { meeting: fileMeeting, profile: fileProfile, list: fileList };
    const isFiled = await (ways[dest]?.() ?? fileOnAccount(account!));
    if (isFiled) await finish(capture);
  } finally {
    if (pressed) pressed.disabled = false;
  }
}

export async function _zvSelCapInstall(): Promise<void> {
  const answer = await ask(installService, {});
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not install the service', msg: answer.error || 'install failed' });
  const msg =
    'Highlight text in any app → right-click → Services → Add to zovira. If the menu item is not there yet, give macOS a few seconds.';
  showToast({ kind: 'success', title: 'Right-click service installed', msg });
}
