import { setTimeout as wait } from 'node:timers/promises';
import { measures } from '#insight/reports/server/door.ts';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { behindTheScenes, eachInSteps } from '#core/server/pause.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { columns } from '../door.ts';

/** The fields of a type that are stored nowhere, but counted from its mails, calls and people. */
export interface Counts {
  /** Changes with the counts. */
  version: number;
  /** Nothing for a record that came since, or while nothing was counted yet. */
  of(id: string): AnyRecord | undefined;
}
export interface CountedFields {
  /** Those among some fields that are counted, in their order. */
  among(type: Table, fields: readonly string[]): string[];
  /**
   * Where counting takes long, this answers from the last count, and the windows hear of the new one as of a change
   * of the records. `isWhole` waits for the first count, however long it takes.
   */
  read(type: Table, fields: readonly string[], isWhole?: boolean): Promise<Counts>;
}
export const countedFields: Service<CountedFields> = service('counted fields');

const accountsAndPeople: readonly Table[] = ['company', 'contact'];
/** What is counted of accounts and people alone: no mail that comes in changes it. */
const ofPeople: readonly string[] = ['contactsCount', 'nam'];
const countedFrom: readonly Table[] = [
  ...accountsAndPeople,
  'email',
  'email_send',
  'activity',
  tableName('email_track'),
  tableName('contract'),
];
const keptForMs = 30 * 60_000;
/** Nobody waits longer for a count, not even for the first: the rows are worth more. */
const patienceMs = 150;
/** The server rests this many times as long as a long count took, but no longer than somebody who brought in a list would wait for its counts. */
const rest = 20;
const longestRestMs = 60_000;

/** Lists of one type may show other fields; each of such sets is counted and kept by itself. */
interface Asked {
  type: Table;
  fields: readonly string[];
  key: string;
}
interface Kept {
  /** The versions of the tables that were counted. */
  of: string;
  version: number;
  byId: ReadonlyMap<string, AnyRecord>;
  usedAt: number;
  nextAt: number;
}
const nothing: Kept = { of: '', version: 0, byId: new Map(), usedAt: 0, nextAt: 0 };

export function makeCountedFields(app: App): CountedFields {
  const kept = new Map<string, Kept>();
  const running = new Map<string, Promise<Kept>>();
  let version = 0;
  app.use(memGuard).register('counted fields', keptForMs, (idleMs) => {
    for (const [key, { usedAt }] of kept) if (performance.now() - usedAt >= idleMs) kept.delete(key);
  });

  async function count(asked: Asked): Promise<Kept> {
    const { type, fields, key } = asked;
    const began = performance.now();
    const of = versionsOf(app, fields);
    const before = kept.get(key) ?? nothing;
    const byId = new Map<string, AnyRecord>();
    let isSame = true;
    await eachInSteps(await app.use(measures).all(type, fields), (row) => {
      const counts: AnyRecord = { id: row.id };
      for (const field of fields) counts[field] = row[field];
      byId.set(row.id, counts);
      isSame &&= sameCounts(counts, before.byId.get(row.id), fields);
    });
    const now = performance.now();
    const isLong = now - began > patienceMs;
    const nextAt = isLong ? now + Math.min((now - began) * rest, longestRestMs) : now;
    const counted: Kept = { of, version: isSame && before !== nothing ? before.version : (version += 1), byId, usedAt: now, nextAt };
    kept.set(key, counted);
    if (isLong && counted.version !== before.version) app.broadcast({ type: 'data', tables: { [type]: 1 } });
    return counted;
  }

  /** Whoever was answered from an older count hears of the new one when the server has rested. */
  function countLater(asked: Asked, nextAt: number): void {
    const { type, key } = asked;
    if (running.has(key)) return;
    const failed = (error: Error): Kept => {
      app.log(`[counts] ${type}: ${error.message}`);
      return kept.get(key) ?? nothing;
    };
    const next = wait(Math.max(0, nextAt - performance.now()), undefined, { ref: false }).then(() => behindTheScenes(() => count(asked)));
    running.set(
      key,
      next.catch(failed).finally(() => running.delete(key)),
    );
  }

  async function countsOf(asked: Asked, isWhole: boolean): Promise<Kept> {
    const { fields, key } = asked;
    const last = kept.get(key);
    if (last) last.usedAt = performance.now();
    if (last?.of === versionsOf(app, fields)) return last;
    countLater(asked, last?.nextAt ?? 0);
    if (last && last.usedAt < last.nextAt) return last;
    if (isWhole && !last) return running.get(key)!;
    return Promise.race([running.get(key)!, wait(patienceMs, last ?? nothing, { ref: false })]);
  }

  return {
    among(type, fields) {
      const derived = app.use(columns).readonlyFields(type);
      const asked = fields.filter((field) => derived.includes(field));
      return asked.length ? asked.filter((field) => app.use(measures).of(type).includes(field)) : [];
    },
    async read(type, wanted, isWhole = false) {
      const fields = [...wanted].sort();
      const { version: now, byId } = await countsOf({ type, fields, key: [type, ...fields].join(' ') }, isWhole);
      return { version: now, of: (id) => byId.get(id) };
    },
  };
}

function sameCounts(row: AnyRecord, before: AnyRecord | undefined, fields: readonly string[]): boolean {
  return before !== undefined && fields.every((field) => row[field] === before[field]);
}

function versionsOf({ store }: App, fields: readonly string[]): string {
  const tables = fields.every((field) => ofPeople.includes(field)) ? accountsAndPeople : countedFrom;
  return tables.map((table) => store.tableVersion(table)).join('.');
}
