import { expect, test } from 'vitest';
import { once } from './sms-once.ts';

test('the same words from the same side within two minutes of the last kept text are one text', () => {
  const rows = [
    { id: 'first', at: 0, text: 'See you' },
    { id: 'mine', at: 1000, text: 'See you', fromMe: true },
    { id: 'again', at: 90_000, text: ' see  YOU' },
    { id: 'later', at: 150_000, text: 'See you' },
    null,
    { id: 'picture', at: 150_000 },
    { id: 'another', at: 150_000 },
    { id: 'undated', text: 'See you' },
  ];
  expect(once(rows).map(({ id }) => id)).toEqual(['first', 'mine', 'later', 'picture', 'another', 'undated']);
});
