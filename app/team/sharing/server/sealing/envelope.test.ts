import { expect, test } from 'vitest';
import { _e2eOpen, _e2eSeal, _e2eUnwrap, _e2eWrap } from './envelope.ts';
import { newKeyPair } from './key-pair.ts';
import { agoOf } from './keys.ts';

const [desk, phone, stranger] = await Promise.all([newKeyPair(), newKeyPair(), newKeyPair()]);
const recipients = [
  { installId: 'desk', pub: desk.e2ePubKey },
  { installId: 'broken', pub: 'no key' },
  { installId: '', pub: phone.e2ePubKey },
];
const outside = { kind: 'shared_item', id: 's1', toEmail: 'ben@quill.example', fromEmail: 'ann@quill.example' };

test('every machine of the recipient opens an envelope, and nobody else, nor one that was altered', () => {
  const envelope = _e2eSeal({ name: 'Harbor' }, recipients);
  expect([envelope.v, Object.keys(envelope.ks!)]).toEqual([2, ['desk', 'k2']]);
  for (const { e2ePrivKey } of [desk, phone]) expect(_e2eOpen(envelope, e2ePrivKey)).toEqual({ name: 'Harbor' });
  expect(_e2eOpen({ ...envelope, ks: undefined }, desk.e2ePrivKey)).toEqual({ name: 'Harbor' });
  expect(() => _e2eOpen(envelope, stranger.e2ePrivKey)).toThrow();
  expect(() => _e2eOpen({ ...envelope, data: `AAAA${envelope.data.slice(4)}` }, desk.e2ePrivKey)).toThrow();
  expect(() => _e2eSeal({}, [])).toThrow('no recipient public key to seal to');
  expect(() => _e2eSeal({}, 'no key')).toThrow('no recipient public key could be used');
  expect(_e2eWrap(outside, [{ installId: 'x', pub: 'no key' }], () => {})).toBeUndefined();
});

test('a retired key still opens, and the inside can’t claim another sender or id', () => {
  const e2e = _e2eSeal({ note: 'hello', id: 'other', fromEmail: 'boss@quill.example', fromInstallId: 'boss', _k: 'r1' }, desk.e2ePubKey);
  expect(_e2eUnwrap({ ...outside, e2e }, stranger.e2ePrivKey, ['', desk.e2ePrivKey])).toEqual({ ...outside, note: 'hello' });
  expect(_e2eUnwrap({ ...outside, e2e }, stranger.e2ePrivKey)).toMatchObject({ e2e, _e2eSealed: true });
  expect(_e2eUnwrap({ ...outside, e2e }, undefined)._e2eReason).toBe('this machine has no encryption key yet');
});

test('the time since a pull is told in its largest unit', () => {
  expect([30_000, 90_000, 3_600_000, 200_000_000].map(agoOf)).toEqual(['under a minute ago', '2 minutes ago', '1 hour ago', '2 days ago']);
});
