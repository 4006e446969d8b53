import type { AnyRecord } from '#core/shared/records.ts';
import { _recKey, asCell, cellText } from '../../shared/cell-value.ts';
import { _cfActive, type ColumnFilter, type ColumnFilters, textTest } from '../../shared/column-filter.ts';
import type { Sort } from '../../shared/saved-view.ts';
import { _etSortVal } from '../grid/sort.ts';
import type { GridOptions } from '../grid/state.ts';
import { inOrder, type Ranks, ranksOf } from '../rows/ranks.ts';

export type RowTest = (row: AnyRecord) => boolean;

/** The order of a list while the user has chosen none. */
export interface UsualOrder {
  valueOf(row: AnyRecord): unknown;
  descending?: boolean;
  /** The values come after the rows, and change while one looks at them: rows keep their places until the list is opened again. */
  isCounted?: boolean;
}

/** All rows of a list. What one sort or filter had to work out serves the next. */
export interface ListRows {
  /** The rows that pass, in order. */
  show(sort: Sort | undefined, filters: ColumnFilters, own?: RowTest): AnyRecord[];
  /** Makes a column ready to be sorted and filtered by, while the user is on the way there. */
  prepare(field: string): void;
}

export function makeListRows(type: string, rows: AnyRecord[], usual?: UsualOrder, says: GridOptions['says'] = {}): ListRows {
  const ranks = new Map<string, Ranks>();
  const texts = new Map<string, string[]>();
  const said = new Map<string, string[]>();
  let last = { by: '', places: Uint32Array.from(rows, (_, at) => at) };

  /** The column's cells as texts, side by side: many times quicker to go through than the rows. */
  function textsOf(field: string): string[] {
    const known = texts.get(field);
    if (known) return known;
    // Rows that were read together have the same fields.
    const key = _recKey(rows[0], field) ?? field;
    const made = rows.map((row) => cellText(asCell(field, row[key])).trim());
    texts.set(field, made);
    return made;
  }
  function ranksBy(field: string, valueOf = (row: AnyRecord): unknown => _etSortVal(type, row, field)): Ranks {
    const found = ranks.get(field) ?? ranksOf(rows, valueOf);
    ranks.set(field, found);
    return found;
  }
  function order(field: string, descending = false, valueOf?: UsualOrder['valueOf']): Uint32Array<ArrayBuffer> {
    const by = `${field} ${descending}`;
    if (by !== last.by) last = { by, places: inOrder(ranksBy(field, valueOf), descending) };
    return last.places;
  }
  function placesBy(sort: Sort | undefined): Uint32Array<ArrayBuffer> {
    if (sort) return order(sort.field, sort.dir === 'desc');
    return usual ? order('', usual.descending, usual.valueOf) : Uint32Array.from(rows, (_, at) => at);
  }
  function leaveOut(out: Uint8Array, field: string, filter: ColumnFilter): void {
    const passes = textTest(filter, field);
    const cells = textsOf(field);
    const saying = says[field];
    if (saying && !said.has(field)) said.set(field, rows.map(saying));
    const words = said.get(field);
    for (let at = 0; at < cells.length; at++) if (!out[at] && !passes(cells[at]!, words?.[at])) out[at] = 1;
  }
  return {
    prepare(field) {
      textsOf(field);
      ranksBy(field);
    },
    show(sort, filters, own) {
      const out = new Uint8Array(rows.length);
      for (const [field, filter] of Object.entries(filters)) if (_cfActive(filter)) leaveOut(out, field, filter);
      const shown: AnyRecord[] = [];
      for (const at of placesBy(sort)) if (!out[at] && (!own || own(rows[at]!))) shown.push(rows[at]!);
      return shown;
    },
  };
}
