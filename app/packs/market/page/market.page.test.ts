import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Hood } from '../shared/neighbourhood.ts';

openFrame();
const dayMs = 86_400_000;
const source = { id: 'S', county: 'S', name: 'Linn', zips: ['97322'], cities: ['Albany'], can: { owner: true, sold: true } };
const hood = {
  at: new Date().toISOString(),
  county: 'Linn',
  label: 'zip 97322',
  scope: { kind: 'zip', value: '97322', zip: '97322', city: '' },
  soldYear: 3,
  soldQuarter: 1,
  medianSold: 0,
  priced: 3,
  medianPerSqft: 0,
  perSqftN: 0,
  medianPerSqft90: 0,
  sales: [],
  acs: { none: 'nozip' },
} as Hood;
const area = {
  key: 'a',
  kind: 'zip',
  value: '97322',
  label: 'zip 97322',
  county: 'S',
  countyName: 'Linn',
  sourceId: 'S',
  at: '',
  stale: true,
  hood,
};
const listing = { id: 'L', label: '7 Mill Court', status: 'Active', suggest: 'just_listed', updatedAt: '' };
const options = {
  ok: true,
  listings: [listing],
  areas: [{ key: 'a', label: 'zip 97322', kind: 'zip', county: 'Linn', source: 'S', canMarket: true }],
  sources: [{ id: 'S', name: 'Linn', ownerOnly: false, canMarket: true }],
  feet: [{ feet: 1320, words: 'a quarter mile' }],
  agent: { name: 'Ida', firm: '', phone: '', email: '', photo: false },
  license: 'OR 12',
  recent: Array.from({ length: 8 }, (_, at) => ({ id: `M${at}`, kind: 'market', label: '', cards: 1, at: '' })),
  readMax: 5000,
  addressedMax: 500,
};
const preview = {
  ok: true,
  html: '<p>card</p>',
  audience: { cards: 2, homes: 2, left: {}, more: false, words: '2 mailboxes for 2 homes' },
  content: { kind: 'market', label: '', priceKnown: true, hasPhoto: false, status: '' },
  defaults: { message: 'Here is what homes sold for.', headline: 'Near you' },
};
const { answers, asked } = serve({
  '/api/market': { ok: true, areas: [area], sources: [source], min: 5 },
  '/api/mailer/options': options,
  '/api/mailer/preview': preview,
});
const toasts: { title: string; msg?: string | undefined }[] = [];
expose({ ensurePage: () => undefined, _edtFollow: () => undefined });
await import('./second-half.ts');
const { openMarket } = await import('./patch/index.ts');
const { _mlrState } = await import('./postcards/state.ts');
const draw = await import('./hood/draw.ts');
const { readOnce } = await import('./hood/index.ts');
vi.spyOn(on, 'showToast').mockImplementation((said) => {
  if (typeof said !== 'string') toasts.push({ title: said.title, msg: String(said.msg) });
  return '';
});

const place = document.createElement('div');
place.id = 'panel-market';
document.body.append(place);
const sent = (path: string): unknown => asked.findLast((one) => one.path === path)?.body;
const box = <Kind extends HTMLElement = HTMLInputElement>(id: string): Kind => document.getElementById(id) as Kind;

test('an area is added once, and one whose county is down is named and keeps its figures', async () => {
  await openMarket(place);
  expect(place.textContent).toMatch(/Zip 97322.*So few sales say little/s);
  answers['/api/county/sources/update'] = { ok: true, sources: [source] };
  for (const [kind, value, expected] of [
    ['town', 'ALBANY', { zips: ['97322'], cities: ['Albany'] }],
    ['zip', '97321', { zips: ['97322', '97321'], cities: ['Albany'] }],
  ] as const) {
    on._mktAddOpen();
    box('mktAddKind').value = kind;
    box('mktAddVal').value = value;
    await on._mktAddSave(box('mktAddGo'));
    expect(sent('/api/county/sources/update')).toEqual({ id: 'S', ...expected });
    expect(document.querySelector('#mktAdd[open]')).toBeNull();
  }
  // Another window added one since this page was drawn.
  const changed = { ...source, zips: ['97322', '97330'] };
  answers['/api/market'] = { ok: true, areas: [area], sources: [changed], min: 5 };
  await on._mktAreaDrop('S', 'town', 'Albany');
  expect(sent('/api/county/sources/update')).toEqual({ id: 'S', zips: ['97322', '97330'], cities: [] });
  answers['/api/market/refresh'] = { ok: true, areas: [area], failed: [{ label: 'zip 97322', error: 'The county is down.' }] };
  await on._mktRefresh('a', false, document.createElement('button'));
  expect(sent('/api/market/refresh')).toEqual({ key: 'a', all: false, force: true });
  expect(toasts.at(-1)).toEqual({ title: 'zip 97322 could not be read', msg: 'The county is down.' });
  answers['/api/market'] = { ok: false, error: 'Busy.' };
  await on._mktLoad(true);
  expect(place.textContent).toMatch(/Busy\..*Try again/);
});

test('a postcard goes to a zip of five digits, and the latest choice decides what is shown', async () => {
  await on._mlrOpen({ listingId: 'L' });
  expect(sent('/api/mailer/preview')).toMatchObject({
    kind: 'just_listed',
    listingId: 'L',
    audience: { mode: 'around', feet: 1320 },
    license: 'OR 12',
  });
  await on._mlrSet('kind', 'market');
  expect(sent('/api/mailer/preview')).toMatchObject({ kind: 'market', listingId: '', audience: { mode: 'area', key: 'a' } });
  const before = asked.length;
  await on._mlrSet('mode', 'zip');
  for (const zip of ['9732', '9732a']) await on._mlrSet('zip', zip, false);
  expect(asked.length).toBe(before);
  expect(box('mlrSide').textContent).toContain('Type the zip the cards go to');

  const first = Promise.withResolvers<object>();
  answers['/api/mailer/preview'] = () => first.promise;
  const older = on._mlrSet('zip', '97321', false);
  answers['/api/mailer/preview'] = { ...preview, audience: { ...preview.audience, words: 'the new one' } };
  await on._mlrSet('zip', '97322', false);
  first.resolve(preview);
  await older;
  expect(box('mlrSide').textContent).toContain('the new one');

  answers['/api/mailer/build'] = { ok: false, error: 'No printer.' };
  await on._mlrBuild(box('mlrGo'));
  expect([toasts.at(-1)?.msg, box<HTMLButtonElement>('mlrGo').disabled]).toEqual(['No printer.', false]);
  const made = Promise.withResolvers<object>();
  answers['/api/mailer/build'] = () => made.promise;
  const card = document.querySelector('#mlrSide iframe');
  const built = on._mlrBuild(box('mlrGo'));
  box('mlr_message').value = 'The next card';
  made.resolve({ ok: true, mailer: { id: 'new', kind: 'market', label: '', cards: 240, at: '' } });
  await built;
  expect([box('mlr_message').value, box<HTMLButtonElement>('mlrGo').disabled]).toEqual(['The next card', false]);
  expect(box('mlrRecent').textContent).toContain('240 cards');
  expect([box('mlrMade').textContent, card !== null && document.querySelector('#mlrSide iframe') === card]).toEqual([
    expect.stringContaining('240 cards made'),
    true,
  ]);
  expect(toasts.at(-1)?.msg).toBe('240 cards — the PDF and the mailing list are open in Finder.');
  expect([_mlrState.opts?.recent.length, _mlrState.opts?.recent[0]?.id]).toEqual([8, 'new']);
  on._mlrClose();
});

test('figures of the Census show how sure they are', () => {
  const income = { v: 52_000, moe: 18_000, wide: true };
  const figures = { zip: '97322', year: 2024, at: '', people: 900, thin: true, income, rent: { v: 0, moe: 1, wide: false }, commuteMin: 0 };
  const shown = (acs: object): string => {
    const holder = document.createElement('div');
    holder.innerHTML = String(draw._acsHtml({ acs: acs as Hood['acs'] }));
    return holder.textContent ?? '';
  };
  expect(shown(figures)).toMatch(/\$52,000 ±\$18,000median household income.*900 people · a small area/s);
  expect(shown(figures)).not.toMatch(/median rent|trip to work/);
  expect(shown({ ...figures, income: { ...income, wide: false } })).not.toContain('±');
  expect([shown({ ...figures, income: undefined }), shown({ none: 'nozcta' })]).toEqual(['', '']);
  expect(shown({ none: 'nokey' })).toContain('Add one in settings');
  const went = vi.fn();
  expose({ _handleCmdNavigation: went });
  place.innerHTML = String(draw._acsHtml({ acs: { none: 'nokey' } }));
  place.querySelector('button')!.click();
  expect(went).toHaveBeenCalledWith(expect.objectContaining({ page: 'config', sub: 'advanced' }));

  const ago = (days: number): string => draw._nbhAgo(new Date(Date.now() - days * dayMs - 1000).toISOString());
  expect([ago(0), ago(1), ago(29), draw._nbhAgo('soon')]).toEqual(['today', 'yesterday', '29 days ago', '']);
  expect(draw._nbhAgo('2020-12-31T12:00:00Z')).toContain('2020');
  expect(ago(30)).toMatch(/^\w+ \d+(, \d{4})?$/);
});

test('the card of a neighbourhood shows older figures with the reason, and a failure alone', async () => {
  place.innerHTML = '<div id="nbh_H"></div>';
  answers['/api/neighborhood'] = { ok: true, hood, none: '', stale: 'No answer.' };
  await on._nbhLoad('H');
  expect(box('nbh_H').textContent).toMatch(/could not be read again: No answer\..*sold in 12 months/s);

  // Its address was corrected, and the card comes back later.
  answers['/api/neighborhood'] = { ok: true, hood: { ...hood, label: 'Albany' }, none: '', stale: '' };
  readOnce('H');
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000);
  expect(box('nbh_H').textContent).toContain('Zip 97322');
  readOnce('H');
  await expect.poll(() => box('nbh_H').textContent).toContain('Albany');
  later.mockRestore();

  // Who adds the key that the Census wants finds its figures at once.
  answers['/api/neighborhood'] = { ok: true, hood: { ...hood, acs: { none: 'nokey' } }, none: '', stale: '' };
  await on._nbhLoad('H');
  const acs = { zip: '97322', year: 2024, at: '', people: 9000, thin: false, medianAge: 38 };
  answers['/api/neighborhood'] = { ok: true, hood: { ...hood, acs }, none: '', stale: '' };
  readOnce('H');
  await expect.poll(() => box('nbh_H').textContent).toContain('median age');

  answers['/api/neighborhood'] = { ok: false, error: '' };
  await on._nbhLoad('H', true);
  expect(sent('/api/neighborhood')).toEqual({ propertyId: 'H', refresh: true });
  expect(box('nbh_H').textContent?.trim()).toMatch(/^could not read the county\s*Try again$/);
  answers['/api/neighborhood'] = { ok: true, hood: null, none: 'nocounty' };
  await on._nbhLoad('H');
  expect(box('nbh_H').textContent).toContain('Watch a county');
});
