import { expect, test } from 'vitest';
import { prospectRows } from './prospect-rows.ts';

test('a place in a sheet of people is the company’s, unless its heading says otherwise', () => {
  const sheet = (headers: string[], row: string[]): object => prospectRows({ headers, rows: [row] })[0] ?? {};
  expect(sheet(['Name', 'Email', 'City', 'State'], ['Ann', 'a@b.example', 'Boise', 'ID'])).toMatchObject({ city: 'Boise', state: 'ID' });
  expect(sheet(['E-mail', 'Location', 'Contact City'], ['a@b.example', 'Austin, TX 78701', 'Reno'])).toEqual({
    email: 'a@b.example',
    city: 'Austin',
    state: 'TX',
    personCity: 'Reno',
  });
  expect(sheet(['Name', 'City'], ['Ann', 'Boise'])).toEqual({});
});

test('the column of addresses is found by what it holds, also in a list without headings', () => {
  expect(
    prospectRows({
      headers: ['Name', 'Reach at'],
      rows: [
        ['Ann Lee', 'ann@b.example'],
        ['Bo', ''],
      ],
    }),
  ).toMatchObject([{ name: 'Ann Lee', email: 'ann@b.example' }, { name: 'Bo' }]);
  expect(prospectRows({ headers: ['ann@b.example'], rows: [['bo@b.example']] }).map(({ email }) => email)).toEqual([
    'ann@b.example',
    'bo@b.example',
  ]);
  const row = ['Ann Lee', 'Lark', 'ann@b.example'];
  expect([prospectRows({ headers: [], rows: [row] }), prospectRows({ headers: row, rows: [] })]).toEqual(
    [1, 2].map(() => [{ name: 'Ann Lee', email: 'ann@b.example' }]),
  );
  // The name of a company looks like a person's.
  const firms = [
    ['Lark Homes', 'Ann Lee', 'ann@b.example'],
    ['Fir Works', 'Bo Ash', 'b.ash@fir.example'],
  ];
  expect(prospectRows({ headers: [], rows: firms }).map(({ name }) => name)).toEqual(['Ann Lee', 'Bo Ash']);
  expect(prospectRows({ headers: [], rows: [['Lark Homes', 'info@lark.example']] })).toEqual([{ email: 'info@lark.example' }]);
  expect(prospectRows({ headers: ['Email Address', 'What is your name?'], rows: [['ann@b.example', 'Ann']] })).toMatchObject([
    { name: 'Ann' },
  ]);
  const asked = prospectRows({ headers: ['Name', 'Email', 'Sent to ann@b.example'], rows: [['Bo', 'bo@b.example', 'yes']] });
  expect(asked).toMatchObject([{ name: 'Bo', email: 'bo@b.example' }]);
  expect(prospectRows({ headers: ['Name', 'Shoe'], rows: [['Ann', '38']] })).toEqual([]);
});
