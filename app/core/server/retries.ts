import type { BaseRecord } from '#core/shared/records.ts';
import type { App } from './app.ts';
import { service, type Service } from './feature.ts';
import { reasonOf } from './trouble.ts';

/** Something that a service must confirm, such as the take-down of a page. It outlives a restart, and is tried until then. */
export interface Retry extends BaseRecord {
  kind: string;
  key: string;
  details: object;
  attempts: number;
  dueAt: number;
  lastError?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    retry: Retry;
  }
}

/** One kind of such work. `attempt` throws unless the service confirmed it, and must bear being done twice. */
export interface Retried<Details extends object = object> {
  kind: string;
  attempt(details: Details, app: App): Promise<unknown>;
}
declare module './feature.ts' {
  interface ServerFeature {
    retried?: Retried[];
  }
}

export interface Retries {
  /** Notes the work, then tries it at once; gives the reason when it has to wait. A second one with the same key takes the first one's place. */
  ensure<Details extends object>(
    work: Retried<Details>,
    key: string,
    details: Details,
  ): Promise<{ ok: true } | { ok: false; error: string }>;
  /** Gives up what waits, as when a page is published again. */
  cancel(work: Pick<Retried, 'kind'>, key: string): Promise<void>;
  waiting(work: Pick<Retried, 'kind'>): Promise<Retry[]>;
  tryDue(): Promise<void>;
}
export const retries: Service<Retries> = service('retries');

export const retryEveryMs = 60_000;
const longestWaitMs = 3_600_000;
/** As those say it who ask the services. */
const unreached = /\bNo connection\b|\bcould not be reached\b|\bcertificate of the server\b/;
const isOffline = (error: unknown): boolean => unreached.test(reasonOf(error));

export function makeRetries(app: App): Retries {
  const { store } = app;
  const kinds = new Map(app.gather('retried').flatMap((list) => list.map((work) => [work.kind, work] as const)));
  const idOf = (kind: string, key: string): string => `${kind}:${key}`;
  /** The attempt that counts for each row: an earlier one that ends late must not settle what was asked since. */
  const latest = new Map<string, object>();

  async function attempt(work: Retried, { id, details, attempts }: Retry): ReturnType<Retries['ensure']> {
    const turn = {};
    latest.set(id, turn);
    try {
      await work.attempt(details, app);
      if (latest.get(id) === turn) await store.remove('retry', id);
      return { ok: true };
    } catch (error) {
      // While this computer is offline no service is bothered, and what waits goes with the first round after it.
      const wait = isOffline(error) ? 0 : Math.min(retryEveryMs * 2 ** attempts, longestWaitMs);
      const dueAt = app.now() + wait;
      if (latest.get(id) === turn) await store.patch('retry', id, { attempts: attempts + 1, dueAt, lastError: reasonOf(error) });
      return { ok: false, error: reasonOf(error) };
    } finally {
      if (latest.get(id) === turn) latest.delete(id);
    }
  }

  return {
    async ensure(work, key, details) {
      const { kind } = work;
      return attempt(work, await store.put('retry', { id: idOf(kind, key), kind, key, details, attempts: 0, dueAt: app.now() }));
    },
    cancel: ({ kind }, key) => store.remove('retry', idOf(kind, key)),
    waiting: ({ kind }) => store.find('retry', { kind }),
    async tryDue() {
      if (app.config.isLocked()) return;
      const inOrder = store.findLite('retry', ['createdAt']).toSorted((a, b) => String(a.createdAt).localeCompare(String(b.createdAt)));
      for (const { id } of inOrder) {
        const row = store.get('retry', id);
        const work = row && kinds.get(row.kind);
        // What is further away than the longest wait was put off by a clock that has been set back since.
        const isDue = row !== null && (row.dueAt <= app.now() || row.dueAt > app.now() + longestWaitMs);
        if (work && isDue && !latest.has(id)) await attempt(work, row);
      }
    },
  };
}
