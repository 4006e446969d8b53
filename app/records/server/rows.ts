import type { App } from '#core/server/app.ts';
import { makePause } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Lite, Store } from '#core/server/store.ts';
import type { Table } from '#core/shared/records.ts';
import { comparePlaces, placeOf, type Place } from '../shared/cell-order.ts';
import { _etRowVal, asCell } from '../shared/cell-value.ts';
import { _cfActive, cellTest } from '../shared/column-filter.ts';
import { columns, type Rows, type Selection } from './door.ts';

type Cell = (row: Lite) => unknown;

export function makeRows(app: App): Rows {
  return {
    async select(type, { filters = {}, sort, most = Infinity }) {
      const active = Object.entries(filters).filter(([, filter]) => _cfActive(filter));
      const { read, cellOf } = readerFor(app, type, [...active.map(([field]) => field), ...(sort ? [sort.field] : [])]);
      const tests = active.map(([field, filter]) => ({ cell: cellOf(field), passes: cellTest(filter) }));

      const pause = makePause();
      await app.store.findLiteWarm(type, read);
      await pause();
      const found: Lite[] = [];
      for (const row of app.store.findLite(type, read)) {
        if (tests.every(({ cell, passes }) => passes(cell(row)))) found.push(row);
        if (!sort && found.length >= most) break;
        const due = pause();
        if (due) await due;
      }
      await pause();
      const inOrder = sort ? await inOrderOf(found, cellOf(sort.field), sort.dir) : found;
      return inOrder.slice(0, most).map(({ id }) => id);
    },
  };
}

async function inOrderOf(rows: Lite[], cell: Cell, dir: NonNullable<Selection['sort']>['dir']): Promise<{ id: string }[]> {
  const pause = makePause();
  const placed: { id: string; place: Place }[] = [];
  for (const row of rows) {
    placed.push({ id: row.id, place: placeOf(cell(row)) });
    const due = pause();
    if (due) await due;
  }
  return sortInSteps(placed, (a, b) => comparePlaces(a.place, b.place, dir === 'desc'));
}

/** Which fields to read of each record, and how to find a field's cell in what was read. */
function readerFor(app: App, type: Table, fields: string[]): { read: string[]; cellOf(field: string): Cell } {
  const known = app.use(columns).getEntityAvailableFields(type);
  /** Records from an import may write a field with other capitals. */
  const spellings = (field: string): string[] => [...new Set([field, ...known.filter((other) => other.toLowerCase() === field.toLowerCase())])];
  const read = fields.flatMap(spellings);
  // The store's projections know no names with spaces, which columns of an import may have.
  const fromLite = read.every((field) => /^\w+$/.test(field));
  return { read, cellOf: (field) => (fromLite ? liteCell(field, spellings(field)) : wholeCell(app.store, type, field)) };
}

function wholeCell(store: Store, type: Table, field: string): Cell {
  return ({ id }) => _etRowVal(store.get(type, id) ?? {}, field);
}

/** A projection holds null for a field that the record hasn't, and lists and objects as their JSON text. */
function liteCell(field: string, spellings: string[]): Cell {
  return (row: { [field: string]: unknown }) => {
    for (const name of spellings) {
      const value = row[name];
      if (value !== null && value !== undefined) return typeof value === 'string' && /^[[{]/.test(value) ? asCell(field, parsed(value)) : value;
    }
    return undefined;
  };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
