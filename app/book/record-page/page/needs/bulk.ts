/** Picking several rows of Needs doing, to mark them done or dismiss them together. */
import { ask } from '#core/page/ask.ts';
import { call, checked } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { settleReply } from '#day/briefs/shared/reply-triage.ts';
import { settleActivity } from '#day/calendar/shared/activity-routes.ts';
import { dismissNeed, type Need } from '../../shared/needs.ts';
import { _zvNeedsRefresh } from './verbs.ts';

let isBusy = false;
/** What the last run cleared, for its undo. */
let lastKeys: string[] = [];

export const canPick = (items: readonly Need[] = []): boolean => items.length >= 2;

export function selectButton(): Html {
  const more = { id: 'zvnbToggle', title: 'Pick several rows, then mark them done or dismiss them together' };
  return button({ label: 'Select', small: true, press: call('_zvNeedsBulk'), more });
}

type Picked = Pick<Need, 'kind' | 'key' | 'title' | 'action'>;

/** The box holds what it stands for: while somebody picks, the card stays as it is, though other rows were read since. */
export function pickBox({ kind, key, title, action }: Need, at: number): Html {
  const row = JSON.stringify({ kind, key, title, action } satisfies Picked);
  return html`<input type="checkbox" class="chk zvnb-chk" data-ix="${at}" value="${row}" aria-label="Select: ${title.slice(0, 80)}" onchange="${call('_zvNeedsBulkPick')}" />`;
}

export function pickable(rows: Html): Html {
  const go = (id: string, label: string, mode: Mode, title: string): Html =>
    button({ label, small: true, disabled: true, press: call('_zvNeedsBulkGo', mode), more: { id, title } });
  return html`<div id="zvnb" class="zvnb">
    <div class="zvnb-bar">
      ${checkbox({ label: 'All', change: call('_zvNeedsBulkAll', checked), more: { id: 'zvnbAll' } })}
      <span id="zvnbCount" class="grow muted" aria-live="polite">None picked</span>
      ${go('zvnbDone', 'Mark done', 'done', 'Tasks are completed and replies are marked answered. A row with no done of its own is cleared from this list.')}
      ${go('zvnbDismiss', 'Dismiss', 'dismiss', 'Clear the picked rows from this list. Nothing is completed, deleted or sent.')}
      ${button({ label: 'Cancel', small: true, press: call('_zvNeedsBulk') })}
    </div>
    ${rows}
  </div>`;
}

const boxes = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('#zvnb .zvnb-chk')];
const picked = (): Picked[] => boxes().flatMap((box) => (box.checked ? (JSON.parse(box.value) as Picked) : []));

/** While somebody picks, the card stays as it is: what came meanwhile shows once they are done. */
function setPicking(wrapper: HTMLElement, isPicking: boolean): void {
  for (const name of ['zvnb-on', 'editing']) wrapper.classList.toggle(name, isPicking);
}

export function _zvNeedsBulk(): void {
  const wrapper = document.getElementById('zvnb');
  if (isBusy || !wrapper) return;
  const isPicking = !wrapper.classList.contains('zvnb-on');
  setPicking(wrapper, isPicking);
  document.getElementById('zvnbToggle')?.replaceChildren(isPicking ? 'Cancel' : 'Select');
  _zvNeedsBulkAll(false);
  if (!isPicking) void _zvNeedsRefresh();
}

export function _zvNeedsBulkPick(): void {
  const count = picked().length;
  document.getElementById('zvnbCount')?.replaceChildren(isBusy ? 'Working…' : count ? `${count} picked` : 'None picked');
  Object.assign(document.getElementById('zvnbAll') ?? {}, { checked: count > 0 && count === boxes().length });
  for (const one of document.querySelectorAll<HTMLButtonElement>('#zvnbDone, #zvnbDismiss')) one.disabled = isBusy || !count;
}

export function _zvNeedsBulkAll(isTicked: boolean): void {
  for (const box of boxes()) box.checked = isTicked;
  _zvNeedsBulkPick();
}

type Mode = 'done' | 'dismiss';
interface Result extends Record<'done' | 'cleared' | 'failed', number> {
  keys: string[];
}

async function settle({ kind, key, title, action: { arg } }: Picked, mode: Mode): Promise<'done' | 'cleared' | 'failed'> {
  if (mode === 'done' && kind === 'task')
    return (await ask(settleActivity, { action: 'complete', activityId: arg })).ok ? 'done' : 'failed';
  if (mode === 'done' && kind === 'reply') return (await ask(settleReply, { action: 'done', id: arg })).ok ? 'done' : 'failed';
  return (await ask(dismissNeed, { key, title: title.slice(0, 160) })).ok ? 'cleared' : 'failed';
}

export async function _zvNeedsBulkGo(mode: Mode): Promise<Result | undefined> {
  const needs = picked();
  if (isBusy || !needs.length) return undefined;
  isBusy = true;
  _zvNeedsBulkPick();
  const result: Result = { done: 0, cleared: 0, failed: 0, keys: [] };
  for (const need of needs) {
    const outcome = await settle(need, mode);
    result[outcome] += 1;
    if (outcome === 'cleared') result.keys.push(need.key);
  }
  [isBusy, lastKeys] = [false, result.keys];
  const wrapper = document.getElementById('zvnb');
  if (wrapper) setPicking(wrapper, false);
  const { done, cleared, failed } = result;
  const undo = {
    msg: 'Cleared rows are only off this list; nothing was deleted or sent.',
    actionLabel: 'Undo clearing',
    onclickJs: call('_zvNeedsBulkUndo'),
  };
  // One toast at a time, for only the last run can be undone.
  showToast({
    id: 'needsBulkCleared',
    kind: failed ? 'warning' : 'success',
    title: [done && `${done} done`, cleared && `${cleared} cleared`, failed && `${failed} could not be changed`].filter(Boolean).join(', '),
    duration: 10_000,
    ...(cleared > 0 && undo),
  });
  await _zvNeedsRefresh();
  return result;
}

export async function _zvNeedsBulkUndo(): Promise<void> {
  const keys = lastKeys;
  lastKeys = [];
  for (const key of keys) await ask(dismissNeed, { key, undo: true });
  await _zvNeedsRefresh();
}
