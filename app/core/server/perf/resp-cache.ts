import type { Table } from '#core/shared/records.ts';
import type { ConfigStore } from '../config.ts';
import type { Store } from '../store.ts';

export interface RespCacheOptions {
  db: Pick<Store, 'tableVersion'>;
  /** The tables whose writes change the answers; a save of the configuration changes them too. */
  tables: readonly Table[];
  config: Pick<ConfigStore, 'version'>;
  /** The longest an answer stays. */
  ttlMs?: number;
  /** Builds the answer for a key again and stores it with `set`. */
  warm?(key: string): unknown;
}

/** Computed answers, kept until what they were made of changes. */
export interface RespCache<Body> {
  /** The kept answer, when it is still true. A call by `warm` itself gets none, and counts as no reader. */
  get(key: string, viaWarm?: boolean): Body | undefined;
  /** To be taken before an answer is built, so that a write during the building leaves it stale. */
  stampNow(): string;
  set(key: string, body: Body, stamp?: string): void;
  /** Has the answer built before anybody asks. */
  prime(key: string): void;
  /** One pass over the answers in use, building those that changed: to be repeated every ten seconds. */
  refresh(): void;
  size(): number;
}

const mostKept = 40;
const forgottenMs = 30 * 60_000;
/** An answer this close to its end is built anew, so that a reader never meets the gap. */
const renewMs = 30_000;

export function makeRespCache<Body>({ db, tables, config, ttlMs = 300_000, warm }: RespCacheOptions): RespCache<Body> {
  const kept = new Map<string, { body: Body; stamp: string; at: number }>();
  const asked = new Map<string, number>();
  const busy = new Set<string>();
  const stampNow = (): string => `${tables.map((table) => db.tableVersion(table)).join('.')}|${config.version()}`;

  function fresh(key: string, withinMs: number): Body | undefined {
    const answer = kept.get(key);
    return answer && answer.stamp === stampNow() && Date.now() - answer.at < withinMs ? answer.body : undefined;
  }
  async function rebuild(key: string): Promise<void> {
    busy.add(key);
    try {
      await warm?.(key);
    } catch {
      // The next reader builds the answer and meets the fault itself.
    } finally {
      busy.delete(key);
    }
  }
  return {
    get(key, viaWarm = false) {
      if (viaWarm) return undefined;
      asked.set(key, Date.now());
      return fresh(key, ttlMs);
    },
    stampNow,
    set(key, body, stamp = stampNow()) {
      kept.set(key, { body, stamp, at: Date.now() });
      if (kept.size > mostKept) kept.delete(kept.keys().next().value!);
    },
    prime(key) {
      if (!asked.has(key)) asked.set(key, Date.now());
    },
    refresh() {
      for (const [key, at] of asked) {
        if (Date.now() - at > forgottenMs) asked.delete(key);
        else if (!busy.has(key) && fresh(key, ttlMs - renewMs) === undefined) void rebuild(key);
      }
    },
    size: () => kept.size,
  };
}
