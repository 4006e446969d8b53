import { expect, test } from 'vitest';
import type { Outbound } from '#core/server/outbound.ts';
import { makeClient, quickTest, type Client } from './client.ts';

interface Service {
  client: Client;
  /** The page and size of each request, and when it started. */
  asked: { page: string | null; size: string | null; at: number }[];
}

/** A client on a clock of its own, so that nothing waits. */
function connect(answer: (url: URL, call: number) => object | number): Service {
  let clock = 0;
  const asked: Service['asked'] = [];
  const fetch: Outbound = async (_, address) => {
    const url = new URL(address);
    asked.push({ page: url.searchParams.get('page'), size: url.searchParams.get('per_page'), at: clock });
    const given = answer(url, asked.length);
    return typeof given === 'number' ? new Response('', { status: given }) : Response.json(given);
  };
  const sleep = async (ms: number): Promise<void> => void (clock += ms);
  return { asked, client: makeClient({ token: 't', appKey: 'a', fetch, base: 'https://crm.example/v3', sleep, now: () => clock }) };
}
const entries = (count: number): object[] => Array.from({ length: count }, (_, id) => ({ id }));

test('a list whose large pages time out is read on in smaller ones, from the same record', async () => {
  const { client, asked } = connect((url, call) => {
    const size = Number(url.searchParams.get('per_page'));
    if (call > 2 && size > 100) return 502;
    return { entries: entries(size === 100 ? 50 : size), pagination: { total: 450 } };
  });
  expect(await client.all('/people', {}, () => {})).toEqual({ ok: true, seen: 450, total: 450, size: 100 });
  expect(asked.map(({ page, size }) => `${page} of ${size}`)).toEqual(['1 of 200', '2 of 200', '3 of 200', '3 of 200', '5 of 100']);
});

test('what fails for good ends the reading with a sentence', async () => {
  const broken = connect(() => 503);
  expect(await broken.client.all('/people', {}, () => {})).toMatchObject({
    ok: false,
    status: 503,
    error: 'Pipeline CRM answered with an error (503). (asked 25 at a time)',
  });
  expect(broken.asked.filter(({ size }) => size === '25')).toHaveLength(5);
  const refused = connect(() => 401);
  expect(await refused.client.all('/people', {}, () => {})).toMatchObject({
    ok: false,
    error: 'Pipeline CRM does not accept this token and app key.',
  });
  const short = connect(() => ({ entries: entries(3) }));
  expect(await short.client.all('/people', {}, () => {})).toMatchObject({ ok: true, seen: 3, total: 3 });
  const stopped = connect(() => ({ entries: entries(200) }));
  expect(await stopped.client.all('/people', {}, () => false)).toMatchObject({ ok: true, seen: 200 });
});

test('requests that come together start six a second', async () => {
  const { client, asked } = connect(() => ({}));
  await Promise.all(Array.from({ length: 10 }, () => client.get('/profile')));
  expect(client.calls).toBe(10);
  expect(asked.at(-1)!.at).toBeGreaterThanOrEqual(9 * 167);
});

test('the quick test counts what arrives in time', async () => {
  const { client } = connect((url) =>
    url.pathname.endsWith('profile')
      ? { first_name: 'Elin', last_name: 'Hale' }
      : url.pathname.endsWith('deals')
        ? 500
        : { pagination: { total: 7 } },
  );
  expect(await quickTest(client, { sleep: () => new Promise(() => {}) })).toEqual({
    ok: true,
    who: 'Elin Hale',
    counts: { companies: 7, people: 7, deals: null, notes: 7 },
    late: ['deals'],
    overBudget: false,
  });
  const slow: Client = { ...client, count: () => new Promise(() => {}) };
  expect(await quickTest(slow, { sleep: async () => {} })).toMatchObject({
    late: ['companies', 'people', 'deals', 'notes'],
    overBudget: true,
  });
});
