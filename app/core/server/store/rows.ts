/** The kept rows of a table by id, and by the value of each field that was asked for. */
export interface Rows<Row> {
  /** In the order of the table. */
  all(): Row[];
  /** Those that hold `value` in a field, in the order of the table. */
  where(field: string, value: unknown): Row[];
  set(id: string, row: Row): void;
  delete(id: string): void;
  /** Has `where` answer for a field without looking at each row. */
  indexBy(field: string): void;
}

/**
 * A map keeps the order of the table by itself: what is changed stays in its place, what is new comes last. So do the
 * lists of ids in an index, as long as no row moves from one list to another; then the index is made anew.
 */
export function makeRows<Row extends object>(): Rows<Row> {
  const byId = new Map<string, Row>();
  const indexes = new Map<string, Map<unknown, string[]>>();
  /** Their ids stay in the indexes, at their old place. */
  const deleted = new Set<string>();
  const valueOf = (row: Row | undefined, field: string): unknown => (row as Record<string, unknown> | undefined)?.[field];

  function indexBy(field: string): Map<unknown, string[]> {
    let index = indexes.get(field);
    if (!index) {
      index = new Map();
      for (const [id, row] of byId) add(index, valueOf(row, field), id);
      indexes.set(field, index);
    }
    return index;
  }
  return {
    all: () => [...byId.values()],
    where: (field, value) => (indexBy(field).get(value) ?? []).flatMap((id) => byId.get(id) ?? []),
    set(id, row) {
      const before = byId.get(id);
      byId.set(id, row);
      if (deleted.delete(id)) indexes.clear();
      for (const [field, index] of indexes) {
        if (!before) add(index, valueOf(row, field), id);
        else if (valueOf(before, field) !== valueOf(row, field)) indexes.delete(field);
      }
    },
    delete(id) {
      if (byId.delete(id)) deleted.add(id);
    },
    indexBy,
  };
}

function add(index: Map<unknown, string[]>, value: unknown, id: string): void {
  const ids = index.get(value);
  if (ids) ids.push(id);
  else index.set(value, [id]);
}
