import { expect, test } from 'vitest';
import { bareNumber } from './need-fields.ts';

test('a typed figure is stored in digits, and what is no one figure is refused', () => {
  const typed = { '650k': '650000', '1.2m': '1200000', '$1,250,000': '1250000', '2.5 baths': '2.5', '3+': '3', '1,600 sq ft': '1600' };
  Object.assign(typed, { '3 br': '3', '3BR': '3', '2½': '2.5', 'up to $650k': '650000', '750K max': '750000', '170 m²': '170' });
  for (const [text, stored] of Object.entries(typed)) expect([text, bareNumber(text)]).toEqual([text, stored]);
  expect(['', ' ', '0'].map(bareNumber)).toEqual(['', '', '']);
  expect(['600 or 700', 'about six'].map(bareNumber)).toEqual([undefined, undefined]);
});
