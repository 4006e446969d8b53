import { expect, test } from 'vitest';
import { parseTitle, titleToStep } from './titles.ts';

test.each([
  ['Emails/q.lighthouse2.EML', 'Lighthouse 2', 2],
  ['initial_3.eml', 'Initial 3', 1],
  ['the_4th_try.eml', 'The 4th try', 4],
  ['offer_2025.eml', 'Offer 2025', 1],
])('%s is %s, step %i', (path, title, step) => expect([parseTitle(path), titleToStep(parseTitle(path))]).toEqual([title, step]));
