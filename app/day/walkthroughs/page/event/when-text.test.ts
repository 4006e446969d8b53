import { expect, test } from 'vitest';
import { whenText } from './when-text.ts';

const now = new Date('2026-03-10T09:00').getTime();

test.each([
  ['2026-03-10', 'today · Tue, Mar 10'],
  ['2026-03-09', 'yesterday · Mon, Mar 9'],
  ['2026-03-04T18:00', '6 days ago · Wed, Mar 4'],
  ['2026-03-20', 'in 10 days · Fri, Mar 20'],
  ['some day', 'some day'],
])('%s reads "%s"', (when, words) => expect(whenText(when, now)).toBe(words));
