import { expect, test } from 'vitest';
import { catalog, GROUPS } from './blocks/index.ts';
import { cleanBlock, cleanSite, cleanVal, slugify } from './site-model.ts';
import { starterKinds, starterSite } from './starters.ts';

test('slugs are of plain letters, and the same again when they are made of one', () => {
  expect([' Our Team! ', 'Crème', '--'].map(slugify)).toEqual(['our-team', 'cre-me', '']);
  const long = slugify(`${'a'.repeat(49)} b c`);
  expect(slugify(long)).toBe(long);
});

test.for([
  [{ type: 'text' }, ` ${'x'.repeat(500)}`, 'x'.repeat(300)],
  [{ type: 'longtext', max: 4 }, ' a\r\nbcd', ' a\nb'],
  [{ type: 'number', max: 9 }, '7.6', 8],
  [{ type: 'number', max: 9 }, '70', 9],
  [{ type: 'number' }, '12px', undefined],
  [{ type: 'number' }, '', undefined],
  [{ type: 'select', options: [['a', 'A'], 'b'] }, 'b', 'b'],
  [{ type: 'select', options: [['a', 'A'], 'b'] }, 'c', 'a'],
  [{ type: 'toggle' }, 'true', true],
  [{ type: 'toggle' }, 'yes', false],
  [{ type: 'image' }, 'img/team-2026.jpg', 'img/team-2026.jpg'],
  [{ type: 'image' }, 'img/../../key', ''],
  [{ type: 'image' }, 'doc:d1', ''],
  [{ type: 'link' }, 'page:p-12ab', 'page:p-12ab'],
  [{ type: 'link' }, '/contact/', '/contact/'],
  [{ type: 'link' }, '//elsewhere', ''],
  [{ type: 'link' }, 'javascript:alert(1)', ''],
  [{ type: 'link' }, 'https://example.com/a b', ''],
  [{ type: 'items', item: [{ key: 'q', label: 'Q', type: 'text' }] }, [{ q: 'Why?', extra: 1 }, { q: ' ' }, null], [{ q: 'Why?' }]],
] as const)('a field keeps what its type allows: %o %o', ([field, value, kept]) => {
  expect(cleanVal({ key: 'f', label: 'F', ...field }, value)).toEqual(kept);
});

test('a block keeps the fields of its kind, and its defaults only where nothing was sent', () => {
  expect(cleanBlock({ id: 'b-0123', kind: 'news', count: '', style: 'odd', script: 'x', anchor: 'Our News!' })).toEqual({
    id: 'b-0123',
    kind: 'news',
    heading: 'News',
    intro: '',
    style: 'plain',
    anchor: 'our-news',
  });
  expect(cleanBlock({ id: '<b>', kind: 'news' })).toMatchObject({ id: expect.stringMatching(/^b-[0-9a-f]{10}$/), count: 3 });
  expect(cleanBlock({ kind: 'constructor' })).toBeUndefined();
});

test('a save changes what the builder may change, and nothing of what was published', () => {
  const stored = { ...starterSite('simple', 'Larch Hill'), createdAt: '2026-01-01' };
  stored.publish = { firebaseSite: 'larch', lastHash: 'abc', lastPages: { '/index.html': '1' } };
  const page = { title: 'News', slug: 'news', blocks: [{ kind: 'gone' }, { kind: 'text', body: 'a' }] };
  const saved = cleanSite(
    {
      id: 'site-9999',
      theme: { accent: '#ABCDEF', font: 'toString' },
      domain: 'javascript:alert(1)',
      social: { x: 'https://x.com/larch', strava: 'larch' },
      pages: [{ title: 'Start', slug: 'start' }, page, page, { title: 'API' }, { title: '日本' }],
      posts: [{ title: 'Snow' }, { title: 'Snow' }, { title: 'Über Schnee' }, { title: 'Sno', published: false }],
      publish: { autoPublish: true, lastHash: 'forged' },
    },
    stored,
  );
  expect(saved).toMatchObject({ id: stored.id, name: 'Larch Hill', createdAt: '2026-01-01', domain: '' });
  expect(saved.theme).toEqual({ accent: '#abcdef', font: 'modern' });
  expect(saved.social).toMatchObject({ x: 'https://x.com/larch', strava: '' });
  expect(saved.pages.map(({ slug }) => slug)).toEqual(['', 'news', 'news-2', 'api-2', 'page']);
  expect(saved.pages[1]?.blocks.map(({ kind }) => kind)).toEqual(['text']);
  expect(saved.posts.map(({ slug }) => slug)).toEqual(['snow', 'snow-2', 'uber-schnee', '']);
  expect(saved.publish).toEqual({
    firebaseSite: 'larch',
    project: '',
    autoPublish: true,
    lastHash: 'abc',
    lastPages: { '/index.html': '1' },
  });
  expect(cleanSite(saved, saved)).toEqual(saved);
});

test('the starter sites follow the trade, and are made of blocks that such an install has', () => {
  expect(starterKinds([]).map(({ kind }) => kind)).toEqual(['simple']);
  expect(starterKinds(['content_piece', 'club_member']).map(({ kind }) => kind)).toEqual(['club', 'creator', 'simple']);
  const kinds = new Map(catalog([]).map((entry) => [entry.kind, entry]));
  for (const kind of ['club', 'real_estate', 'creator', 'simple'] as const) {
    const site = starterSite(kind, 'Larch Hill');
    const pages = site.pages.map(({ id }) => `page:${id}`);
    for (const block of site.pages.flatMap(({ blocks }) => blocks)) {
      expect(GROUPS).toContain(kinds.get(block.kind)?.group);
      if (block['buttonLink']) expect(pages).toContain(block['buttonLink']);
    }
  }
  expect(catalog(['practice']).find(({ kind }) => kind === 'club_schedule')?.available).toBe(false);
  expect(catalog(['practice', 'practice_series']).find(({ kind }) => kind === 'club_schedule')?.available).toBe(true);
});
