import { expect, test } from 'vitest';
import { _fmtApply, type CardFormat, typedIn } from './card-field.ts';

test.each<[CardFormat | undefined, string, string | number, string]>([
  ['currency', 'Over $100 million annually', 100_000_000, '$100,000,000'],
  ['currency', '12 months', '12 months', '12 months'],
  ['currency', '-300', -300, '-$300'],
  ['currency', '', '', ''],
  ['integer', '1,200', 1200, '1,200'],
  ['phoneUS', '(503) 555-0148', '5035550148', '(503) 555-0148'],
  ['phoneUS', '503 555 0148, ask Ana', '503 555 0148, ask Ana', '503 555 0148, ask Ana'],
  ['url', 'example.com', 'https://www.example.com', 'https://www.example.com'],
  ['url', ' ', '', ''],
  ['url', 'n/a', 'n/a', 'n/a'],
  ['linkedinUrl', 'n/a', 'n/a', 'n/a'],
  ['linkedinUrl', 'marsvik', 'https://www.linkedin.com/company/marsvik', 'https://www.linkedin.com/company/marsvik'],
  [undefined, ' Astoria ', 'Astoria', 'Astoria'],
])('as %s, %s is stored as %s and shown as %s', (format, typed, stored, shown) => {
  const value = typedIn({ key: 'companyField', ...(format && { format }) }, typed);
  expect([value, _fmtApply(format, value)]).toEqual([stored, shown]);
});
