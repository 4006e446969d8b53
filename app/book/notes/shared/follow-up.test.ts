import { expect, test } from 'vitest';
import { _parseFollowupOffsetDays, followUpDay } from './follow-up.ts';

test.each([
  ['Called, no answer, will follow up in 2 weeks', 14],
  ['circle back in a month', 30],
  ['Check back within 3 days', 3],
  ['Let’s connect next week', 7],
  ['touch base in a couple of weeks', 14],
  ['Reach out tomorrow', 1],
  ['follow up soon', null],
  ['Delivery in 2 weeks', null],
])('%s: %s', (text, days) => expect(_parseFollowupOffsetDays(text)).toBe(days));

// Written on Wednesday, 4 March 2026.
test.each([
  ['@Dana wants a quote, follow up on Tuesday', '2026-03-10'],
  ['Circle back Thursday', '2026-03-05'],
  ['Follow up Wednesday', '2026-03-11'],
  ['Follow up on Friday next week', '2026-03-13'],
  ['Touch base next week on Monday', '2026-03-09'],
  ['They met on Monday. Follow up in 2 weeks', '2026-03-18'],
  ['Follow up tomorrow, they decide on Friday', '2026-03-05'],
  ['The truck comes on Tuesday', null],
])('%s: %s', (text, day) => expect(followUpDay(text, new Date(2026, 2, 4, 16))).toBe(day));
