import { expect, test } from 'vitest';
import { answerList, answerObject, withoutThoughts } from './answer-object.ts';

test.each([
  ['Sure! Here is the JSON:\n```json\n{"a": [1, 2]}\n```\nLet me know {if} that helps.', { a: [1, 2] }],
  ['I left out {unknown} fields.\n{"a": "x"}', { a: 'x' }],
  ['{\n  "a": "Hi Ann,\n\nthank you.", // short\n  "b": ["x", "y",],\n}', { a: 'Hi Ann,\n\nthank you.', b: ['x', 'y'] }],
  ['{"a": "see https://lark.example/{id}"}', { a: 'see https://lark.example/{id}' }],
  [
    '{"phone": "N/A", "city": "Not specified on the website", "zip": "Information not publicly available", "name": "Unknown Pleasures"}',
    { phone: '', city: '', zip: '', name: 'Unknown Pleasures' },
  ],
  [
    '{"email": "[ann@lark.example](mailto:ann@lark.example)", "url": "[Lark](https://lark.example)", "facts": ["[Lark](https://lark.example)"]}',
    { email: 'ann@lark.example', url: 'https://lark.example', facts: ['[Lark](https://lark.example)'] },
  ],
  ['```json\n[{"a": 1}]\n```', { a: 1 }],
  ['A list was asked for: [{"name": "Ann"}, {"name": "Ben"}]', null],
  ['{"a": None, "b": 48,000, "c": "None, 1,000"}', { a: null, b: 48_000, c: 'None, 1,000' }],
  ['{"lastName": "None", "email": "none", "competition": "None"}', { lastName: '', email: '', competition: 'None' }],
  ['{"a": "breaks o', null],
  ['{"a": "x", "b": [{"who": "Ann"}, {"who": "Be', null],
  ['{"a": "a 19" rack", "b": [{"who": "Ann"}]}', null],
  ['I can’t help with that.', null],
])('the object in %j', (text, found) => expect(answerObject(text)).toEqual(found));

test('the list in an answer', () => {
  expect(answerList('As you asked [see above]:\n[{"name": "Ann"}]')).toEqual([{ name: 'Ann' }]);
  expect(answerList('{"people": [{"name": "Ann"}]}')).toEqual([{ name: 'Ann' }]);
  expect(answerList('Nobody [that I know of].')).toBeNull();
  expect(answerList('[{"name": "Ann", "tags": ["x"]}, {"name": "B')).toBeNull();
});

test('what a model thinks aloud is no part of its answer', () => {
  expect(withoutThoughts('<think>\nThey haggle. {"a": 1}\n</think>\n\nHi Ann,')).toBe('Hi Ann,');
  expect(withoutThoughts('They haggle.\n</think>\nHi Ann,')).toBe('Hi Ann,');
  expect(withoutThoughts('<think>They hag')).toBe('');
  expect(withoutThoughts('Hi Ann, I think so.')).toBe('Hi Ann, I think so.');
});
