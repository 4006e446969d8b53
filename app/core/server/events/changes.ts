import { callerWindow } from '../caller-mark.ts';
import type { EventStream } from './stream.ts';

const noticeMs = 600;

/**
 * Gathers writes into one `data` event for each 600 ms, so that an import of thousands of rows is a handful of notices.
 * `quiet` names the tables that are no news to a window.
 */
export function makeChangeMark(windows: EventStream, quiet: ReadonlySet<string>): (table: string) => void {
  let pending: Map<string, { count: number; by: string }> | undefined;

  function tell(): void {
    const tables = [...pending!];
    pending = undefined;
    const by = tables.flatMap(([table, write]) => (write.by ? [[table, write.by]] : []));
    windows.broadcast({
      type: 'data',
      tables: Object.fromEntries(tables.map(([table, { count }]) => [table, count])),
      ...(by.length && { by: Object.fromEntries(by) as Record<string, string> }),
    });
  }

  return function _zvChangeMark(table) {
    if (quiet.has(table) || !windows.size()) return;
    if (!pending) {
      pending = new Map();
      setTimeout(tell, noticeMs).unref();
    }
    const by = callerWindow();
    const known = pending.get(table);
    pending.set(table, { count: (known?.count ?? 0) + 1, by: !known || known.by === by ? by : '' });
  };
}
