import { call, on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';

export interface OfferedError {
  where: string;
  msg: string;
  stack: string;
  at: string;
  page: string;
  sent: boolean;
}
/** The errors that were offered while this page lives. */
export const _ZV_ERR: { seen: Set<string>; items: OfferedError[] } = { seen: new Set(), items: [] };

const beatMs = 10_000;
/** A beat that is this late was slept through; timers of a hidden window are late by a minute at most. */
const sleptMs = 90_000;
const wakingMs = 15_000;
const clock = { beat: Date.now(), wokeAt: 0 };

function beat(): void {
  const now = Date.now();
  if (now - clock.beat > sleptMs) clock.wokeAt = now;
  clock.beat = now;
}

/** What is raised while the computer wakes, or because the local server is away, is no fault. */
export function _zvErrQuiet(_where: string, msg: string, _stack: string): boolean {
  beat();
  return Date.now() - clock.wokeAt < wakingMs || /failed to fetch|networkerror|unable to preload|zovira does not answer/i.test(msg);
}

/** One fault that comes with other numbers each time is one. */
export function _zvErrKey(msg: string): string {
  return msg.trim().replace(/\d+/g, '#').slice(0, 200);
}

export function _zvErrOffer(where: string, msg = '', stack = ''): void {
  try {
    const key = _zvErrKey(msg);
    if (!key || _ZV_ERR.seen.has(key) || on._zvErrQuiet(where, msg, stack)) return;
    _ZV_ERR.seen.add(key);
    const index = _ZV_ERR.items.length;
    const page = shownPanel().slice(0, 60);
    _ZV_ERR.items.push({ where, msg: msg.slice(0, 500), stack: stack.slice(0, 4000), at: new Date().toISOString(), page, sent: false });
    showToast({
      kind: 'error',
      id: `zvErr${index}`,
      persistent: true,
      title: 'zovira hit an error — we help you, you help us',
      msg: 'Send the report and it gets fixed. It sends this error and the last 200 lines of the app log — Help → Open log folder if you want to read them first.',
      actionLabel: 'Send the report',
      onclickJs: call('_zvErrSend', index),
    });
  } catch {
    // The watcher must never raise an error of its own.
  }
}

function noticeError(raised: ErrorEvent): void {
  const { target, message, filename, lineno, error } = raised;
  if (target instanceof Element) return;
  if (/^ResizeObserver loop (completed with undelivered notifications|limit exceeded)/i.test(message))
    return raised.stopImmediatePropagation();
  if (message === 'Script error.' && !filename && !error)
    return console.warn('[err] a script from another site failed (no detail is given to this page)');
  _zvErrOffer(filename ? `uncaught in ${filename.split('/').at(-1)}:${lineno || 0}` : 'uncaught', message, error?.stack);
}

function noticeRejection({ reason }: PromiseRejectionEvent): void {
  _zvErrOffer('unhandled promise rejection', String(reason?.message || (reason ?? '')), reason?.stack);
}

let beating: ReturnType<typeof setInterval> | undefined;

export function _zvErrWatch(): void {
  addEventListener('error', noticeError, { capture: true });
  addEventListener('unhandledrejection', noticeRejection);
  beating ??= setInterval(beat, beatMs);
}
