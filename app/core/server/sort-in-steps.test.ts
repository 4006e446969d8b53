import { expect, test } from 'vitest';
import { sortInSteps } from './sort-in-steps.ts';

test('many items are sorted as one sort would, equal ones in their order', async () => {
  const items = Array.from({ length: 5000 }, (_, at) => ({ at, key: (at * 7919) % 613 }));
  const byKey = (a: { key: number }, b: { key: number }): number => a.key - b.key;
  expect(await sortInSteps(items, byKey)).toEqual(items.toSorted(byKey));
  expect(await sortInSteps([], byKey)).toEqual([]);
});
