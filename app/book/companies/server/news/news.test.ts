import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { startStandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { features } from '#features.server.ts';
import { readNews, watchNews } from '../../shared/news.ts';
import { _newsLines, newsForNotice } from '../../shared/news-texts.ts';
import { answerNews } from './answer-news.ts';
import { _newsParseRss } from './feed.ts';
import { _newsMerge, _newsQueryFor } from './refresh.ts';
import { makeNewsWatch } from './watch.ts';

const item = (title: string, link: string, more = ''): string => `<item><title>${title}</title><link>${link}</link>${more}</item>`;

test('a feed is read whatever its dialect, each headline once', () => {
  const rss = `<rss><channel><title>Search</title>
    ${item('Boats &amp;lt;new&amp;gt; - The Pier', 'https://pier.example/1#top', '<source url="https://pier.example">The Pier</source><pubDate>Tue, 01 Sep 2026 08:00:00 GMT</pubDate>')}
    ${item('<![CDATA[Cold <b>rooms</b> &amp; ice, &#8220;now&#8221; &lt; 5 &euro;]]>', 'https://x.example/2', '<source url="https://www.ice.example/feed"></source><pubDate>Wed, 02 Sep 2026 08:00:00 GMT</pubDate>')}
    ${item('BOATS (lt new gt)', 'https://pier.example/9')}${item('Again', 'https://pier.example/1')}${item('Run me', 'javascript:alert(1)')}${item('', 'https://x.example/3')}
    <entry><title>Atom</title><link href="https://atom.example/a"/><updated>soon</updated></entry></channel></rss>`;
  expect(_newsParseRss(rss)).toEqual([
    {
      title: 'Cold rooms & ice, “now” < 5 &euro;',
      url: 'https://x.example/2',
      source: 'www.ice.example',
      date: '2026-09-02T08:00:00.000Z',
    },
    { title: 'Boats &lt;new&gt;', url: 'https://pier.example/1', source: 'The Pier', date: '2026-09-01T08:00:00.000Z' },
    { title: 'Atom', url: 'https://atom.example/a', source: '', date: '' },
  ]);
  expect([_newsParseRss('<rss><channel></channel></rss>'), _newsParseRss('<html><p>Sign in')]).toEqual([[], undefined]);
});

test('an old article that turns up again, or under another address, is no news', () => {
  const one = { title: 'Boats', url: 'https://x.example/1', source: '', date: '2026-09-01T08:00:00.000Z' };
  const first = _newsMerge(undefined, 'sea', [one], '2026-09-02T08:00:00.000Z');
  const found = [
    { ...one, title: 'Ice', url: 'https://x.example/2', date: '2026-09-02T20:00:00.000Z' },
    { ...one, title: 'BOATS!', url: 'https://x.example/1b' },
    { ...one, title: 'Nets', url: 'https://x.example/3', date: '2021-05-01T08:00:00.000Z' },
  ];
  const { fresh, items, at } = _newsMerge(first, 'sea', found, '2026-09-03T08:00:00.000Z');
  const names = ['Harlow & Sons, Inc.', 'Summit LLC', 'Smith & Co.', 'Orme Ice GmbH & Co. KG'];
  const searches = ['"Harlow & Sons"', '"Summit LLC"', '"Smith & Co."', '"Orme Ice"'];
  expect(names.map((companyName) => _newsQueryFor('company', { id: 'c', companyName }))).toEqual(searches);
  expect([fresh, items.filter(({ seenAt }) => seenAt === at).map(({ title }) => title)]).toEqual([1, ['Ice']]);
});

test('an article that a search leaves out for a day is not told a second time', () => {
  const day = (at: number): string => `2026-09-0${at}T08:00:00.000Z`;
  const one = { title: 'Boats', url: 'https://x.example/1', source: '', date: day(2) };
  const other = { title: 'Ice', url: 'https://x.example/2', source: '', date: '' };
  const first = _newsMerge(undefined, 'sea', [one, other], day(2));
  const without = _newsMerge(first, 'sea', [], day(3));
  expect([without.items, _newsMerge(without, 'sea', [one, other], day(4)).fresh]).toEqual([[], 0]);
});

test('new is what the same search had not found before; a failed try keeps what is there', async () => {
  let page: { status?: number; bytes: Buffer };
  const feed = (...titles: string[]): void =>
    void (page = { bytes: Buffer.from(`<rss>${titles.map((title) => item(title, `https://x.example/${title}`)).join('')}</rss>`) });
  const news = await startStandIn([[/^GET \/rss\/search$/, () => page]]);
  const app: TestApp = await startTestApp([{ routes: answerNews }]);
  await app.saveConfig({ newsUrl: news.url });
  const sea = { type: tableName('company'), id: 'sea' };
  await app.store.put('company', { id: 'sea', companyName: 'Sea "North"' });

  feed('one');
  expect(await app.api(readNews, sea)).toMatchObject({ ok: true, q: '"Sea North"', prevAt: '', fresh: 0, saved: true });
  feed('two', 'one');
  expect(await app.api(readNews, sea)).toMatchObject({ fresh: 1, items: [{ title: 'two' }, { title: 'one' }] });
  page = { status: 503, bytes: Buffer.from('') };
  expect(await app.api(readNews, sea)).toMatchObject({
    ok: false,
    error: 'Google News answered 503',
    items: [{ title: 'two' }, { title: 'one' }],
    saved: true,
  });
  expect(app.store.get('company', 'sea')?._newsCache).toMatchObject({ error: 'Google News answered 503', fresh: 1 });
  feed('three');
  expect(await app.api(watchNews, { ...sea, newsQuery: ' cold rooms ' })).toMatchObject({
    ok: true,
    newsQuery: 'cold rooms',
    q: 'cold rooms',
  });
  const changed = await app.api(readNews, sea);
  expect(changed).toMatchObject({ ok: true, q: 'cold rooms', fresh: 0 });
  expect(changed).not.toHaveProperty('error');

  await app.store.put('company', { id: 'none' });
  expect(await app.api(readNews, { ...sea, id: 'none' })).toMatchObject({
    ok: false,
    error: 'nothing to search for — give the record a name or save search terms',
  });
  expect(await app.api(readNews, { type: tableName('contact'), id: 'x' })).toMatchObject({ ok: false });
  await news.close();
  await app.close();
});

test('the daily watch tells the rules of new headlines, once, and passes over who can’t be searched for', async () => {
  let titles = ['one'];
  const feed = (): Buffer => Buffer.from(`<rss>${titles.map((title) => item(title, `https://x.example/${title}`)).join('')}</rss>`);
  const news = await startStandIn([[/^GET \/rss\/search$/, () => (titles.length ? { bytes: feed() } : { status: 500 })]]);
  const fired: unknown[] = [];
  const listener = provide(rules, () => ({
    _autoEvalEvent: async (event, { rec }, meta) => void fired.push([event, rec.id, meta]),
    _engRulesEval: async () => {},
  }));
  const app = await startTestApp([...features, { services: [listener] }]);
  const { store } = app;
  await app.saveConfig({ newsUrl: news.url });
  for (let at = 0; at < 6; at += 1) await store.put('company', { id: `nameless${at}`, newsWatch: true });
  await store.put('company', { id: 'sea', companyName: 'Sea', newsWatch: true });
  const watch = makeNewsWatch(app, 0);
  const nextDay = (): Promise<unknown> => store.patch('company', 'sea', { _newsCheckedAt: '2026-01-01T00:00:00Z' });
  await Promise.all([watch(), watch()]);
  expect([news.received.length, fired]).toEqual([1, []]);
  await watch();
  expect(news.received).toHaveLength(1);
  titles = ['three', 'two', 'one'];
  await nextDay();
  await watch();
  expect(fired).toEqual([['news.found', 'sea', { count: 2, q: '"Sea"' }]]);
  const sea = store.get('company', 'sea')!;
  expect(_newsLines(sea)).toBe('• three\n• two');
  expect(newsForNotice(sea, 'replied')).toMatchObject({ title: 'New headlines', items: [{ title: 'three' }, { title: 'two' }] });
  titles = [];
  await nextDay();
  await watch();
  expect([fired.length, store.get('company', 'sea')?._newsCache]).toMatchObject([
    1,
    { error: 'Google News answered 500', items: { length: 3 } },
  ]);
  const quiet = { _newsCache: { ...sea._newsCache!, prevAt: '' } };
  expect([newsForNotice(quiet, 'replied'), newsForNotice(quiet, 'news.found')?.title]).toEqual([undefined, 'Latest headlines']);
  await news.close();
  await app.close();
});
