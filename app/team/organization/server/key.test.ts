import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { _tsDecrypt, _tsEncrypt, _tsInviteParse, _tsPairingParse, pairingString, teamInvite } from './key.ts';

const keyB64 = randomBytes(32).toString('base64');
const paired = { orgId: 'org-1', keyB64 };

test('what is sealed with the organization key opens whole, and not at all after any change', () => {
  const envelope = _tsEncrypt({ status: 'opt-out' }, keyB64);
  expect(_tsDecrypt(envelope, keyB64)).toEqual({ status: 'opt-out' });
  expect(_tsEncrypt(undefined, keyB64)).toHaveLength(40);
  const bytes = Buffer.from(envelope, 'base64');
  for (let at = 0; at < bytes.length; at += 1) {
    const changed = Buffer.from(bytes);
    changed[at]! ^= 1;
    expect(_tsDecrypt(changed.toString('base64'), keyB64)).toBeUndefined();
  }
  expect(_tsDecrypt(bytes.subarray(0, 28).toString('base64'), keyB64)).toBeUndefined();
  expect(_tsDecrypt(envelope, randomBytes(32).toString('base64'))).toBeUndefined();
  expect(() => _tsEncrypt({}, 'short')).toThrow('bad org key');
});

test('a pasted string gives the organization and its key, or nothing', () => {
  expect(_tsPairingParse(` ${pairingString(paired)}\n`)).toEqual(paired);
  expect(_tsInviteParse(teamInvite(paired, 'ZI-AB2C-D3EF'))).toEqual({ ...paired, code: 'ZI-AB2C-D3EF' });
  expect(_tsInviteParse(pairingString(paired))).toEqual({ ...paired, code: '' });
  expect(_tsPairingParse(pairingString({ ...paired, orgId: 'a'.repeat(81) }))).toBeDefined();
  for (const wrong of [
    pairingString({ ...paired, orgId: 'a'.repeat(82) }),
    pairingString({ ...paired, orgId: 'Org' }),
    pairingString({ ...paired, keyB64: randomBytes(31).toString('base64') }),
    pairingString({ ...paired, keyB64: randomBytes(33).toString('base64') }),
    pairingString(paired).replace(':org', ': org'),
    teamInvite(paired, 'zi-ab'),
    `zvorg1:org-1:${keyB64}`,
  ]) {
    expect(_tsInviteParse(wrong)).toBeUndefined();
  }
});
