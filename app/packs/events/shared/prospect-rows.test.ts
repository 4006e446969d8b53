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
