/** The living summary of the thread that is read. Reading one spends no call of the AI; only writing one does. */
import { ask, noServer } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { threadSummary } from '#mail/inbox/shared/summaries.ts';
import { _shareStripInternal } from '#mail/inbox/shared/summary-rules.ts';
import { shareFromRecord } from './rows.ts';
import { _ehThreads, type HistoryThread } from './state.ts';

/** The summaries as they were last shown, by their thread's index. */
export const _ehThreadSums: { [index: string]: string } = {};

export const summarySlot = (index: number): Html => html`<div id="ehsum_${index}" class="history-summary" data-thread-at="${index}"></div>`;

/** Where the thread stands now: mail that came meanwhile had all of them grouped anew. */
const indexOf = ({ msgs: [newest] }: HistoryThread): number => _ehThreads.findIndex(({ msgs }) => msgs.some(({ id }) => id === newest?.id));
const slotOf = (thread: HistoryThread): HTMLElement | null => document.getElementById(`ehsum_${indexOf(thread)}`);

const summaryOf = ({ key, msgs }: HistoryThread, generate: boolean) =>
  ask(threadSummary, { messageIds: msgs.map(({ id }) => id).toReversed(), threadKey: key, generate });

export function _ehThreadSumBoxHtml(thread: HistoryThread, summary: string, isStale = false, why = ''): Html {
  const index = indexOf(thread);
  _ehThreadSums[index] = summary;
  const [label, title] =
    why === 'record'
      ? ['↻ record updated', 'Something was filed to this account since this summary was written']
      : ['↻ new reply', 'A new message arrived since this summary'];
  const stale = isStale && button({ label, small: true, kind: 'line', press: call('_ehGenThreadSummary', index), more: { title } });
  const share = button({
    label: '↗ Share',
    small: true,
    press: call('_ehShareThread', index),
    more: { title: 'Share this summary into the shared account' },
  });
  return html`<div class="row"><span class="mail-status">Thread summary</span>${stale}<span class="grow"></span>${share}</div>${on._threadSumLinesHtml(summary)}`;
}

export function _ehThreadSumEmptyHtml(index: number): Html {
  return button({ label: 'Summarize this thread', icon: 'sparkle', small: true, kind: 'line', press: call('_ehGenThreadSummary', index) });
}

/** Fills the slots that are drawn and were not asked for yet. One message is no thread. */
export async function _ehLoadThreadSummaries(): Promise<void> {
  const slots = [...document.querySelectorAll<HTMLElement>('.history-summary:not([data-done])')];
  await Promise.all(
    slots.map(async (slot) => {
      slot.dataset['done'] = '1';
      const index = Number(slot.dataset['threadAt']);
      const thread = _ehThreads[index];
      const answer = thread && thread.msgs.length > 1 && (await summaryOf(thread, false));
      if (!answer || !answer.ok || !slot.isConnected) return;
      const { summary, stale, staleReason } = answer;
      slot.innerHTML = (summary ? _ehThreadSumBoxHtml(thread, summary, stale, staleReason) : _ehThreadSumEmptyHtml(indexOf(thread))).text;
    }),
  );
}

export async function _ehGenThreadSummary(index: number): Promise<void> {
  const thread = _ehThreads[index];
  const waiting = thread && slotOf(thread);
  if (!waiting) return;
  waiting.innerHTML = html`<span class="muted">Summarizing…</span>`.text;
  const answer = await summaryOf(thread, true);
  const slot = slotOf(thread);
  if (!slot) return;
  const why = (!answer.ok && answer.error !== noServer && answer.error) || 'Could not summarize';
  const failed = html`<div class="row"><span class="late grow" role="alert">${why}</span>${_ehThreadSumEmptyHtml(indexOf(thread))}</div>`;
  slot.innerHTML = (answer.ok && answer.summary ? _ehThreadSumBoxHtml(thread, answer.summary) : failed).text;
}

/** What the summary drew from internal notes stays here. */
export function _ehShareThread(index: number): void {
  const [thread, summary] = [_ehThreads[index], _ehThreadSums[index]];
  if (!thread || !summary) return;
  const body = _shareStripInternal(summary);
  const subject = `Summary: ${thread.subject}`;
  shareFromRecord('email_send', { id: `summary-${thread.msgs[0]?.id}`, kind: 'summary', subject, body, sentAt: thread.lastAt }, subject);
}
