import { expect, test } from 'vitest';
import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { _zvRiDigest } from './act-digest.ts';
import { persons, sectionMap, stack, stat, tally, windowOf } from './board.ts';
import { needOf, needs } from './needs.ts';

test.for<[Partial<ZoneEvent>, string | undefined]>([
  [{ kind: 'question' }, 'question'],
  [{ kind: 'question', answered: true }, undefined],
  [{ kind: 'question', threadTail: false }, undefined],
  [{ kind: 'question', isDown: true, isNew: true }, 'request'],
  [{ kind: 'question', isDown: true }, undefined],
  [{ kind: 'quote', quoteOpen: true }, 'pricing'],
  [{ kind: 'task', isNew: true }, undefined],
  [{ kind: 'task', isNew: true, done: true }, 'task'],
  [{ kind: 'comment', text: 'Seen already' }, undefined],
  [{ kind: 'comment', isNew: true, text: 'Ask @Ann' }, 'mention'],
  [{ kind: 'note', isNew: true, text: 'Mail ann@quill.example' }, 'note'],
])('%j needs: %s', ([item, type]) => expect(needOf({ kind: '', at: '', ...item })).toBe(type));

test('a step that was unticked again waits for nobody, until it is ticked once more', () => {
  const tick = (at: string, taskId: string, done: boolean): ZoneEvent => ({ kind: 'task', roomId: 'r', at, taskId, done, isNew: true });
  const acts = [tick('2', 'floor', false), tick('1', 'floor', true), tick('1', 'window', true)];
  expect(needs(acts).length).toBe(1);
  expect(needs([tick('3', 'floor', true), ...acts]).map(({ at }) => at)).toEqual(['3', '1']);
});

const on = (day: number): string => new Date(2026, 5, day, 23, 30).toISOString();
const acts: ZoneEvent[] = [
  { kind: 'view', name: 'Dana', at: on(10) },
  { kind: 'view', name: 'dana ', at: on(9) },
  { kind: 'tab', name: 'Dana', label: 'Pricing', at: on(9) },
  { kind: 'tab', name: 'Dana', label: 'pricing', at: on(8) },
  { kind: 'tab', name: 'Dana', label: 'Old offer', at: on(8) },
  { kind: 'question', name: 'Dana', at: on(8) },
  { kind: 'view', name: 'Tom', at: on(1) },
];
/** Asks for nothing yet. */
const saved: ZoneEvent = { kind: 'quote', name: 'Dana', at: on(8), requested: false };

test('the board counts by local day, and what lies before its window only dates a person', () => {
  const days = windowOf(3, new Date(2026, 5, 10));
  expect(stat([...acts, saved], days)).toEqual({ visits: 2, read: 3, click: 0, ask: 1, days: [0, 1, 1], last: on(10), people: 1 });
  expect(persons(acts, days)).toMatchObject([{ name: 'Dana' }, { name: 'Tom', stats: { visits: 0, last: on(1) } }]);
  expect(sectionMap(['Plan', 'PRICING'], tally(acts, ['tab'], days))).toEqual([
    { label: 'Plan', n: 0 },
    { label: 'PRICING', n: 2 },
    { label: 'Old offer', n: 1, extra: true },
  ]);
  expect(sectionMap([], tally(acts, ['tab'], days)).some(({ extra }) => extra)).toBe(false);
  expect(stack(acts, windowOf(45, new Date(2026, 5, 10))).at(-1)).toMatchObject({ days: 3, visits: 2, read: 3 });
});

test('visits and reading fold into one card a person; a question keeps its row', () => {
  expect(_zvRiDigest(acts)).toMatchObject({
    active: [{ kind: 'question' }],
    people: [
      {
        name: 'Dana',
        views: 2,
        first: on(8),
        read: [
          { label: 'Pricing', n: 2 },
          { label: 'Old offer', n: 1 },
        ],
      },
      { name: 'Tom' },
    ],
  });
});
