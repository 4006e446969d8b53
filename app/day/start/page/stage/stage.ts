/** The stage: one view at a time, the way back, and the chat box under it. */
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { chip, waitingRows } from '#core/page/kit.ts';
import { followPages, shownPanel } from '#core/page/panels.ts';
import type { RecordRef, ViewState } from '../../shared/view.ts';
import type { WalkState } from '../../shared/walkthrough.ts';
import { adoptInput, adoptThread, restoreInput, restoreBlocks, restoreThread } from './borrowed.ts';
import { drawChips } from './chips.ts';
import { addView, ST, stage, viewOf } from './state.ts';

const storedUnder = 'zovira_start';
const panelKey = 'summary';

/** Whether the user has this page in place of the classic dashboard. */
export const isOn = (): boolean => kept(storedUnder) === '1';

export function isShown(): boolean {
  return shownPanel() === panelKey && stage() !== null;
}

export function setBusy(isBusy: boolean): void {
  document.getElementById('zvStart')?.toggleAttribute('data-busy', isBusy);
}

function topRow({ said, view }: ViewState): Html {
  const home = isOn() && kept('zovira_start_look') !== 'blocks' ? 'Start' : 'Dashboard';
  return html`<div class="zvs-top">
    ${chip({ label: 'Back', icon: 'back', press: call('_zvsBack') })}${chip({ label: home, icon: 'home', press: call('_zvsHome') })}
    <span class="grow"></span>${said && view !== 'ai' && html`<span class="zvs-you cut">${said}</span>`}
  </div>`;
}

/** The chat is in reach of every view: as the box under it, or behind its launcher. One that was opened over a view stays while that is drawn anew. */
function showBar(isThere: boolean, isNew: boolean): void {
  ST.barOff = !isThere;
  const bar = document.getElementById('zvStartBar');
  if (bar) bar.hidden = !isThere;
  if (isThere && isNew && on._ZV_CHAT.open && isShown() && !on.__zvDockOnly) on._zvChatClose();
  on._zvChatLauncherSync();
  adoptInput();
}

/** Under every view but a conversation the box is for this page: what is typed there must reach nobody who is out of sight. */
export function listenAgain(): void {
  const isForOthers = on._zvChatThread !== null || (on._ZV_DOCK.view ?? 'chat') !== 'chat';
  if (!isForOthers || !isShown() || on._ZV_CHAT.open || ST.cur?.view === 'ai') return;
  on._zvDockShow('chat');
  on._zvChatSetInputMode();
}

/** What stands in the page now. */
let drawn: ViewState | undefined;

/** The first step at which the user did something, of each view with steps: Back goes through them no further. */
const begunAt = new WeakMap<ViewState, number>();
const typedInto = new WeakSet<ViewState>();

function noteWork({ type, target }: Event): void {
  const state = ST.cur as Partial<WalkState> & ViewState;
  const { step = 0 } = state;
  begunAt.set(state, Math.min(step, begunAt.get(state) ?? step));
  // What was searched for is no work to lose.
  if (type === 'input' && !(target as Element).matches('[type=search]')) typedInto.add(state);
}

function clear(): void {
  const last = drawn;
  drawn = undefined;
  restoreThread();
  restoreBlocks();
  try {
    if (last) viewOf(last)?.before?.(last);
  } catch (error) {
    console.warn('[start]', error);
  }
}

/** What had the focus may have gone with the view or the step before: one goes on at the beginning of this one. */
function beginAnew(place: HTMLElement): void {
  const focused = document.activeElement;
  if (focused !== document.body && focused?.checkVisibility()) return;
  const beginning = place.querySelector<HTMLElement>('h2') ?? place;
  beginning.tabIndex = -1;
  beginning.focus({ preventScroll: true });
}

export function render(): void {
  const [place, state] = [stage(), ST.cur];
  const view = state && viewOf(state);
  if (!place || !view) return;
  const isNew = drawn !== state;
  const wasHere = isNew || place.contains(document.activeElement);
  clear();
  const focusAgain = rememberFocus();
  place.innerHTML = html`${state.view !== 'home' && topRow(state)}${view.draw(state)}`.text;
  focusAgain(place);
  drawn = state;
  showBar(view.hasBox?.(state) ?? true, isNew);
  if (wasHere) beginAnew(place);
  listenAgain();
  drawChips();
  try {
    view.after?.(state);
  } catch (error) {
    console.warn('[start]', error);
  }
}

/** Shows a view; Back returns to the one before it. */
export function show<State extends ViewState>(view: State): void {
  if (ST.cur && ST.cur.view !== 'loading') ST.stack.push(ST.cur);
  ST.cur = view;
  render();
}

/** Shows a view in place of the one that told to wait. */
export function done<State extends ViewState>(view: State): void {
  ST.cur = view;
  setBusy(false);
  render();
}

/** Takes the waiting view off again, as if nothing had been asked. */
export function takeBack(): void {
  setBusy(false);
  if (ST.cur?.view === 'loading') ST.cur = ST.stack.pop() ?? { view: 'home' };
  render();
}

export function mount(): void {
  const column = document.getElementById('dashCenter');
  if (!column || stage()) return;
  for (const child of column.querySelectorAll<HTMLElement>(':scope > :not([data-zvs-hid])')) {
    child.dataset['zvsHid'] = child.style.display || '-';
    child.style.display = 'none';
  }
  const made = html`<div id="zvStart">
    <div id="zvStartStage" role="region" aria-label="Start" aria-live="polite" tabindex="-1"></div>
    <div id="zvStartBar"><div id="zvsInHost"></div><div id="zvsChipRow"></div></div>
  </div>`;
  column.insertAdjacentHTML('beforeend', made.text);
  // Before the press does its work, which may lead to the next step.
  for (const deed of ['click', 'input']) stage()?.addEventListener(deed, noteWork, { capture: true });
  ST.cur ??= { view: 'home' };
  render();
}

export function unmount(): void {
  const start = document.getElementById('zvStart');
  if (!start) return;
  clear();
  restoreInput();
  start.remove();
  for (const child of document.querySelectorAll<HTMLElement>('[data-zvs-hid]')) {
    const before = child.dataset['zvsHid'] ?? '-';
    child.style.display = before === '-' ? '' : before;
    delete child.dataset['zvsHid'];
  }
  Object.assign(ST, { cur: null, stack: [], barOff: false });
  on._zvChatLauncherSync();
  dispatchEvent(new Event('resize'));
}

let isComing = false;

/** Goes to the stage from any page, and puts it up where the classic dashboard shows; false when it can't be had. */
export async function goToStage(): Promise<boolean> {
  if (isShown()) return true;
  isComing = true;
  try {
    await on.goPanel(panelKey);
  } finally {
    isComing = false;
  }
  mount();
  return isShown();
}

/** Steps that were begun and have not come to their end. */
const isUnfinished = (state: ViewState): boolean => 'step' in state && !('parts' in state) && !('result' in state);

/** Has Back lead to the page that the user came from. Steps that they had left in the middle wait behind it. */
export function cameFrom(place: ViewState): void {
  if (ST.cur && isUnfinished(ST.cur)) ST.stack.push(ST.cur);
  ST.cur = place;
}

/** Goes back to another page; the stage shows the steps that wait there, else it begins anew. */
function leave(): void {
  const at = ST.stack.findLastIndex(isUnfinished);
  const begun = ST.stack[at];
  if (!begun) return goHome();
  ST.stack.length = at;
  ST.cur = begun;
  render();
}

/** The view that the user left for another page, if any; undefined while the dashboard is in view. */
let leftAt: ViewState | null | undefined;
followPages(() => {
  if (shownPanel() !== panelKey && leftAt === undefined) leftAt = ST.cur;
});

/** Whether the window came here by Back or Forward: only then does its history name this page before it shows. */
function isReturn(): boolean {
  const stop = on._navCur;
  return stop?.kind === 'panel' && stop.panel === panelKey;
}

/** The dashboard was opened: it shows what the user chose for it, the steps that they go on with, or the view that Back leads to. */
export function _zvsShown(): void {
  const goesOn = Boolean(leftAt) && leftAt === ST.cur && (isUnfinished(ST.cur!) || (isReturn() && ST.cur!.view !== 'home'));
  leftAt = undefined;
  if (isOn() || isComing || goesOn) mount();
  else {
    unmount();
    offerStart();
  }
  adoptInput();
}

function offerStart(): void {
  const head = document.getElementById('dashHeroHead');
  if (!head || document.getElementById('zvsTryStart')) return;
  const offer = chip({ label: 'Switch to Start', icon: 'sparkle', press: call('_zvsStartOn'), more: { id: 'zvsTryStart' } });
  head.insertAdjacentHTML('beforeend', offer.text);
}

export function _zvsStartOn(): void {
  keep(storedUnder, '1');
  mount();
}

export function _zvsStartOff(): void {
  keep(storedUnder, '0');
  unmount();
  offerStart();
}

const isLost = (state: ViewState): boolean => isUnfinished(state) && typedInto.has(state) && !(state as Partial<WalkState>).busy;

/** Leaves views for good. Where the user typed into steps that are not finished, they are asked first. */
function leaveFor(go: () => void, left: readonly ViewState[]): void {
  if (!left.some(isLost)) return go();
  void on.showConfirm('Discard what you typed?', ['These steps are not finished.'], 'Discard').then((isSure) => isSure && go());
}

/** Leads to the first view, or to the classic dashboard for those who have that. */
export function _zvsHome(): void {
  leaveFor(goHome, ST.cur ? [...ST.stack, ST.cur] : ST.stack);
}

function goHome(): void {
  setBusy(false);
  ST.stack = [];
  ST.cur = { view: 'home' };
  if (isOn()) return render();
  unmount();
  offerStart();
}

/** Goes back through the steps that the user went on by themselves: what they typed there would be lost with the view. */
function stepBack(): boolean {
  const { step = 0, busy } = (ST.cur ?? {}) as Partial<WalkState>;
  if (!ST.cur || busy || !isUnfinished(ST.cur) || step <= (begunAt.get(ST.cur) ?? step)) return false;
  Object.assign(ST.cur, { step: step - 1, error: '' });
  render();
  return true;
}

export function _zvsBack(): void {
  if (!stepBack()) leaveFor(leaveView, ST.cur ? [ST.cur] : []);
}

export function leaveView(): void {
  setBusy(false);
  const before = ST.stack.pop();
  if (!before || before.view === 'home') return goHome();
  const { panel } = before as ViewState & { panel?: string };
  if (before.view === 'extlist' && panel) {
    leave();
    return void on.goPanel(panel);
  }
  if (before.view !== 'extrec') {
    ST.cur = before;
    return render();
  }
  const { type, id } = before as ViewState & RecordRef;
  leave();
  void on._openEntityPage(type, id);
}

addView('loading', { draw: () => waitingRows({ rows: 4, marks: false }) });
addView('ai', { draw: () => html`<div id="zvsAiBox"></div>`, after: () => adoptThread(document.getElementById('zvsAiBox')) });
