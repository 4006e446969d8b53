import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Lite } from '#core/server/store.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { outreachFields, outreachWords } from '#book/contacts/shared/outreach-words.ts';
import { listedCloseDay } from '#book/deals/shared/stages.ts';
import { peopleOnHold } from '#outreach/sequences/server/door.ts';
import { _tsFiscalStart } from '#team/dashboard/server/door.ts';
import { comparePlaces, placeOf, type Place } from '../shared/cell-order.ts';
import { asCell } from '../shared/cell-value.ts';
import type { Fields } from '../shared/first-text.ts';
import { _cfActive, cellTest } from '../shared/column-filter.ts';
import { heldUnder, otherName } from '../shared/type-definition.ts';
import { sizeIn } from '../shared/typed-field.ts';
import { withQuarters } from '../shared/quarter-filter.ts';
import { columns, type Rows, type Selection } from './door.ts';
import { countedFields } from './grid/counted.ts';

export function makeRows(app: App): Rows {
  return {
    async select(type, { filters = {}, sort, most = Infinity }) {
      const active = Object.entries(withQuarters(filters, () => app.use(_tsFiscalStart)(), new Date(app.now()))).filter(([, filter]) =>
        _cfActive(filter),
      );
      const says = active.length ? await saysOf(app, type) : nothingSaid;
      const beside = active.some(([field]) => says.has(field)) ? outreachFields : [];
      const { valueOf, rows } = await readFields(app, type, [...active.map(([field]) => field), ...beside, ...(sort ? [sort.field] : [])]);
      const tests = active.map(([field, filter]) => ({
        field,
        value: valueOf(field),
        said: says.get(field),
        passes: cellTest(filter, field),
      }));
      const found: Lite[] = [];
      await eachInSteps(rows, (row) => {
        if (tests.every(({ field, value, said, passes }) => passes(asCell(field, value(row)), said?.(row)))) found.push(row);
        return sort !== undefined || found.length < most;
      });
      const inOrder = sort ? await inOrderOf(found, sort, valueOf(sort.field)) : found;
      return inOrder.slice(0, most).map(({ id }) => id);
    },

    async read(type, fields, { isAsListed = false } = {}) {
      const says = isAsListed && fields.some((field) => outreachFields.includes(field)) ? await saysOf(app, type) : nothingSaid;
      const { valueOf, rows } = await readFields(
        app,
        type,
        fields.some((field) => says.has(field)) ? [...fields, ...outreachFields] : fields,
      );
      const nameOf = sequenceNames(app);
      const read = (field: string, value = valueOf(field), said = says.get(field)): Value => {
        if (said) return (row) => said(row) || value(row);
        return type === 'contact' && field === 'currentSequence' ? (row) => nameOf(String(value(row))) ?? value(row) : value;
      };
      const values = fields.filter((field) => field !== 'id').map((field) => [field, read(field)] as const);
      const records: AnyRecord[] = [];
      await eachInSteps(rows, (row) => {
        const record: AnyRecord = { id: row.id };
        for (const [field, value] of values) record[field] = value(row);
        records.push(record);
      });
      return records;
    },
  };
}

type Said = ReadonlyMap<string, (row: Lite) => string>;
const nothingSaid: Said = new Map();

/** People are found by what the columns of outreach say in their list, too. */
async function saysOf(app: App, type: Table): Promise<Said> {
  if (type !== 'contact') return nothingSaid;
  const held = await peopleOnHold(app);
  return new Map(Object.entries(outreachWords(sequenceNames(app), (id) => held.has(id))));
}

function sequenceNames({ store }: App): (id: string) => string | undefined {
  let names: Map<string, string | undefined> | undefined;
  return (id) => (names ??= new Map(store.getAll('sequence').map((sequence) => [sequence.id, sequence.name]))).get(id);
}

type Value = (row: Lite) => unknown;

async function inOrderOf(rows: Lite[], { field, dir }: NonNullable<Selection['sort']>, value: Value): Promise<{ id: string }[]> {
  const placed: { id: string; place: Place }[] = [];
  await eachInSteps(rows, (row) => placed.push({ id: row.id, place: placeOf(sizeIn(field, asCell(field, value(row)))) }));
  return sortInSteps(placed, (a, b) => comparePlaces(a.place, b.place, dir === 'desc'));
}

/** Gives every name that a field may have in the records: those from an import may write it with other capitals. */
export function spellingsIn(app: App, type: Table): (field: string) => string[] {
  const known = app.use(columns).getEntityAvailableFields(type);
  return (field) => [
    ...new Set([
      field,
      heldUnder(field),
      otherName(type, field) ?? field,
      ...known.filter((other) => other.toLowerCase() === field.toLowerCase()),
    ]),
  ];
}

/** Reads only these fields of each record, the counted ones too, and tells how to find a field's value in what was read. */
async function readFields(
  app: App,
  type: Table,
  fields: readonly string[],
): Promise<{ rows: readonly Lite[]; valueOf(field: string): Value }> {
  const spellings = spellingsIn(app, type);
  const counted = app.use(countedFields).among(type, fields);
  // A deal may close on another day than the one it was forecast for, and goes by that day as in its list.
  const isCloseDay = (field: string): boolean => type === 'opportunity' && field === 'closeDate';
  const from = (field: string): string[] => (isCloseDay(field) ? ['closeDate', 'stage', 'stageEnteredAt', 'closedDay'] : spellings(field));
  const read = [...new Set(fields.filter((field) => !counted.includes(field)).flatMap(from))];
  const counts = counted.length ? await app.use(countedFields).read(type, counted, true) : undefined;
  const { store } = app;
  const rows = await store.findLiteSoon(type, read);
  return {
    rows,
    valueOf(field) {
      if (counted.includes(field)) return ({ id }) => counts?.of(id)?.[field];
      return isCloseDay(field)
        ? listedCloseDay
        : liteValue(spellings(field), ({ id }, name) => (store.get(type, id) as Fields | null)?.[name]);
    },
  };
}

/**
 * A projection holds null for a field that the record hasn't, lists and objects as their JSON text, and 1 or 0 for a box that is
 * ticked or not. Whether a field holds such boxes tells the first record with one of the two.
 */
function liteValue(spellings: string[], stored: (row: Lite, name: string) => unknown): Value {
  const ofBoxes = new Map<string, boolean>();
  return (row: Lite & { [field: string]: unknown }) => {
    for (const name of spellings) {
      const value = row[name];
      if (value === null || value === undefined) continue;
      if (typeof value === 'string') return /^[[{]/.test(value) ? parsed(value) : value;
      if (value !== 0 && value !== 1) return value;
      if (!ofBoxes.has(name)) ofBoxes.set(name, typeof stored(row, name) === 'boolean');
      return ofBoxes.get(name) ? value === 1 : value;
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
