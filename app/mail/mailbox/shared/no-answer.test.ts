import { expect, test } from 'vitest';
import { noAnswerAddress } from './no-answer.ts';

test.each([
  ['Shop <no-reply@shop.io>', true],
  ['payments-noreply@bank.io', true],
  ['shopnoreply@shop.io', true],
  ['donot-reply@shop.io', true],
  ['bounces+123@list.io', true],
  ['auto.confirm.auto-confirm@shop.io', true],
  ['noreplying@shop.io', false],
  ['ilsa@postmaster.io', false],
  ['postmaster', false],
])('%s: %s', (address, isMachine) => expect(noAnswerAddress(address)).toBe(isMachine));
