import { AsyncLocalStorage } from 'node:async_hooks';

/** Says on whose behalf a request is made, such as `mcp` for an outside assistant. */
export const markHeader = 'x-zv-via';

const marks = new AsyncLocalStorage<string>();

/** The mark of the request that the running work belongs to, through however many calls of `app.api`; empty for the user's own. */
export function callerMark(): string {
  return marks.getStore() ?? '';
}

/** Names the window that asks, so that it can tell its own writes from what others change. */
export const windowHeader = 'x-zv-window';

/** Says in which mode the window is, where that is not the usual one. */
export const modeHeader = 'x-zv-mode';

const windows = new AsyncLocalStorage<{ name: string; mode: string }>();

/** The window whose request the running work belongs to; empty for the app's own work, and once the request was answered. */
export function callerWindow(): string {
  return windows.getStore()?.name ?? '';
}

const forWork = new AsyncLocalStorage<boolean>();

/** The mode of that window; empty for the usual one. */
export function callerMode(): string {
  return forWork.getStore() ? '' : (windows.getStore()?.mode ?? '');
}

/** Runs `work` in the usual mode: what arrives or is found isn't made by the user, whichever mode their window is in. */
export function inUsualMode<Result>(work: () => Result): Result {
  return forWork.run(true, work);
}

/** Runs `work` for this window; the function that it is given ends that. */
export function withCallerWindow(name: string, mode: string, work: (end: () => void) => void): void {
  const caller = { name, mode };
  windows.run(caller, work, () => void Object.assign(caller, { name: '', mode: '' }));
}

/** Runs `work`, and all that it starts, on behalf of this caller. An empty mark makes it the app's own again. */
export function withCallerMark<Result>(mark: string, work: () => Result): Result {
  return marks.run(mark, work);
}
