import { beforeAll, beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import type { NewsAnswer } from '../../shared/news.ts';

let served: Served;
const record = { id: 'sea', _newsCache: undefined as unknown };
const items = [
  { title: 'Old', url: 'https://x.example/1', source: '', date: '2026-05-01T08:00', seenAt: 'before' },
  { title: '', url: 'https://x.example/2', source: 'The Pier', date: '', seenAt: 'now' },
];
const answer: NewsAnswer = { ok: true, at: 'now', prevAt: 'before', q: 'Sea', items, fresh: 1, saved: true };

beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('../second-half.ts');
  Object.assign(window, { _entityDetailState: { type: 'company', id: 'sea', record }, _coAgoLabel: (at: string) => at && '2 hours ago' });
});

let list: HTMLElement;
let search: HTMLInputElement;
let watch: HTMLInputElement;
let button: HTMLButtonElement;
beforeEach(() => {
  openFrame();
  served.asked.length = 0;
  record._newsCache = undefined;
  const own = 'data-type="company" data-id="sea" data-st="st" data-fetch="go"';
  document.body.innerHTML = `<input id="q" ${own}><input id="w" type="checkbox" ${own}><p id="st"></p><div id="list"></div><button id="go" data-type="company" data-id="sea" data-mount="list" data-q="q">Fetch news</button>`;
  [list, search, watch, button] = ['list', 'q', 'w', 'go'].map((id) => document.getElementById(id)) as [
    HTMLElement,
    HTMLInputElement,
    HTMLInputElement,
    HTMLButtonElement,
  ];
});

test('only what the last search found for the first time is marked as new', () => {
  const marks = (prevAt: string): boolean[] => {
    list.innerHTML = String(on._newsItemsHtml({ ...answer, prevAt }));
    return [...list.querySelectorAll('a')].map((link) => link.querySelector('.pill') !== null);
  };
  expect([marks('before'), marks('')]).toEqual([
    [false, true],
    [false, false],
  ]);
  expect([...list.querySelectorAll('.two > :last-child')].map((line) => line.textContent)).toEqual([
    expect.stringMatching(/^May 1/),
    'The Pier',
  ]);
  expect(list.textContent).toContain('(untitled)');
});

test('what is typed is searched for at once, and stays on the page’s record', async () => {
  served.answers = { '/api/news/watch': { ok: true, newsQuery: 'cold', newsWatch: false, q: 'cold' }, '/api/news': answer };
  search.value = ' cold ';
  await on._newsWatchSave(search, 'q');
  expect(served.asked.map(({ path, body, query }) => [path, body ?? query.get('q')])).toEqual([
    ['/api/news/watch', { type: 'company', id: 'sea', newsQuery: 'cold' }],
    ['/api/news', 'cold'],
  ]);
  expect([document.getElementById('st')?.textContent, button.textContent, button.disabled]).toEqual([
    'Search saved: cold',
    'Refresh',
    false,
  ]);
  expect(record).toMatchObject({ newsQuery: 'cold', _newsCache: { fresh: 1 } });

  served.asked.length = 0;
  served.answers['/api/news/watch'] = { ok: true, newsQuery: '', newsWatch: true, q: 'Sea' };
  await on._newsWatchSave(watch, 'watch');
  expect(served.asked.map(({ path }) => path)).toEqual(['/api/news/watch']);
});

test('a search that never went through does not say that there is no news', () => {
  const told = (cache: object): string =>
    String(on._newsStatusLine({ q: 'Sea', ...cache }))
      .replace(/<[^>]*>/g, '')
      .trim();
  expect([told({ error: 'no network' }), told({ at: 'then' })]).toEqual(['no network', 'No recent news for Sea (checked 2 hours ago).']);
});

test('a failed refresh says why and shows what was there before', async () => {
  served.answers = { '/api/news': { ok: false, error: 'no network', items, at: 'then' } };
  await on._newsCardFetch(button);
  expect(list.querySelector('.late')?.textContent).toBe('no network');
  expect(list.textContent).toContain('Showing the last headlines fetched 2 hours ago');
  expect([list.querySelectorAll('a').length, list.querySelectorAll('.pill').length, button.textContent]).toEqual([2, 0, 'Fetch news']);
});
