import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { lockNow, lockState, removePassphrase, setPassphrase, unlock } from '../shared/lock.ts';
import { _ingestTokenOk } from './door.ts';
import { security } from './index.ts';

test('the App Lock closes the server but for its own routes, and opens with the passphrase alone', async () => {
  const app = await startTestApp([security]);
  const pushed = { headers: { authorization: `BEARER ${app.loadConfig().ingestToken}` } } as never;
  expect(app.loadConfig().ingestToken).toMatch(/^[0-9a-f]{48}$/);
  expect(app.use(_ingestTokenOk)(pushed)).toBe(true);
  expect(app.use(_ingestTokenOk)({ headers: { authorization: 'Bearer x' } } as never)).toBe(false);
  expect(await app.api(lockNow, {})).toMatchObject({ ok: false });

  expect(await app.api(setPassphrase, { passphrase: 'correct horse' })).toEqual({ ok: true });
  expect(await app.api(lockNow, {})).toEqual({ ok: true });
  expect(await app.api(lockState, {})).toEqual({ ok: true, hasPassphrase: true, locked: true });
  expect((await app.request('/api/version')).status).toBe(423);
  expect(app.use(_ingestTokenOk)(pushed)).toBe(false);

  expect(await app.api(unlock, { passphrase: 'wrong' })).toEqual({ ok: false, error: 'That passphrase is wrong.' });
  expect(await app.api(unlock, { passphrase: 'correct horse' })).toEqual({ ok: true });
  expect(app.use(_ingestTokenOk)(pushed)).toBe(true);
  expect(await app.api(removePassphrase, { current: 'correct horse' })).toEqual({ ok: true });
  expect(await app.api(lockState, {})).toEqual({ ok: true, hasPassphrase: false, locked: false });
  await app.close();
});
