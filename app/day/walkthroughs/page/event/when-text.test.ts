import { expect, test } from 'vitest';
import { whenText } from './when-text.ts';

const morning = new Date('2026-03-10T09:00');
const evening = new Date('2026-03-10T21:00');

test.each([
  ['2026-03-10', 'today · Tue, Mar 10'],
  ['2026-03-09', 'yesterday · Mon, Mar 9'],
  ['2026-03-04T18:00', '6 days ago · Wed, Mar 4'],
  ['2026-03-20', 'in 10 days · Fri, Mar 20'],
  ['2026-03-10T00:00:00.000Z', 'today · Tue, Mar 10'],
  ['some day', 'some day'],
])('%s reads "%s", whatever the hour', (when, words) => {
  expect([whenText(when, morning), whenText(when, evening)]).toEqual([words, words]);
});
