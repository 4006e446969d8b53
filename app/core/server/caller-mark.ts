import { AsyncLocalStorage } from 'node:async_hooks';

/** Says on whose behalf a request is made, such as `mcp` for an outside assistant. */
export const markHeader = 'x-zv-via';

const marks = new AsyncLocalStorage<string>();

/** The mark of the request that the running work belongs to, through however many calls of `app.api`; empty for the user's own. */
export function callerMark(): string {
  return marks.getStore() ?? '';
}

/** Runs `work`, and all that it starts, on behalf of this caller. An empty mark makes it the app's own again. */
export function withCallerMark<Result>(mark: string, work: () => Result): Result {
  return marks.run(mark, work);
}
