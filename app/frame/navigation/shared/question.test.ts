import { expect, test } from 'vitest';
import { askedAbout } from './question.ts';

test.each([
  ['When did we last visit Marsvik Seafood?', ['visit Marsvik Seafood', 'Marsvik Seafood']],
  ['what did Ann Lee of Harlow say about the cold room', ['Ann Lee Harlow cold room', 'Ann Lee', 'Harlow']],
  ['who is at marsvik', ['marsvik']],
  ['Marsvik’s contract?', []],
  ['How We Roll', ['Roll']],
  ['Harlow Marine Supply', []],
  ['what is it?', []],
])('%s asks about %j', (typed, about) => expect(askedAbout(typed)).toEqual(about));
