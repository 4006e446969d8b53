import { expect, test } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Band } from './fit.ts';

const toasts: { kind?: string; title: string; msg?: unknown }[] = [];
const served = serve({});
openFrame();
Object.assign(window, { showToast: (toast: (typeof toasts)[number]) => void toasts.push(toast), showConfirm: () => true });
expose({
  _edtDef: () => undefined,
  _edtDefByType: { buyer_zone: {} },
  _reCoversKick: () => {},
});
const gates = await import('../gates.ts');
const people = await import('./people-bar.ts');
const homes = await import('./homes-list.ts');
const fit = await import('./fit.ts');
const { _lbHtml } = await import('./buyers-card.ts');
expose({ _bzFail: gates._bzFail, ...people, ...homes });

const place = (id: string, content: unknown): HTMLElement => {
  document.getElementById(id)?.remove();
  const made = Object.assign(document.createElement('div'), { id, innerHTML: String(content) });
  document.body.append(made);
  return made;
};

test('a fit bar has a part for each band with a count, and a reason line the misses alone', () => {
  const bar = place('bar', fit._lbFitBar({ high: 3, mid: 0, low: 1 }, 7));
  expect([...bar.querySelectorAll<HTMLElement>('.fit-bar > i')].map(({ style, title }) => [style.width, title])).toEqual([
    ['75%', 'Strong fit: 3'],
    ['25%', 'Weak fit: 1'],
  ]);
  expect(bar.textContent).toContain('of 7 saved searches');
  expect(fit._lbFitBar({ high: 0 })).toBe('');
  const said = (why: string[]): string => place('why', fit._lbWhyChips(why)).textContent.replaceAll(/\s+/g, ' ').trim();
  expect(said(['in the price range', '3 beds', '5% over budget'])).toBe('5% over budget +2');
  expect(said(['in the price range', '3 beds', 'has: garage'])).toBe('in the price range +2');
  expect(said(['1 bed short', 'not in Astoria', 'deal-breaker: stairs', '2% over budget', 'not a condo'])).toMatch(/stairs \+2$/);
});

const buyer = (name: string, band: Band) => ({
  contactId: name,
  needId: `n${name}`,
  name,
  email: `${name}@x.example`,
  fit: band,
  score: 80,
  why: ['3 beds'],
  starred: false,
  requestedAt: '',
});
test('two cards with buyers on one page keep their ticks apart', () => {
  const counts = { high: 1, mid: 1, low: 0 };
  const answer = { ok: true as const, listingId: 'L', type: 'on_market', address: '1 Elm', price: '$1', searches: 7, counts, rows: [] };
  expect(place('lbWrap', _lbHtml(answer)).textContent).toContain('None of your 7 saved searches fits this home.');
  const twins = ['a', 'b'].map((id) => ({ ...buyer(id, 'high'), name: 'Ann Lee' }));
  expect(place('lbWrap', _lbHtml({ ...answer, rows: twins })).textContent).toMatch(/Ann Lee\s+a@x.example[^]*Ann Lee\s+b@x.example/);
  const rows = [buyer('ann', 'mid'), buyer('bo', 'high')];
  const first = place('lbWrap', _lbHtml({ ...answer, rows }));
  const second = place('favWrap', _lbHtml({ ...answer, rows }, '#favWrap'));
  // The better band stands first, whatever the order of the rows.
  expect([...first.querySelectorAll<HTMLElement>('.lb-chk')].map(({ dataset }) => dataset['name'])).toEqual(['bo', 'ann']);
  first.querySelector<HTMLInputElement>('.lb-chk')!.click();
  expect([first, second].map((one) => one.querySelector('.tick')?.textContent.trim())).toEqual(['1 selected', 'All']);
  expect(people._lbPicked(true)).toEqual([{ id: 'bo', email: 'bo@x.example', name: 'bo' }]);
  expect(people._lbPicked(true, '#favWrap')).toHaveLength(2);
  // The card is drawn anew when something else changes; another home's begins without ticks.
  place('lbWrap', _lbHtml({ ...answer, rows }));
  expect(people._lbPicked()).toMatchObject([{ id: 'bo' }]);
  const other = place('lbWrap', _lbHtml({ ...answer, listingId: 'M', rows: [...rows, { ...rows[0]!, needId: 'second' }] }));
  expect(people._lbPicked()).toEqual([]);
  // Who has two searches is written to once.
  other.querySelector<HTMLInputElement>('#lbAlllbWrap')!.click();
  expect(people._lbPicked()).toHaveLength(2);
});

test('a showing day gets the home whose buyers the card shows, also after a look at another home', async () => {
  const onDay: unknown[] = [];
  expose({ _sdAddPlacesToDay: async (...given: unknown[]) => void onDay.push(given) });
  const counts = { high: 1, mid: 0, low: 0 };
  const answer = { ok: true as const, type: 'on_market', address: '1 Elm', price: '$1', searches: 1, counts, rows: [buyer('ann', 'high')] };
  people._lbHome('on_market', 'picked', '#mbPeopleWrap');
  const pane = place('mbPeopleWrap', _lbHtml({ ...answer, listingId: 'picked' }, '#mbPeopleWrap'));
  people._lbHome('on_market', 'opened');
  pane.querySelector<HTMLInputElement>('.lb-chk')!.click();
  await people._lbAct('day', '#mbPeopleWrap');
  expect(onDay).toEqual([['on_market', ['picked'], ['ann']]]);
});

test('of the reports to several buyers one mail is open, and where the others are is said', async () => {
  const written: unknown[] = [];
  expose({ _lrBuild: async (...given: unknown[]) => written.push(given[4]) > 0 });
  people._lbHome('on_market', 'L');
  const rows = ['ann', 'bo', 'cy'].map((id) => buyer(id, 'high'));
  const counts = { high: 3, mid: 0, low: 0 };
  const answer = { ok: true as const, listingId: 'R', type: 'on_market', address: '1 Elm', price: '$1', searches: 3, counts, rows };
  place('lbWrap', _lbHtml(answer)).querySelector<HTMLInputElement>('#lbAlllbWrap')!.click();
  await people._lbAct('report');
  expect(written).toMatchObject([{ email: 'ann@x.example', name: 'ann' }, { name: 'bo' }, { name: 'cy' }]);
  expect(toasts.at(-1)).toMatchObject({ msg: expect.stringMatching(/Drafts.*: ann and bo\.$/) });
});

test('homes of two kinds go on no day together, and a search of nobody mails nobody', async () => {
  const row = { score: 80, why: [], town: '', price: 1, beds: '', baths: '', sqft: 0, propertyType: '', status: '', mine: false, mls: '' };
  const rows = [
    { ...row, id: 'a', type: 'on_market', fit: 'high' as const, address: 'A' },
    { ...row, id: 'b', type: 'property', fit: 'mid' as const, address: 'B' },
  ];
  const matches = { at: '', counts: { high: 1, mid: 1, low: 0, out: 0 }, considered: 2, rows };
  homes._bmWho['N'] = { contactId: '', name: '' };
  const list = place('bnMatchWrap', homes._bnMatchesHtml({ id: 'N', matches }));
  expect(list.textContent).toContain('no contact on this search');
  list.querySelector<HTMLInputElement>('#bmAllbnMatchWrap')!.click();
  expect([...list.querySelectorAll('button.small')].every((one) => (one as HTMLButtonElement).disabled)).toBe(true);
  await on._bmShowingDay('N');
  expect(toasts.at(-1)).toMatchObject({ title: 'Tick homes of one kind' });
  expect(served.asked).toEqual([]);
});

test('the view by buyer shows who came while the homes were on screen', async () => {
  const search = {
    id: 'n1',
    name: 'Ann',
    searchStatus: 'Active',
    searchedAt: '',
    createdAt: '2026-01-01',
    high: 1,
    mid: 0,
    emailed: 0,
    contactId: 'a',
  };
  served.answers['/api/matches/board'] = { ok: true, at: '', searches: 1, rows: [], totals: null };
  served.answers['/api/matches/buyers'] = { ok: true, rows: [search] };
  const board = await import('./board.ts');
  expose(board);
  place('panel-matches', '<div id="mbMount"></div>');
  const names = (): string[] => [...document.querySelectorAll('#mbBList .mb-row .cut:first-child')].map(({ textContent }) => textContent);
  board._mbView('buyers');
  await expect.poll(names).toContain('Ann');
  board._mbView('homes');
  served.answers['/api/matches/buyers'] = { ok: true, rows: [search, { ...search, id: 'n2', name: 'Bo' }] };
  board._mbView('buyers');
  await expect.poll(names).toContain('Bo');
});
