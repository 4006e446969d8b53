/** Update and Rebuild, as the card of a brief and others press them. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { _zvFooterDone, _zvFooterPin } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { briefStatus, refreshBrief, type AccountBrief } from '../../shared/account-brief.ts';

const [minute, hour, day] = [60_000, 3_600_000, 86_400_000];
const shortDay = localFormat(undefined, { month: 'short', day: 'numeric' });
const exact = localFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/** How long ago a time is, in words. */
export function _briefAgo(iso: string): string {
  const at = Date.parse(iso);
  if (Number.isNaN(at)) return '';
  const age = Date.now() - at;
  if (age < 2 * minute) return 'just now';
  if (age < hour) return `${Math.floor(age / minute)}m ago`;
  if (age < day) return `${Math.floor(age / hour)}h ago`;
  const days = Math.floor(age / day);
  if (days === 1) return 'yesterday';
  return days < 7 ? `${days}d ago` : shortDay.format(at);
}

export const _briefExact = (iso: string): string => (Number.isNaN(Date.parse(iso)) ? iso : exact.format(new Date(iso)));

function stamp(word: string, hover: string, at: string): Html {
  return html`<span title="${`${hover} — ${_briefExact(at)}`}"><b>${word}</b> ${_briefAgo(at)}</span>`;
}

/** When the brief last changed, and when everything was last read. It never claims that it never was. */
export function _briefStampHtml(brief: Pick<AccountBrief, 'updatedAt' | 'lastFullAt'> | null | undefined): Html | '' {
  const { updatedAt, lastFullAt } = brief ?? {};
  if (!updatedAt && !lastFullAt) return '';
  return html`<span class="brief-stamp cut muted">${updatedAt && stamp('Updated', 'Last change of any kind', updatedAt)}${updatedAt && lastFullAt && ' · '}${lastFullAt && stamp('Rebuilt', 'Last full rebuild', lastFullAt)}</span>`;
}

/** What was said last of each record's brief, for a card that is drawn anew meanwhile. */
const standing = new Map<string, string>();
export const statusOf = (recordId: string): string => standing.get(recordId) ?? '';

/** On the card of this record alone: the user may be on another by now. */
function say(recordId: string, text: string, stands: string = text): void {
  standing.set(recordId, stands);
  for (const line of document.querySelectorAll(`#briefStatus[data-of="${CSS.escape(recordId)}"]`)) line.textContent = text;
}

/** Of the open record, with a dash before it. */
function _briefFooterName(recordId: string): string {
  const page = on._entityDetailState;
  const name = page?.id === recordId ? displayName(page.type, page.record ?? {}) : '';
  return name && ` — ${name}`;
}

const left = (remaining: number): string => (remaining ? ` ${remaining} more still to read — press Update again.` : '');
const stillToRead = (remaining: number): string => (remaining ? `${remaining} more to read` : '');

const underWay = new Set<string>();

/**
 * Folds in what is new, or with `full` reads everything again. Whoever calls it need not wait: it tells its own failures,
 * and a second press is told nothing of its own.
 */
export async function _briefRefresh(recordId: string, full: boolean): Promise<void> {
  const asked = `${recordId} ${full}`;
  if (underWay.has(asked)) return;
  underWay.add(asked);
  await refresh(recordId, full).finally(() => underWay.delete(asked));
}

async function refresh(recordId: string, full: boolean): Promise<void> {
  const label = `Account Brief${_briefFooterName(recordId)}`;
  say(recordId, full ? 'Reading everything on this account…' : 'Folding in new intel…');
  _zvFooterPin(`${label}: ${full ? 'reading everything on this account…' : 'folding in new intel…'}`);
  const page = on._entityDetailState;
  const entityType = page?.id === recordId ? page.type : '';
  const answer = await ask(refreshBrief, { companyId: recordId, full, entityType });
  if (!answer.ok) {
    say(recordId, '');
    _zvFooterDone(`✗ Account Brief: ${answer.error}`, 'error');
    return void showToast({ kind: 'error', title: 'Could not update the brief', msg: answer.error });
  }
  if ('started' in answer) return _briefPoll(recordId, answer.total);
  if (!answer.brief) {
    // The next note makes that untrue.
    say(recordId, answer.note || 'Nothing to build from yet.', '');
    return _zvFooterDone('Account Brief: nothing to build from yet.');
  }
  const { folded, remaining } = answer;
  const title = folded ? 'Brief updated' : 'The brief is up to date';
  showToast({
    kind: 'success',
    title,
    msg: (folded ? `Folded ${counted(folded, 'item')}.` : 'There was nothing new to read.') + left(remaining),
  });
  _zvFooterDone(`✓ ${label}: ${folded ? `updated (${counted(folded, 'item')} folded)` : 'nothing new'}`);
  say(recordId, stillToRead(remaining));
  await _briefRerender();
}

const lookMs = 1200;
const watched = new Set<string>();

/** Watches a background job until it ends, and says how. */
export async function _briefPoll(recordId: string, announced = 0): Promise<void> {
  if (watched.has(recordId)) return;
  watched.add(recordId);
  await watch(recordId, announced).finally(() => watched.delete(recordId));
}

async function watch(recordId: string, announced: number): Promise<void> {
  const label = `Account Brief${_briefFooterName(recordId)}`;
  const progress = (done: number, total: number): void => {
    say(recordId, `Reading this account… ${done} / ${total} items`);
    _zvFooterPin(`${label}: reading… ${done} / ${total} items`);
  };
  const failed = (why: string): void => {
    say(recordId, '');
    _zvFooterDone(`✗ ${label}: ${why}`, 'error');
    showToast({ kind: 'error', title: 'Brief failed', msg: why });
  };
  for (progress(0, announced); ;) {
    await new Promise((done) => setTimeout(done, lookMs));
    const answer = await ask(briefStatus, { companyId: recordId });
    if (!answer.ok) return failed(answer.error);
    const { job } = answer;
    if (!job) return failed('The app was started again meanwhile. Press Update to go on.');
    if (job.running) {
      progress(job.done, job.total || announced);
      continue;
    }
    if (job.error) return failed(job.error);
    const { total = announced, remaining = 0 } = job;
    showToast({ kind: 'success', title: 'Brief rebuilt', msg: `Read ${counted(total, 'item')}.${left(remaining)}` });
    _zvFooterDone(`✓ ${label}: rebuilt — read ${counted(total, 'item')}${remaining ? `, ${remaining} still queued` : ''}`);
    say(recordId, stillToRead(remaining));
    return _briefRerender();
  }
}

/** Draws the brief anew wherever it shows. */
export async function _briefRerender(): Promise<void> {
  const steps = [
    () => (on._ddState.section === 'brief' ? on._ddLoadSection('brief') : undefined),
    () => on._zvCardRefresh(['account_brief']),
  ];
  for (const step of await Promise.allSettled(steps.map(async (run) => run())))
    if (step.status === 'rejected') console.warn('[brief]', step.reason);
}
