import type { AnyRecord } from '#core/shared/records.ts';
import { _recKey, asCell } from '../../shared/cell-value.ts';
import { _cfActive, cellTest, type ColumnFilters } from '../../shared/column-filter.ts';
import type { Sort } from '../../shared/saved-view.ts';
import { _etSortVal } from '../grid/sort.ts';
import { inOrder, type Ranks, ranksOf } from '../rows/ranks.ts';

export type RowTest = (row: AnyRecord) => boolean;

/** The order of a list while the user has chosen none. */
export interface UsualOrder {
  valueOf(row: AnyRecord): unknown;
  descending?: boolean;
}

/** All rows of a type in any order; what one order took to find serves the next. */
export type Ordered = (sort: Sort | undefined) => AnyRecord[];

export function makeOrdered(type: string, rows: AnyRecord[], usual?: UsualOrder): Ordered {
  const ranks = new Map<string, Ranks>();
  const last = { by: '', rows };
  function order(field: string, { valueOf, descending = false }: UsualOrder): AnyRecord[] {
    const by = `${field} ${descending}`;
    if (by === last.by) return last.rows;
    const found = ranks.get(field) ?? ranksOf(rows, valueOf);
    ranks.set(field, found);
    return Object.assign(last, { by, rows: inOrder(rows, found, descending) }).rows;
  }
  return (sort) => {
    if (sort) return order(sort.field, { valueOf: (row) => _etSortVal(type, row, sort.field), descending: sort.dir === 'desc' });
    return usual ? order('', usual) : rows;
  };
}

/** Rows that were read together have the same fields, so the first one tells where a field's value stands. */
function cellOf(rows: readonly AnyRecord[], field: string): (row: AnyRecord) => unknown {
  const key = _recKey(rows[0], field) ?? field;
  return (row) => asCell(field, row[key]);
}

/** The rows that pass every filter, and the list's own test. */
export function passing(rows: AnyRecord[], filters: ColumnFilters, own?: RowTest): AnyRecord[] {
  const tests = Object.entries(filters)
    .filter(([, filter]) => _cfActive(filter))
    .map(([field, filter]): RowTest => {
      const cell = cellOf(rows, field);
      const passes = cellTest(filter);
      return (row) => passes(cell(row));
    });
  if (own) tests.push(own);
  const [only] = tests;
  if (tests.length < 2) return only ? rows.filter(only) : rows;
  return rows.filter((row) => tests.every((test) => test(row)));
}
