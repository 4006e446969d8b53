import { expect, test } from 'vitest';
import { _phoneCandidates, _phoneNormalize, _smsPhonesOf, _zvPhoneFieldFmt } from './phone.ts';

test('an extension is no part of the line', () => {
  const phone = { digits: '5035550148', ext: '2041', key: '5035550148x2041', display: '(503) 555-0148 x2041', e164: '+15035550148' };
  expect(_phoneNormalize('1-503-555-0148 Ext: 2041')).toEqual(phone);
});

test.each(['5555555555', '103 555 0148', '503 000 0148', '503555014', '+44 20 7946 0958', '+47 22 33 44 55', '(+47) 2233 4455', null])(
  '%s is no North American number',
  (typed) => expect(_phoneNormalize(typed)).toBeNull(),
);

test.each([
  ['503.555.0148, 503-555-0149', '(503) 555-0148, (503) 555-0149'],
  ['503.555.0148 / 503-555-0149', '(503) 555-0148 / (503) 555-0149'],
  ['(503) 555-0148 <tel:5035550148>', '(503) 555-0148'],
  ['<tel:5035550148>', '<tel:5035550148>'],
  ['5035550148x12', '(503) 555-0148 x12'],
  ['+47 22 33 44 55', '+47 22 33 44 55'],
  ['503 555 0148 after five', '503 555 0148 after five'],
])('a field that holds %j is stored as %j', (typed, stored) => expect(_zvPhoneFieldFmt(typed)).toBe(stored));

test.each([
  ['503-555-0148 or 503-555-0149', ['5035550148', '5035550149']],
  ['c: 503-555-0148 w: 503-555-0149 ext. 12', ['5035550148', '5035550149x12']],
  ['503 555 0148 / fax 503 555 0149', ['5035550148']],
  ['+49 171/1234567', ['+491711234567']],
  ['0049 171 1234567', ['+491711234567']],
  ['(503) 555-0148 after 5pm', ['5035550148']],
  ['+49 171 1234567 (ab 17 Uhr)', ['+491711234567']],
])('a field that holds %j has the numbers %j', (phone, keys) => expect(_smsPhonesOf({ phone }).map(({ key }) => key)).toEqual(keys));

test('a mail’s numbers come labeled first and faxes after phones, without orders, amounts and repeats', () => {
  const text = [
    'Order #503-555-0101 came to $503 555 0102. Track 99503-555-0103 or 503-555-0104-77.',
    'London: +44 207 946 0958, Köln: +49 301 234 5678',
    'We moved to 503.555.0105, that is (503) 555-0105. See you soon, as always.',
    'F: 503-555-0106. And for anything else, P: 503-555-0107',
  ].join('\n');
  expect(_phoneCandidates(text).map(({ digits, fax }) => [digits.slice(-3), fax])).toEqual([
    ['107', false],
    ['106', true],
    ['105', false],
  ]);
});

test('a mobile that stands after a fax is no fax', () => {
  const signatures = ['Fax: 503-555-0106\nM: 503-555-0107', 'Fax: +49 301 234 5678 | M: (503)\u00a0555\u20110107'];
  for (const text of signatures) expect(_phoneCandidates(text)[0]).toMatchObject({ digits: '5035550107', labeled: true, fax: false });
});

test('a signature’s one-letter labels need no colon, and a meeting’s ID is no number', () => {
  const text = 'O (503)555-0105 | M 503.555.0106 | F 503.555.0107\nMeeting ID: 812 345 6789';
  expect(_phoneCandidates(text).map(({ digits, fax }) => [digits.slice(-3), fax])).toEqual([
    ['105', false],
    ['106', false],
    ['107', true],
  ]);
});
