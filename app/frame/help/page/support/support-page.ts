import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, figure, iconButton, pageHead, pill, select, tabs, textArea, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import {
  addToKb,
  bodyOf,
  fileTicket,
  listKb,
  listTickets,
  mailTicket,
  removeFromKb,
  supportInbox,
  titleOf,
  type KbEntry,
  type KbKind,
  type Ticket,
} from '../../shared/support.ts';

const tabLabels = { submit: 'Ask for help', faq: 'FAQ', wiki: 'Wiki', mine: 'My requests' };

let _supportTab = 'submit';
let _supportKb: KbEntry[] = [];
/** What is typed on each tab, by the ids of its fields: it outlives a look at the other tabs and pages. */
const drafts: Record<string, Partial<Record<string, string>>> = {};

const typed = (id: string): string => document.querySelector<HTMLInputElement>(`#${id}`)?.value ?? '';
const failedToLoad = empty({ text: 'Failed to load.', action: tryAgain(call('loadSupport')), alert: true });

function fill(place: HTMLElement | null, content: Html | Html[] | string): void {
  if (place) place.innerHTML = html`${content}`.text;
}

/** The help pages are looked through in the chat, which answers with them. */
const lookInHelp = (question: string): Html =>
  button({ label: 'Look in the help', icon: 'book', press: call('_zvChatAskSupport', question) });

export function loadSupport(): Promise<void> {
  return _supportSwitchTab(_supportTab);
}

export async function _supportSwitchTab(tab: string): Promise<void> {
  _supportTab = tab;
  const all = Object.entries(tabLabels).map(([key, label]) => ({ key, label }));
  const bar = tabs({ label: 'Support', tabs: all, on: tab, press: (key) => call('_supportSwitchTab', key) });
  const actions = html`${lookInHelp('')}${button({ label: 'What’s new', press: call('_zvWhatsNewShow', true) })}`;
  const mount = document.getElementById('supportMount');
  const hadFocus = mount?.contains(document.activeElement);
  if (mount) rewrite(mount, html`${pageHead({ title: 'Support', actions })}${bar}<div id="supportBody"></div>`);
  if (hadFocus) mount?.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
  const body = document.getElementById('supportBody');
  if (!body) return;
  body.oninput = ({ target }) => ((drafts[tab] ??= {})[(target as HTMLInputElement).id] = (target as HTMLInputElement).value);
  if (tab === 'submit') await renderForm(body);
  else if (tab === 'faq' || tab === 'wiki') await _supportRenderKb(body, tab);
  else if (tab === 'mine') await _supportRenderTickets(body);
}

const types = Object.entries({ question: 'A question', bug: 'Something is broken', feature: 'A wish', other: 'Something else' });
const severities = Object.entries({ normal: 'Normal', low: 'It can wait', high: 'I can’t work' });

async function renderForm(body: HTMLElement): Promise<void> {
  const read = await ask(readConfig, {});
  const config = 'error' in read ? {} : read;
  const own = (id: string, otherwise = '') => ({ over: true, value: drafts['submit']?.[id] ?? otherwise, more: { id } });
  const choices = (pairs: [string, string][]) => pairs.map(([key, label]) => ({ value: key, label }));
  fill(
    body,
    html`<div class="sup-form">
      ${select({ label: 'About', choices: choices(types), ...own('supType') })}${select({ label: 'Urgency', choices: choices(severities), ...own('supSeverity') })}
      ${field({ label: 'Subject', full: true, ...own('supSubject') })}${textArea({ label: 'Details', rows: 7, ...own('supDetails') })}
      ${field({ label: 'Answer me at', type: 'email', ...own('supEmail', config.userEmail) })}
      ${field({ label: 'Support’s address', type: 'email', over: true, value: supportInbox(config), change: call('_supportSetAddress', value), more: { placeholder: 'None: requests stay on this computer' } })}
    </div>
    <div class="acts">${button({ label: 'Submit', kind: 'primary', press: call('_supportSubmit'), more: { id: 'supSubmitBtn' } })}<span id="supSubmitMsg" role="status"></span></div>`,
  );
}

export async function _supportSetAddress(address: string): Promise<void> {
  const saved = await ask(writeConfig, { supportEmail: address.trim() });
  if (!saved.ok) showToast({ kind: 'error', title: 'The address was not saved', msg: saved.error });
}

export async function _supportSubmit(): Promise<void> {
  const [type, subject, details, severity, email] = ['supType', 'supSubject', 'supDetails', 'supSeverity', 'supEmail'].map((id) =>
    typed(id).trim(),
  );
  const say = (text: string, look = 'sup-refused'): void =>
    fill(document.getElementById('supSubmitMsg'), html`<span class="${look}">${text}</span>`);
  if (!subject && !details) return say('Add a subject or details.');
  say('Submitting...', 'muted');
  const submit = document.querySelector<HTMLButtonElement>('#supSubmitBtn');
  const done = atWork(submit, 'Submit');
  // The mail can take its time: whoever comes back to the form meanwhile finds it free for another request.
  const sent = drafts['submit'];
  delete drafts['submit'];
  const filed = await ask(fileTicket, { type, subject, details, severity, email, page: location.hash });
  done();
  const isStillThere = submit?.isConnected;
  if (!filed.ok) {
    drafts['submit'] = { ...sent, ...drafts['submit'] };
    if (!isStillThere) await loadSupport();
    return say((filed.error !== noServer && filed.error) || 'Failed to submit.');
  }
  const msg = filed.emailed ? 'Sent to zovira - we will follow up by email.' : 'Logged. (Email notification unavailable right now.)';
  showToast({ kind: 'success', title: 'Request submitted', msg });
  if (!isStillThere) return;
  delete drafts['submit'];
  await _supportSwitchTab('mine');
}

export async function _supportRenderKb(body: HTMLElement, kind: KbKind): Promise<void> {
  if (!body.childElementCount) fill(body, html`<p class="muted">Loading...</p>`);
  const read = await ask(listKb, {});
  if (!read.ok) return fill(body, failedToLoad);
  _supportKb = read.items;
  _supportDrawKb(body, kind, drafts[kind]?.['supKbSearch'] ?? '');
}

function entryHtml(entry: KbEntry): Html {
  return html`<article class="sup-entry">
    <header role="none">
      <button type="button" class="grow" aria-expanded="false" aria-controls="kbBody_${entry.id}" onclick="${call('_supportKbToggle', entry.id)}">${titleOf(entry)}</button>
      ${iconButton({ label: 'Delete', icon: 'close', small: true, press: call('_supportKbDelete', entry.id) })}
    </header>
    <p id="kbBody_${entry.id}" hidden>${bodyOf(entry)}</p>
  </article>`;
}

function entriesHtml(kind: KbKind, term: string): Html | Html[] {
  const holds = (entry: KbEntry): boolean =>
    [titleOf(entry), bodyOf(entry), entry.tags].join(' ').toLowerCase().includes(term.toLowerCase());
  const found = _supportKb.filter((entry) => entry.kind === kind && holds(entry));
  if (found.length) return found.map(entryHtml);
  return empty({ text: 'Nothing here yet.', ...(term && { action: lookInHelp(term) }) });
}

export function _supportDrawKb(body: HTMLElement, kind: KbKind, term: string): void {
  const placeholder = `Search ${kind === 'faq' ? 'the FAQ' : 'the wiki'}...`;
  const search = field({
    label: 'Search',
    bare: true,
    value: term,
    input: call('_supportKbFilter', kind, value),
    more: { id: 'supKbSearch', placeholder },
  });
  fill(
    body,
    html`<div class="sup-tools">${search}${button({ label: '+ Add', kind: 'line', press: call('_supportKbAddForm', kind) })}</div>
      <div id="supKbAddMount">${(drafts[kind]?.['supKbTitle'] || drafts[kind]?.['supKbBody']) && addFormHtml(kind)}</div>
      <div id="supKbList">${entriesHtml(kind, term)}</div>`,
  );
}

export function _supportKbFilter(kind: KbKind, term: string): void {
  fill(document.getElementById('supKbList'), entriesHtml(kind, term));
}

function addFormHtml(kind: KbKind): Html {
  const own = (id: string) => ({ over: true, value: drafts[kind]?.[id], more: { id } });
  return html`<div class="sup-form">
      ${field({ label: kind === 'faq' ? 'Question' : 'Title', full: true, ...own('supKbTitle') })}
      ${textArea({ label: kind === 'faq' ? 'Answer' : 'Text', rows: 5, ...own('supKbBody') })}
    </div>
    <div class="acts">${button({ label: 'Save', kind: 'primary', press: call('_supportKbSave', kind) })}${button({ label: 'Cancel', press: call('_supportKbCancel', kind) })}</div>`;
}

export function _supportKbAddForm(kind: KbKind): void {
  if (!document.getElementById('supKbTitle')) fill(document.getElementById('supKbAddMount'), addFormHtml(kind));
  document.getElementById('supKbTitle')?.focus();
}

export function _supportKbCancel(kind: KbKind): void {
  delete drafts[kind];
  void _supportSwitchTab(kind);
}

export async function _supportKbSave(kind: KbKind): Promise<void> {
  const title = typed('supKbTitle').trim();
  if (!title) return void showToast({ kind: 'warning', title: 'Title is required' });
  const saved = await ask(addToKb, { kind, title, body: typed('supKbBody') });
  if (!saved.ok) return void showToast({ kind: 'error', title: 'The entry was not saved', msg: saved.error });
  delete drafts[kind];
  await _supportSwitchTab(kind);
}

export function _supportKbToggle(id: string): void {
  const text = document.getElementById(`kbBody_${id}`);
  const isHidden = text?.toggleAttribute('hidden');
  text?.parentElement?.querySelector('[aria-expanded]')?.setAttribute('aria-expanded', String(!isHidden));
}

export async function _supportKbDelete(id: string): Promise<void> {
  if (!(await showConfirm('Delete this entry?', [], 'Delete'))) return;
  await ask(removeFromKb, { id });
  await _supportSwitchTab(_supportTab === 'wiki' ? 'wiki' : 'faq');
}

function ticketHtml({ id, type, severity, status, subject, details, createdAt = '', emailed }: Ticket): Html {
  return html`<article class="sup-entry">
    <header role="none">
      ${pill((type || 'other').toUpperCase(), 'muted')}<b class="cut grow">${subject || '(no subject)'}</b>
      ${severity && html`<span class="muted sm">${severity}</span>`}${pill(status || 'open', status === 'resolved' ? 'green' : 'amber')}
    </header>
    ${details && html`<p>${details}</p>`}
    <p class="muted sm">${figure(new Date(createdAt).toLocaleString(), 'muted')}${!emailed && html` · kept on this computer, not mailed ${button({ label: 'Mail it now', small: true, press: call('_supportMail', element, id) })}`}</p>
  </article>`;
}

export async function _supportMail(pressed: HTMLButtonElement, id: string): Promise<void> {
  const done = atWork(pressed, 'Mailing…');
  const sent = await ask(mailTicket, { id });
  done();
  if (!sent.ok) return void showToast({ kind: 'error', title: 'The request was not mailed', msg: sent.error });
  showToast({ kind: 'success', title: 'Sent to zovira', msg: 'We will follow up by email.' });
  if (pressed.isConnected) await _supportSwitchTab('mine');
}

export async function _supportRenderTickets(body: HTMLElement): Promise<void> {
  if (!body.childElementCount) fill(body, html`<p class="muted">Loading...</p>`);
  const read = await ask(listTickets, {});
  if (!read.ok) return fill(body, failedToLoad);
  fill(body, read.tickets.length ? read.tickets.map(ticketHtml) : empty({ text: 'No requests yet. Submit one from the first tab.' }));
}
