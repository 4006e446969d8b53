import { afterAll, expect, test } from 'vitest';
import { readFeed } from '#core/server/feeds.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { startWeather } from '../../../../services/stand-ins/weather.ts';
import { bookState } from '../shared/book-state.ts';
import { currentWeather, feedItems, queryMetric } from '../shared/cards.ts';
import { bookSummary } from '../shared/summary.ts';

const app = await startTestApp(features);
const weather = await startWeather();
afterAll(() => Promise.all([app.close(), weather.close()]));
const { store } = app;

test('a club of many people and no companies has brought in its list', async () => {
  const people = Array.from({ length: 50 }, (_, at) => ({ id: `m${at}`, firstName: `Member ${at}` }));
  expect(await app.api(bookState, {})).toMatchObject({ few: true });
  for (const one of people) await store.put('contact', one);
  expect(await app.api(bookState, {})).toMatchObject({ few: false });
  for (const { id } of people) await store.remove('contact', id);
});

test('a metric counts its period, and follows what is written', async () => {
  const pipeline = (period?: string): Promise<unknown> => app.api(queryMetric, { metric: 'opportunities_value', period });
  await store.put('opportunity', { id: 'o1', stage: 'Proposal', amount: 500, createdAt: '2020-01-01T00:00:00.000Z' });
  await store.put('opportunity', { id: 'o2', stage: 'Closed Won', amount: 70 });
  expect(await pipeline()).toMatchObject({ data: { value: 500 } });
  await store.put('opportunity', { id: 'o3', stage: 'Qualified', amount: 20 });
  expect([await pipeline(), await pipeline('week'), await pipeline('ever')]).toMatchObject([
    { data: { value: 520 } },
    { data: { value: 20 } },
    { ok: false },
  ]);
});

test('the model makes a card of a metric or of data that can be drawn, and no other', async () => {
  const make = async (input: object) => (await app.use(aiTools).executeAiTool('make_card', { title: 'T', ...input })).actions;
  expect(await make({ metric: 'opportunities_open' })).toMatchObject([{ card: { cardType: 'stat', data: { value: 2 } } }]);
  const drawn = { labels: ['Proposal'], values: [5] };
  const rows = [{ company: 'Harlow', amount: '$500' }];
  for (const input of [
    { metric: 'constructor' },
    { card_type: 'bar', data: { rows: 'many' } },
    { card_type: 'bar', data: drawn },
    { card_type: 'bar', data: { rows } },
  ])
    expect(await make(input)).toEqual([]);
  expect(await make({ card_type: 'table', data: { rows, columns: ['Company', 'Amount'] } })).toMatchObject([
    { card: { data: { rows, columns: ['company', 'amount'] } } },
  ]);
});

test('the summary has the thin companies, the managers, who is due, and each person once at their next step', async () => {
  for (const id of ['full', 'thin', 'bare'])
    await store.put('company', { id, companyName: id, accountOwner: id === 'thin' ? 'Bo' : 'Ann' });
  for (let at = 0; at < 6; at++)
    await store.put('contact', { id: `p${at}`, email: `p${at}@x.example`, companyId: at ? 'full' : 'thin', ...(at > 4 && { nam: 'Cy' }) });
  const proposed = { _pendingConfirm: true };
  await store.put('company', { id: 'proposed', companyName: 'Proposed', ...proposed });
  await store.put('contact', { id: 'guess', email: 'guess@x.example', companyId: 'bare', nam: 'Ann', ...proposed });
  const steps = [
    ['p0', 2, '2020'],
    ['p0', 3, '2999'],
    ['p1', 1, '2999'],
  ] as const;
  for (const [contactId, stepNum, year] of steps)
    await store.put('scheduled_email', {
      id: contactId + stepNum,
      contactId,
      stepNum,
      status: 'pending',
      sequenceName: 'Fair',
      dueAt: `${year}-01-01T12:00:00Z`,
    });
  expect(await app.api(bookSummary, {})).toMatchObject({
    total: 6,
    byNam: { Ann: 4, Bo: 1, Cy: 1 },
    companies: [
      { id: 'bare', count: 0 },
      { id: 'thin', count: 1 },
    ],
    pendingToday: [{ email: 'p0@x.example', nam: 'Bo' }],
    sequences: [
      {
        name: 'Fair',
        total: 2,
        stages: [
          { step: 'initial', count: 1 },
          { step: 'followup1', count: 1 },
        ],
      },
    ],
  });
});

test('the weather is asked once for all windows, and a feed never from this computer', async () => {
  await app.saveConfig({ weatherUrl: weather.url });
  await app.api(currentWeather, {});
  expect(await app.api(currentWeather, {})).toMatchObject({ weather: { current_condition: [{ temp_C: '12' }] } });
  expect(await app.api(feedItems, { url: weather.url })).toMatchObject({ ok: false });
  expect(weather.received).toHaveLength(1);
});

test('RSS and Atom give the same entries, and only web addresses', async () => {
  const read = (text: string) => readFeed({ fetch: async () => new Response(text) }, 'A test', 'feed://news.example');
  const rss = '<rss version="2.0"><channel><title>N</title><item><title>A</title><link>javascript:x</link></item></channel></rss>';
  const atom =
    '<feed xmlns="http://www.w3.org/2005/Atom"><title>N</title><entry><title>B</title><link href="https://n.example/b"/></entry></feed>';
  expect([...(await read(rss)), ...(await read(atom))]).toMatchObject([
    { title: 'A', url: '' },
    { title: 'B', url: 'https://n.example/b' },
  ]);
  const blog = `<rss version="2.0"><channel><title>N</title>
    <item><title><![CDATA[It&#8217;s <b>caf&eacute;</b> &amp; co]]></title><link>/1</link><pubDate>Tue, 29 Dec 2026 10:00:00 CET</pubDate></item>
    <item><description>&lt;p&gt;A short post&lt;/p&gt;</description><guid>https://n.example/2</guid></item></channel></rss>`;
  expect(await read(blog)).toEqual([
    { title: 'It’s café & co', url: 'https://news.example/1', at: '2026-12-29T10:00:00.000Z' },
    { title: 'A short post', url: 'https://n.example/2', at: '' },
  ]);
  await expect(read('<html></html>')).rejects.toThrow('no feed');
});
