import { expect, test } from 'vitest';
import type { Hit } from './memory.ts';
import { chunkText, fieldsText } from './passages.ts';
import { buildAskContext, forPrompt, scrubName } from './prompts.ts';

const hit = (more: Partial<Hit>): Hit => ({
  kind: 'note',
  refId: '1',
  title: '',
  date: '',
  company: '',
  companyId: '',
  text: 'Text',
  score: 1,
  ...more,
});

test('passages end at a paragraph, a sentence or a word, and overlap', () => {
  const [a, b] = ['a'.repeat(150), 'b'.repeat(150)];
  expect([chunkText(' \r\n'), chunkText(a, 100)]).toEqual([[], [a]]);
  for (const gap of ['\n\n', '. ', ' ']) expect(chunkText(a + gap + b, 200, 10)).toEqual([(a + gap).trim(), (a + gap).slice(-10) + b]);
  expect(chunkText(`Hi. ${a} ${b}`, 200, 10)[0]).toBe(`Hi. ${a}`);
  // Half an emoji is no text, and some servers refuse it.
  expect(chunkText(`a${'😀'.repeat(300)}`, 200, 11).every((passage) => passage.isWellFormed())).toBe(true);
});

test('a record’s words are labelled, and its bookkeeping is left out', () => {
  expect(
    fieldsText({ id: 'co-1', ownerId: 'u-12', jobTitle: 'Buyer', cc: 'no', chat: 'Often', pain_points: ['Cost', { name: 'Ice' }, ''] }),
  ).toBe('chat: Often\njob Title: Buyer\npain points: Cost; Ice');
  const [date, meetingEnd] = ['2027-01-12T16:30:00.000Z', '2027-01-12T17:00:00.000Z'];
  expect(
    fieldsText({ subject: 'Training', date, meetingEnd, entityType: 'company', heldVia: 'user', icsOrganizer: 'dana@x.example' }),
  ).toBe('subject: Training');
});

test.each([
  [
    'Harbor Cold Storage, Harbor, HCS_deck, harbors',
    'Harbor Cold Storage',
    '',
    'another account, another account, another account_deck, harbors',
  ],
  ['See harbor.example', 'Harbor Foods', 'https://www.harbor.example/x', 'See another account.example'],
  ['Global reach', 'Global Fish', '', 'Global reach'],
  ['Global Fish pays', 'Global Fish, Inc.', '', 'another account pays'],
  ['O’Brien sent it to IT', "O'Brien Inland Traders", '', 'another account sent it to IT'],
  ['We sent it to IT', 'Industrial Technology', '', 'We sent it to another account'],
  ['See harbor.example', '', 'harbor.example', 'See harbor.example'],
])('%s is scrubbed', (text, company, domain, scrubbed) => expect(scrubName(text, company, domain)).toBe(scrubbed));

test('a prompt numbers across its sections, and names no other customer when asked', () => {
  const recalled = {
    thisAccount: [hit({ title: 'Call' })],
    similar: [hit({ company: 'Varden', title: 'Varden deal', text: 'Varden paid' })],
  };
  expect(forPrompt(recalled, { scrub: true })).toBe(
    'FROM THIS ACCOUNT’S HISTORY:\n[1] undated · note\n    Call: Text\nFROM SIMILAR ACCOUNTS (another customer’s -- never name, quote or hint at them):\n[2] undated · note\n    another account paid',
  );
  expect(forPrompt(recalled)).toContain('[2] undated · note · Varden\n');
});

test('a context ends with a cut hit, or before one that has no room', () => {
  const hits = (chars: number) => Array.from({ length: 4 }, () => hit({ text: 'x'.repeat(chars) }));
  expect([buildAskContext(hits(5000)), buildAskContext(hits(850), 500)].map(({ cited, chars }) => [cited.length, chars])).toEqual([
    [3, 12_000],
    [1, 861],
  ]);
});
