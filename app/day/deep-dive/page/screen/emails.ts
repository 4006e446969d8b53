/** The record's mail: its threads, searched and by tabs. */
import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, row, tabs } from '#core/page/kit.ts';
import { drawRowsInView, lateRows } from '#core/page/late-rows.ts';
import { holds } from '#core/shared/searched.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { readConversation } from '#mail/inbox/shared/routes.ts';
import { _mailGroupThreads } from '#mail/inbox/shared/turns/threads.ts';
import { mailTexts, recordMail } from '#mail/mailbox/shared/record-mail.ts';
import { _ddState, type DeepDiveMessage, type DeepDiveThread } from '../state.ts';
import { _ddLoadThreadSummary, threadView } from './conversation.ts';
import { drawContent, fill, sayInDetails } from './place.ts';
import { must, type DeepDiveSection } from './section.ts';
import { _ddThreadActions, draftsHtml, loadDrafts } from './thread-actions.ts';

/** The search, the tab and the open groups stay from one record to the next. */
export let _ddEmailQ = '';
let tab = 'all';
export const _ddSecOpen: Record<string, boolean> = { conversations: true, archived: false };

const isReceived = ({ dir }: DeepDiveMessage): boolean => dir === 'in';
const wordsOf = ({ text, snippet, from, to, contactEmail, contactName }: DeepDiveMessage): string =>
  [text ?? snippet, from, to, contactEmail, contactName].join(' ');

export function _ddEmailFilterThreads(threads: readonly DeepDiveThread[]): DeepDiveThread[] {
  const query = _ddEmailQ.trim();
  return threads.filter(({ title, msgs }) => !query || holds(title, query) || msgs.some((message) => holds(wordsOf(message), query)));
}

/** Whose words are here already, by record. */
let textsOf = '';

/** The list knows only how each mail begins; a search looks at all of it. */
async function readTexts(messages: readonly DeepDiveMessage[]): Promise<boolean> {
  const answer = await ask(mailTexts, { ids: messages.map(({ id }) => id).join(',') });
  if (!('texts' in answer)) return false;
  for (const message of messages) message.text = answer.texts[message.id] ?? message.text ?? '';
  return true;
}

let pause: ReturnType<typeof setTimeout> | undefined;
const pauseMs = 220;

async function search(): Promise<void> {
  const asked = _ddEmailQ;
  const { companyId = '', threadsAll } = _ddState;
  const isRead = !asked.trim() || textsOf === companyId || (await readTexts(threadsAll.flatMap(({ msgs }) => msgs)));
  if (companyId !== _ddState.companyId) return;
  // The mail was read again meanwhile.
  if (threadsAll !== _ddState.threadsAll) return search();
  if (isRead && asked.trim()) textsOf = companyId;
  if (asked !== _ddEmailQ || _ddState.section !== 'emails') return;
  Object.assign(_ddState, { threads: _ddEmailFilterThreads(_ddState.threadsAll), threadSel: -1 });
  drawList();
  const first = _ddState.threads.findIndex(inTab);
  if (first >= 0) return _ddPickThread(first);
  showNoThread('No emails match this search.');
}

/** Applies the search once the user pauses. */
export function _ddEmailSearchInput(text: string): void {
  _ddEmailQ = text;
  clearTimeout(pause);
  pause = setTimeout(() => void search(), pauseMs);
}

/** Opens or closes a group of the list. */
export function _ddToggleSec(key: string): void {
  const body = document.getElementById(`ddsec_${key}`);
  if (!body) return;
  body.hidden = !body.hidden;
  _ddSecOpen[key] = !body.hidden;
  const caret = document.getElementById(`ddseccaret_${key}`);
  caret?.replaceChildren(body.hidden ? '▸' : '▾');
  caret?.closest('button')?.setAttribute('aria-expanded', String(!body.hidden));
}

const inTab = ({ latest }: DeepDiveThread): boolean => tab === 'all' || isReceived(latest) === (tab === 'received');

function threadRow(thread: DeepDiveThread): Html {
  const { title, msgs, latest } = thread;
  const at = _ddState.threads.indexOf(thread);
  return row({
    title: html`<span class="cut">${latest.contactName || latest.contactEmail || latest.from || latest.to}</span>${msgs.length > 1 && html`<span class="muted">${msgs.length}</span>`}`,
    figure: nearDay(latest.at),
    detail: title,
    press: call('_ddPickThread', at),
    more: { class: at === _ddState.threadSel ? 'li can-press on' : 'li can-press', 'data-thread': at },
  });
}

function group(key: string, label: string, threads: readonly DeepDiveThread[]): Html | false {
  const isOpen = _ddSecOpen[key] === true;
  const head = html`<button type="button" class="dd-group" aria-expanded="${String(isOpen)}" onclick="${call('_ddToggleSec', key)}"><span id="ddseccaret_${key}">${isOpen ? '▾' : '▸'}</span>${label}<span class="num muted">${threads.length}</span></button>`;
  return threads.length > 0 && html`${head}<div id="ddsec_${key}" ${!isOpen && 'hidden'}>${lateRows(threads, threadRow, 14)}</div>`;
}

export function _ddThreadListHtml(): Html {
  const shown = _ddState.threads.filter(inTab);
  const choices = [
    { key: 'all', label: 'All' },
    { key: 'received', label: 'Received' },
    { key: 'sent', label: 'Sent' },
  ];
  const isArchived = ({ latest }: DeepDiveThread): boolean => latest.archived === true;
  return html`${tabs({ label: 'Which mail', tabs: choices, on: tab, look: 'caps', press: (key) => call('_ddThreadTab', key) })}
    ${group(
      'conversations',
      'Conversations',
      shown.filter((thread) => !isArchived(thread)),
    )}${group('archived', 'Archived', shown.filter(isArchived))}
    ${!shown.length && empty({ text: _ddEmailQ.trim() ? 'No emails match this search.' : 'No emails here.' })}`;
}

function drawList(): void {
  const place = document.getElementById('ddThreadListBox');
  if (!place) return;
  place.innerHTML = _ddThreadListHtml().text;
  drawRowsInView(place);
}

function contentHtml(): Html {
  const search = field({
    label: 'Search',
    bare: true,
    type: 'search',
    value: _ddEmailQ,
    input: call('_ddEmailSearchInput', value),
    more: { id: 'ddEmSearch', placeholder: 'Search these emails…' },
  });
  return html`<div class="dd-bar">${search}</div><div id="ddThreadListBox">${_ddThreadListHtml()}</div>`;
}

/** Switches the tab and opens its first thread. */
export function _ddThreadTab(next: string): Promise<void> | void {
  tab = next;
  const first = _ddState.threads.findIndex(inTab);
  if (first >= 0) return _ddPickThread(first);
  _ddState.threadSel = -1;
  drawList();
  const words = tab === 'all' ? '' : `${tab} `;
  sayInDetails(`No ${words}email in this view.`);
  on._ddWorkspace();
}

/** Takes in the whole messages of a thread, of which the list knows only the beginnings. */
async function complete(thread: DeepDiveThread): Promise<void> {
  if (thread.msgs.every(({ segments }) => segments)) return;
  const answer = await ask(readConversation, { id: thread.latest.id });
  if (!answer.ok) return;
  const whole = new Map(answer.messages.map((message) => [message.id, message]));
  for (const message of thread.msgs) {
    const known = Object.entries(message).filter(([, content]) => content !== '' && content !== undefined);
    Object.assign(message, whole.get(message.id), Object.fromEntries(known));
  }
}

function peopleOn({ msgs }: DeepDiveThread): string[] {
  const written = msgs.flatMap(({ from, to, cc, contactEmail }) => [from, to, cc, contactEmail]);
  return [...new Set([...written.flatMap(on._inboxAddrsIn), ...Object.keys(on._zvMeSet())])];
}

/** While no thread is open, what was offered for the last one is gone. */
function showNoThread(why: string): void {
  sayInDetails(why);
  const drafts = draftsHtml();
  if (drafts.text) fill('ddCol5', drafts);
  else on._ddWorkspace();
}

/** Opens a thread: its conversation, and beside it what can be done with it. */
export const _ddPickThread = (index: number): Promise<void> => showThread(index);

/** Whether the conversation of a thread stands in its column. */
const isDrawn = (thread?: DeepDiveThread): boolean => document.getElementById('ddThSum')?.dataset['of'] === thread?.key;

async function showThread(index: number, isReadAgain = false): Promise<void> {
  _ddState.threadSel = index;
  const thread = _ddState.threads[index];
  const isOpen = (): boolean => _ddState.section === 'emails' && _ddState.threads[_ddState.threadSel] === thread;
  if (document.getElementById('ddThreadListBox')) drawList();
  else drawContent('emails', contentHtml());
  if (!thread) return showNoThread('No thread selected.');
  // The people's names and the whole messages make a conversation; until then it shows what the list knows.
  const reading = Promise.all([complete(thread), on._zvEnrichPeople(peopleOn(thread))]).catch(() => {});
  const isShown = isDrawn(thread);
  // A report that was opened beside the thread stays when new mail comes in.
  const isTaken = (): boolean => isReadAgain && document.querySelector('#ddCol5:not(:empty, :has(#ddThreadTask))') !== null;
  const drawBoth = (): boolean => {
    if (!isTaken()) fill('ddCol5', html`${_ddThreadActions(thread)}${draftsHtml()}`);
    return fill('ddCol4', threadView(thread));
  };
  if (!isShown) drawBoth();
  await reading;
  if (isOpen() && (drawBoth() || !isShown)) await _ddLoadThreadSummary(thread);
}

function threadsFrom(messages: DeepDiveMessage[]): DeepDiveThread[] {
  return _mailGroupThreads(messages).map(({ key, title, msgs, latest }) => ({ key, title, msgs, latest }));
}

export const emails: DeepDiveSection = {
  key: 'emails',
  label: 'Emails',
  cards: ['email_history'],
  tools: () => [
    button({ label: 'Compose', icon: 'mail', small: true, kind: 'line', press: call('_ddCompose') }),
    button({ label: 'Import email', icon: 'download', small: true, kind: 'line', press: call('_ddImportEmail') }),
  ],
  async load({ type, id }) {
    const [mail] = await Promise.all([ask(recordMail, { type, id }).then(must), loadDrafts(), on._zvCfgEnsure()]);
    const messages = mail.emails.map((one): DeepDiveMessage => ({
      ...one,
      at: one.sentAt,
      dir: one.direction === 'inbound' ? 'in' : 'out',
    }));
    const isRead = _ddEmailQ.trim() !== '' && (await readTexts(messages));
    return () => {
      textsOf = isRead ? id : '';
      const before = _ddState.threads[_ddState.threadSel];
      const wasDrawn = before !== undefined && isDrawn(before);
      const open = before?.latest.id;
      _ddState.threadsAll = threadsFrom(messages);
      _ddState.threads = _ddEmailFilterThreads(_ddState.threadsAll);
      const again = _ddState.threads.findIndex(({ msgs }) => msgs.some((message) => message.id === open));
      const first = again >= 0 ? again : _ddState.threads.findIndex((thread) => inTab(thread) && !thread.latest.archived);
      drawContent('emails', contentHtml());
      void showThread(first, wasDrawn && again >= 0);
    };
  },
};
