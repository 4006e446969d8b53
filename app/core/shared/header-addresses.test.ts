import { expect, test } from 'vitest';
import { _emailHeaderAddrs } from './header-addresses.ts';

const long = 'x'.repeat(41);
test.each<[string, [email: string, name: string][]]>([
  [
    'Ada Hale <Ada@Example.com>, "Kaya, Idris" <idris@example.com>',
    [
      ['ada@example.com', 'Ada Hale'],
      ['idris@example.com', 'Idris Kaya'],
    ],
  ],
  [
    'a@example.com; undisclosed recipients;; b@example.com',
    [
      ['a@example.com', ''],
      ['b@example.com', ''],
    ],
  ],
  [`"O'Hara, Sean, Dr" <s@example.com>`, [['s@example.com', 'OHara, Sean, Dr']]],
  [`"${long}, Ann" <a@example.com>`, [['a@example.com', `${long}, Ann`]]],
  [`${'x'.repeat(61)} <a@example.com>`, [['a@example.com', '']]],
  [
    '"bank@example.com via list" <real@example.org>, Bo [mailto:bo@example.com] <bo@example.com>',
    [
      ['real@example.org', 'via list'],
      ['bo@example.com', 'Bo'],
    ],
  ],
  ['"Never closed, a@example.com, b@example.com', [['a@example.com', 'Never closed, ,']]],
  [`${'a'.repeat(200_000)} @`, []],
])('the people of %.60s', (line, people) => {
  expect(_emailHeaderAddrs(line).map(({ email, name }) => [email, name])).toEqual(people);
});
