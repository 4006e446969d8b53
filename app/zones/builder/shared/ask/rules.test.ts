import { expect, test } from 'vitest';
import { cleanLines, cleanMore, needsOf } from '../highlights.ts';
import { plan, ticked } from '../launch.ts';
import { allowed, chosen, chunks, RES_ALL, RES_PIECE } from './rules.ts';

const zone = { entityType: 'company', entityId: 'Comp-1' };
test.for<[string, object, boolean]>([
  ['a resource of the organization', { entityType: 'org_resource', entityId: 'org' }, true],
  ['the account’s own file', { entityType: 'company', entityId: 'Comp-1' }, true],
  ['an older file of the account', { companyId: 'Comp-1' }, true],
  ['another account’s file', { entityType: 'company', entityId: 'Comp-2' }, false],
  ['a person’s file', { entityType: 'contact', entityId: 'Cont-1', companyId: 'Comp-1' }, false],
  ['a deal’s file', { entityType: 'opportunity', entityId: 'Opp-1', companyId: 'Comp-1' }, false],
  ['a mail by its type', { ...zone, mimeType: 'Message/RFC822' }, false],
  ['a mail by its name', { ...zone, filename: 'Re price.EML' }, false],
])('a zone answers from %s: %s', ([, document, expected]) => {
  expect(allowed({ id: 'Doc-1', ...document }, zone)).toBe(expected);
});

test('a text is cut at sentences, else at words, else anywhere, and nothing of it is lost', () => {
  const solid = 'x'.repeat(3 * RES_PIECE);
  expect(chunks('a.pdf', solid).map(({ x }) => x.length)).toEqual([RES_PIECE + 1, RES_PIECE + 1, RES_PIECE - 2]);
  const sentence = `${'word '.repeat(150)}end. `;
  const pieces = chunks('The_deck.pdf', `Too short\n\n${sentence.repeat(4)}`);
  expect(pieces.every(({ t, x }) => t === 'The deck' && x.length <= RES_PIECE + 1 && x.endsWith('end.'))).toBe(true);
  expect(pieces.map(({ x }) => x).join(' ')).toBe(sentence.repeat(4).trim());
});

test('a document that finds no room leaves it to a smaller one after it', () => {
  const of = (id: string, length: number) => ({ id, pieces: [{ t: id, x: 'x'.repeat(length) }] });
  expect(chosen([of('a', 10), of('b', RES_ALL), of('c', 20), { id: 'd', pieces: [] }]).ids).toEqual(['a', 'c']);
});

test('a banner’s lines are cleaned, and cite only what was read', () => {
  const line = 'It keeps the cold.';
  const given = [
    { title: 'Always cold!..', line, source: 'datasheet', more: '- Three sensors each\n2) three sensors EACH\nshort' },
    { title: 'ALWAYS COLD', line },
    { title: 'Brief', line: 'Eleven char' },
    { title: 'Own words', line, source: 'Hearsay', on: false },
    null,
  ];
  expect(cleanLines(given, ['Datasheet'])).toEqual([
    { title: 'Always cold', line, source: 'datasheet', on: true, more: ['Three sensors each'] },
    { title: 'Own words', line, source: '', on: false, more: [] },
  ]);
  const [long] = cleanLines([{ title: 'No more failures, for each room reports itself before it gets warm', line }]);
  expect(long?.title).toBe('No more failures, for each room reports itself before it …');
  expect(cleanMore([{ text: 'As an AI, I can not say' }, { point: '10. Ten years of warranty' }])).toEqual(['Ten years of warranty']);
  expect(cleanMore('Keeps confidential files safe\nConfidential: 30% margin\nWorks as an AI assistant')).toEqual([
    'Keeps confidential files safe',
    'Works as an AI assistant',
  ]);
  const brief = { whatTheyDo: ['Freeze fish [call]'], priorities: ['Lose less'], deals: [{ priorities: ['A second line'] }] };
  expect(needsOf(brief)).toBe('What they do:\n- Freeze fish\n\nWhat they are trying to do:\n- A second line\n- Lose less');
});

test('the walk publishes a new zone before its extras, and ticks who was ticked at the last publish', () => {
  const wishes = { ask: false, highlights: false, askOff: false, exists: true };
  expect(plan(wishes)).toEqual(['publish', 'send']);
  for (const off of [{ askOff: true }, { highlightsOff: true }]) expect(plan({ ...wishes, ...off })).toEqual(['extras', 'publish', 'send']);
  expect(plan({ ...wishes, highlights: true, exists: false })).toEqual(['publish', 'extras', 'publish', 'send']);
  const people = ['a@x.example', 'B@x.example', ''].map((email, at) => ({ id: `c${at}`, name: 'N', jobTitle: '', email }));
  const on = (content?: Parameters<typeof ticked>[1]): boolean[] => ticked(people, content).map((one) => one.on);
  expect(on()).toEqual([true, true, false]);
  // Who has left the account gets no link to it unasked.
  expect(ticked([{ ...people[0]!, left: true }])).toMatchObject([{ on: false, left: true }]);
  expect(on({ contacts: [{ email: 'b@X.example' }] })).toEqual([false, true, false]);
  expect(on({ contactIds: ['c2'], contacts: [{ email: 'b@x.example' }] })).toEqual([false, false, true]);
});
