import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { recordTablesSql } from '#core/server/store/record-tables.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AuditRow } from '#core/shared/audit.ts';
import { type AnyRecord, isTableName, type TableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { type Area, erasedAfterPeriod, erasedOnRequest, type Verdict } from '../shared/privacy.ts';
import { makeAreas } from './areas.ts';
import type { ChangedRow } from './door.ts';
import { clearHistory, historyTable, makeEraser } from './erase-rows.ts';
import { EMAIL_KEYS, holdsPeople } from './people.ts';
import type { Subject } from './subject.ts';
import { addressesIn, isOfNamesake, NAME_TABLES, touches, verdictOn } from './verdict.ts';

interface Stored {
  at: number;
  id: string;
  data: string;
}
export interface Pass<Row> {
  areas: Area<Row>[];
  counts: Record<string, number>;
  totals: Record<Verdict, number>;
  /** Published pages that show the person. */
  live: string[];
  /** Calls whose words were edited, while their recording is as it was. */
  recordings: string[];
  /** A CRM that is kept in step has their record, too. */
  isInOtherCrm: boolean;
  zones: number;
  files: number;
  filesLeft: number;
  errors: number;
  changed: ChangedRow[];
  /** Addresses that the person had earlier. They may have been somebody else's by mistake, so nothing is judged by them. */
  former: string[];
}
export interface PassOptions<Row> {
  apply?: boolean;
  /** Nobody asked for the erase: the retention period is over. */
  isAfterPeriod?: boolean;
  /** How many rows an area keeps, and in which form. */
  most: number;
  keep(table: string, row: AnyRecord, verdict: Verdict): Row;
}

/** These hold keys of addresses alone, or times by a record's id; who waits in `privacy_left` goes once the erase is done. */
const ownTables = new Set(['privacy_erased', 'privacy_left', 'privacy_request', 'privacy_state', 'rec_clock']);
const mostAtOnce = 300;

function parse({ id, data }: Stored): AnyRecord | null {
  try {
    const row = JSON.parse(data) as AnyRecord | null;
    return row && typeof row === 'object' ? { ...row, id } : null;
  } catch {
    return null;
  }
}

/** Every row of a table, in pages that grow or shrink with the time that one takes. */
async function* rowsOf({ store }: App, table: TableName, after = 0): AsyncGenerator<Stored> {
  const page = store.sidePrepare<Stored>(`SELECT rowid AS at, id, data FROM "${table}" WHERE rowid > ? ORDER BY rowid LIMIT ?`);
  for (let from = after, size = 20; ;) {
    const began = performance.now();
    const rows = page.all(from, size);
    const took = performance.now() - began;
    if (!rows.length) return;
    from = rows.at(-1)!.at;
    size = Math.max(1, Math.min(mostAtOnce, took > 4 ? size >> 1 : took < 2 ? size * 2 : size));
    for (const row of rows) {
      yield row;
      await pause();
    }
  }
}

/** Whose change a row of the history tells, without reading all of it. */
const entityIdOf = ({ data }: Stored): string => /"entityId":"([^"]*)"/.exec(data)?.[1] ?? '';

const lastRow = ({ store }: App): number => store.rawAll<{ last: number | null }>('SELECT max(rowid) AS last FROM audit_log')[0]?.last ?? 0;

/** What readers did on a page, such as booking a time, stands on its record alone. */
const showsThem = ({ url, publishedAt = '', unpublishedAt = '', content = {} }: Partial<Zone>, subject: Subject): boolean =>
  Boolean(url) && publishedAt > unpublishedAt && Object.values(touches(content, subject)).some(Boolean);
/** Many pages have the same title, each for another account. */
const pageName = ({ title, entityName }: Partial<Zone>): string =>
  [...new Set([title, entityName])].filter(Boolean).join(' · ') || 'a page';

/** Judges every row of the book. With `apply` it also does what the verdicts say. */
export async function passOver<Row>(app: App, subject: Subject, options: PassOptions<Row>): Promise<Pass<Row>> {
  const { store } = app;
  const { apply, most, keep } = options;
  const own = new Set(_ownMailIdentity(app.loadConfig()).emails);
  const areas = makeAreas<Row>(most);
  const done: Omit<Pass<Row>, 'areas'> = {
    counts: {},
    totals: { delete: 0, blank: 0, scrub: 0, review: 0 },
    live: [],
    recordings: [],
    isInOtherCrm: false,
    zones: 0,
    files: 0,
    filesLeft: 0,
    errors: 0,
    changed: [],
    former: [],
  };
  const historyEnds = lastRow(app);
  const { removed, carryOut } = makeEraser(app, subject, options.isAfterPeriod ? erasedAfterPeriod : erasedOnRequest, done);
  const isOfRemoved = (stored: Stored): boolean => removed.has(entityIdOf(stored));

  function noteFormer({ changes = [] }: Partial<AuditRow>): void {
    const left = changes.flatMap(({ k, from }) => (EMAIL_KEYS.some((field) => field === k) ? addressesIn(from) : []));
    for (const address of left)
      if (!subject.emails.has(address) && !own.has(address) && !done.former.includes(address)) done.former.push(address);
  }

  /** The row as it stands, where it may concern the person. */
  function concerned(table: TableName, stored: Stored): AnyRecord | null {
    const isHistory = table === historyTable;
    if (!subject.mayMention(stored.data, NAME_TABLES.has(table) || isHistory) && !(isHistory && isOfRemoved(stored))) return null;
    // What was written since the page was read must not be lost.
    return apply && !isHistory ? store.get(table, stored.id) : parse(stored);
  }

  function verdictFor(table: TableName, row: AnyRecord, stored: Stored): Verdict | undefined {
    if (table === historyTable) {
      if (subject.ids.has(String(row['entityId'] ?? ''))) noteFormer(row as Partial<AuditRow>);
      return verdictOn(table, row, subject, own) ?? (isOfRemoved(stored) ? 'scrub' : undefined);
    }
    // So its history, which is judged later, stays as well.
    if (isOfNamesake(row, subject)) subject.ofNamesakes.add(row.id);
    return verdictOn(table, row, subject, own);
  }

  function count(table: TableName, row: AnyRecord, verdict: Verdict): void {
    done.totals[verdict] += 1;
    done.counts[table] = (done.counts[table] ?? 0) + 1;
    if (row['audioPath'] && verdict === 'scrub') done.recordings.push(subject.without(firstText(row, 'title') || 'a call'));
    if (table === 'sync_link' && subject.ids.has(String(row['zid'] ?? ''))) done.isInOtherCrm = true;
    if (table !== 'prospect_room') return;
    done.zones += 1;
    if (showsThem(row as Partial<Zone>, subject)) done.live.push(subject.without(pageName(row as Partial<Zone>)));
  }

  async function judge(table: TableName, stored: Stored): Promise<void> {
    const row = concerned(table, stored);
    const verdict = row && verdictFor(table, row, stored);
    if (!row || !verdict) return;
    const shows = areas.hasRoom(table) && (!apply || verdict === 'review');
    const kept = shows ? keep(table, row, verdict) : undefined;
    if (apply && verdict !== 'review' && !(await carryOut(table, row, verdict))) return;
    areas.add(table, verdict, kept);
    count(table, row, verdict);
  }

  for (const pagesNaming of app.gather('pagesNaming')) {
    const names = (shown: object): boolean => Object.values(touches(shown, subject)).some(Boolean);
    for (const title of await pagesNaming(names, app)) done.live.push(subject.without(title));
  }
  const names = store.rawAll<{ name: string }>(recordTablesSql).map(({ name }) => name);
  // The history comes last: by then it is known what has gone. People go just before it, for with them other records lose what ties
  // them to the person: a mail to an address that they have no more would stay.
  const turnOf = (table: string): number => (table === historyTable ? 2 : Number(holdsPeople(table)));
  for (const table of names.filter(isTableName).toSorted((a, b) => turnOf(a) - turnOf(b))) {
    if (ownTables.has(table)) continue;
    try {
      for await (const stored of rowsOf(app, table)) if (table !== historyTable || stored.at <= historyEnds) await judge(table, stored);
    } catch (error) {
      done.errors += 1;
      app.log(`[privacy] ${table} could not be read: ${reasonOf(error)}`);
    }
  }
  if (apply) await forgetTraces(app, subject, done.changed, historyEnds, removed);
  return { areas: areas.list(), ...done };
}

/** What was derived from the rows, and what the erase itself left in the history. */
async function forgetTraces(
  app: App,
  subject: Subject,
  changed: ChangedRow[],
  historyEnds: number,
  removed: ReadonlySet<string>,
): Promise<void> {
  for (const id of subject.ids) {
    for (const other of app.store.getLinked(id)) {
      await app.store.unlink(id, other);
      await pause();
    }
  }
  for (const afterErase of app.gather('afterErase')) {
    try {
      await afterErase(app, changed, subject);
    } catch (error) {
      app.log(`[privacy] something derived from erased rows is still there: ${reasonOf(error)}`);
    }
  }
  for await (const stored of rowsOf(app, historyTable as TableName, historyEnds)) {
    const row = (removed.has(entityIdOf(stored)) || subject.mayMention(stored.data, true)) && parse(stored);
    if (row) clearHistory(app, row, subject, removed);
  }
}
