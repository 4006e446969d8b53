import { withoutMarks } from '#ai/models/shared/own-words.ts';
import { ask, noServer } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { chip } from '#core/page/kit/marks.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';
import { panelOf } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isLogAsk, LINES, noteOf, outcome, payload } from '../../shared/support-log.ts';
import { askSupport, fileTicket, type Source } from '../../shared/support.ts';
import { originOf } from './reports.ts';

interface Answer {
  role: 'a';
  /** The question that it answers. */
  q: string;
  text: string;
  pending: boolean;
  answered: boolean;
  sources: Source[];
  /** It was sent on to support. */
  logged: boolean;
}
interface SentLog {
  role: 'log';
  note: string;
  pending: boolean;
  ok: boolean;
  text: string;
}
type Entry = { role: 'q'; text: string } | Answer | SentLog;

/** The conversation of the dock's Support view; it lasts as long as the page. */
export const _zvSupThread: Entry[] = [];

export const _zvSupportLog: {
  isLogAsk: typeof isLogAsk;
  noteOf: typeof noteOf;
  payload: typeof payload;
  outcome: typeof outcome;
  LINES: number;
} = {
  isLogAsk,
  noteOf,
  payload,
  outcome,
  LINES,
};

const [sendLog, sendingLog] = ['Send the app log to support', 'Sending the log...'];
const isBusy = (): boolean => _zvSupThread.some((entry) => entry.role === 'log' && entry.pending);

function introHtml(): Html {
  const { help } = on._zvChatPageCtx();
  const about =
    !_zvSupThread.length && help && html`<h3>${help.t}</h3><p>${help.b}</p><ul>${help.p.map((tip) => html`<li>${tip}</li>`)}</ul>`;
  const more = button({ label: 'Open the Support page', icon: 'help', small: true, kind: 'quiet', press: call('goPanel', 'support') });
  return html`<article class="page-help">${about}${!on.__zvDockOnly && more}</article>`;
}

function logRowHtml(): Html {
  const busy = isBusy();
  return html`<div id="zvSupLogRow">
    ${button({ label: busy ? sendingLog : sendLog, small: true, kind: 'line', disabled: busy, press: call('_zvSupSendLog'), more: { id: 'zvSupLogBtn' } })}
    <p class="muted sm">Sends the last ${LINES} lines of this app's log to zovira support, with whatever is typed in the box as a note. The log can include names and email addresses from your mail. You can also type <b>send the log</b>.</p>
  </div>`;
}

function sourceHtml({ label, panel = '' }: Source): Html {
  return panelOf(panel) && !on.__zvDockOnly ? chip({ label, icon: 'book', press: call('goPanel', panel) }) : html`<span>${label}</span>`;
}

function answerHtml({ text, pending, sources, logged }: Answer, at: number): Html {
  if (pending) return html`<p class="muted">Looking it up…</p>`;
  const escalate = button({ label: 'Send this question to support', small: true, kind: 'line', press: call('_zvSupLog', at) });
  return html`<div class="sup-answer">${on._aiAnswerHtml(text)}
    ${sources.length > 0 && html`<div class="sup-sources muted sm">Sources: ${sources.map(sourceHtml)}</div>`}
    ${logged ? html`<p class="muted sm">This question is under My requests.</p>` : escalate}
  </div>`;
}

function entryHtml(entry: Entry, at: number): Html {
  if (entry.role === 'q') return html`<p class="sup-asked">${entry.text}</p>`;
  if (entry.role === 'a') return answerHtml(entry, at);
  const { note, pending, ok, text } = entry;
  return html`<p class="sup-asked zvSupLogSent">${sendLog}${phrase(': ', note)}</p>
    <p class="sup-outcome zvSupLogSent" data-outcome="${pending ? 'pending' : ok ? 'sent' : 'kept'}">${pending ? sendingLog : text}</p>`;
}

export function _zvDockRenderSupport(): void {
  const list = document.getElementById('dashMessages');
  if (!list || on._ZV_DOCK.view !== 'support') return;
  list.innerHTML = html`${introHtml()}${logRowHtml()}${_zvSupThread.map(entryHtml)}`.text;
  on._zvChatEmptyRender();
  // An answer is read from its start.
  const last = [...list.querySelectorAll('.sup-asked')].at(-1);
  if (last) list.scrollTop += _zvZfix(last.getBoundingClientRect().top - list.getBoundingClientRect().top);
}

async function send(note: string): Promise<void> {
  if (isBusy()) return;
  const entry: SentLog = { role: 'log', note: note.trim(), pending: true, ok: false, text: '' };
  _zvSupThread.push(entry);
  on._zvDockRenderSupport();
  const { label, panel } = on._zvChatPageCtx();
  const filed = await ask(fileTicket, payload(entry.note, await originOf(label || panel)));
  Object.assign(entry, { pending: false }, outcome(!filed.ok && filed.error === noServer ? undefined : filed));
  on._zvDockRenderSupport();
}

/** Sends the log, with what the chat box holds as a note. */
export async function _zvSupSendLog(): Promise<void> {
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput');
  if (isBusy()) return;
  const text = box?.value.trim() ?? '';
  if (box) box.value = '';
  await send(isLogAsk(text) ? noteOf(text) : text);
}

export async function _zvSupAsk(q: string): Promise<void> {
  if (isLogAsk(q)) return send(noteOf(q));
  const entry: Answer = { role: 'a', q, text: '', pending: true, answered: false, sources: [], logged: false };
  _zvSupThread.push({ role: 'q', text: q }, entry);
  on._zvDockRenderSupport();
  const { panel, type: recordType, label: page } = on._zvChatPageCtx();
  const found = await ask(askSupport, { q, panel, recordType, page });
  if (found.ok) Object.assign(entry, { text: found.answer, answered: found.answered, sources: found.sources });
  else entry.text = `The support lookup failed${phrase(': ', found.error !== noServer && found.error)} — you can still log it.`;
  entry.pending = false;
  on._zvDockRenderSupport();
}

/** Sends a question on to support, with the answer that did not help. */
export async function _zvSupLog(index: number): Promise<void> {
  const entry = _zvSupThread[index];
  if (entry?.role !== 'a' || entry.pending || entry.logged) return;
  entry.logged = true;
  const shown = entry.answered ? withoutMarks(entry.text).slice(0, 1500) : '(the help library had no answer)';
  const details = `Asked in the dock support chat: ${entry.q}\n\nAnswer shown: ${shown}`;
  const filed = await ask(fileTicket, { type: 'question', subject: entry.q.slice(0, 120), details });
  entry.logged = filed.ok;
  if (!filed.ok) showToast({ kind: 'error', title: 'Could not log it', msg: filed.error });
  else if (filed.emailed) showToast({ kind: 'success', title: 'Sent to zovira', msg: 'It reached the support inbox.' });
  else showToast({ kind: 'warning', title: 'Kept, but not mailed', msg: 'Saved under Support → My requests.' });
  on._zvDockRenderSupport();
}
