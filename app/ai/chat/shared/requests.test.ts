import { expect, test } from 'vitest';
import { mdToHtml } from '#ai/models/shared/markdown.ts';
import { _dashNameInText, _nlQueryLookup, mentionQuery, newContactIn, phrasesIn } from './requests.ts';

test.each([
  ['Harlow Foods', true],
  ["Zoë O'Brien-Müller", true],
  ['show contacts in Texas', true],
  ['find the four word name', true],
  ['Harlow', false],
  ['add Dana', false],
  ['tell me more', false],
  ['How many contacts per state?', false],
  ['show companies without contacts', false],
  ['find contacts at Harlow and mark all as customers', false],
  ['cold storage buyers nearby', false],
])('"%s" is looked up first: %s', (text, isLookup) => expect(_nlQueryLookup(text)).toBe(isLookup));

test.each([
  ['add contact Dana Lee at Harlow.', { first: 'Dana', last: 'Lee', email: '', atCo: 'Harlow' }],
  [
    'Add a contact Pat de Vries <pat@at.example> at Eat at Joe',
    { first: 'Pat', last: 'de Vries', email: 'pat@at.example', atCo: 'Eat at Joe' },
  ],
  ['add contact dana@harlow.example', { first: '', last: '', email: 'dana@harlow.example', atCo: '' }],
  ['add Dana at Harlow', undefined],
  ['add contacts at Harlow', undefined],
  ['add contact details for Dana', undefined],
  [
    'add contact Dana Lee, dana@harlow.example, at Harlow, Inc.',
    { first: 'Dana', last: 'Lee', email: 'dana@harlow.example', atCo: 'Harlow, Inc' },
  ],
  ['add contact named "Dana Lee" @ Harlow Foods, please', { first: 'Dana', last: 'Lee', email: '', atCo: 'Harlow Foods' }],
  ['add contact Lee, Dana <dana@harlow.example> at Harlow', { first: 'Dana', last: 'Lee', email: 'dana@harlow.example', atCo: 'Harlow' }],
  [
    'add contact Dr. Dana Lee, PhD, MBA dana@harlow.example at Harlow',
    { first: 'Dr. Dana', last: 'Lee, PhD, MBA', email: 'dana@harlow.example', atCo: 'Harlow' },
  ],
  ['add contact Dana Lee at Harlow and remind me Friday', undefined],
  ['add contact Dana Lee at Harlow, 415-555-0134', undefined],
  ['add contact Dana Lee 415-555-0134', undefined],
  ['add contact Dana Lee, CFO at Harlow', undefined],
  ['add contact Dana Lee (CFO) at Harlow', undefined],
  ['add contact Dana Lee at Harlow as their CFO', undefined],
])('the contact in "%s"', (text, person) => expect(newContactIn(text)).toEqual(person));

test.each([
  ['Bellfield Holdings', 'any news of bellfield?', true],
  ['Smith & Sons (UK) Ltd', 'call Smith & Sons', true],
  ['Société Générale', 'Lunch with Societe Generale', true],
  ['Muller', 'call Müller', true],
  ['Huber & Co. KG', 'any news of Huber?', true],
  ['Orrin & Vale Chocolate', 'what does Orrin and Vale owe us', true],
  ['Bellfield Holdings', 'the Bellfielder', false],
  ['Partners Group', 'our partners', false],
  ['ABB', 'ABB', false],
])('%s is named in "%s": %s', (name, text, isNamed) => expect(_dashNameInText(name, text)).toBe(isNamed));

test('names are the capitalised runs without the word that opens the sentence', () => {
  expect(phrasesIn('Is Harlow Foods late? What’s Bellfield’s plan?')).toEqual(['Harlow Foods', 'Bellfield']);
});

test('an at sign searches for at most three words and forty characters', () => {
  expect(['ask @a b c ', '@a b c d', `@${'x'.repeat(41)}`, 'me@harl', 'none'].map(mentionQuery)).toEqual(['a b c', '', '', 'harl', '']);
});

test('an answer can bring no markup, picture or script; a mail link shows its address once', () => {
  const page = mdToHtml('<img src=x> ![p](https://t.example/p.png) [x](javascript:alert(1)) [[Dana](mailto:d_a_l@harlow.example)]');
  expect(page).not.toMatch(/<img|href="javascript/);
  expect(page).toMatch(/ <a href="mailto:d_a_l@harlow.example"[^>]*>d_a_l@harlow.example<\/a><\/p>/);
});

test('the sources that an answer names can be followed', () => {
  expect(mdToHtml('Q3.pdf, from https://harlow.example/a_b_c.')).toMatch(
    /^<p>Q3.pdf, from <a href="https:\/\/harlow.example\/a_b_c"[^>]*>[^<]*<\/a>\.<\/p>$/,
  );
});

test('an answer that a model marked as Markdown shows as that, and code as code', () => {
  expect(mdToHtml('```markdown\n**Yes**\n```')).toBe('<p><strong>Yes</strong></p>');
  expect(mdToHtml('```sql\nselect 1\n```')).toContain('<code');
});
