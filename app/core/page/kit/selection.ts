/** The rows of a list of any length. It may know only some of them yet. */
export interface Rows<Row> {
  count: number;
  /** The row at a place, or undefined while it is on its way. */
  at(index: number): Row | undefined;
  /** What tells one row from another, however the list is sorted. */
  key(row: Row): string;
  /** Every key in order, where the list can be taken whole without having all its rows here. */
  allKeys?(): Iterable<string>;
  /** Told which places came into view while their rows are not here; the view is redrawn with `redraw`. */
  want?(from: number, to: number): void;
}

/** Rows that are all here already. */
export function rowsOf<Row extends { id: string }>(all: Row[]): Rows<Row> {
  return { count: all.length, at: (index) => all[index], key: (row) => row.id };
}

/** The keys of the rows that are ticked, with the place from which a range grows. */
export interface Selection {
  keys: Set<string>;
  anchor: number;
}

export function keyAt<Row>(rows: Rows<Row>, index: number): string | undefined {
  const row = rows.at(index);
  return row && rows.key(row);
}

function keysBetween<Row>(rows: Rows<Row>, one: number, other: number): string[] {
  const found: string[] = [];
  for (let index = Math.min(one, other); index <= Math.max(one, other); index++) {
    const key = keyAt(rows, index);
    if (key !== undefined) found.push(key);
  }
  return found;
}

/** Ticks a row or takes its tick away; the next range begins there. */
export function toggleRow<Row>(rows: Rows<Row>, selection: Selection, index: number): void {
  const key = keyAt(rows, index);
  if (key === undefined) return;
  if (!selection.keys.delete(key)) selection.keys.add(key);
  selection.anchor = index;
}

/** Ticks everything from the anchor to a row. */
export function extendTo<Row>(rows: Rows<Row>, selection: Selection, index: number): void {
  for (const key of keysBetween(rows, selection.anchor, index)) selection.keys.add(key);
}

function allKeys<Row>(rows: Rows<Row>): Iterable<string> {
  return rows.allKeys ? rows.allKeys() : keysBetween(rows, 0, rows.count - 1);
}

/** Whether every row is ticked, and there is one. */
export function isWhole<Row>(rows: Rows<Row>, keys: Set<string>): boolean {
  if (!rows.count || keys.size < rows.count) return false;
  for (const key of allKeys(rows)) if (!keys.has(key)) return false;
  return true;
}

/** Ticks every row, or none when all were ticked. Rows that a filter keeps out of the list stay as they were. */
export function toggleAll<Row>(rows: Rows<Row>, { keys }: Selection): void {
  const whole = isWhole(rows, keys);
  for (const key of allKeys(rows)) {
    if (whole) keys.delete(key);
    else keys.add(key);
  }
}
