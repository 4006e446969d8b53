import { expect, test } from 'vitest';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstNameOf, greetedAs, namesInLetter } from '../shared/called-name.ts';
import { _normPersonParts, splitName } from '../shared/person-name.ts';
import { _canonicalizeContact, dropDeadStatus, keepOneName } from './canonical.ts';

test('a person’s name is first name and last name, whatever wrote it', () => {
  const cases: [first: string, last: string, first: string, last: string][] = [
    ['Lee,', 'Ann', 'Ann', 'Lee'],
    ['Lee, Ann', '', 'Ann', 'Lee'],
    ['Van Dyke, Mary Ann', '', 'Mary Ann', 'Van Dyke'],
    ['Lee\\', 'Ann', 'Ann', 'Lee'],
    ['Lee\\Ann\\B.', '', 'Ann B.', 'Lee'],
    ['Lee, Jr.', '', 'Lee, Jr.', ''],
    ['Lee, Ph.D.', '', 'Lee, Ph.D.', ''],
    ['Harlow and Sons, Bristol', '', 'Harlow and Sons, Bristol', ''],
    [' Ann, ', ' ,Lee', ',Lee'.slice(1), 'Ann'],
    ['', '', '', ''],
  ];
  for (const [first, last, ...expected] of cases) {
    const parts = _normPersonParts(first, last);
    expect([parts.first, parts.last], `${first}|${last}`).toEqual(expected);
  }
});

test.each([
  ['Dana Castell', 'Dana', 'Castell'],
  ['Ødegård, Kari', 'Kari', 'Ødegård'],
  ['Castell, Dana M', 'Dana M', 'Castell'],
  ["d'Arcy, Mia", 'Mia', "d'Arcy"],
  [' Ida  van Dyke', 'Ida', 'van Dyke'],
  ['van der Berg, Oona', 'Oona', 'van der Berg'],
  ['Dr. Mara Lind', 'Dr. Mara', 'Lind'],
  ['Cher', 'Cher', ''],
  ['Lee, Jr.', 'Lee, Jr.', ''],
  ['Prof. Dr. med. Hans Meier', 'Prof. Dr. med. Hans', 'Meier'],
  ['Frau Weber', 'Frau Weber', ''],
  ['John Smith, MD', 'John', 'Smith, MD'],
  ['Max Roth, M.Sc.', 'Max', 'Roth, M.Sc.'],
  ['Ann Lee, CCIM, MBA', 'Ann', 'Lee, CCIM, MBA'],
  ['Van Dyke, JP', 'JP', 'Van Dyke'],
  ['Huber, Anna (Einkauf)', 'Anna', 'Huber (Einkauf)'],
  ['Ann (she/her) Lee', 'Ann', 'Lee (she/her)'],
  ['DUPONT Claire', 'Claire', 'DUPONT'],
  ['HARLOW Support', 'HARLOW', 'Support'],
  ['Jane Smith, Realtor', 'Jane', 'Smith, Realtor'],
  ['Harlow, Inc.', 'Harlow, Inc.', ''],
  ['🌸 Anna Lee, vegetarian, no nuts', 'Anna', 'Lee, vegetarian, no nuts'],
  ['Mr. & Mrs. Lind', 'Mr. & Mrs. Lind', ''],
  ['Tom & Sarah Miller', 'Tom & Sarah', 'Miller'],
  ['José Ortega y Gasset', 'José', 'Ortega y Gasset'],
  ['Susan Y Kim', 'Susan', 'Y Kim'],
  ['Jörg Weiß | Frostwerk GmbH', 'Jörg', 'Weiß'],
  ['Tom Lee (via Contact Form)', 'Tom', 'Lee'],
  ['佐藤 健二', '健二', '佐藤'],
  ['김 민수', '민수', '김'],
  ['田中 花子 様', '花子', '田中'],
  ['M. Jean-François DE LA TOUR', 'Jean-François', 'DE LA TOUR'],
  ['Mme LE GOFF Marie-Claire', 'Mme Marie-Claire', 'LE GOFF'],
  ['M. Night Harlow', 'M.', 'Night Harlow'],
  ['María José Núñez García', 'María José', 'Núñez García'],
  ['Juan Carlos de la Cruz Pérez', 'Juan Carlos', 'de la Cruz Pérez'],
  ['Maria Jose', 'Maria', 'Jose'],
  ['ジョン スミス', 'ジョン', 'スミス'],
])('the whole name %o has its parts', (whole, first, last) => expect(splitName(whole)).toEqual({ first, last }));

test.each([
  ['Dana Castell', 'Dana'],
  ['Ødegård, Kari', 'Kari'],
  ['de la Cruz, Maria', 'Maria'],
  ['De Vries, Jan', 'Jan'],
  ['Jane Smith, Realtor', 'Jane'],
  ['Dr. Mara Lind', 'Mara'],
  ['Mr. Lind', 'Mr. Lind'],
  ['Frau van der Berg', 'Frau van der Berg'],
  ['Dr. Bin Zhang', 'Bin'],
  ['Mag.a Eva Pichler', 'Eva'],
  ['Ing. Petr Novák', 'Petr'],
  ['Herr Karl Weber', 'Karl'],
  ['Dr. Huber, Anna', 'Anna'],
  ['Huber, Dr. Anna', 'Anna'],
  ['DUPONT Claire', 'Claire'],
  ['Whitlock, MBA', 'Whitlock'],
  ['Harlow, Inc.', 'Harlow'],
  ['👩🏽‍💻 Mia Wong', 'Mia'],
  ['Mr. & Mrs. Lind', 'Mr. & Mrs. Lind'],
  ['MARIA GARCIA', 'Maria'],
  ['Susan Y Kim', 'Susan'],
  ['jens müller', 'Jens'],
  ['JP Moe', 'JP'],
  ['M. Dupont', 'M. Dupont'],
  ['Dupont, M.', 'M. Dupont'],
  ['佐藤 健二', '健二'],
  ['王 明', '明'],
  ['田中様', '田中'],
  ['Mme LE GOFF Marie-Claire', 'Marie-Claire'],
  ['さとう けんじ', 'けんじ'],
  ['María José Núñez García', 'María José'],
  ['Núñez García, María José', 'María José'],
  ['Núñez García, Mateo', 'Mateo'],
  ['Ma. Fernanda Ríos', 'Ma. Fernanda'],
  ['Juan Pérez Gómez', 'Juan'],
  ['dana@castell.example', ''],
  ['https://win.example', ''],
  ['-', ''],
  ['Tom & Sarah Miller', 'Tom & Sarah'],
  // Who sells a home may be a trust or a company.
  ['The Odell Family Trust dated 5/3/2010', ''],
  ['Odell Living Trust', ''],
  ['Estate of Mary Jones', ''],
  ['HARBOR HOLDINGS LLC', ''],
  ['The Smiths', ''],
  ['The Anh Nguyen', 'The'],
])('a mail greets %o as %o', (name, greeted) => expect(firstNameOf(name)).toBe(greeted));

test('a trust whose name fills the boxes of a person’s is greeted by none of it', () => {
  expect(greetedAs({ firstName: 'Odell Family', lastName: 'Trust' })).toBe('');
  expect(greetedAs({ firstName: 'Ruth', lastName: 'Odell' })).toBe('Ruth');
});

test('who is on file by an initial is greeted with it and the surname, of which a letter has each in its place', () => {
  const person = { firstName: 'M.', lastName: 'Dupont' };
  expect([greetedAs(person), namesInLetter(person)]).toEqual(['M. Dupont', { first: 'M.', last: 'Dupont' }]);
});

test('whose surname alone is known keeps the title, on file as in a greeting', () => {
  for (const name of ['Frau Müller', 'Herr van der Berg']) {
    const { first, last } = splitName(name);
    expect(namesInLetter({ firstName: first, lastName: last })).toEqual({ first: name, last: '' });
  }
});

test('a contact gets its full name, or its address for want of one', () => {
  const cases: [sent: object, after: object][] = [
    [
      { firstName: 'Lee,', lastName: 'Ann', name: 'x' },
      { firstName: 'Ann', lastName: 'Lee', name: 'Ann Lee' },
    ],
    [{ name: 'Lee, Ann' }, { firstName: 'Ann', lastName: 'Lee', name: 'Ann Lee' }],
    [{ name: 'Lee, Jr.' }, { name: 'Lee, Jr.' }],
    [{ firstName: 'Lee, Ann (Sales)' }, { firstName: 'Ann', lastName: 'Lee (Sales)', name: 'Ann Lee (Sales)' }],
    [{ firstName: 'Jane Smith, Realtor' }, { firstName: 'Jane', lastName: 'Smith, Realtor' }],
    [{ firstName: 'Ann Lee,' }, { firstName: 'Ann', lastName: 'Lee' }],
    [{ name: 'Harlow, Inc.' }, { name: 'Harlow, Inc.' }],
    [{ name: 'Jane Smith, Realtor' }, { name: 'Jane Smith, Realtor', firstName: 'Jane', lastName: 'Smith, Realtor' }],
    [
      { firstName: '健二', lastName: '佐藤' },
      { firstName: '健二', name: '佐藤 健二' },
    ],
    [{ email: 'ann@harlow.example' }, { name: 'ann@harlow.example' }],
    [
      { linkedinProfile: 'in/ann', title: 'Buyer' },
      { linkedIn: 'in/ann', jobTitle: 'Buyer' },
    ],
  ];
  for (const [sent, after] of cases) {
    const contact = _canonicalizeContact({ id: 'Con-1', ...sent });
    expect(contact).toMatchObject(after);
    expect('firstName' in contact).toBe('firstName' in after);
  }
});

test.each([
  [{ firstName: 'Maria' }, { name: 'Maria Lind', firstName: 'Maria', lastName: 'Lind' }],
  [{ name: 'Ida  Van Dyke' }, { name: 'Ida  Van Dyke', firstName: 'Ida', lastName: 'Van Dyke' }],
  [{ status: 'New' }, { name: 'M. Lind', firstName: 'Mara', lastName: 'Lind' }],
])('a lead whose %o was typed has one name', (typed, expected) => {
  const before = { id: 'l1', name: 'M. Lind', firstName: 'Mara', lastName: 'Lind' };
  const lead = { ...before, ...typed };
  keepOneName(lead, before);
  expect(lead).toMatchObject(expected);
});

test('a contact that is renamed by its whole name keeps the new one', () => {
  const before = _canonicalizeContact({ id: 'Con-1', firstName: 'Ann', lastName: 'Lee' });
  expect(_canonicalizeContact({ ...before, name: 'Anna Lee-Marsh' }, before)).toMatchObject({
    name: 'Anna Lee-Marsh',
    firstName: 'Anna',
    lastName: 'Lee-Marsh',
  });
  for (const name of ['', 'ann@harlow.example'])
    expect(_canonicalizeContact({ ...before, name }, before)).toMatchObject({ name: 'Ann Lee' });
  expect(_canonicalizeContact({ ...before, lastName: 'Marsh', name: 'x' }, before)).toMatchObject({ name: 'Ann Marsh' });
});

test.each([
  ['Mia Wong', { firstName: 'Maria' }, 'Maria Wong'],
  ['Mia Wong', { lastName: 'Wong-Lee' }, 'Mia Wong-Lee'],
  ['Mia', { lastName: ' Wong ' }, 'Mia Wong'],
  ['Mia Wong', { firstName: 'Maria', name: 'Maria Lee' }, 'Maria Lee'],
  ['mia@north.example', { firstName: 'Mia' }, 'Mia'],
  [undefined, { firstName: 'Zoë', name: 'Zoë Lind' }, 'Zoë Lind'],
  [undefined, { lastName: 'Lind', name: 'Frau Lind' }, 'Lind'],
])('who went by %o alone and is given %o is %s', (name, typed, expected) => {
  const before = name ? { id: 'Con-1', name } : undefined;
  const written = (): AnyRecord => ({ id: 'Con-1', ...before, ...typed });
  expect(_canonicalizeContact(written(), before).name).toBe(expected);
  if (!before) return;
  const lead = written();
  keepOneName(lead, before);
  expect(lead.name).toBe(expected);
});

test('a person whose names are emptied goes by their address', () => {
  const before = _canonicalizeContact({ id: 'Con-1', firstName: 'Info', lastName: 'Desk', email: 'info@harlow.example' });
  expect(_canonicalizeContact({ ...before, firstName: '', lastName: '' }, before).name).toBe('info@harlow.example');
});

test('who is called by an address is called by the new one once it is corrected', () => {
  const before = _canonicalizeContact({ id: 'Con-1', email: 'ann@harlow.exmple' });
  expect(_canonicalizeContact({ ...before, email: 'ann@harlow.example' }, before).name).toBe('ann@harlow.example');
  expect(_canonicalizeContact({ ...before, email: '' }, before).name).toBe('ann@harlow.exmple');
});

test.each([
  ['undeliverable', 'ada.lee@marsvik.example', ''],
  ['inactive', 'ada.lee@marsvik.example', 'inactive'],
  ['inactive', 'ada@northquay.example', ''],
  ['inactive', '', 'inactive'],
  ['opt-out', 'ada@northquay.example', 'opt-out'],
])('who is %s and gets the address %o is then %o', (status, email, expected) => {
  const before = { id: 'p1', email: 'ada@marsvik.example', status };
  const person = { ...before, email };
  dropDeadStatus(person, before);
  expect(person.status).toBe(expected);
});
