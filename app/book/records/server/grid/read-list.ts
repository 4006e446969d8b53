import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import type { Cells } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { spellingsIn } from '../rows.ts';
import { countedFields, type Counts } from './counted.ts';

export interface ListRead {
  /** The text of each record's fields, with a hole for each counted one. */
  rows: readonly Cells[];
  /** Those of the fields that are counted, in their order. */
  counted: string[];
  counts: Counts | undefined;
}

export async function readList(app: App, type: Table, names: readonly string[]): Promise<ListRead> {
  // A window asks for several lists in one moment.
  const due = pause();
  if (due) await due;
  const counted = app.use(countedFields).among(type, names);
  const [counts, rows] = await Promise.all([
    counted.length ? app.use(countedFields).read(type, counted) : undefined,
    readTexts(app, type, names, counted),
  ]);
  return { rows, counted, counts };
}

function readTexts(app: App, type: Table, names: readonly string[], counted: readonly string[]): Promise<readonly Cells[]> {
  const spellings = spellingsIn(app, type);
  return app.store.cellTexts(
    type,
    names.map((name) => (counted.includes(name) ? [] : spellings(name))),
  );
}

/**
 * The lists that people open first. They are read again after the next start, before anybody asks for them. What is counted
 * comes when somebody does: that takes more memory than all the rows, and no list waits for it.
 */
export interface FirstLists {
  /** Notes a list that is asked for; of each type the first since the start counts. */
  asked(type: Table, names: readonly string[]): void;
  readAhead(): Promise<void>;
}
export const firstLists: Service<FirstLists> = service('first lists');

export function makeFirstLists(app: App): FirstLists {
  const { store } = app;
  const noted = new Set<string>();
  const ensureTable = (): void =>
    store.rawExec('CREATE TABLE IF NOT EXISTS _first_lists (type TEXT PRIMARY KEY, fields TEXT) WITHOUT ROWID');
  return {
    asked(type, names) {
      if (noted.has(type)) return;
      noted.add(type);
      try {
        ensureTable();
        store.rawRun('INSERT OR REPLACE INTO _first_lists (type, fields) VALUES (?, ?)', [type, JSON.stringify(names)]);
      } catch (error) {
        // On a full disk, a list can still be read.
        app.log(`[records] the list of ${type} was not noted: ${reasonOf(error)}`);
      }
    },
    async readAhead() {
      ensureTable();
      const lists = store.rawAll<{ type: string; fields: string }>('SELECT type, fields FROM _first_lists');
      for (const { type: name, fields } of lists) {
        const [type, names] = [tableName(name), JSON.parse(fields) as string[]];
        await readTexts(app, type, names, app.use(countedFields).among(type, names));
      }
    },
  };
}
