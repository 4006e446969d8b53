import { expect, test } from 'vitest';
import { _digits, fmtPhoneUS } from './phone-number.ts';

test.each([
  ['(503) 555-0148', '5035550148', '(503) 555-0148'],
  ['+1 503 555 0148', '15035550148', '(503) 555-0148'],
  ['503.555.0148 ext. 204', '5035550148x204', '(503) 555-0148 x204'],
  ['+47 22 33 44 55', '+4722334455', '+4722334455'],
  ['555 0148', '5550148', '5550148'],
  ['ask Dana', '', ''],
])('%s is stored as %s and reads %s', (typed, stored, shown) => {
  expect([_digits(typed), fmtPhoneUS(_digits(typed))]).toEqual([stored, shown]);
});
