import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { shortCount } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import type { Website } from '../shared/website.ts';
import { catalog } from './blocks/index.ts';
import { onAccent } from './look.ts';
import { cleanSite } from './site-model.ts';
import { build, fmtDate, md, money, type BuildContext, type Built } from './site-render.ts';
import { hourText } from './text.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp([]);
});
afterAll(() => app.close());

const contextOf = (more: Partial<BuildContext> = {}): BuildContext => ({
  store: app.store,
  preview: false,
  base: '',
  submitUrl: 'https://leads.example/submit',
  formKey: '',
  readImage: async () => undefined,
  readDoc: async (id) => (id === 'gone' ? undefined : Buffer.from(id)),
  now: Date.parse('2026-03-02T12:00'),
  ...more,
});
const siteOf = (blocks: object[], more: object = {}): Website =>
  cleanSite({
    name: 'Larch <Hill>',
    pages: [
      { title: 'Home', blocks },
      { id: 'p-about', title: 'About' },
    ],
    ...more,
  });
const textOf = ({ files }: Built, path: string): string => String(files[path]?.body ?? '');
const home = async (blocks: object[], context?: Partial<BuildContext>, more?: object): Promise<string> =>
  textOf(await build(siteOf(blocks, more), contextOf(context)), '/index.html');

test.for([
  ['- one\n* two', '<ul><li>one</li><li>two</li></ul>'],
  ['- one\ntwo', '<p>- one<br>two</p>'],
  ['## Big', '<h3>Big</h3>'],
  ['## Big\nsmall', '<p>## Big<br>small</p>'],
  ['a **b** (*c*) 2*3*4\r\n\r\n\r\nd', '<p>a <strong>b</strong> (<em>c</em>) 2*3*4</p>\n<p>d</p>'],
  ['[x](javascript:alert(1)) <b>', '<p>x &lt;b&gt;</p>'],
  ['[x](javascript:alert)', '<p>x</p>'],
  ['[a](https://e.org/?a=1&b=2) [c](/contact/)', '<p><a href="https://e.org/?a=1&amp;b=2">a</a> <a href="/contact/">c</a></p>'],
  ['[a](e.org/join) [b](ann@e.org)', '<p><a href="https://e.org/join">a</a> <a href="mailto:ann@e.org">b</a></p>'],
  ["[a](https://e.org/Joe's+Bar)", '<p><a href="https://e.org/Joe%27s+Bar">a</a></p>'],
  [
    '([a](https://e.org/Queen_(band))) [b](555-010-1234)',
    '<p>(<a href="https://e.org/Queen_(band)">a</a>) <a href="tel:5550101234">b</a></p>',
  ],
  ['[a](https://e.org/**b) c** "', '<p><a href="https://e.org/%2A%2Ab">a</a> c** &quot;</p>'],
])('long texts may use a part of Markdown, and no markup: %s', ([text, written]) => {
  expect(md(text).text).toBe(written);
});

test('dates, amounts and colours read as people write them', () => {
  expect([fmtDate('2025-03-04T23:59:00'), fmtDate('soon')]).toEqual(['Tue, Mar 4', '']);
  expect(['17:30', '7 pm', '9:15AM', 'after lunch'].map(hourText)).toEqual(['5:30 PM', '7:00 PM', '9:15 AM', 'after lunch']);
  expect([money('1234567.6'), money(0), money('x')]).toEqual(['$1,234,568', '', '']);
  expect([950, 1500, 2000, 12_500, 999_999, 2_000_000].map(shortCount)).toEqual(['950', '1.5K', '2K', '12.5K', '1M', '2M']);
  expect([onAccent('#2563eb'), onAccent('#fde047')]).toEqual(['#ffffff', '#111827']);
});

test('what a person typed stays text wherever it stands, in data for search engines too', async () => {
  const typed = '</script><img src=x onerror=alert(1)>"\'';
  const items = [{ q: typed, a: typed }];
  const page = await home(
    [
      { kind: 'text', heading: typed, intro: typed, body: typed },
      { kind: 'questions', items },
    ],
    {},
    { tagline: typed },
  );
  expect(page).not.toContain('<img');
  expect(page.match(/<\/script>/g)).toHaveLength(2);
  const [, data = ''] = /ld\+json">(.*?)<\/script>/.exec(page) ?? [];
  expect(JSON.parse(data)).toMatchObject({ '@type': 'FAQPage', mainEntity: [{ name: typed, acceptedAnswer: { text: typed } }] });
});

test('the files lead to one another below any address, and their names change with their content', async () => {
  const posts = [
    { title: 'Snow', date: '2026-02-01', body: 'Deep' },
    { title: 'Draft', published: false },
  ];
  const blocks = [{ kind: 'hero', button: 'Go', buttonLink: 'page:p-about', image: 'img/hill.jpg' }, { kind: 'news' }];
  const site = siteOf(blocks, { posts, domain: 'https://larch.example/' });
  const published = await build(site, contextOf({ readImage: async () => Buffer.from('photo') }));
  const paths = Object.keys(published.files);
  expect(paths.filter((path) => !path.startsWith('/assets/site-')).toSorted()).toEqual([
    '/404.html',
    '/about/index.html',
    '/assets/img/hill.jpg',
    '/index.html',
    '/news/index.html',
    '/news/snow/index.html',
    '/robots.txt',
    '/sitemap.xml',
  ]);
  expect(textOf(published, '/sitemap.xml')).toContain('<loc>https://larch.example/news/snow/</loc>');
  const own = /(?:href|src)="(\/[^"]*)"/g;
  for (const [path, { body }] of Object.entries(published.files)) {
    for (const [, target = ''] of path.endsWith('.html') ? String(body).matchAll(own) : [])
      expect(paths, `${path} leads to ${target}`).toContain(target.endsWith('/') ? `${target}index.html` : target);
  }
  const preview = await build(site, contextOf({ preview: true, base: '/api/website/preview/site-1' }));
  for (const [, target] of textOf(preview, '/index.html').matchAll(own)) expect(target).toMatch(/^\/api\/website\/preview\/site-1\//);
  expect(preview.missing).toEqual(['img/hill.jpg']);

  const styles = ({ files }: Built): string | undefined => Object.keys(files).find((path) => path.endsWith('.css'));
  const repainted = await build({ ...site, theme: { ...site.theme, accent: '#ABCDEF' } }, contextOf());
  expect(styles(repainted)).not.toBe(styles(published));
  expect(textOf(repainted, styles(repainted)!)).toContain('--accent:#abcdef');

  const ownNews = await build(
    siteOf(blocks, { posts, pages: [...site.pages, { title: 'News', blocks: [{ kind: 'text', body: 'Ours' }] }] }),
    contextOf(),
  );
  expect(textOf(ownNews, '/news/index.html')).toContain('Ours');
});

test('news that no page leads to is found from the foot of each', async () => {
  const posts = [{ title: 'Snow', date: '2026-02-01' }];
  const link = '<li><a href="/news/">News</a></li>';
  expect(await home([{ kind: 'hero' }], {}, { posts })).toContain(link);
  expect(await home([{ kind: 'news' }], {}, { posts })).not.toContain(link);
  expect(await home([{ kind: 'hero' }])).not.toContain(link);
});

test('a page of one’s own at the address of all news shows them all', async () => {
  const news = { kind: 'news', count: 1 };
  const posts = ['Snow', 'Ice'].map((title) => ({ title, date: '2026-02-01' }));
  const built = await build(
    siteOf([news], {
      posts,
      pages: [
        { title: 'Home', blocks: [news] },
        { title: 'News', blocks: [news] },
      ],
    }),
    contextOf(),
  );
  const shown = ['/index.html', '/news/index.html'].map((path) => textOf(built, path).match(/Snow|Ice|All news/g));
  expect(shown).toEqual([
    ['Snow', 'All news'],
    ['Snow', 'Ice'],
  ]);
});

test('the menu is there for each page that the site’s name doesn’t lead to', async () => {
  const pages = (home: boolean, about: boolean): object[] => [
    { title: 'Home', nav: home },
    { title: 'About', nav: about },
  ];
  expect(await home([], {}, { pages: pages(false, true) })).toContain('<a href="/about/">About</a>');
  expect(await home([], {}, { pages: pages(true, false) })).not.toContain('<nav');
});

test('a block without content is a note in the preview and leaves no trace on the site', async () => {
  const empty = ['gallery', 'questions', 'people', 'news', 'audience', 'events', 'listings'].map((kind) => ({
    kind,
    heading: `The ${kind}`,
  }));
  expect(await home(empty)).not.toMatch(/<section|builder-note/);
  expect((await home(empty, { preview: true })).match(/builder-note/g)).toHaveLength(empty.length);
});

test('a form is drawn once forms are on; until then the site says how to reach its owner', async () => {
  const contact = { email: 'a@larch.example', phone: '555 0101' };
  const join = [{ kind: 'club_join' }];
  expect(await home(join, {}, { contact })).toContain('Reach us at <a href="mailto:a@larch.example">a@larch.example</a> · 555 0101.');
  expect(await home(join)).not.toContain('Reach us');
  expect(await home(join, { preview: true })).toContain('Preview: this form goes live once forms are turned on');
  expect(await home(join, { formKey: 'lf_1', submitUrl: '' }, { contact })).toContain('Reach us at');
  const live = await home(join, { formKey: 'lf_1' });
  expect(live).toContain('data-submit="https://leads.example/submit" data-key="lf_1"');
  expect(live).toContain('data-zvform="club_join" data-title="Join the team" data-thanks="Thanks! We will be in touch soon."');
  // Name and email, phone and "Joining as", then the two of the rider.
  expect(live.match(/class="row halves"/g)).toHaveLength(3);

  const forms = catalog([]).filter(({ form }) => form);
  const all = await home(forms, { formKey: 'lf_1' });
  expect(all.match(/data-zvform/g)).toHaveLength(forms.length);
  for (const [, label] of all.matchAll(/data-label="([^"]*)"/g)) expect(label).toMatch(/^[a-z][a-z '’-]{0,40}$/i);
});

test('events show their hour, whatever their record calls it, and where to sign up', async () => {
  const fair = { date: '2026-04-09', location: 'Hall 4', registrationUrl: 'fair.example/join' };
  await app.store.put(tableName('marketing_event'), { id: 'fair', name: 'Fair', eventTime: '8:30 AM CET', ...fair });
  await app.store.put(tableName('marketing_event'), { id: 'talk', name: 'Talk', date: '2026-04-10', time: '18:30' });
  const own = { date: '2026-04-11', location: '12 Elm Street', teamSyncOff: true };
  await app.store.put(tableName('marketing_event'), { id: 'party', name: 'Emma turns six', ...own });
  await app.store.put(tableName('marketing_event'), { id: 'run', name: 'Fun run', ...own, registrationUrl: 'run.example' });
  // It began yesterday, and goes on.
  await app.store.put(tableName('marketing_event'), { id: 'week', name: 'Open week', date: '2026-03-01', endDate: '2026-03-04' });
  await app.store.put(tableName('marketing_event'), { id: 'gala', name: 'Gala', date: '2026-04-12', status: 'Called off' } as object as {
    id: string;
  });
  const page = await home([{ kind: 'events' }]);
  expect(page).not.toContain('Emma');
  expect(page).toMatch(/Open week<.*until Wed, Mar 4</);
  expect(page).not.toContain('Gala');
  expect(page).toContain('Fun run');
  expect(page).toMatch(/8:30 AM CEST · Hall 4.*<a href="https:\/\/fair.example\/join">Sign up.*Talk.*6:30 PM</s);
});

test('the schedule shows the coming practices with those that are off, and the standing times', async () => {
  const practice = { location: 'Mill Pond', group: 'Devo' };
  await app.store.put('practice_series', {
    id: 's1',
    name: 'Devo',
    days: 'Tue, Thu',
    startTime: '5:30 PM',
    endTime: '7:00 PM',
    group: 'All',
  });
  await app.store.put('practice_series', { id: 's2', name: 'Old', days: 'Sun', status: 'Ended' });
  await app.store.put('practice_series', { id: 's3', name: 'Last spring', days: 'Sun', endDate: '2020-06-24' });
  await app.store.put('practice', { id: '1', practiceDate: '2026-03-03', startTime: '5:30 PM', ...practice });
  await app.store.put('practice', { id: '2', practiceDate: '2026-03-03', startTime: '10:00 AM', status: 'Cancelled', location: 'Gym' });
  await app.store.put('practice', { id: '3', practiceDate: '2026-03-23', location: 'Last day' });
  await app.store.put('practice', { id: '4', practiceDate: '2026-03-24', location: 'Too late' });
  await app.store.put('practice', { id: '5', practiceDate: '2026-03-01', location: 'Too early' });
  const page = await home([{ kind: 'club_schedule', weeks: '' }]);
  expect(page).toContain('<b>Tue, Thu</b> 5:30 PM–7:00 PM</div>');
  expect(page).toMatch(/10:00 AM · Gym.*Cancelled.*Practice · Devo.*5:30 PM · Mill Pond.*Last day/s);
  expect(page).not.toMatch(/Sun<|Too late|Too early/);
});

test('nobody is asked to register for a race once its deadline has passed', async () => {
  const race = { raceDate: '2026-03-15', registrationUrl: 'https://race.example/join' };
  await app.store.put('race', { id: 'r1', name: 'Hill Classic', ...race, registrationDeadline: '2026-03-01' });
  await app.store.put('race', { id: 'r2', name: 'Town Sprint', ...race, registrationDeadline: '2026-03-02' });
  const [closed, open] = (await home([{ kind: 'club_races' }])).split('Town Sprint');
  expect(closed).toMatch(/Hill Classic.*Registration is closed/s);
  expect(closed).not.toContain('race.example');
  expect(open).toMatch(/Register by Mon, Mar 2.*race.example/s);
});

test('dues stand on the site to the cent', async () => {
  await app.store.put('club_season', { id: 'now', name: 'Spring', startDate: '2026-01-01', duesAmount: '62.5' });
  expect(await home([{ kind: 'club_dues' }])).toContain('>$62.50<');
  await app.store.patch('club_season', 'now', { duesAmount: '1,150' });
  expect(await home([{ kind: 'club_dues' }])).toContain('>$1,150<');
});

test('a listing shows what is public, on a card and on a page of its own', async () => {
  const listing = tableName('on_market');
  const secret = { lockbox: '4711', seller: 'Ada Stone', notes: 'Wants out fast' };
  await app.store.put(tableName('property'), { id: 'prop1', name: '12 Elm', address: '12 Elm St', city: 'Ames', yearBuilt: 1990 });
  const elm = { propertyRef: 'property:prop1', name: '12 Elm', listPrice: '$450,000', beds: 3, sqft: 1850, ...secret };
  await app.store.put(listing, { id: 'home-aaa111', listingStatus: 'Active', ...elm });
  await app.store.put(listing, { id: 'home-bbb222', listingStatus: 'Active', ...elm });
  await app.store.put(listing, { id: 'home-ccc333', listingStatus: 'Pending', name: 'Oak', address: '9 Oak' });
  await app.store.put(listing, { id: 'home-ddd444', listingStatus: 'Sold', name: 'Fir', address: '1 Fir' });
  await app.store.put(listing, { id: 'home-eee555', listingStatus: 'Withdrawn', name: 'Ash', address: '2 Ash' });
  // As listing services write it.
  for (const listingStatus of ['Hold', 'WDN', 'SLD'])
    await app.store.put(listing, { id: `home-${listingStatus}`, listingStatus, name: 'Off' });
  await app.store.put(listing, { id: 'home-fff666', listingStatus: 'Under Agreement', name: 'Yew', address: '3 Yew' });
  for (let at = 30; at > 0; at--) {
    const photo = { entityType: 'on_market', entityId: 'home-aaa111', mimeType: 'image/png', filename: `photo ${at}.png` };
    await app.store.put('document', { id: at === 2 ? 'gone' : `photo${at}`, ...photo });
  }
  // Papers that somebody photographed are no photos of the home.
  for (const filename of ['Listing agreement.jpg', 'offer_smith.jpg'])
    await app.store.put('document', { id: filename, entityType: 'on_market', entityId: 'home-ccc333', mimeType: 'image/jpeg', filename });
  const blocks = [{ kind: 'listings' }, { kind: 'listings', which: 'all', heading: 'All' }, { kind: 'sold_homes' }];
  const built = await build(siteOf(blocks), contextOf({ formKey: 'lf_1' }));
  expect(built.pages.map(({ slug }) => slug)).toEqual([
    '',
    'about',
    'listings/12-elm',
    'listings/12-elm-bbb222',
    'listings/oak',
    'listings/yew',
  ]);
  const [first = '', all = ''] = textOf(built, '/index.html').split('<h2>All</h2>');
  expect(first).toContain('12 Elm St, Ames');
  expect(first).toContain('$450,000');
  expect(first).toContain('3 bd · 1,850 sq ft');
  expect(first).not.toMatch(/9 Oak|3 Yew/);
  expect(all).toMatch(/9 Oak.*1 Fir/s);
  expect(built.missing).toEqual(['doc:gone']);
  expect(Object.keys(built.files).filter((path) => path.startsWith('/assets/img/'))).toHaveLength(23);
  const page = textOf(built, '/listings/12-elm/index.html');
  expect(page.match(/data-full/g)).toHaveLength(24);
  expect(page).toContain('data-title="Ask about 12 Elm St, Ames"');
  expect(page).toContain('<dt>Built</dt><dd>1990</dd>');
  expect(page).not.toContain('og:image');
  const everything = Object.values(built.files)
    .map(({ body }) => String(body))
    .join('');
  for (const word of ['4711', 'Ada Stone', 'Wants out', '2 Ash']) expect(everything).not.toContain(word);
});

test('a home is known by its street and flat, with its town once', async () => {
  const town = { listingStatus: 'Active', city: 'Bend', state: 'OR' };
  await app.store.put(tableName('property'), { id: 'flat', name: '7 Mill Ct', Unit: '2C', ...town });
  const listed = [
    { address: '2 Fir St, Bend, OR 97701', zip: '97701' },
    { propertyRef: 'property:flat', name: '7 Mill Ct — Listing' },
    { name: 'A cabin by the lake' },
  ];
  for (const [at, home] of listed.entries()) await app.store.put(tableName('on_market'), { id: `street-${at}`, ...town, ...home });
  const page = await home([{ kind: 'listings' }]);
  for (const title of ['2 Fir St, Bend, OR', '7 Mill Ct 2C, Bend, OR', 'A cabin by the lake']) expect(page).toContain(`<b>${title}</b>`);
});
