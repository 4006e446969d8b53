import { expect, test } from 'vitest';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { nudge, nudgeGroup, putInGroup, putOnTop, takeOut, widen } from './edits.ts';

const design = (): CardDesign =>
  ({
    hero: ['a', 'b', 'c'],
    groups: [
      {
        label: 'One',
        fields: [
          ['a', 3],
          ['b', 4],
          ['c', 6],
        ],
      },
      { label: 'Two', fields: [['d', 12]] },
    ],
  }) as unknown as CardDesign;
const written = ({ groups }: CardDesign): string =>
  groups.map(({ fields }) => fields.map(([key, span]) => key + span).join(' ')).join(' | ');

test.each<[string, (edited: CardDesign) => unknown, string]>([
  ['on within its group', (edited) => nudge(edited, 'A', 1), 'b4 a3 c6 | d12'],
  ['on from the end of its group', (edited) => nudge(edited, 'c', 1), 'a3 b4 | c6 d12'],
  ['back to the end of the group before', (edited) => nudge(edited, 'd', -1), 'a3 b4 c6 d12 | '],
  ['nowhere from the very end', (edited) => nudge(edited, 'd', 1), 'a3 b4 c6 | d12'],
  ['into the next group', (edited) => nudgeGroup(edited, 'a', 1), 'b4 c6 | a3 d12'],
  ['before a later one of its own group', (edited) => putInGroup(edited, 'a', { group: 0, at: 2 }), 'b4 a3 c6 | d12'],
  ['in from outside, as wide as is usual for it', (edited) => putInGroup(edited, 'e', { group: 1, at: 0 }, 7), 'a3 b4 c6 | e7 d12'],
  ['out', (edited) => takeOut(edited, 'b'), 'a3 c6 | d12'],
  ['wider than a line', (edited) => widen(edited, 'd', (span) => span + 1), 'a3 b4 c6 | d12'],
])('a field goes %s', (_, edit, expected) => {
  const edited = design();
  edit(edited);
  expect(written(edited)).toBe(expected);
});

test('four fields stand at the top; one that is there already only changes its place', () => {
  const edited = design();
  expect([putOnTop(edited, 'd', 0), putOnTop(edited, 'e'), putOnTop(edited, 'C', 0), edited.hero]).toEqual([
    true,
    false,
    true,
    ['C', 'd', 'a', 'b'],
  ]);
});
