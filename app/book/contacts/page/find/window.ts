/** Looks for people at an account in three ways. Nobody becomes a contact without the user's say. */
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, empty, openDialog, tabs, textArea, tryAgain } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { openAssistant } from '#ai/mcp/shared/writing-jobs.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { type ApolloImport, apolloName, apolloPeople, type ApolloPerson, importApolloPeople } from '../../shared/apollo-people.ts';

const presets = new Map([
  ['exec', ['Executives', 'the executives']],
  ['buyers', ['Buyers', 'the people who decide on purchases and those who run procurement']],
  ['technical', ['Technical leads', 'the people who lead IT, engineering and operations']],
]);

interface Finder {
  id: string;
  name: string;
  domain: string;
  tab: string;
  people: ApolloPerson[];
  /** The ticked ones by their id, from whichever page. */
  picked: Map<string, ApolloPerson>;
  page: number;
  pages: number;
  /** The question, the AI's last answer, and what was pasted from Claude: all outlast a change of the tab. */
  question: string;
  answer: string;
  pasted: string;
  preset: string;
}
let finder: Finder | undefined;

const dialog = (): HTMLDialogElement | null => document.querySelector('#zvFc');
const failed = (title: string): void => void showToast({ kind: 'error', title });

function questionFor({ name, domain }: Pick<Finder, 'name' | 'domain'>, preset: string): string {
  return `Who are ${presets.get(preset)?.[1]} at ${name}${domain && ` (${domain})`} today? List each with full name and job title, one a line, and only people whom a source names.`;
}

function questionBox({ question, preset }: Finder): Html {
  const chips = [...presets].map(([key, [label = '']]) => chip({ label, on: key === preset, press: call('_zvFcPreset', key) }));
  return html`<div class="note-chips">${chips}</div>${textArea({ label: 'Your question', bare: true, value: question, input: call('_zvFcTyped', 'question', value), more: { id: 'fcQuestion' } })}`;
}

function keepTicks({ people, picked }: Finder): void {
  for (const { dataset, checked } of document.querySelectorAll<HTMLInputElement>('#zvFc .fcPick')) {
    const person = people[Number(dataset['i'])];
    if (person && checked) picked.set(person.id, person);
    else if (person) picked.delete(person.id);
  }
}

function apolloList({ people, picked, page, pages }: Finder): Html {
  const turn = (label: string, to: number): Html =>
    button({ label, small: true, disabled: to < 1 || to > pages, press: call('_zvFcSearch', to) });
  const rows = people.map(
    (person, at) =>
      html`<div class="li">${checkbox({ label: apolloName(person), checked: picked.has(person.id), more: { class: 'chk fcPick', 'data-i': at } })}<span class="muted cut">${person.title}</span></div>`,
  );
  return html`<div class="found wide">${rows}</div><p class="note-ways">${pages > 1 && html`${turn('Previous', page - 1)}<span class="muted">${page} of ${pages}</span>${turn('Next', page + 1)}`}
    ${button({ label: 'Add the ticked people', kind: 'primary', press: call('_zvFcImport', element) })}</p>`;
}

function aiAnswer({ answer }: Finder): Html {
  return html`${answer && html`<div class="found-text">${on._aiAnswerHtml(answer)}</div><p class="note-ways">${button({ label: 'Add people from this', kind: 'primary', press: call('_zvFcAddFrom', 'ai') })}</p>`}`;
}

function body(state: Finder): Html {
  if (state.tab === 'ai')
    return html`${questionBox(state)}<p class="note-ways">${button({ label: 'Search', kind: 'line', press: call('_zvFcAi'), more: { id: 'fcAiGo' } })}</p><div id="fcAiOut" role="status">${aiAnswer(state)}</div>`;
  if (state.tab === 'claude')
    return html`${questionBox(state)}<p class="note-ways">${button({ label: 'Copy and open Claude', kind: 'line', press: call('_zvFcClaude') })}</p>
      ${textArea({ label: 'Claude’s answer', bare: true, rows: 6, value: state.pasted, input: call('_zvFcTyped', 'pasted', value), more: { id: 'fcPaste', placeholder: 'Paste Claude’s answer here' } })}
      <p class="note-ways">${button({ label: 'Add people from this', kind: 'primary', press: call('_zvFcAddFrom', 'fcPaste') })}</p>`;
  const search = button({ label: 'Search Apollo', kind: 'line', press: call('_zvFcSearch', 1) });
  return html`<div id="fcApolloOut">${state.people.length ? apolloList(state) : empty({ text: 'Adding somebody spends Apollo credits.', action: search })}</div>`;
}

export function _zvFcTab(tab: string): void {
  if (!finder) return;
  keepTicks(finder);
  finder.tab = tab;
  const all = [
    { key: 'apollo', label: 'Apollo' },
    { key: 'ai', label: 'Ask the AI' },
    { key: 'claude', label: 'Claude' },
  ];
  drawInto('fcBody', html`${tabs({ label: 'Where to look', tabs: all, on: tab, press: (key) => call('_zvFcTab', key) })}${body(finder)}`);
  document.querySelector<HTMLElement>('#fcBody [aria-selected=true]')?.focus();
}

export function _zvFindContacts(id: string): void {
  _zvFcClose();
  const record = on._entityDetailState?.id === id ? on._entityDetailState.record : {};
  const account = { name: displayName('company', record), domain: ownDomain(firstText(record, 'companyUrl', 'url')) };
  show({
    id,
    ...account,
    tab: 'apollo',
    people: [],
    picked: new Map(),
    page: 1,
    pages: 1,
    question: questionFor(account, 'exec'),
    answer: '',
    pasted: '',
    preset: 'exec',
  });
}

function show(state: Finder): void {
  finder = state;
  const { name, tab } = state;
  const intro = html`<p class="muted">Look with Apollo, the app's AI, or your Claude app. Nobody is added until you say so.</p><div id="fcBody"></div>`;
  const opened = openDialog({ id: 'zvFc', title: `Find new contacts at ${name}`, width: 600, body: intro });
  // An answer took a minute, and its question some thought.
  keepsTyped(opened, () => Boolean(finder && (finder.answer || finder.pasted || finder.question !== questionFor(finder, finder.preset))));
  _zvFcTab(tab);
}

export function _zvFcClose(): void {
  dialog()?.close();
}

export function _zvFcPreset(preset: string): void {
  if (finder) _zvFcTab(Object.assign(finder, { preset, question: questionFor(finder, preset) }).tab);
}

export function _zvFcTyped(field: 'question' | 'pasted', text: string): void {
  if (finder) finder[field] = text;
}

export async function _zvFcSearch(page: number): Promise<void> {
  const state = finder;
  if (!state) return;
  keepTicks(state);
  drawInto('fcApolloOut', empty({ text: 'Searching Apollo…' }));
  const answer = await ask(apolloPeople, { companyId: state.id, page });
  if (state !== finder) return;
  const again = tryAgain(call('_zvFcSearch', page));
  if (!answer.ok) return drawInto('fcApolloOut', empty({ text: answer.error, action: again, alert: true }));
  Object.assign(state, { people: answer.people, page, pages: answer.totalPages ?? 1 });
  drawInto('fcApolloOut', state.people.length ? apolloList(state) : empty({ text: 'Apollo lists nobody there.' }));
}

function leftOut({ skipped: { length: known }, notRevealed: { length: hidden } = [], revealError }: ApolloImport): string {
  const parts = [
    known && `${known} ${known === 1 ? 'was' : 'were'} already here`,
    hidden &&
      `${hidden} could not be looked up in full, so ${hidden === 1 ? 'that one was' : 'those were'} not added${revealError ? ` (${revealError})` : ''}`,
  ];
  return parts.filter(Boolean).join('. ');
}

export async function _zvFcImport(pressed?: HTMLButtonElement): Promise<void> {
  const state = finder;
  if (state) keepTicks(state);
  const people = [...(state?.picked.values() ?? [])];
  if (!state || !people.length) return failed('Tick at least one person');
  // Each person costs a credit, and some seconds.
  const done = atWork(pressed, 'Adding…');
  const answer = await ask(importApolloPeople, { companyId: state.id, people });
  done();
  if (!answer.ok) return failed(answer.error && answer.error !== noServer ? answer.error : 'Could not add them');
  const isGood = answer.created.length > 0 || !answer.notRevealed?.length;
  if (isGood && state === finder) _zvFcClose();
  showToast({ kind: isGood ? 'success' : 'error', title: `${answer.created.length} added`, msg: leftOut(answer) });
  if (isGood) await on._entityDetailRefresh();
}

export async function _zvFcAi(): Promise<void> {
  const [state, userPrompt, go] = [finder, typed('fcQuestion'), document.getElementById('fcAiGo')];
  const refuse = (why: string): void => drawInto('fcAiOut', html`<p class="late">${why}</p>`);
  if (!state || !userPrompt) return refuse('Write your question first.');
  drawInto('fcAiOut', html`<p class="muted">Searching... this can take a minute.</p>`);
  go?.toggleAttribute('disabled', true);
  const answer = await ask(runPrompt, {
    entityType: 'company',
    entityId: state.id,
    promptName: 'Find new contacts',
    userPrompt,
    webSearch: true,
    saveAsNote: false,
  });
  go?.toggleAttribute('disabled', false);
  if (state !== finder) return;
  if (!answer.ok) return refuse(answer.error || 'The AI search did not work.');
  state.answer = answer.text;
  const notice = 'Web search is not available with your AI setup, so this is from what the AI already knows. Check names before adding.';
  drawInto('fcAiOut', html`${answer.searchUnavailable && html`<p class="soon">${notice}</p>`}${aiAnswer(state)}`);
}

export async function _zvFcClaude(): Promise<void> {
  const question = typed('fcQuestion');
  if (!question) return failed('Write your question first');
  const isCopied = await copyText(question);
  await ask(openAssistant, {});
  if (isCopied) showToast({ kind: 'success', title: 'Prompt copied', msg: 'Paste it into Claude, then paste the answer back here.' });
  else showToast({ kind: 'success', title: 'Claude opened', msg: 'Copy the prompt from here into Claude.' });
}

/** `source` is `ai`, or the id of the box that holds the text. Each person found is confirmed or discarded by the user. */
export async function _zvFcAddFrom(source: string): Promise<void> {
  const state = finder;
  const text = source === 'ai' ? state?.answer : typed(source);
  if (!state || !text) return failed('Nothing to read yet');
  _zvFcClose();
  const isRead = await on._autoExtractContactsFromNote(text, state.id, state.domain, { notify: true, entityType: 'company' }).catch(() => {
    failed('Could not read the people out of that');
    return false;
  });
  // What was searched for or pasted is there to try again with.
  if (!isRead && state === finder) show(state);
}
