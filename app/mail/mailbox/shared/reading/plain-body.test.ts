import { expect, test } from 'vitest';
import { _cleanEmailText, _emailTextToParagraphs, _looksLikeRealHtml, _shortUrlLabel, readable, unwrapped } from './plain-body.ts';

test('an address in angle brackets is no tag', () => {
  const bodies = ['Emma <emma@a.example>', '<brian@a.example>', '<li.wei@a.example>', 'a<BR/>b', '<p class="x">', '<!DOCTYPE html>'];
  expect(bodies.map(_looksLikeRealHtml)).toEqual([false, false, false, true, true, true]);
});

test('a body that ran together gets its paragraphs back', () => {
  const paragraphs = (text: string): string[] =>
    _emailTextToParagraphs(text)
      .replace(/<p [^>]*>/g, '')
      .split('</p>')
      .filter(Boolean);
  expect(paragraphs('Hi Ann,  many thanks, <it> works.\tBest, Bo')).toEqual(['Hi Ann, many thanks, &lt;it&gt; works.', 'Best, Bo']);
  expect(paragraphs('Fine.\n\nOn Monday Elin wrote:\n> Hi Dana,\n> Let me know.')).toEqual([
    'Fine.',
    'On Monday Elin wrote:<br>&gt; Hi Dana,<br>&gt; Let me know.',
  ]);
  expect(paragraphs('Hi Ann,\nI said Hello to Bo.\nShip To: Oslo\nBest, Cy')).toEqual([
    'Hi Ann,<br>I said Hello to Bo.<br>Ship To: Oslo',
    'Best, Cy',
  ]);
  expect(_emailTextToParagraphs('')).toBe('');
});

test('a mail that has HTML reads without the stars of its bold words, and others as they were typed', () => {
  const text = '*Price:* 12 EUR, 5 * 3 * 2\n* gates\n* docks';
  expect([readable(text, true), readable(text, false)]).toEqual([text.replace('*Price:*', 'Price:'), text]);
});

test('a mail reads without what Outlook takes its pictures for, and its links without the gateway that wrapped them', () => {
  const picture = '[Ein Bild, das Logo enthält. Automatisch generierte Beschreibung]';
  const link = 'https://urldefense.com/v3/__https:/a.example/x__;!!abc!def$';
  expect(readable(`${picture}\nSee ${link} [draft]`, false)).toBe('See https://a.example/x [draft]');
});

test('lines that a mail program broke for their length run on, and those of the writer stay', () => {
  const letter = [
    'The gateway covers all four docks and both trucks, and the plan is enough. We would start in February, once the hall is ready and the electrician was there.',
    '',
    'See https://a.example/a-long-address-that-no-program-breaks-into-two-lines',
    'Until then:',
    '- 4 gates',
    '- 2 probes',
    'Which of the two comes first?',
    'And who brings them?',
  ];
  const wrapped = letter.map((line) => line.replace(/(.{1,76})(?:\s|$)/g, '$1\n').trimEnd()).join('\n');
  expect(wrapped).not.toBe(letter.join('\n'));
  expect(unwrapped(wrapped)).toBe(letter.join('\n'));
  const quoted = wrapped.replace(/^/gm, '> ');
  expect(unwrapped(quoted)).toBe(quoted);
});

const wrapped = 'https://eur01.safelinks.protection.outlook.com/?url=https%3A%2F%2Fa.example%2Fx&data=1';

test.each([
  ['See (https://a.example/x).', 'See ([https://a.example/x|a.example/x]).'],
  [`https://a.example/x<${wrapped}> now`, '[https://a.example/x|a.example/x] now'],
  ['Prices[https://a.example/p]', 'Prices [https://a.example/p|a.example/p]'],
  ['Bookinghttps://a.example/b', 'Booking [https://a.example/b|a.example/b]'],
  ['www.a.example, a.b/c and/or v1.22/x me@a.example/x', '[https://www.a.example|a.example], a.b/c and/or v1.22/x me@a.example/x'],
  ['https://t.example/c?u=https%3A%2F%2Fa.example%2Fx', '[https://t.example/c?u=https%3A%2F%2Fa.example%2Fx|a.example/x]'],
])('the links of %s', (text, wanted) => {
  expect(_cleanEmailText(text).replace(/<a href="([^"]*)"[^>]*>([^<]*)<\/a>/g, '[$1|$2]')).toBe(wanted);
});

test('a wrapper that hides a script leads to the wrapper', () => {
  expect(_cleanEmailText('https://x.safelinks.protection.outlook.com/?url=javascript%3Aalert(1)')).not.toContain('href="javascript');
});

test.each([
  ['https://www.a.example/docs/page?x=1', 'a.example/docs…'],
  ['https://a.example/?x=1', 'a.example/'],
  [`https://a.example/${'x'.repeat(40)}`, `a.example/${'x'.repeat(28)}…`],
])('the label of %s', (url, label) => expect(_shortUrlLabel(url)).toBe(label));
