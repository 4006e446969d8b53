import { expect, test } from 'vitest';
import { _autoCondPass, _autoCondTest, _autoDomainOk } from './conditions.ts';
import { _fieldSweepWords, transformed } from './field-changes.ts';

test.each([
  ['Gold ', undefined, 'gold', true],
  ['anything', 'contains', '', false],
  ['anything', 'ncontains', '', true],
  [[{ name: 'Ann' }, { label: 'Gold' }, ''], 'eq', 'ann, gold', true],
  ['2024-05-01', 'gt', '2024-04-30', true],
  ['2024-05', 'lt', '2024-11', true],
  ['$1,200', 'gt', '900', true],
  ['abc', 'gt', '5', false],
  ['abc', 'lte', '5', false],
  [0, 'nempty', '', true],
  ['x', 'matches', 'x', false],
])('%j %s %j is %s', (value, op, want, passes) => {
  expect(_autoCondTest(value, op, want)).toBe(passes);
});

test('conditions without a field are ignored, and fields are found in any case', () => {
  expect(_autoCondPass({}, { match: 'any', rules: [{ field: '', value: 'x' }] })).toBe(true);
  const rules = [
    { field: 'JOBTITLE', value: 'ceo' },
    { field: 'city', op: 'nonempty' },
  ];
  expect(['any', 'all'].map((match) => _autoCondPass({ jobTitle: 'CEO' }, { match, rules }))).toEqual([true, false]);
});

test.each([
  ['company', { companyUrl: 'https://WWW.Gmail.com/about' }, false],
  ['company', { url: 'marsvik.example/x' }, true],
  ['contact', { email: '@marsvik.example' }, false],
  ['lead', { email: 'ann@marsvik.example' }, true],
])('the domain of the %s %j is a business’s: %s', (type, rec, passes) => {
  expect(_autoDomainOk({ type, rec })).toBe(passes);
});

test.each([
  [{ transform: 'ensure_prefix', value: 'https://' }, 'a.example', 'https://a.example'],
  [{ transform: 'ensure_prefix', value: 'https://' }, '', ''],
  [{ transform: 'strip_suffix', value: ' inc' }, 'Acme Inc', 'Acme'],
  [{ transform: 'strip_suffix', value: '' }, 'Acme', 'Acme'],
  [{ transform: 'fill_if_empty', value: 'x' }, 'kept', 'kept'],
  [{ transform: 'replace', from: '.', to: '$&' }, 'a.b', 'a$&b'],
  [{ transform: 'ensure_prefix', value: 'https://' }, 'http://a.example', 'https://a.example'],
  [{ transform: 'strip_suffix', value: 'GmbH' }, 'Acme GmbH', 'Acme'],
  [{ transform: 'strip_prefix', value: 'Dr.' }, 'Dr. Ann', 'Ann'],
  [{ transform: 'replace', from: 'GmbH', to: '' }, 'Acme GmbH', 'Acme'],
  [{ transform: 'template', value: '{name:state} / {missing}' }, 'or', 'Oregon'],
  [{ transform: 'template', value: '{missing}, {name} ({missing}), {missing}, EU' }, 'Köln', 'Köln, EU'],
  [{ transform: 'template', value: '{missing}, {none}' }, 'kept', 'kept'],
])('%j makes of %j the value %j', (action, name, wanted) => {
  expect(transformed({ type: 'set_field', field: 'name', ...action }, { name })).toBe(wanted);
});

test('a batch is told by its fields and its first changes', () => {
  expect(_fieldSweepWords([{ et: 'contact', id: '1', field: 'jobTitle', to: 'CEO', name: 'Pat' }])).toBe(
    '1 × Job title — e.g. Pat: (empty) → CEO',
  );
  expect(_fieldSweepWords([])).toBe('');
});
