import { expect, test } from 'vitest';
import { lineOf, type Signals } from './signals.ts';

const none: Signals = { need: [], now: [], did: [] };

test('the line for a model says what there is, and is cut where it grows long', () => {
  const opening = 'Current state of this account (counts the user can see on screen): ';
  expect(lineOf(none)).toBe('');
  expect(lineOf({ ...none, did: [{ text: '3 tasks done' }, { text: '1 mail sent' }] })).toBe(
    `${opening}Recently: 3 tasks done; 1 mail sent.`,
  );
  const filled = (length: number): string => lineOf({ ...none, need: [{ text: 'x'.repeat(length - opening.length - 18) }] });
  expect([filled(700).length, filled(700).at(-1), filled(701).length, filled(701).at(-1)]).toEqual([700, '.', 698, '…']);
});
