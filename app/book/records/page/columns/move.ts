import type { Column } from '../../shared/columns.ts';

/** Takes a column out and puts it where another stood; all are numbered anew. */
export function moved(columns: readonly Column[], from: number, to: number): Column[] {
  const next = [...columns];
  next.splice(to, 0, ...next.splice(from, 1));
  return next.map((column, order) => ({ ...column, order }));
}
