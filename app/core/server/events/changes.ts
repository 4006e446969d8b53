import type { EventStream } from './stream.ts';

const noticeMs = 600;

/**
 * Gathers writes into one `data` event for each 600 ms, so that an import of thousands of rows is a handful of notices.
 * `quiet` names the tables that are no news to a window.
 */
export function makeChangeMark(windows: EventStream, quiet: ReadonlySet<string>): (table: string) => void {
  let pending: Record<string, number> | undefined;
  return function _zvChangeMark(table) {
    if (quiet.has(table) || !windows.size()) return;
    if (!pending) {
      pending = {};
      setTimeout(() => {
        const tables = pending!;
        pending = undefined;
        windows.broadcast({ type: 'data', tables });
      }, noticeMs).unref();
    }
    pending[table] = (pending[table] ?? 0) + 1;
  };
}
