/** Where a text from another program goes: a window that asks. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog, radio, tabs, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import {
  installService,
  pendingCaptures,
  readCapture,
  resolveCapture,
  suggestCapture,
  type CaptureSuggestion,
  type FieldRow,
  type PendingCapture,
} from '../../shared/selection.ts';
import { _captureEmail } from '../../shared/pasted-text.ts';
import * as state from './state.ts';
import { _zvSelCapDestPanels, _zvSelCapSuggPaint } from './panels.ts';

export let _zvSelCapBusy = false;

/** What this window has settled: an answer that was on its way still lists it. */
const settled = new Set<string>();

const isPicking = (): boolean => document.querySelector('#zvSelAcctPick, dialog#recordPick') !== null;

export function shut(): void {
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
  keepsTyped(dialog);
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
  const isOfOthers = answer.ok && (answer.people.length > 0 || answer.linkedin) && answer.newCompany !== undefined;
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
  // Who only wrote a mail has met nobody: it is kept as it stands.
  else if (_captureEmail(state.shown?.text ?? '')) choose('note');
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

export function _zvSelCapNameGuess(): string {
  const { newCompany, people = [] } = state._zvSelCapSugg ?? {};
  return newCompany?.name || people.find(({ company }) => company)?.company || '';
}

export async function _zvSelCapInstall(): Promise<void> {
  const answer = await ask(installService, {});
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not install the service', msg: answer.error || 'install failed' });
  const msg =
    'Highlight text in any app → right-click → Services → Add to zovira. If the menu item is not there yet, give macOS a few seconds.';
  showToast({ kind: 'success', title: 'Right-click service installed', msg });
}
