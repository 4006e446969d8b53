import { expect, test } from 'vitest';
import { _emailHeaderAddrs, firstAddress, isFullAddress, withoutAddress } from './header-addresses.ts';
import { recipientLine, typedAddress, typedAddresses } from './typed-recipients.ts';

const long = 'x'.repeat(41);
test.each<[string, [email: string, name: string][]]>([
  [
    'Ada Hale <Ada@Example.com>, "Kaya, Idris" <idris@example.com>',
    [
      ['ada@example.com', 'Ada Hale'],
      ['idris@example.com', 'Idris Kaya'],
    ],
  ],
  [
    'a@example.com; undisclosed recipients;; b@example.com',
    [
      ['a@example.com', ''],
      ['b@example.com', ''],
    ],
  ],
  [`"O'Hara, Sean, Dr" <s@example.com>`, [['s@example.com', "O'Hara, Sean, Dr"]]],
  ['"Ann Lee, PhD" <ann@example.com>', [['ann@example.com', 'Ann Lee, PhD']]],
  ['"Dr. Lee, Ann" <ann@example.com>', [['ann@example.com', 'Dr. Ann Lee']]],
  ['"Dr. med. Weiß, Ida" <ida@example.com>', [['ida@example.com', 'Dr. med. Ida Weiß']]],
  ['"Dipl.-Ing. Weiß, Ida" <ida@example.com>', [['ida@example.com', 'Dipl.-Ing. Ida Weiß']]],
  ['"Ann Lee (ann@example.com)" <ann@example.com>', [['ann@example.com', 'Ann Lee']]],
  ['"Lee, Orr & Partners" <office@example.com>', [['office@example.com', 'Lee, Orr & Partners']]],
  [String.raw`"Robert \"Bob\" Smith" <bob@example.com>`, [['bob@example.com', 'Robert Bob Smith']]],
  ['"Ann Lee, CCIM" <ann@example.com>', [['ann@example.com', 'Ann Lee, CCIM']]],
  ['"Ann Lee, PsyD" <ann@example.com>', [['ann@example.com', 'Ann Lee, PsyD']]],
  ['"Ann Lee, M.Sc." <ann@example.com>', [['ann@example.com', 'Ann Lee, M.Sc.']]],
  ['"De Vries, J.P." <jp@example.com>', [['jp@example.com', 'J.P. De Vries']]],
  ['"Tarn Ice, Co." <ice@example.com>', [['ice@example.com', 'Tarn Ice, Co.']]],
  ['"Tarn Ice, S.A. de C.V." <ice@example.com>', [['ice@example.com', 'Tarn Ice, S.A. de C.V.']]],
  ['"LEE ORR, ANN" <ann@example.com>', [['ann@example.com', 'ANN LEE ORR']]],
  [
    'Müller, Jörg <joerg@example.com>; Orr, Bo K. <bo@example.com>',
    [
      ['joerg@example.com', 'Jörg Müller'],
      ['bo@example.com', 'Bo K. Orr'],
    ],
  ],
  ['"Tarn Ice, Inc." <ice@example.com>', [['ice@example.com', 'Tarn Ice, Inc.']]],
  ['"Lee, Ann (Berlin, DE)" <ann@example.com>', [['ann@example.com', 'Ann Lee (Berlin, DE)']]],
  ['"Orr, Bo Jr." <bo@example.com>', [['bo@example.com', 'Bo Orr Jr.']]],
  [`"'Lee, Ann' via Sales" <sales@example.com>`, [['sales@example.com', 'Ann Lee via Sales']]],
  ['"Lee-Orr, Ann | Tarn Ice" <ann@example.com>', [['ann@example.com', 'Ann Lee-Orr | Tarn Ice']]],
  ['"Ann Lee, Tarn Ice GmbH" <ann@example.com>', [['ann@example.com', 'Ann Lee, Tarn Ice GmbH']]],
  ['"Ann Lee, Tarn Ice" <ann@mail.tarn-ice.example>', [['ann@mail.tarn-ice.example', 'Ann Lee, Tarn Ice']]],
  [`"Sean  O' Hara" <sean@example.com>`, [['sean@example.com', "Sean O' Hara"]]],
  ['ann@example.com (Ann Lee)', [['ann@example.com', 'Ann Lee']]],
  ['ann@example.com.', [['ann@example.com', '']]],
  [`'Ann Lee' <ann@example.com>`, [['ann@example.com', 'Ann Lee']]],
  [`"${long}, Ann" <a@example.com>`, [['a@example.com', `${long}, Ann`]]],
  [`${'x'.repeat(61)} <a@example.com>`, [['a@example.com', '']]],
  [
    '"bank@example.com via list" <real@example.org>, Bo [mailto:bo@example.com] <bo@example.com>',
    [
      ['real@example.org', 'via list'],
      ['bo@example.com', 'Bo'],
    ],
  ],
  ['"Never closed, a@example.com, b@example.com', [['a@example.com', 'Never closed, ,']]],
  [
    "Sean <Sean.O'Neil@firm.example>, r&d@firm.example, Jo <jo@müller.example>, <srs0=x/y@firm.example>, 王 <王@例子.中国>",
    [
      ["sean.o'neil@firm.example", 'Sean'],
      ['r&d@firm.example', ''],
      ['jo@müller.example', 'Jo'],
      ['srs0=x/y@firm.example', ''],
      ['王@例子.中国', '王'],
    ],
  ],
  [`${'a'.repeat(200_000)} @`, []],
  [`${"a'".repeat(100_000)} @`, []],
])('the people of %.60s', (line, people) => {
  expect(_emailHeaderAddrs(line).map(({ email, name }) => [email, name])).toEqual(people);
});

test('what stands among recipients and names nobody is found; half a name is none of it', () => {
  expect(withoutAddress('Ann, ann@@a.example; "Kaya, Idris" <i@a.example>, Lee, Ann <ann@a.example>, root@intranet,')).toEqual([
    'Ann',
    'ann@@a.example',
  ]);
});

test('an address with the marks of a link around it is no whole one', () => {
  const written = ['ann@a.example', "o'hara+x@a.example", 'mailto:ann@a.example', '[Ann](mailto:ann@a.example)'];
  expect(written.map(isFullAddress)).toEqual([true, true, false, false]);
});

test('recipients are told apart however their list was typed or pasted', () => {
  const people = 'ann@a.example, ben@b.example';
  const lists = [
    'ann@a.example ben@b.example',
    "'ann@a.example'; 'ben@b.example'",
    'ann@a.example and ben@b.example',
    'Ann ann@a.example,Ben ben@b.example',
  ];
  expect(lists.map(recipientLine)).toEqual(lists.map(() => people));
  expect(recipientLine('Ann <ann@a.example> "Moe, Ben" <ben@b.example>')).toBe('Ann <ann@a.example>, "Moe, Ben" <ben@b.example>');
  expect(recipientLine('ann@a.example via list <list@b.example>')).toBe('<list@b.example>');
  expect(typedAddresses('Ann Lee <ann@a.example>\nben@b.example cy')).toEqual(['ann@a.example', 'ben@b.example', 'cy']);
});

test.each([
  ['\u202aann@firm.example\u202c', 'ann@firm.example'],
  ['Ann <ann@firm.example\u200b>', 'ann@firm.example'],
  ['ａｎｎ＠ｆｉｒｍ．ｅｘａｍｐｌｅ', 'ann@firm.example'],
  ['mailto:ann@firm.example?subject=Hello', 'ann@firm.example'],
])('a form that holds %j means %s', (typed, address) => expect(typedAddress(typed)).toBe(address));

test.each([
  ["Ask sean.o'neil@firm.example.", "sean.o'neil@firm.example"],
  ["Write to 'r&d@müller.example' today", 'r&d@müller.example'],
  ['请联系ann@firm.example谢谢 !', 'ann@firm.example'],
  ['https://firm.example/?a=1&to=ann@firm.example', 'ann@firm.example'],
  ['<mailto:ann@firm.example>', 'ann@firm.example'],
])('%s holds %s', (text, address) => expect(firstAddress(text)).toBe(address));

test.each([
  ['a@a.example b@b.example\tc@c.example , ; ', 'a@a.example, b@b.example, c@c.example'],
  ['Ann Lee <a@a.example> Bo <b@b.example>', 'Ann Lee <a@a.example>, Bo <b@b.example>'],
  ['ａｎｎ＠a.example、（株）山川 ＜b@b.example＞；c@c.example', 'ann@a.example, （株）山川 <b@b.example>, c@c.example'],
  ['"Lee, Ann" <a@a.example>, b@b.example <b@b.example>;c@c.example', '"Lee, Ann" <a@a.example>, <b@b.example>, c@c.example'],
])('the recipients %s', (typed, wanted) => expect(recipientLine(typed)).toBe(wanted));
