import { expect, test } from 'vitest';
import { pruned, type RecentEntry, visited, withoutGhosts } from './recent.ts';

const company = (id: string, label = id): RecentEntry => ({ type: 'company', id, label });
const page = (id: string, label: string): RecentEntry => ({ type: 'panel', id, label });

test('keeps the newest twenty, a page once, and a renamed record under both names', () => {
  let list: RecentEntry[] = [];
  const visit = (entry: RecentEntry): void => void (list = visited(list, entry, 1));
  for (let at = 0; at < 21; at++) visit(company(`c${at}`));
  expect([list.length, list[0]?.id, list.at(-1)?.id]).toEqual([20, 'c20', 'c1']);
  visit(page('custom:boat', 'boat'));
  visit(page('custom:boat', 'Boats'));
  visit(company('c20', 'Renamed'));
  visit(company('nameless', ''));
  visit(page('summary', 'Dashboard'));
  expect(list.slice(0, 4).map(({ label }) => label)).toEqual(['Renamed', 'Boats', 'c20', 'c19']);
});

test('a deleted record goes with what belonged to it', () => {
  const list = [company('c1'), { ...company('d1'), companyId: 'c1' }, company('c2'), { type: 'contact', id: 'c1', label: 'Dana' }];
  expect(pruned(list, 'company', ['', 'c1']).map(({ label }) => label)).toEqual(['c2', 'Dana']);
  expect(pruned(list, 'company', '')).toHaveLength(4);
  // A record type that was deleted takes its records along.
  expect(pruned([{ type: 'boat', id: 'c1', label: 'Vega' }, ...list], 'panel', ['custom:boat'])).toEqual(list);
});

test('one entry is left of a page that was visited before its name was known', () => {
  const list = [
    null,
    page('custom:boat', 'BOAT'),
    company('c1'),
    page('custom:boat', 'Boats'),
    page('custom:quay', 'quay'),
    page('home', 'Home'),
  ];
  const left = withoutGhosts(list, (type) => (type === 'quay' ? { label: 'Quays', icon: 'anchor' } : undefined));
  expect(left).toEqual([company('c1'), page('custom:boat', 'Boats'), { ...page('custom:quay', 'Quays'), icon: 'anchor' }]);
});
