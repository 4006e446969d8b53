import { expect, test } from 'vitest';
import { _inboxVisAtts } from './attachments.ts';
import { _cleanEmailAddr, _msgvIsRobot, _zvBareAddr, _zvCutMailto, _zvNameFlip, _zvPhoneFmt, _zvRicherName, writtenName } from './names.ts';

test.each([
  ['Ann Lee <Ann@Quill.example<mailto:ann@quill.example>>', 'ann@quill.example', 'Ann Lee'],
  ['Ann Lee [mailto:ann@quill.example]', 'ann@quill.example', 'Ann Lee'],
  ['"Lee, Ann" <ann@quill.example>', 'ann@quill.example', 'Lee, Ann'],
  ['"Boss <boss@quill.example>" <thief@evil.example>', 'thief@evil.example', 'Boss'],
  ['"boss@quill.example" <thief@evil.example>', 'thief@evil.example', ''],
  ["Sean O'Brien <sean.o'brien@quill.example>", "sean.o'brien@quill.example", "Sean O'Brien"],
  [`"'Ann O'Hara' via Sales" <sales@quill.example>`, 'sales@quill.example', "Ann O'Hara via Sales"],
  ['ann@quill.example.', 'ann@quill.example', ''],
  ['root@localhost', '', ''],
  [undefined, '', ''],
])('%s is %s, named “%s”', (token, address, name) => {
  expect([_zvBareAddr(token), writtenName(token)]).toEqual([address, name]);
});

test('what is no address stays as it reads, without a mailto copy', () => {
  expect(['@Quill.example', ' QUILL.example '].map(_cleanEmailAddr)).toEqual(['@quill.example', 'quill.example']);
  expect(['a@b.example<mailto:a@b.example>', 'Ann  Lee [MAILTO:a@b.example'].map(_zvCutMailto)).toEqual(['a@b.example', 'Ann Lee']);
  expect(['Lee, Ann', 'Ann Lee, Jr.', 'Lee, Ann, Sales'].map((name) => _zvNameFlip(name))).toEqual([
    'Ann Lee',
    'Ann Lee, Jr.',
    'Lee, Ann, Sales',
  ]);
  expect(_zvNameFlip('Ann Lee, Tarn Ice', 'ann@tarnice.example')).toBe('Ann Lee, Tarn Ice');
});

test.each([
  ['Ann', 'Ann Lee', 'Ann Lee'],
  ['Ann L', 'Ann Lee', 'Ann Lee'],
  ['Ann Lee', 'Ann', 'Ann Lee'],
  ['Ann Lee', 'Ann Carter', 'Ann Lee'],
  ['Ann', 'Annabel Lee', 'Ann'],
  ['Иван', 'Иван Петров', 'Иван Петров'],
])('of “%s” in a header and “%s” on record, “%s” shows', (header, known, shown) => expect(_zvRicherName(header, known)).toBe(shown));

test.each([
  ['555.333.4444 x12', '(555) 333-4444 ext. 12'],
  ['+1 555 333 4444', '(555) 333-4444'],
  ['+45 33 12 34 56', '+45 33 12 34 56'],
  ['06 12 34 56 78', '06 12 34 56 78'],
  ['12345 x9', '12345 x9'],
  ['+45 33 12 34 56, +45 20 12 34 56', '+45 33 12 34 56, +45 20 12 34 56'],
])('the phone %s prints as %s', (typed, printed) => expect(_zvPhoneFmt(typed)).toBe(printed));

test('a machine is told by its whole local part or its whole domain', () => {
  const robots = [
    'No-Reply@x.example',
    'bounce-77@x.example',
    'shop.noreply@x.example',
    'dana@docusign.net',
    'support@x.example',
    'noreply+7@x.example',
    'nicht-antworten@x.example',
  ];
  const people = ['botha@x.example', 'supporter@x.example', 'dana@sales.docusign.net'];
  expect([...robots, ...people].filter(_msgvIsRobot)).toEqual(robots);
});

test('the artwork of a signature is hidden, and a file that was cleared is not even counted', () => {
  const files = [
    { name: 'quote.pdf', size: 10 },
    { name: 'yard.jpg', size: 900_000 },
    { name: 'image0.jpeg', size: 900_000 },
    { name: 'catalogo.png', size: 900_000 },
    { name: 'image001.png', size: 900_000 },
    { name: 'Logo.png', size: 900_000 },
    { name: 'pasted', mime: 'image/png', size: 900_000, inline: true },
    { name: 'small.gif' },
    { name: 'old.pdf', cleared: true },
  ];
  expect(_inboxVisAtts(files)).toEqual({ shown: files.slice(0, 4), hidden: 4 });
});
