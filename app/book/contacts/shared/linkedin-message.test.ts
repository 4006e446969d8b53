import { expect, test } from 'vitest';
import { _zvLiFill, _zvLiKnown, _zvLiVals } from './linkedin-message.ts';

const greeting = 'Hi {first}[ at {company}], hello';
test.each([
  [greeting, { first: 'Ann' }, 'Hi Ann, hello'],
  [greeting, { first: 'Ann', company: ' Sea ' }, 'Hi Ann at Sea, hello'],
  ['Hi[ at {company|your firm}] {title|}!', { company: '  ' }, 'Hi at your firm!'],
  ['one [two {x}] three [{x}].', {}, 'one three.'],
  ['[a [b {x}] c] {constructor}', { x: '1' }, '[a b 1 c]'],
  ['Hello[ from {company}]. At {company}, or {company}...', { company: 'Sea Inc.' }, 'Hello from Sea Inc. At Sea Inc., or Sea Inc....'],
  ['{first}', { first: '$& {last}', last: 'no' }, '$& {last}'],
])('%s with %o', (template, values, text) => {
  expect(_zvLiFill(template, values)).toBe(text);
});

test('the values of a record come from whichever fields it has', () => {
  expect(['Lee, Ann', 'Dr. Lee'].map((name) => _zvLiVals({ name }).first)).toEqual(['Ann', 'Dr. Lee']);
  const typed = ['Dr. Jürgen', 'JÜRGEN', 'Jürgen (Jogi)'].map(
    (firstName) => _zvLiVals({ firstName, lastName: firstName.toUpperCase() }).first,
  );
  expect(typed).toEqual(['Jürgen', 'Jürgen', 'Jürgen']);
  expect(_zvLiVals({ name: 'Ann Lee', companyName: 'Sea', title: 'COO' })).toEqual({
    first: 'Ann',
    last: '',
    name: 'Ann Lee',
    company: 'Sea',
    title: 'COO',
  });
});

test.each([
  [' https://www.LinkedIn.com/ company/ sea ', true],
  ['linkedin.com/in/ann-lee?trk=x', true],
  ['https://www.linkedin.com/search/results/people/?keywords=ann', false],
  ['linkedin.com/company/sea?keywords=x', false],
  ['linkedin.com/in/', false],
  ['linkedin.com', false],
  ['sea.example/company/x', false],
  [undefined, false],
])('%s is a page of LinkedIn: %s', (url, known) => {
  expect(_zvLiKnown(url)).toBe(known);
});
