import { expect, test } from 'vitest';
import { _personNameStrip } from './person-name.ts';
import { _contactDupScore, _ctNameKey, areOthers, keysToAsk, keysToKeep, type Person } from './same-person.ts';

const person = (name: string, email = ''): Person => ({ firstName: name.split('_')[0] ?? '', lastName: name.split('_')[1] ?? '', email });

test.each([
  ['Bob_Varn', 'Robert_Varn', 0.97],
  ['Kat_Varn', 'Katherine_Varn', 0.97],
  ['Bob_Varn', 'Dr. Robert (Bob)_Varn', 0.97],
  ['Tavo_Orlick', 'Tavonder_Orlick', 0.93],
  ['Tavo_Orlick', 'Tavonder_Orlyck', 0.9],
  ['Zelmar_Varn', 'Zelmor_Varn', 0.92],
  ['Zelmar_Varn', 'elmar_Varn', 0.92],
  ['Zelmar_Orlick', 'Zelmar_Rorlick', 0.9],
  ['Ilsa_Varn', 'Ilsa_Varn, PhD', 0.99],
  ['Ilsa_Varn', 'Ilsa_Varn (she/her)', 0.99],
  ['Ilsa_O’Neil', 'ilsa_ONEIL Jr.', 0.99],
  ['José_García', 'Jose_Garcia', 0.99],
  ['Анна_Иванова', 'анна_Иванова', 0.99],
  ['Zoë_Lund', 'Zo_Lund', 0],
  ['지은_김', '지운_김', 0],
  ['健二_佐藤', '佐藤健二_', 0.99],
  ['佐藤_', '佐藤_', 0],
  ['Ilsa_Lee', 'Ilsa_Lea', 0],
  ['Ilsa_Varn', 'Otto_Varn', 0],
  ['Ilsa_', 'Ilsa_', 0],
])('%s and %s score %d', (a, b, score) => {
  expect(_contactDupScore(person(a), person(b))).toBe(score);
  expect(_contactDupScore(person(b), person(a))).toBe(score);
  if (score)
    for (const [kept, asked] of [
      [a, b],
      [b, a],
    ])
      expect(keysToAsk(person(asked!)).some((key) => keysToKeep(person(kept!)).includes(key))).toBe(true);
});

test('one address is one person, whatever the names', () => {
  expect(_contactDupScore(person('Ilsa_Varn', ' I@varn.io'), person('Otto_Lee', 'i@VARN.io'))).toBe(0.98);
});

test('no two people who match are kept apart by their keys', () => {
  const firsts = ['john', 'jon', 'johnn', 'ohn', 'jack', 'jonathan', 'katharine', 'catharine', 'kat', 'jo', 'marta', 'amarta'];
  const lasts = ['smith', 'smyth', 'smit', 'mith', 'smiths', 'asmith', 'lee', 'lees', 'leess', 'oss'];
  const people = firsts.flatMap((first) => lasts.map((last) => person(`${first}_${last}`)));
  const missed = people.flatMap((a) => {
    const asked = new Set(keysToAsk(a));
    return people.filter((b) => _contactDupScore(a, b) > 0 && !keysToKeep(b).some((key) => asked.has(key))).map((b) => [a, b]);
  });
  expect(missed).toEqual([]);
});

test.each([
  ['(3) Ilsa Varn (Guest) 🎉', 'Ilsa Varn'],
  ['Varn, PhD', 'Varn'],
  ['Ilsa Varn, RN, MBA', 'Ilsa Varn'],
  ['Ilsa Varn Jr.', 'Ilsa Varn'],
  ['Varn, Ilsa', 'Varn, Ilsa'],
  ['Sr Varn', 'Sr Varn'],
  ['Ilsa Jr', 'Ilsa Jr'],
])('%s is %s', (given, name) => expect(_personNameStrip(given)).toBe(name));

test('a familiar form and its full name have one key', () => {
  expect(_ctNameKey('Bob', 'Varn Jr.')).toBe(_ctNameKey(' robert', 'varn'));
  expect(_ctNameKey('Bob', '')).toBe('');
});

test.each([
  ['Bo Berg', true],
  ['Sue & Ada Lund', false],
  ['Lund, Dr. Ada', false],
  ['Lund', false],
  ['Ада Лунд', false],
  ['', false],
])('“%s” with the address of Ada Lund is somebody else: %s', (name, expected) =>
  expect(areOthers({ name }, { firstName: 'Ada', lastName: 'Lund' })).toBe(expected),
);
