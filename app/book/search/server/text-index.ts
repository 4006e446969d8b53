import type { App } from '#core/server/app.ts';
import { troubleOf } from '#core/server/trouble.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { inOldForms, unaccented, writtenOut } from '#core/shared/searched.ts';
import { isUnspaced, joined, parted } from '../shared/unspaced.ts';
import { _makeFtsSync, orderByWrite, type FtsSync, type Indexed } from './fts-sync.ts';
import type { SearchText } from './search-text.ts';

export interface Found extends SearchText {
  id: string;
  table: TableName;
}
export interface TextIndex {
  /** Done at the start, before anybody waits: on a large book that was never searched it takes a moment. */
  prepare(): void;
  _ftsEnsure(): boolean;
  _ftsSync(force?: boolean): Promise<number>;
  /** The newest records that hold every word, the words taken as beginnings; of one table, or of all. */
  find(words: readonly string[], most: number, table?: string): Promise<Found[]>;
  /** The same, those first that hold them in the title. */
  findTitled(words: readonly string[], most: number): Promise<Found[]>;
  /** The newest whose title begins with the words as they stand, and that hold the others too. */
  begin(words: readonly string[], others: readonly string[], most: number): Promise<Found[]>;
  /** The ids of the newest records of some tables that hold every word. */
  idsHolding(words: readonly string[], tables: readonly string[], most: number): Promise<string[]>;
  /** Gives the index longer to take in what was just written; false where it had all of it. */
  catchUp(): Promise<boolean>;
  forget(table: string, id: string): void;
  forgetAll(table: string): void;
  /** Leaves no trace of what was taken out. */
  clear(): Promise<void>;
}

/** Letters and digits only: whatever else is typed can't be taken for a query. */
export function wordsOf(term: string): string[] {
  return term.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
}

/** Whether there is enough to look for: two letters, or one that is a word. */
export function isEnough(words: readonly string[]): boolean {
  return words.join('').length > 1 || isUnspaced(words[0] ?? '');
}

/** A digraph may stand for a letter that a keyboard lacks. */
const digraph = /ae|oe|ue|aa/g;

/** What matches a typed word, as a beginning, in each way that people spell it: "Müller" and "Mueller", "Strasse" and "Straße". */
function spelled(word: string): string {
  const small = word.toLowerCase().normalize();
  const asIndexed = (form: string): string => form.normalize('NFD').replace(/[\u0300-\u036f]/g, '');
  // "12500" is found where it reads "12,500".
  const grouped = /^\d{4,9}$/.test(small) ? small.replace(/\B(?=(?:\d{3})+$)/g, ' ') : small;
  const forms = [small.replaceAll('ss', 'ß'), unaccented(small), writtenOut(small), grouped, small, ...inOldForms(small)];
  const begun = [...new Map(forms.map((form) => [asIndexed(form), form])).values()].map((form) => `${phrase(form)}*`);
  // As a beginning, "due" would be all that begins with "du".
  const short = small.length > 4 ? [small.replace(digraph, ([first = '']) => first), small.replace(/oe/g, 'ø').replace(/ae/g, 'æ')] : [];
  const whole = [...new Set(short)].filter((form) => form !== small).map(phrase);
  return `(${[...begun, ...whole].join(' OR ')})`;
}
const allOf = (words: readonly string[]): string => words.map(spelled).join(' AND ');

const phrase = (words: string): string => `"${parted(words).replaceAll('"', '""')}"`;

/** How long a search waits for the index to take in what was just written, and how long one that found nothing. */
const [patienceMs, longPatienceMs] = [100, 2000];

export function makeTextIndex(app: App, indexed: Indexed): TextIndex {
  const { store } = app;
  const { name, sources } = indexed;
  let usable: boolean | undefined;
  let syncer: FtsSync | undefined;
  let upTo = '';
  let passing: { from: string; over: Promise<number> } | undefined;

  const versions = (): string =>
    sources()
      .map((source) => `${source}${store.tableVersion(source)}${indexed.ownFieldsOf?.(source).join() ?? ''}`)
      .join('.');

  function _ftsEnsure(): boolean {
    if (usable !== undefined) return usable;
    try {
      store.rawExec(`CREATE VIRTUAL TABLE IF NOT EXISTS ${name} USING fts5 (title, body, rid UNINDEXED, rtype UNINDEXED, prefix = '2 3');
        INSERT INTO ${name} (${name}, rank) VALUES ('automerge', 0)`);
      return (usable = true);
    } catch (error) {
      app.log(`[fts] FTS5 unavailable — falling back to LIKE scan: ${error instanceof Error ? error.message : error}`);
      // A full disk may have room again at the next search.
      if (!troubleOf(error)) usable = false;
      return false;
    }
  }

  const theSyncer = (): FtsSync =>
    (syncer ??= _makeFtsSync({
      ...indexed,
      docFor(table, record) {
        const text = indexed.docFor(table, record);
        return text && { title: parted(text.title), body: parted(text.body) };
      },
      sql: store,
      hasTable(table) {
        store.ensureTable(table);
        return true;
      },
      log: (line) => app.log(`[fts] ${line}`),
    }));

  async function _ftsSync(force = false): Promise<number> {
    if (!_ftsEnsure()) return 0;
    // One that runs already may be past what was written since it began.
    const pass = (passing ??= {
      from: versions(),
      over: theSyncer()
        .sync(force)
        .finally(() => (passing = undefined)),
    });
    const total = await pass.over;
    upTo = pass.from;
    return total;
  }

  async function freshen(patience: number = patienceMs): Promise<void> {
    if (upTo === versions() || !_ftsEnsure()) return;
    const end = performance.now() + patience;
    async function readOn(): Promise<void> {
      while (upTo !== versions() && performance.now() < end) await _ftsSync();
    }
    const late = new Promise((over) => setTimeout(over, patience).unref());
    await Promise.race([readOn().catch((error) => app.log(`[fts] ${error}`)), late]);
  }

  function newest(match: string, most: number, table = ''): Found[] {
    const found = store.rawAll<Found>(
      `SELECT rid AS id, rtype AS "table", title, body FROM ${name} WHERE ${name} MATCH ? AND ? IN ('', rtype) ORDER BY rowid DESC LIMIT ?`,
      [match, table, most],
    );
    return found.map((one) => ({ ...one, title: joined(one.title), body: joined(one.body) }));
  }

  async function find(words: readonly string[], most: number, table = ''): Promise<Found[]> {
    await freshen();
    return _ftsEnsure() ? newest(allOf(words), most, table) : scan(words, most, table);
  }

  function scan(words: readonly string[], most: number, only: string): Found[] {
    const held = words.map(() => "data LIKE '%' || ? || '%'").join(' AND ');
    return sources()
      .filter((table) => !only || table === only)
      .flatMap((table) => {
        store.ensureTable(table);
        const rows = store.rawAll<{ data: string }>(`SELECT data FROM "${table}" WHERE ${held} ORDER BY rowid DESC LIMIT ${most}`, words);
        return rows.flatMap(({ data }) => {
          const record = JSON.parse(data) as AnyRecord;
          const text = indexed.docFor(table, record);
          return text ? { table, id: record.id, ...text } : [];
        });
      })
      .slice(0, most);
  }

  return {
    prepare() {
      for (const source of sources()) orderByWrite(store, source);
    },
    _ftsEnsure,
    _ftsSync,
    find,
    async findTitled(words, most) {
      await freshen();
      const titled = _ftsEnsure() ? newest(`title : (${allOf(words)})`, most) : [];
      if (titled.length === most) return titled;
      const known = new Set(titled.map(({ table, id }) => `${table}/${id}`));
      return [...titled, ...(await find(words, most)).filter(({ table, id }) => !known.has(`${table}/${id}`))].slice(0, most);
    },
    async begin(words, others, most) {
      await freshen();
      return _ftsEnsure()
        ? newest([`title : ^ ${phrase(words.join(' '))} *`, ...others.map((word) => phrase(word))].join(' AND '), most)
        : [];
    },
    async idsHolding(words, tables, most) {
      await freshen();
      if (!_ftsEnsure()) return tables.flatMap((table) => scan(words, most, table)).map(({ id }) => id);
      const found = store.rawAll<{ id: string }>(
        `SELECT rid AS id FROM ${name} WHERE ${name} MATCH ? AND rtype IN (SELECT value FROM json_each(?)) ORDER BY rowid DESC LIMIT ?`,
        [allOf(words), JSON.stringify(tables), most],
      );
      return found.map(({ id }) => id);
    },
    async catchUp() {
      const isBehind = upTo !== versions();
      await freshen(longPatienceMs);
      return isBehind;
    },
    clear: async () => (_ftsEnsure() ? theSyncer().clear() : undefined),
    forgetAll(table) {
      if (_ftsEnsure()) theSyncer().forgetAll(table);
    },
    forget(table, id) {
      if (sources().some((source) => source === table) && _ftsEnsure()) theSyncer().forget(table, id);
    },
  };
}
