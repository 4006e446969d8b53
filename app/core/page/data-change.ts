import { largeCard } from './card-refresh.ts';
import { on, wrap } from './handlers.ts';
import { isNews, refreshPanel } from './panels.ts';

const pending = new Set<string>();
/** Those of them that were not this window's own doing. */
const foreign = new Set<string>();
let timer: ReturnType<typeof setTimeout> | undefined;

/** The server names it in the notice of a write. */
export const thisWindow: string = crypto.randomUUID();

wrap('fetch', 'own writes', (before) => (input, init) => {
  if ((init?.method ?? 'GET') === 'GET') return before(input, init);
  const headers = new Headers(init?.headers);
  headers.set('x-zv-window', thisWindow);
  return before(input, { ...init, headers });
});

const gatherMs = 900;

/** Gathers changes into one redraw, which waits while the user is in the middle of something. */
export function _zvDataChanged(tables: Record<string, number> = {}, by: Record<string, string> = {}): void {
  for (const table of Object.keys(tables)) {
    pending.add(table);
    if (by[table] !== thisWindow) foreign.add(table);
  }
  timer ??= setTimeout(applyPending, gatherMs);
}

/** The page rests this many times as long as its last redraw took: a stream of writes must not keep window and server busy with it. */
const rest = 4;
const longestRest = 5000;
/** Whoever has not answered by then will not. */
const longestRedraw = 60_000;
const redraw = { began: -Infinity, ended: -Infinity };

function restLeft(): number {
  const { began, ended } = redraw;
  const now = performance.now();
  if (ended < began) return now - began >= gatherMs && now - began < longestRedraw ? gatherMs : 0;
  return ended + Math.min((ended - began) * rest, longestRest) - now;
}

function applyPending(): void {
  timer = undefined;
  if (!pending.size) return;
  if (!on._zvDataBusy()) {
    const left = restLeft();
    if (left > 0) timer = setTimeout(applyPending, left);
    else _zvDataRefreshNow();
    return;
  }
  on._zvDataNote(isNews(foreign));
  timer = setTimeout(applyPending, 3000);
}

let today = new Date().toDateString();

/** A page that was left open overnight shows the new day. */
export function followDay(): void {
  const now = new Date().toDateString();
  if (now !== today) _zvDataChanged({ '*': 1 });
  today = now;
}
setInterval(followDay, 60_000);

/** Shows what is new at once, as the user asked for it. */
export function _zvDataRefreshNow(): void {
  const changed = new Set(pending);
  pending.clear();
  foreign.clear();
  on._zvDataApply(changed);
  on._zvDataNote(false);
}

/** Long enough to copy what was selected. A selection itself often stays where nobody needs it any more. */
const copyingMs = 10_000;
let selectedAt = -Infinity;
document.addEventListener('selectionchange', () => (selectedAt = performance.now()));

function isCopying(): boolean {
  const { type, anchorNode } = getSelection() ?? {};
  return (
    type === 'Range' && performance.now() - selectedAt < copyingMs && Boolean(anchorNode?.parentElement?.closest(`#pages, ${largeCard}`))
  );
}

/** True while a redraw would take something out of the user's hands: typing, selected text, a choice in a dialog or menu, a drag. */
export function _zvDataBusy(): boolean {
  const typing = document.activeElement?.closest<HTMLInputElement>(
    `:is(#pages, ${largeCard}) :is(input:not([type=checkbox], [type=radio]), textarea, select, [contenteditable])`,
  );
  // A record's cards are drawn anew around what has the focus: a field there in which nothing stands holds nothing up.
  // What is marked as staying is never drawn anew.
  const isIdle = typing?.closest('[data-stays]') || (typing?.value === '' && typing.closest('.card[data-edkey]'));
  // A form on a page that was left holds nothing up either.
  const inHand = [...document.querySelectorAll(`dialog:modal:not(${largeCard}), [popover=auto]:popover-open, .editing, .dragging`)];
  return Boolean(typing && !isIdle) || isCopying() || inHand.some((one) => !one.closest('.panel:not(.active)'));
}

export function _zvDataNote(shown: boolean): void {
  const note = document.getElementById('dataNote');
  if (note) note.hidden = !shown;
}

/** Redraws the page that shows from fresh reads; features redraw their own parts by wrapping this. */
export function _zvDataApply(changed: Set<string>): void {
  const began = (redraw.began = performance.now());
  void refreshPanel(changed).finally(() => {
    if (began === redraw.began) redraw.ended = performance.now();
  });
}
