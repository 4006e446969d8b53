import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, toggle } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { WaitingJob } from '#book/notes/shared/internal-routes.ts';
import { firstSetting, jobState, openAssistant, saveFirstSetting, writeJobNow } from '../shared/writing-jobs.ts';
import {
  isPending,
  KINDS,
  notWritten,
  secondsLeft,
  waitBounds,
  type FirstSetting,
  type JobKind,
  type JobState,
} from '../shared/writing-jobs.ts';

function left(seconds: number): string {
  return seconds >= 60 ? `${Math.floor(seconds / 60)} min ${String(seconds % 60).padStart(2, '0')} s` : `${seconds} s`;
}

function doneText({ status, error }: Pick<JobState, 'status' | 'error'>): string {
  if (status === 'done') return 'Written by your Claude.';
  return status === 'fellback' ? 'Your Claude did not pick it up, so zovira’s AI wrote it.' : error || notWritten;
}

function cardHtml({ jobId, kind }: WaitingJob, seconds: number): Html {
  return html`<div class="claude-wait">
    <b>${KINDS[kind as JobKind].label}: waiting for your Claude</b>
    <p class="muted">zovira’s AI writes it in <span class="num" role="timer">${left(seconds)}</span>.</p>
    <div class="row">
      ${button({ label: 'Open Claude', kind: 'line', small: true, press: call('_cfOpenClaude', jobId) })}
      ${button({ label: "Use zovira's AI now", small: true, press: call('_cfWriteNow', jobId, element) })}
    </div>
  </div>`;
}

function settingHtml({ on, waitMin }: FirstSetting): Html {
  const change = call('_cfSaveSetting');
  return card({
    title: 'Your Claude writes first',
    more: { id: 'zvClaudeFirst' },
    body: html`<p>With Claude Desktop connected, account summaries and deal reports wait for it. zovira’s AI writes what it does not pick up in time.</p>
      ${toggle({ label: 'Let my Claude write first', checked: on, change, more: { id: 'zvCfOn' } })}
      ${field({ label: 'Minutes to wait', type: 'number', value: waitMin, change, more: { id: 'zvCfWait', ...waitBounds } })}
      <p id="zvCfMsg" class="says muted" role="status"></p>`,
  });
}

export const _zvClaudeFirstKit: {
  cardHtml: typeof cardHtml;
  left: typeof left;
  doneText: typeof doneText;
  settingHtml: typeof settingHtml;
} = { cardHtml, left, doneText, settingHtml };

/** A place of its own in the window's corner; a job that has one there keeps it. */
function cornerFor(jobId: string): HTMLElement {
  const made = (id: string, within: Element): HTMLElement =>
    document.getElementById(id) ?? within.appendChild(Object.assign(document.createElement('div'), { id }));
  const place = made(`zvClaudeWait_${jobId}`, made('zvClaudeWaits', document.body));
  place.className = 'pop';
  return place;
}

/** Ends the wait for a job. */
const waits = new Map<string, () => void>();

/** Counts down the wait for the outside assistant, and calls back once when the piece is written or has failed. Who asks again for the same piece is called in the place of the first. */
export function _zvClaudeWait(job: WaitingJob, mount?: Element | null, onDone?: (job: JobState) => unknown): void {
  const place = mount ?? cornerFor(job.jobId);
  let seconds = secondsLeft(job, Date.now());
  let ticks = 0;
  let isClosed = false;
  waits.get(job.jobId)?.();
  place.innerHTML = cardHtml(job, seconds).text;
  const clock = place.querySelector('[role=timer]')!;

  async function tick(): Promise<void> {
    seconds = Math.max(0, seconds - 1);
    clock.textContent = left(seconds);
    ticks += 1;
    if (seconds && ticks % 4) return;
    const answer = await ask(jobState, { id: job.jobId });
    if (!answer.ok || isClosed) return;
    seconds = answer.secondsLeft ?? seconds;
    if (isPending(answer)) return;
    end();
    if (!mount) {
      place.innerHTML = html`<p class="claude-wait" role="status">${doneText(answer)}</p>`.text;
      setTimeout(() => place.remove(), answer.status === 'failed' ? 9000 : 3500);
    }
    onDone?.(answer);
  }
  const timer = setInterval(tick, 1000);
  function end(): void {
    isClosed = true;
    clearInterval(timer);
    waits.delete(job.jobId);
  }
  waits.set(job.jobId, end);
}

export async function _cfOpenClaude(id: string): Promise<void> {
  const answer = await ask(openAssistant, { id });
  if (!answer.ok) showToast({ kind: 'warning', title: answer.error });
}

/** The card learns what came of it by asking. */
export async function _cfWriteNow(id: string, control: HTMLButtonElement): Promise<void> {
  control.disabled = true;
  control.textContent = 'Writing…';
  await ask(writeJobNow, { id });
}

export async function openClaudeFirst(place: HTMLElement): Promise<void> {
  const answer = await ask(firstSetting, {});
  if (answer.ok) place.innerHTML = settingHtml(answer).text;
  else if (!place.childElementCount) throw new Error(answer.error);
}

export async function _cfSaveSetting(): Promise<void> {
  const [on, wait, says] = ['zvCfOn', 'zvCfWait', 'zvCfMsg'].map((id) => document.getElementById(id)) as [
    HTMLInputElement,
    HTMLInputElement,
    HTMLElement,
  ];
  const answer = await ask(saveFirstSetting, { on: on.checked, waitMin: Number(wait.value) });
  says.textContent = answer.ok ? 'Saved' : answer.error;
  if (!answer.ok) return;
  wait.value = String(answer.waitMin);
  setTimeout(() => says.textContent === 'Saved' && says.replaceChildren(), 1600);
}
