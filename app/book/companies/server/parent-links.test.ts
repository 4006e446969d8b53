import { expect, test } from 'vitest';
import { openTestStore } from '#core/server/store/testing.ts';
import { _linkParentBackfill } from './parent-links.ts';

test('people and deals are linked to the account they name, once', async () => {
  const store = openTestStore();
  const lines: string[] = [];
  await store.put('contact', { id: 'Con-1', companyId: 'Comp-1' });
  await store.put('contact', { id: 'Con-2', companyId: '', partnerId: 'Part-1' });
  await store.put('contact', { id: 'Con-3' });
  await store.put('opportunity', { id: 'Opp-1', companyId: 'Comp-1' });
  await store.link('Comp-1', 'Opp-1');
  for (let i = 0; i < 2; i += 1) await _linkParentBackfill({ store, log: (line) => lines.push(line) });
  expect(['Comp-1', 'Part-1', 'Con-3'].map((id) => store.getLinked(id))).toEqual([['Con-1', 'Opp-1'], ['Con-2'], []]);
  expect(lines).toEqual(['[links] backfilled 2 parent link(s) for records that had a parent id but no edge']);
});
