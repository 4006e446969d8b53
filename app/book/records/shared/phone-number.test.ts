import { expect, test } from 'vitest';
import { _digits, fmtPhoneUS, telOf } from './phone-number.ts';

test.each([
  ['(503) 555-0148', '5035550148', '(503) 555-0148', 'tel:5035550148'],
  ['+1 503 555 0148', '15035550148', '(503) 555-0148', 'tel:+15035550148'],
  ['503.555.0148 ext. 204', '5035550148x204', '(503) 555-0148 x204', 'tel:5035550148,204'],
  ['+47 22 33 44 55', '+4722334455', '+4722334455', 'tel:+4722334455'],
  ['06 12 34 56 78', '0612345678', '0612345678', 'tel:0612345678'],
  ['+49 (0)30 1234567', '+49301234567', '+49301234567', 'tel:+49301234567'],
  ['503-555-0148, extension 204', '5035550148x204', '(503) 555-0148 x204', 'tel:5035550148,204'],
  ['555 0148', '5550148', '5550148', 'tel:5550148'],
  ['ask Dana', '', '', 'tel:'],
])('%s is stored as %s, reads %s and is called by %s', (typed, stored, shown, called) => {
  expect([_digits(typed), fmtPhoneUS(_digits(typed)), telOf(typed)]).toEqual([stored, shown, called]);
});

test.each([
  ['1-800-FLOWERS', 'tel:18003569377'],
  ['(888) GET-A-DOCTOR', 'tel:8884382362'],
  ['800 555-0148 ext. 204', 'tel:8005550148,204'],
  ['after 5pm: 0171 555 0199, not 9-12', 'tel:01715550199'],
  ['Dana (503) 555-0148, Tom 503 555 0149', 'tel:5035550148'],
  ['Tel. +49 (0)30 1234567', 'tel:+49301234567'],
  ['mobile 503-555-0148 x204', 'tel:5035550148,204'],
])('%s is called by %s', (written, called) => {
  expect(telOf(written)).toBe(called);
});
