import { setTimeout as pause } from 'node:timers/promises';
import type { Outbound } from '#core/server/outbound.ts';

export interface ClientOptions {
  token: string;
  appKey: string;
  fetch: Outbound;
  base: string;
  /** The service allows ten a second, which the user's other tools spend too. */
  perSecond?: number;
  sleep?(ms: number): Promise<unknown>;
  now?(): number;
}
export type Entry = { readonly [field: string]: unknown };
export interface ListPage {
  entries?: Entry[];
  pagination?: { total?: number; pages?: number };
}
export interface Got<Json = ListPage> {
  ok: boolean;
  status: number;
  json?: Json;
  error?: string;
}
export interface Read {
  ok: boolean;
  seen: number;
  total: number;
  /** How many records a page had in the end. */
  size: number;
  status?: number;
  error?: string;
}
type Params = { readonly [name: string]: string | number };

export interface Client {
  get<Json = ListPage>(path: string, params?: Params, options?: { tries5xx?: number }): Promise<Got<Json>>;
  /** Reads a list page by page, until `onPage` answers false. */
  all(
    path: string,
    params: Params,
    onPage: (entries: Entry[], pagination: ListPage['pagination']) => unknown,
    maxPages?: number,
  ): Promise<Read>;
  /** The size of a list. */
  count(path: string, options?: { tries5xx?: number }): Promise<{ ok: boolean; total?: number; error?: string }>;
  readonly calls: number;
}

const sizes = [200, 100, 50, 25];
const gateway = new Set([502, 503, 504]);
const retryMs = 1500;
const mostWaits = 5;

export function makeClient({ token, appKey, fetch, base, perSecond = 6, sleep = pause, now = Date.now }: ClientOptions): Client {
  const gap = Math.ceil(1000 / perSecond);
  let next = 0;
  let calls = 0;

  async function turn(): Promise<void> {
    const at = Math.max(now(), next);
    next = at + gap;
    calls += 1;
    if (at > now()) await sleep(at - now());
  }

  async function ask<Json>(path: string, params: Params): Promise<Got<Json> & { retryAfter?: number }> {
    await turn();
    const query = new URLSearchParams({
      api_key: token,
      app_key: appKey,
      ...Object.fromEntries(Object.entries(params).map(([name, value]) => [name, String(value)])),
    });
    try {
      const answer = await fetch('Reading your records from Pipeline CRM', `${base}${path}?${query}`, {
        headers: { accept: 'application/json' },
      });
      if (answer.ok) return { ok: true, status: answer.status, json: (await answer.json()) as Json };
      return {
        ok: false,
        status: answer.status,
        error: sentenceFor(answer.status),
        retryAfter: Number(answer.headers.get('retry-after')) || 0,
      };
    } catch {
      return { ok: false, status: 0, error: 'Pipeline CRM can’t be reached.' };
    }
  }

  const client: Client = {
    get calls() {
      return calls;
    },
    async get(path, params = {}, { tries5xx = 3 } = {}) {
      for (let tries = 1, waits = 1; ;) {
        const { retryAfter, ...got } = await ask(path, params);
        if (got.status === 429 && waits <= mostWaits) waits += 1;
        else if (got.status >= 500 && tries < tries5xx) tries += 1;
        else return got as never;
        await sleep(retryAfter ? Math.min(60, retryAfter) * 1000 : retryMs);
      }
    },
    async all(path, params, onPage, maxPages = Infinity) {
      let [at, seen, total] = [0, 0, 0];
      for (let asked = 0; asked < maxPages;) {
        const size = sizes[at]!;
        const page = Math.floor(seen / size) + 1;
        const isLast = at === sizes.length - 1;
        const { ok, status, json, error } = await client.get(path, { ...params, per_page: size, page }, { tries5xx: isLast ? 5 : 2 });
        if (!ok && gateway.has(status) && !isLast) {
          at += 1;
          continue;
        }
        if (!ok) return { ok, status, error: `${error}${at ? ` (asked ${size} at a time)` : ''}`, seen, total, size };
        asked += 1;
        const { entries = [], pagination } = json ?? {};
        total = pagination?.total ?? total;
        seen += entries.length;
        const pages = pagination?.pages ?? (total ? Math.ceil(total / size) : Infinity);
        if ((await onPage(entries, pagination)) === false || entries.length < size || page >= pages) break;
      }
      return { ok: true, seen, total: total || seen, size: sizes[at]! };
    },
    async count(path, options) {
      const got = await client.get(path, { per_page: 1, page: 1 }, options);
      return got.ok ? { ok: true, total: got.json?.pagination?.total ?? 0 } : got;
    },
  };
  return client;
}

function sentenceFor(status: number): string {
  if (status === 401 || status === 403) return 'Pipeline CRM does not accept this token and app key.';
  return status === 429
    ? 'Pipeline CRM asks for a pause: too many requests reached it.'
    : `Pipeline CRM answered with an error (${status}).`;
}

const lists = ['companies', 'people', 'deals', 'notes'] as const;
export interface Tested {
  ok: true;
  who: string;
  counts: { [List in (typeof lists)[number]]: number | null };
  /** The lists whose count did not arrive. */
  late: string[];
  overBudget: boolean;
}

/** Tries the credentials and counts what there is to read, within one budget of time. */
export async function quickTest(
  client: Client,
  {
    budgetMs = 60_000,
    sleep = (ms) => pause(ms, undefined, { ref: false }),
  }: { budgetMs?: number; sleep?(ms: number): Promise<unknown> } = {},
): Promise<Tested | { ok: false; error: string }> {
  const profile = await client.get<{ first_name?: string; last_name?: string }>('/profile', {}, { tries5xx: 2 });
  if (!profile.ok) return { ok: false, error: profile.error ?? '' };
  const late: string[] = [];
  let overBudget = false;
  const budget = sleep(budgetMs).then(() => {
    overBudget = true;
    return null;
  });
  const counted = lists.map(async (list) => {
    const found = await Promise.race([client.count(`/${list}`, { tries5xx: 1 }), budget]);
    if (!found?.ok) late.push(list);
    return [list, found?.ok ? (found.total ?? 0) : null] as const;
  });
  const counts = Object.fromEntries(await Promise.all(counted)) as Tested['counts'];
  const { first_name: first = '', last_name: last = '' } = profile.json ?? {};
  return { ok: true, who: `${first} ${last}`.trim(), counts, late, overBudget };
}
