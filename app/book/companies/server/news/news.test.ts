import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { startStandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { readNews, watchNews } from '../../shared/news.ts';
import { answerNews } from './answer-news.ts';
import { _newsParseRss } from './feed.ts';

const item = (title: string, link: string, more = ''): string => `<item><title>${title}</title><link>${link}</link>${more}</item>`;

test('a feed is read whatever its dialect, each headline once', () => {
  const rss = `<rss><channel><title>Search</title>
    ${item('Boats &amp;lt;new&amp;gt; - The Pier', 'https://pier.example/1#top', '<source url="https://pier.example">The Pier</source><pubDate>Tue, 01 Sep 2026 08:00:00 GMT</pubDate>')}
    ${item('<![CDATA[Cold <b>rooms</b>]]>', 'https://x.example/2', '<source url="https://www.ice.example/feed"></source><pubDate>Wed, 02 Sep 2026 08:00:00 GMT</pubDate>')}
    ${item('BOATS (lt new gt)', 'https://pier.example/9')}${item('Again', 'https://pier.example/1')}${item('Run me', 'javascript:alert(1)')}${item('', 'https://x.example/3')}
    <entry><title>Atom</title><link href="https://atom.example/a"/><updated>soon</updated></entry></channel></rss>`;
  expect(_newsParseRss(rss)).toEqual([
    { title: 'Cold rooms', url: 'https://x.example/2', source: 'www.ice.example', date: '2026-09-02T08:00:00.000Z' },
    { title: 'Boats &lt;new&gt;', url: 'https://pier.example/1', source: 'The Pier', date: '2026-09-01T08:00:00.000Z' },
    { title: 'Atom', url: 'https://atom.example/a', source: '', date: '' },
  ]);
  expect([_newsParseRss('<rss><channel></channel></rss>'), _newsParseRss('<html><p>Sign in')]).toEqual([[], undefined]);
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
