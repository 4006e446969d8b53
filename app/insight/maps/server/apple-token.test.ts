import { generateKeyPairSync, verify } from 'node:crypto';
import { expect, test } from 'vitest';
import { _weatherKitJWT } from './apple-token.ts';

test('the weather token is signed for an hour, and needs all four settings', () => {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const config = {
    weatherKitKey: `${privateKey.export({ type: 'pkcs8', format: 'pem' })}\n`,
    weatherKitKeyId: ' KEY1 ',
    weatherKitTeamId: 'TEAM567890',
    weatherKitServiceId: 'example.weather',
  };
  const token = _weatherKitJWT(config, 1_800_000_000_900) ?? '';
  const [header = '', payload = '', signature = ''] = token.split('.');
  const read = (part: string): string => Buffer.from(part, 'base64url').toString();
  expect(read(header)).toBe('{"alg":"ES256","kid":"KEY1","id":"TEAM567890.example.weather"}');
  expect(read(payload)).toBe('{"iss":"TEAM567890","iat":1800000000,"exp":1800003600,"sub":"example.weather"}');
  const written = Buffer.from(signature, 'base64url');
  expect(verify('sha256', Buffer.from(`${header}.${payload}`), { key: publicKey, dsaEncoding: 'ieee-p1363' }, written)).toBe(true);
  expect(_weatherKitJWT({ ...config, weatherKitServiceId: ' ' })).toBeNull();
  expect(() => _weatherKitJWT({ ...config, weatherKitKey: 'no key' })).toThrow();
});
