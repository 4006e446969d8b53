import { expect, test } from 'vitest';
import { canIssueTwoFA, genTwoFACode, makeTwoFAEntry, verifyTwoFA } from './mailed-codes.ts';

test('a code is six digits, one a minute, good for ten minutes and five tries', () => {
  for (let count = 0; count < 200; count += 1) expect(genTwoFACode()).toMatch(/^\d{6}$/);
  const entry = makeTwoFAEntry('012345', 1000);
  expect([canIssueTwoFA(undefined, 1000), canIssueTwoFA(entry, 60_999), canIssueTwoFA(entry, 61_000)]).toEqual([true, false, true]);
  expect(verifyTwoFA(undefined, '012345').reason).toBe('no_code');
  expect(verifyTwoFA(entry, '012345', 601_001).reason).toBe('expired');
  for (let count = 0; count < 4; count += 1) expect(verifyTwoFA(entry, '12345', 601_000).reason).toBe('mismatch');
  expect(verifyTwoFA(entry, ' 012 345', 601_000)).toEqual({ ok: true, reason: 'ok' });
  expect(verifyTwoFA(entry, '012345', 601_000)).toEqual({ ok: false, reason: 'locked' });
});
