import { expect, test } from 'vitest';
import { zone } from '../base/state.ts';
import { threadsShown } from './questions.ts';

test('a question is one thread however a phone or a computer writes it, and keeps the answers given under each of its ids', () => {
  const at = '2026-11-20T10:00:00.000Z';
  zone.PAYLOAD = { qa: [{ q: 'What’s the price?', a: 'See the quote.' }] };
  zone.QLIST = [{ id: at, at, text: "what's the price", name: 'Jan' }];
  zone.QANS = [
    { at, qid: at, text: 'It was 5 € last year.', name: 'Dora' },
    { at, qid: 'seed:what’s the price', text: 'Thank you!', name: 'Jan' },
  ];
  expect(threadsShown()).toMatchObject([
    { id: at, q: 'What’s the price?', answers: [{ text: 'See the quote.' }, { name: 'Dora' }, { text: 'Thank you!' }] },
  ]);
});
