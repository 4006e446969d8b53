import { expect, test } from 'vitest';
import { linksIn } from './links-in.ts';

test.each([
  ['Das Angebot (siehe https://harlow.example/angebot.pdf), bitte', 'https://harlow.example/angebot.pdf'],
  ['(https://w.example/Pier_(harbor)).', 'https://w.example/Pier_(harbor)'],
  ['„https://harlow.example/a“ und »https://harlow.example/b«', 'https://harlow.example/a https://harlow.example/b'],
  ['Mehr auf www.harlow.example/preise! Oder www. allein', 'https://www.harlow.example/preise'],
  ['请看https://harlow.example/a，谢谢。', 'https://harlow.example/a'],
  ['Have you seen https://harlow.example/a?b=1&c=2?', 'https://harlow.example/a?b=1&c=2'],
])('%s', (text, addresses) => {
  const pieces = linksIn(text);
  expect(pieces.flatMap(({ address }) => address ?? []).join(' ')).toBe(addresses);
  expect(pieces.map((piece) => piece.text).join('')).toBe(text);
});
