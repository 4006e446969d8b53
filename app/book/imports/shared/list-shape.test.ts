import { expect, test } from 'vitest';
import { _accKeyFor } from './column-names.ts';
import { _listShape } from './list-shape.ts';

const blank = ['', ' '];
test.each([
  [
    'names with an e-mail, even one',
    ['Name', 'E-mail'],
    [['Ann Lee', 'ann@a.example'], blank],
    { people: true, companies: false, rows: [['Ann Lee', 'ann@a.example']] },
  ],
  [
    'people at companies',
    ['First name', 'Surname', 'Company'],
    [
      ['A', 'B', 'C'],
      ['D', 'E', 'F'],
    ],
    { people: true, companies: true },
  ],
  [
    'websites',
    ['Website', 'Town'],
    [
      ['a.example', ''],
      ['b.example', ''],
    ],
    { people: false, companies: true },
  ],
  [
    'a directory of firms',
    ['Name', 'Phone', 'Website'],
    [
      ['Harlow', '1', 'a.example'],
      ['Orme', '2', ''],
    ],
    { people: false, companies: true },
  ],
  [
    'people with their profiles',
    ['Name', 'Phone', 'URL'],
    [
      ['Ann Lee', '1', 'linkedin.com/in/ann'],
      ['Bo Moe', '2', 'linkedin.com/in/bo'],
    ],
    { people: true, companies: false },
  ],
  ['one company', ['Company'], [['Harlow']], null],
  [
    'names alone',
    ['Name', 'Colour'],
    [
      ['a', 'b'],
      ['c', 'd'],
    ],
    null,
  ],
  ['nothing', ['Company'], [], null],
])('%s', (_, headers, rows, shape) => {
  if (shape) expect(_listShape({ headers, rows })).toMatchObject(shape);
  else expect(_listShape({ headers, rows })).toBeNull();
});

test.each([
  ['Account name', 'companyName', false],
  ['Web site', 'companyUrl', false],
  ['Annual Revenue ($M)', 'x_annualRevenueM', true],
  ['($) ', '', true],
])('a column %s goes to %s', (header, key, custom) => expect(_accKeyFor(header)).toEqual({ key, custom }));
