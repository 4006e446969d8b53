import type { Statement } from 'better-sqlite3';
import { LargeMap } from '../large-map.ts';
import { eachInSteps, isBehindTheScenes, isTimeUp, pause } from '../pause.ts';
import type { Database } from './database.ts';
import { indexedValue } from './field-sql.ts';

type Kept = object | string;

/** How the rows of a table are read, kept and given out. */
export interface View<Row> {
  /** Names the kept copy among those of its table. */
  key: string;
  /** What is selected beside the row's number and id, and which rows. */
  columns: string;
  where?: string;
  turn(id: string, values: unknown[]): Row | null;
  /** A reader's own copy. */
  copy(row: Row): Row;
  /** What a reader gets of a row that was read for them alone; the row itself when absent. */
  give?(row: Row): Row;
  /** How much longer than others the copy may lie unread, because it is dear to build. */
  patience?: number;
  /** A view of the same table from whose rows these can be made; none where such a row lacks something. */
  from?: { view: View<Kept>; make(row: Kept): Row | undefined };
}

/** Where each record of a table stands in every copy: what is changed stays in its place, what is new comes last. */
interface Places {
  of: LargeMap<number>;
  next: number;
}

interface Copy<Row> {
  view: View<Row>;
  /** Each in its place; what is removed leaves a gap. */
  rows: (Row | undefined)[];
  places: Places;
  /** What the rows are made from until the copy is whole, so that the table is not read again. */
  source?: Copy<Kept> | undefined;
  /** The same without gaps, until a row changes. */
  list?: readonly Row[] | undefined;
  gaps: number;
  onward: Statement<[number], Stored>;
  /** The number of the last row read. */
  after: number;
  whole: boolean;
  /** The ids written since they were read. */
  stale: Set<string>;
  used: number;
}
type Stored = [row: number, id: string, ...values: unknown[]];

/** Fields, each with the texts that it may hold. */
export type Wanted = Readonly<Record<string, readonly string[]>>;

/** Copies of what whole-table reads gave, each brought up to date by reading only what was written since. */
export interface KeptReads {
  /** Every row, at once. */
  now<Row extends Kept>(table: string, view: View<Row>): readonly Row[];
  /** The same, in steps that leave others their turn. */
  soon<Row extends Kept>(table: string, view: View<Row>): Promise<readonly Row[]>;
  /** The same for work that comes once: what nobody else has asked for is not kept. */
  once<Row extends Kept>(table: string, view: View<Row>, work: (row: Row) => unknown): Promise<void>;
  /** The rows that hold one of its values in any of these indexed fields, in steps and in the order of the table; not kept. */
  where<Row extends Kept>(table: string, view: View<Row>, wanted: Wanted): Promise<Row[]>;
  /** The rows that hold a text between two in any of these indexed fields, in the same way. */
  between<Row extends Kept>(
    table: string,
    view: View<Row>,
    fields: readonly string[],
    ends: readonly [from: string, to: string],
  ): Promise<Row[]>;
  /** The rows with these ids, in the order of the table; not kept. */
  some<Row extends Kept>(table: string, view: View<Row>, ids: readonly string[]): Row[];
  written(table: string, id: string): void;
  removed(table: string, id: string): void;
  forget(table: string): void;
  /** Lets go of copies that nobody read for this long; gives their number. */
  drop(idleMs: number): number;
}

const listed = '(SELECT value FROM json_each(?))';
const idsAtOnce = 400;
/** Each of these may be a mail with its whole text, and nobody else has a turn before all are read. */
const staleAtOnce = 50;
/** So few that they are gone before the memory for new things is full: what outlives that is dear to clean up. */
const onceAtOnce = 100;

export function makeKeptReads(db: Database): KeptReads {
  const copies = new Map<string, Map<string, Copy<Kept>>>();
  const places = new Map<string, Places>();
  const statements = new Map<string, Statement<unknown[], Stored>>();

  function copyOf<Row extends Kept>(table: string, view: View<Row>): Copy<Row> {
    const ofTable = copies.get(table) ?? new Map<string, Copy<Kept>>();
    copies.set(table, ofTable);
    let copy = ofTable.get(view.key) as Copy<Row> | undefined;
    if (!copy) {
      copy = {
        view,
        rows: [],
        places: placesIn(table),
        gaps: 0,
        onward: prepare<[number]>(table, view, 'rowid > ?'),
        after: 0,
        whole: false,
        stale: new Set(),
        used: 0,
      };
      ofTable.set(view.key, copy as Copy<Kept>);
    }
    copy.used = performance.now();
    return copy;
  }

  function placesIn(table: string): Places {
    const known = places.get(table) ?? { of: new LargeMap(), next: 0 };
    places.set(table, known);
    return known;
  }

  /** `rest` says which rows of the table are read. */
  function prepare<Given extends unknown[]>(
    table: string,
    { columns, where = 'TRUE' }: View<Kept>,
    rest: string,
  ): Statement<Given, Stored> {
    return prepareOnce(`SELECT rowid, id, ${columns} FROM "${table}" WHERE ${where} AND ${rest} ORDER BY rowid`);
  }
  function prepareOnce<Given extends unknown[]>(sql: string): Statement<Given, Stored> {
    let statement = statements.get(sql);
    if (!statement) statements.set(sql, (statement = db.prepare<unknown[], Stored>(sql).raw()));
    return statement as Statement<Given, Stored>;
  }
  const readByIds = (table: string, view: View<Kept>, ids: readonly string[]): Stored[] =>
    prepare<[string]>(table, view, `id IN ${listed}`).all(JSON.stringify(ids));

  /** The numbers of the rows that fit in any of the fields, in their order; no more than the indexes is read for them. */
  function numbersOf(table: string, fits: string, asked: Iterable<readonly [field: string, ...given: string[]]>): number[] {
    const found = new Set<number>();
    for (const [field, ...given] of asked) {
      const statement = prepareOnce<string[]>(`SELECT rowid FROM "${table}" WHERE ${indexedValue(field)} ${fits}`);
      for (const [at] of statement.all(...given)) found.add(at);
    }
    return [...found].toSorted((a, b) => a - b);
  }

  async function readNumbered<Row extends Kept>(table: string, view: View<Row>, numbers: number[]): Promise<Row[]> {
    const statement = prepare<[string]>(table, view, `rowid IN ${listed}`);
    const found: Row[] = [];
    /** Gives those that are left when the time is up. */
    const readOn = (left: number[]): number[] => {
      for (const [at, id, ...values] of statement.iterate(JSON.stringify(left))) {
        const row = view.turn(id, values);
        if (row) found.push(row);
        if (isTimeUp()) return left.slice(left.indexOf(at) + 1);
      }
      return [];
    };
    for (let left = numbers; left.length; left = readOn(left)) if (isTimeUp()) await pause();
    return found;
  }

  /** Reads on until it has to stop; true once the copy is whole and nothing in it is stale. */
  function readOn(table: string, copy: Copy<Kept>, mustStop: () => boolean): boolean {
    if (!copy.whole && copy.source) {
      if (!takeOver(copy, copy.source, mustStop)) return false;
      copy.source = undefined;
      copy.whole = true;
    }
    if (!copy.whole) {
      for (const row of copy.onward.iterate(copy.after)) {
        keep(copy, row);
        copy.after = row[0];
        if (mustStop()) return false;
      }
      copy.whole = true;
    }
    while (copy.stale.size) {
      const ids = takeSome(copy.stale);
      for (const row of readByIds(table, copy.view, ids)) keep(copy, row);
      if (mustStop()) return !copy.stale.size;
    }
    return true;
  }

  /**
   * Whether a copy is worth its memory for the sake of those that are made from it. One reader alone, who wants a few
   * fields, reads them from the disk. Jobs come minutes apart, each for fields of its own, and never ask for it.
   */
  function isShared(table: string, source: View<Kept>): boolean {
    const known = copies.get(table);
    const readers = [...(known?.values() ?? [])].filter(({ view }) => view.from?.view === source);
    return Boolean(known?.has(source.key)) || (!isBehindTheScenes() && readers.length > 1);
  }

  async function wholeCopy<Row extends Kept>(table: string, view: View<Row>): Promise<Copy<Row>> {
    const copy = copyOf(table, view);
    if (view.from && !copy.whole && isShared(table, view.from.view)) copy.source = await wholeCopy(table, view.from.view);
    while (!readOn(table, copy, isTimeUp)) await pause();
    return copy;
  }

  return {
    now(table, view) {
      const copy = copyOf(table, view);
      readOn(table, copy, () => false);
      return listOf(copy);
    },
    soon: async (table, view) => listOf(await wholeCopy(table, view)),
    async once<Row extends Kept>(table: string, view: View<Row>, work: (row: Row) => unknown) {
      if (copies.get(table)?.has(view.key)) return eachInSteps(listOf(await wholeCopy(table, view)), work);
      const onward = prepare<[number]>(table, view, 'rowid > ?');
      const next = (after: number): Stored[] => {
        const read: Stored[] = [];
        for (const row of onward.iterate(after)) if (read.push(row) === onceAtOnce) break;
        return read;
      };
      for (let rows = next(0); rows.length; rows = next(rows.at(-1)![0])) {
        await eachInSteps(rows, ([, id, ...values]) => {
          const row = view.turn(id, values);
          if (row) work(row);
        });
      }
    },
    where(table, view, wanted) {
      const asked = Object.entries(wanted).filter(([, values]) => values.length);
      const given = asked.map(([field, values]) => [field, JSON.stringify(values)] as const);
      return readNumbered(table, view, numbersOf(table, `IN ${listed}`, given));
    },
    between(table, view, fields, ends) {
      const given = fields.map((field) => [field, ...ends] as const);
      return readNumbered(table, view, numbersOf(table, 'BETWEEN ? AND ?', given));
    },
    some<Row extends Kept>(table: string, view: View<Row>, ids: readonly string[]) {
      const asked = [...new Set(ids.map(String))].filter(Boolean);
      const found: Stored[] = [];
      for (let from = 0; from < asked.length; from += idsAtOnce) {
        found.push(...readByIds(table, view, asked.slice(from, from + idsAtOnce)));
      }
      if (asked.length > idsAtOnce) found.sort(([a], [b]) => a - b);
      return found.flatMap(([, id, ...values]) => view.turn(id, values) ?? []);
    },
    written(table, id) {
      for (const copy of copies.get(table)?.values() ?? []) copy.stale.add(id);
    },
    removed(table, id) {
      for (const copy of copies.get(table)?.values() ?? []) {
        leaveOut(copy, id);
        copy.stale.delete(id);
      }
      places.get(table)?.of.delete(id);
    },
    forget(table) {
      copies.delete(table);
      places.delete(table);
    },
    drop(idleMs) {
      const now = performance.now();
      let dropped = 0;
      for (const [table, ofTable] of copies) {
        for (const [key, copy] of ofTable) {
          if (now - copy.used >= idleMs * (copy.view.patience ?? 1) && ofTable.delete(key)) dropped += 1;
        }
        if (!ofTable.size) places.delete(table);
      }
      return dropped;
    },
  };
}

function takeSome(ids: Set<string>): string[] {
  const taken: string[] = [];
  for (const id of ids) {
    if (taken.length === staleAtOnce) break;
    ids.delete(id);
    taken.push(id);
  }
  return taken;
}

function keep(copy: Copy<Kept>, [, id, ...values]: Stored): void {
  const kept = copy.view.turn(id, values);
  if (kept === null) return leaveOut(copy, id);
  const place = placeOf(copy.places, id);
  for (; copy.rows.length < place; copy.gaps += 1) copy.rows.push(undefined);
  if (place < copy.rows.length && !copy.rows[place]) copy.gaps -= 1;
  copy.rows[place] = kept;
  copy.list = undefined;
}

function placeOf(places: Places, id: string): number {
  const known = places.of.get(id);
  if (known !== undefined) return known;
  places.of.set(id, places.next);
  return places.next++;
}

/** Makes the rows from those of another copy until it has to stop; true once it has seen all. What can't be made is read later. */
function takeOver(copy: Copy<Kept>, source: Copy<Kept>, mustStop: () => boolean): boolean {
  const { rows, stale, view } = copy;
  copy.places = source.places;
  while (rows.length < source.rows.length) {
    const given = source.rows[rows.length];
    const row = given && view.from?.make(given);
    if (given && !row) stale.add((given as { id: string }).id);
    if (!row) copy.gaps += 1;
    rows.push(row);
    if (mustStop()) return false;
  }
  return true;
}

function leaveOut(copy: Copy<Kept>, id: string): void {
  const place = copy.places.of.get(id);
  if (place === undefined || place >= copy.rows.length) return;
  if (copy.rows[place]) copy.gaps += 1;
  copy.rows[place] = undefined;
  copy.list = undefined;
}

function listOf<Row extends Kept>(copy: Copy<Row>): readonly Row[] {
  // A bare copy costs next to nothing, a look at each of a hundred thousand rows does.
  return (copy.list ??= copy.gaps ? copy.rows.filter((row) => row !== undefined) : (copy.rows.slice() as Row[]));
}
