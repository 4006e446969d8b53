import { setTimeout as wait } from 'node:timers/promises';
import { measures } from '#analysis/server/door.ts';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { columns } from '../door.ts';

/** The fields of a type that are stored nowhere, but counted from its mails, calls and people. */
export interface Counts {
  /** Changes with the counts. */
  version: number;
  /** Those among the fields asked for that are counted. */
  fields: ReadonlySet<string>;
  valueOf(field: string): (row: { id: string }) => unknown;
}
export interface CountedFields {
  /** Answers from the last count where a new one takes long; the next reader gets the new one. */
  read(type: Table, fields: readonly string[]): Promise<Counts>;
}
export const countedFields: Service<CountedFields> = service('counted fields');

const countedFrom: readonly Table[] = ['company', 'contact', 'email', 'email_send', 'activity', tableName('email_track')];
/** How long a reader waits for a new count when there is an older one. */
const patienceMs = 60;
/** After a count that took longer than this the server rests many times as long. */
const quickMs = 100;
const rest = 20;

interface Kept {
  /** The versions of the tables that were counted. */
  of: string;
  version: number;
  byId: ReadonlyMap<string, AnyRecord>;
  nextAt: number;
}

export function makeCountedFields(app: App): CountedFields {
  const kept = new Map<string, Kept>();
  const running = new Map<string, Promise<Kept>>();
  const versions = (): string => countedFrom.map((table) => app.store.tableVersion(table)).join('.');

  async function count(type: Table): Promise<Kept> {
    const began = performance.now();
    const of = versions();
    const rows = await app.use(measures).all(type);
    const now = performance.now();
    const counted = { of, version: (kept.get(type)?.version ?? 0) + 1, byId: new Map(rows.map((row) => [row.id, row])), nextAt: now + Math.max(0, now - began - quickMs) * rest };
    kept.set(type, counted);
    return counted;
  }

  async function countsOf(type: Table): Promise<Kept> {
    const last = kept.get(type);
    if (last && (last.of === versions() || performance.now() < last.nextAt)) return last;
    const next = running.get(type) ?? count(type).finally(() => running.delete(type));
    running.set(type, next);
    return last ? Promise.race([next, wait(patienceMs, last, { ref: false })]) : next;
  }

  return {
    async read(type, asked) {
      const derived = app.use(columns).readonlyFields(type);
      const counted = app.use(measures).of(type).filter((field) => derived.includes(field) && asked.includes(field));
      if (!counted.length) return { version: 0, fields: new Set(), valueOf: () => () => undefined };
      const { version, byId } = await countsOf(type);
      return { version, fields: new Set(counted), valueOf: (field) => ({ id }) => byId.get(id)?.[field] ?? 0 };
    },
  };
}
