import { expect, test } from 'vitest';
import { placesIn, type TargetCompany, type TargetSetup } from '../../shared/target-list.ts';
import { boundsOf, scoreLine, searchTrouble, targetsFrom, tickedAgain, wantMore } from './target-state.ts';

const setup: TargetSetup = {
  provider: { ok: false, label: '' },
  ai: true,
  icp: { targetCustomer: '', industry: 'Dairy', contacts: '', valueProp: '' },
  last: null,
  sequences: [],
  limits: { own: false, wizCompanies: 100, wizPerCompany: 5, wizPeopleCompanies: 60 },
};
const company = (name: string, existingId = ''): TargetCompany => ({
  name,
  domain: '',
  industry: '',
  employees: null,
  revenue: null,
  city: '',
  state: '',
  country: '',
  linkedin: '',
  existingId,
  existingName: '',
});

test('it begins with what the user said before, and searches only where it can', () => {
  expect(targetsFrom(setup)).toMatchObject({ source: 'ai', keywords: 'Dairy', score: true });
  const without = targetsFrom({ ...setup, ai: false });
  expect([without.source, searchTrouble(without)]).toEqual(['provider', expect.stringMatching(/^No data provider is connected — /)]);
  const o = { ...targetsFrom(setup), keywords: ' ' };
  expect(searchTrouble(o)).toBe('Give it something to search for: an industry, a place, a size.');
  expect(searchTrouble({ ...o, revMin: 'lots' })).toContain('“lots” is not an amount');
  expect(searchTrouble({ ...o, sizes: ['small'] })).toBeUndefined();
  expect(boundsOf({ sizes: ['medium', 'micro'], revMin: '250k', revMax: '' })).toMatchObject({
    minEmployees: 1,
    maxEmployees: 200,
    minRevenue: 250_000,
  });
});

test('more is asked for in steps, and a second search keeps the ticks', () => {
  const steps = (own: boolean): number[] => {
    const o = { want: 25, own, source: 'provider' as const };
    return Array.from({ length: 5 }, () => (o.want = wantMore(o)));
  };
  expect([steps(false), steps(true)]).toEqual([
    [50, 75, 100, 100, 100],
    [50, 75, 100, 200, 300],
  ]);
  const before = tickedAgain([company('A'), company('B', 'on file')]);
  expect(before.map(({ on }) => on)).toEqual([true, false]);
  before.forEach((one) => (one.on = !one.on));
  expect(tickedAgain([company('A'), company('B', 'on file'), company('C')], before).map(({ on }) => on)).toEqual([false, true, true]);
});

test('the fit is told by the letters that are stored', () => {
  expect(scoreLine(['A', 'B', 'C', 'F', '?'], 1)).toBe(
    'ICP fit scored for 5 companies: 2 strong, 1 moderate, 1 weak (1 could not be scored). The grade is on each company record.',
  );
});

test.each([
  ['Austin, TX, Dallas, tx; New York, NY', ['Austin, Texas', 'Dallas, Texas', 'New York, New York']],
  ['Ohio, TX, CA, Toronto', ['Ohio', 'TX', 'CA', 'Toronto']],
  ['Munich, Germany, Wien, Österreich', ['Munich, Germany', 'Wien, Österreich']],
  ['Toronto, ON, London, UK, France', ['Toronto, ON', 'London, UK', 'France']],
  ['Austin, Texas, USA, Washington, D.C., Ohio, Germany', ['Austin, Texas, USA', 'Washington, District of Columbia', 'Ohio', 'Germany']],
  ['Bayern; Österreich\nToronto; Ohio', ['Bayern', 'Österreich', 'Toronto', 'Ohio']],
])('a town keeps its state and its country, and places that stand in a row are of their own: %j', (typed, places) =>
  expect(placesIn(typed)).toEqual(places),
);
