import { expect, test } from 'vitest';
import { idFields, listedNames, nameParts, pastedText, pasteFields, planParts } from '#zones/hub/shared/work-forms.ts';
import { caseCta, embedUrl, findToken, readBookingLink } from './links.ts';
import { _mdHtmlApp, withoutMarks } from './markdown.ts';

const [a, b] = ['a'.repeat(32), 'b'.repeat(32)];
const inBase64 = (text: string): string => btoa(String.fromCharCode(...new TextEncoder().encode(text)));

test.each([
  [`zone:${a}`, `/r/${b}/slug?r=${b}`, a],
  ['', `/r/${b}/slug?r=${a}`, b],
  ['', `/?r=${a}`, a],
  ['', `/?r=${a}0`, ''],
  ['', `/?r=${a.toUpperCase()}`, ''],
])('the token of %j at %s', (link, address, token) => {
  expect(findToken(link, new URL(address, 'https://zones.example'))).toBe(token);
});

test.each([
  ['https://youtu.be/abc_def-1', 'https://www.youtube.com/embed/abc_def-1'],
  ['https://youtu.be/abc_def-1?si=x1&t=200', 'https://www.youtube.com/embed/abc_def-1?start=200'],
  ['https://www.youtube.com/watch?v=abcdefg&t=1h3m20s', 'https://www.youtube.com/embed/abcdefg?start=3800'],
  ['https://www.youtube.com/watch?t=4&v=abcdefg', ''],
  ['https://evil.example/?https://vimeo.com/1', ''],
  ['https://vimeo.com/12345/ab12cd34ef?share=copy', 'https://player.vimeo.com/video/12345?h=ab12cd34ef'],
  ['https://www.loom.com/share/a1b2?x', 'https://www.loom.com/embed/a1b2'],
  ['https://video.tv.adobe.com/v/77', 'https://video.tv.adobe.com/v/77/?quality=12&learn=on'],
  ['https://video.tv.adobe.com/v/77/?t=3', 'https://video.tv.adobe.com/v/77/?t=3'],
])('the player of %s', (address, player) => {
  expect(embedUrl(address)).toBe(player);
});

test('an example’s link is labelled by where it leads, unless its row says', () => {
  const rows = [{ url: 'https://a.example/en/' }, { url: 'https://a.example/story' }, { url: 'https://a.example', cta: 'STORY' }];
  expect(rows.map(caseCta)).toEqual(['Visit site →', 'Read the full story →', 'Read the full story →']);
});

test('a booking link needs an address, and may name somebody in any script', () => {
  const link = (given: object): string => inBase64(JSON.stringify(given)).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');
  expect(readBookingLink(link({ em: 'Yu@A.example', nm: '山田 優?>' }))).toMatchObject({ em: 'yu@a.example', nm: '山田 優?>', s: '' });
  expect([link({ em: '@a.example' }), link({}), '%%'].map(readBookingLink)).toEqual([undefined, undefined, undefined]);
});

test.each([
  ['- a\n    - b\n1. c', '<ul><li>a<ul><li>b</li></ul></li></ul><ol><li>c</li></ol>'],
  ['## T\none\n*two*\n> q\n---', '<h4>T</h4><p>one<br><em>two</em></p><blockquote>q</blockquote><hr>'],
  ['[x](javascript:alert(1)) `<b>`', '<p>[x](javascript:alert(1)) <code>&lt;b&gt;</code></p>'],
  ['- a\n- b\n      - c\n3. d', '<ul><li>a</li><li>b<ul><li>c</li></ul></li></ul><ol start="3"><li>d</li></ol>'],
  ['  - a\n  - b\n    - c\n- d', '<ul><li>a</li><li>b<ul><li>c</li></ul></li><li>d</li></ul>'],
  ['24. Dezember: Montage\n2. Maintenance', '<p>24. Dezember: Montage</p><ol start="2"><li>Maintenance</li></ol>'],
  ['12. 5. 2027 Start\n19. 5. Ende\n1. 10. Mai: Test', '<p>12. 5. 2027 Start<br>19. 5. Ende</p><ol><li>10. Mai: Test</li></ol>'],
  ['Rooms of 3 * 4 m and 5 * 6 m (*net*)', '<p>Rooms of 3 * 4 m and 5 * 6 m (<em>net</em>)</p>'],
  [
    '***a*** **b *c* d** *e **f** g* **h** *i* **j**',
    '<p><strong><em>a</em></strong> <strong>b <em>c</em> d</strong> <em>e <strong>f</strong> g</em> <strong>h</strong> <em>i</em> <strong>j</strong></p>',
  ],
  [
    '[a](www.a.example/b_(c).pdf) [d](d@e.example) [f](see.) (g)',
    '<p><a href="https://www.a.example/b_(c).pdf" target="_blank" rel="noopener noreferrer">a</a> <a href="mailto:d@e.example" target="_blank" rel="noopener noreferrer">d</a> [f](see.) (g)</p>',
  ],
  ['1. a\n\n2. b\n- c\n3. d', '<ol><li>a</li></ol><ol start="2"><li>b</li></ol><ul><li>c</li></ul><ol start="3"><li>d</li></ol>'],
  ['#### a\n2*3*4', '<p>#### a<br>2*3*4</p>'],
  [
    'at https://a.example/?b&c\nhttps://d.example',
    '<p>at <a href="https://a.example/?b&amp;c" target="_blank" rel="noopener noreferrer">https://a.example/?b&amp;c</a><br>https://d.example</p>',
  ],
  [
    'Read https://a.example/x_(y)?a&, then https://b.example/z).',
    '<p>Read <a href="https://a.example/x_(y)?a&amp;" target="_blank" rel="noopener noreferrer">https://a.example/x_(y)?a&amp;</a>, then <a href="https://b.example/z" target="_blank" rel="noopener noreferrer">https://b.example/z</a>).</p>',
  ],
  ['[https://a.example](https://b.example/"x) [x](#"\')', "<p>[https://a.example](https://b.example/&quot;x) [x](#&quot;')</p>"],
  ['[x](#a" https://b/onclick=c)', '<p><a class="zjump" href="#" data-zjump="a https://b/onclick=c" onclick="return zGo(this)">x</a></p>'],
])('the formatting of %j', (text, written) => {
  expect(_mdHtmlApp(text)).toBe(`<div class="md">${written}</div>`);
});

test('what is too long for a field arrives whole through a service that trims and cuts', () => {
  const kept = (fields: Record<string, string>): Record<string, string> =>
    Object.fromEntries(
      Object.entries(fields)
        .slice(0, 24)
        .map(([name, value]) => [name, value.trim().slice(0, 1000).toWellFormed()]),
    );
  const text = 'a 🐟 \n '.repeat(2000);
  const names = Array.from({ length: 500 }, (_, at) => `The account with the rather long name and number ${at}`);
  const ids = Array.from({ length: 400 }, (_, at) => `Comp-${String(at).padStart(36, '0')}`);
  expect(pastedText(kept(pasteFields(text)))).toBe(text);
  expect(nameParts(names).map(kept).flatMap(listedNames)).toEqual(names);
  expect(
    Object.values(kept(idFields(ids)))
      .join()
      .split(','),
  ).toEqual(ids);
  const plan = planParts(text).flatMap((fields) => Object.values(kept(fields)).slice(1));
  expect(plan.join('')).toBe(inBase64(text));
});

test('a text that leaves the page for a mail or a sheet bears none of its marks', () => {
  const text =
    '## Bauzeit\n- Rund *6 Wochen*, **nicht *mehr***, laut `Plan`\n2 * 3 Türen: [Preise](#Pricing), [Seite](https://quill.example/a_b)';
  expect(withoutMarks(text)).toBe(
    'Bauzeit\n- Rund 6 Wochen, nicht mehr, laut Plan\n2 * 3 Türen: Preise, Seite (https://quill.example/a_b)',
  );
});
