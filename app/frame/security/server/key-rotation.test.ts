import { createPrivateKey, createPublicKey } from 'node:crypto';
import { expect, test } from 'vitest';
import { answer, provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { shareKeys, type ShareKeys } from '#team/sharing/server/door.ts';
import { trackingSync } from '#outreach/tracking/shared/tracking.ts';
import { rotateKey } from '../shared/key-rotation.ts';
import { security } from './index.ts';

test('a replaced key is in force, made known, and the old share key still opens what waits', async () => {
  const published: unknown[] = [];
  const app = await startTestApp([
    security,
    { services: [provide(shareKeys, (own) => ({ publish: async () => void published.push(own.loadConfig().e2ePubKey) }) as ShareKeys)] },
  ]);
  await app.saveConfig({ e2ePrivKey: 'old', trackLinkKey: 'old' });
  expect(await app.api(rotateKey, { key: 'share' })).toEqual({
    ok: true,
    key: 'share',
    fingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
  const { e2ePrivKey = '', e2ePubKey = '', e2ePrevKeys } = app.loadConfig();
  expect(createPublicKey(createPrivateKey(e2ePrivKey)).export({ type: 'spki', format: 'pem' })).toBe(e2ePubKey);
  expect([e2ePrevKeys, published]).toEqual([[{ priv: 'old' }], [e2ePubKey]]);

  expect(await app.api(rotateKey, { key: 'track' })).toMatchObject({ ok: true, untold: 'There is nothing at this address.' });
  expect(app.loadConfig().trackLinkKey).toMatch(/^[0-9a-f]{64}$/);
  const before = app.loadConfig();
  expect(await app.api(rotateKey, { key: 'org' })).toMatchObject({ ok: false });
  expect(app.loadConfig()).toEqual(before);
  await app.close();
});

test('the click service learns a new signing key', async () => {
  const app = await startTestApp([security, { routes: [answer(trackingSync, {}, () => ({ ok: true, updated: 0 }))] }]);
  expect(await app.api(rotateKey, { key: 'track' })).not.toHaveProperty('untold');
  await app.close();
});
