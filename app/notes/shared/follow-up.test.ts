import { expect, test } from 'vitest';
import { _parseFollowupOffsetDays } from './follow-up.ts';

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
