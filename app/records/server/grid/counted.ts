import { setTimeout as wait } from 'node:timers/promises';
import { measures } from '#analysis/server/door.ts';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { columns } from '../door.ts';

/** The fields of a type that are stored nowhere, but counted from its mails, calls and people. */
export interface Counts {
  /** Changes with the counts. */
  version: number;
  /** Those among the fields asked for that are counted, in their order. */
  fields: readonly string[];
  /** Nothing for a record that came since, or while nothing was counted yet. */
  of(id: string): AnyRecord | undefined;
}
export interface CountedFields {
  /**
   * Where counting takes long, this answers from the last count, and the windows hear of the new one as of a change
   * of the records.
   */
  read(type: Table, fields: readonly string[]): Promise<Counts>;
}
export const countedFields: Service<CountedFields> = service('counted fields');

const countedFrom: readonly Table[] = ['company', 'contact', 'email', 'email_send', 'activity', tableName('email_track')];
const keptForMs = 30 * 60_000;
const patienceMs = 150;
/** The server rests this many times as long as a long count took. */
const rest = 20;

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
    for (const [type, { usedAt }] of kept) if (performance.now() - usedAt >= idleMs) kept.delete(type);
  });

  async function count(type: Table): Promise<Kept> {
    const began = performance.now();
    const of = versionsOf(app);
    const rows = await app.use(measures).all(type);
    const now = performance.now();
    const took = now - began;
    const isLong = took > patienceMs;
    const byId = new Map(rows.map((row) => [row.id, row]));
    const counted: Kept = { of, version: (version += 1), byId, usedAt: now, nextAt: isLong ? now + took * rest : now };
    kept.set(type, counted);
    if (isLong) app.broadcast({ type: 'data', tables: { [type]: 1 } });
    return counted;
  }

  async function countsOf(type: Table): Promise<Kept> {
    const last = kept.get(type);
    if (last) last.usedAt = performance.now();
    if (last && (last.of === versionsOf(app) || last.usedAt < last.nextAt)) return last;
    const next = running.get(type) ?? count(type).finally(() => running.delete(type));
    running.set(type, next);
    return Promise.race([next, wait(patienceMs, last ?? nothing, { ref: false })]);
  }

  return {
    async read(type, asked) {
      const derived = app.use(columns).readonlyFields(type);
      const measured = app.use(measures).of(type);
      const fields = asked.filter((field) => derived.includes(field) && measured.includes(field));
      const counts = fields.length ? await countsOf(type) : nothing;
      return { version: counts.version, fields, of: (id) => counts.byId.get(id) };
    },
  };
}

function versionsOf({ store }: App): string {
  return countedFrom.map((table) => store.tableVersion(table)).join('.');
}
