/** A conversation's living summary in its slot. The server's cache is the only store; reading it spends no AI call. */
import { ask, noServer } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon, iconButton, pill } from '#core/page/kit.ts';
import { messageSummary, threadSummary } from '../../shared/summaries.ts';
import { internalMark } from '../../shared/summary-rules.ts';
import { _inboxThreadData, threadIds } from './context.ts';

const box = /^\[([ x])\]\s*/i;

function itemHtml(line: string): Html {
  const isDone = box.exec(line)?.[1] !== ' ';
  const words = line.replace(box, '');
  const tag = html`<span title="From an internal note — removed if you share this summary">${pill('internal', 'amber')}</span>`;
  return html`<div class="${isDone ? 'sum-item done' : 'sum-item'}"><span role="img" aria-label="${isDone ? 'Done' : 'Open'}">${isDone ? '✓' : '○'}</span><span>${words.replace(internalMark, '')}</span>${internalMark.test(words) && tag}</div>`;
}

/** A summary's lead as one paragraph, then its open and done items. */
export function _threadSumLinesHtml(summary: string): Html {
  const lines = summary.split('\n').flatMap((line) => line.trim() || []);
  const lead = lines.filter((line) => !box.test(line)).join(' ');
  return html`${lead && html`<p class="sum-lead">${lead}</p>`}${lines.filter((line) => box.test(line)).map(itemHtml)}`;
}

export function _inboxThreadSumHtml(summary: string, isStale: boolean | 'message' | 'record', hash: string): Html {
  const since = isStale === 'record' ? 'The record has changed since.' : 'A new reply came in since.';
  return html`<div class="sum-box">
    ${icon('sparkle', 's')}<div class="grow">${_threadSumLinesHtml(summary)}${isStale && html`<p class="muted">${since}</p>`}</div>
    ${iconButton({ label: 'Summarize again', icon: 'refresh', small: true, press: call('_inboxGenThreadSummary', hash) })}
  </div>`;
}

const note = (words: string): Html => html`<span class="muted">${words}</span>`;
const failure = (error?: string): Html =>
  html`<span class="sum-failed" role="alert">${error === noServer ? 'Failed' : error || 'Could not summarize'}</span>`;

const aboutSummary = 'the thread summary';
const staleSince = { message: 'a new reply came in since', record: 'the record has changed since' };

/** Says in the head of the card "Where it stands" how far its summary goes. */
function noteInHead(hash: string, words: string): void {
  const line = document.getElementById(`thsum_${hash}`)?.closest('.zvR-sum')?.querySelector('.zvR-note');
  if (line) line.textContent = words;
}

/** Where no request gets through to the AI, `unasked` stands there; without it, as the user pressed, the reason does. */
export async function _inboxGenThreadSummary(hash: string, unasked?: Html): Promise<void> {
  const [slot, context] = [`thsum_${hash}`, _inboxThreadData[hash]];
  if (!context || !document.getElementById(slot)) return;
  const messageIds = threadIds(context);
  if (!messageIds.length) return drawInto(slot, note('No messages to summarize.'));
  drawInto(slot, note('Summarizing thread…'));
  const answer = await ask(threadSummary, { messageIds, threadKey: context.key, generate: true });
  if (unasked && 'shutOut' in answer && answer.shutOut) return drawInto(slot, unasked);
  if (!answer.ok || !answer.summary) return drawInto(slot, failure(answer.ok ? '' : answer.error));
  drawInto(slot, _inboxThreadSumHtml(answer.summary, false, hash));
  noteInHead(hash, aboutSummary);
}

/** Shows the stored summary; one that is missing or stale is written anew, where there is an AI to write it. */
export async function _inboxLoadThreadSummary(hash: string): Promise<void> {
  const context = _inboxThreadData[hash];
  if (!context) return;
  const answer = await ask(threadSummary, { messageIds: threadIds(context), threadKey: context.key, generate: false });
  const stored =
    answer.ok && answer.summary ? _inboxThreadSumHtml(answer.summary, Boolean(answer.stale) && (answer.staleReason ?? true), hash) : html``;
  if (answer.ok && ((answer.summary && !answer.stale) || answer.needsSetup)) drawInto(`thsum_${hash}`, stored);
  else await _inboxGenThreadSummary(hash, stored);
}

/** Where the open message's conversation stands: what was written of it before. A new summary is written only when asked for. */
export function sumCardHtml(hash: string): Html {
  const ask = button({
    label: 'Summarize',
    small: true,
    press: call('_inboxGenThreadSummary', hash),
    more: { title: 'Summarize this thread with AI', class: 'btn small zvR-sumGo' },
  });
  return html`<section class="zvR-sum" aria-label="Where it stands">
    <header class="zvR-sumHead">${icon('sparkle', 14)}<b>Where it stands</b><span class="zvR-note muted cut grow">${aboutSummary}</span>${ask}</header>
    <div id="thsum_${hash}" class="zvR-sumBody" aria-live="polite">${note('Looking for a summary…')}</div>
  </section>`;
}

/** The place of a summary without that card: it holds nothing until there is one. */
export const sumSlotHtml = (hash: string): Html => html`<div class="thread-summary" id="thsum_${hash}" aria-live="polite"></div>`;

/** Fills either from what is stored, without spending an AI call. */
export async function showStoredSummary(hash: string): Promise<void> {
  const [context, slot] = [_inboxThreadData[hash], `thsum_${hash}`];
  const place = document.getElementById(slot);
  if (!context || !place) return;
  const before = place.firstElementChild;
  const answer = await ask(threadSummary, { messageIds: threadIds(context), threadKey: context.key, generate: false });
  // The user may have asked for a new one meanwhile.
  if (!place.isConnected || place.firstElementChild !== before) return;
  const { summary = '', stale = false, staleReason = 'message' } = answer.ok ? answer : {};
  if (!before) return drawInto(slot, summary && _inboxThreadSumHtml(summary, stale && staleReason, hash));
  if (!answer.ok) return drawInto(slot, '');
  if (!summary) return drawInto(slot, note('No summary yet. Summarize writes one: where it stands and what is still open.'));
  drawInto(slot, _inboxThreadSumHtml(summary, false, hash));
  if (stale) noteInHead(hash, staleSince[staleReason]);
}

export async function _inboxSummarize(messageId: string): Promise<void> {
  drawInto(`sum_${messageId}`, note('Summarizing…'));
  const answer = await ask(messageSummary, { messageId });
  drawInto(`sum_${messageId}`, answer.ok && answer.summary ? html`${answer.summary}` : failure(answer.ok ? '' : answer.error));
}
