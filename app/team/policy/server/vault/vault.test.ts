import { existsSync, mkdirSync, mkdtempSync, openAsBlob, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startTeam } from '../../../../../services/cloud/testing-team.ts';
import { startBucket } from '../../../../../services/stand-ins/bucket.ts';
import * as vault from '../../shared/vault.ts';
import { sso } from '../sso/sso.ts';
import { normPolicy, standing } from './rules.ts';

test('a member’s backup reaches the company’s bucket unreadable, and another computer restores it with the typed recovery key', async () => {
  const bucket = await startBucket();
  const folder = mkdtempSync(join(tmpdir(), 'zovira-opened-'));
  onTestFinished(async () => {
    await bucket.close();
    rmSync(folder, { recursive: true });
  });
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  await ann.use(sso).refresh();

  expect(await ben.api(vault.vaultSetupBegin, {})).toMatchObject({
    ok: false,
    error: 'The hub or an org admin sets up the organization’s backups.',
  });
  const begun = await ann.api(vault.vaultSetupBegin, {});
  if (!begun.ok) throw new Error(begun.error);
  const lastGroup = begun.recoveryKey.split('-').at(-1)!;
  const s3 = bucket.settings;
  const confirm = (more: object) =>
    ann.api(vault.vaultSetupConfirm, { typed: lastGroup, understood: true, s3, everyHours: 12, localBackups: 'block', ...more });
  expect(await confirm({ understood: false })).toMatchObject({ error: 'Tick the box: zovira cannot recover this key for you.' });
  expect(await confirm({ typed: 'AAAAA' })).toMatchObject({ error: expect.stringContaining('not the last group') });
  bucket.down = true;
  expect(await confirm({})).toMatchObject({ error: expect.stringContaining('The bucket did not take a test file. S3 said 503') });
  bucket.down = false;
  const typed = `${lastGroup.slice(0, 2).toLowerCase()} ${lastGroup.slice(2)}`;
  expect(await confirm({ typed })).toMatchObject({ ok: true, configured: true, hasKey: true, due: true, fingerprint: begun.fingerprint });

  await ben.use(sso).refresh();
  expect(await ben.api(vault.vaultStatus, {})).toMatchObject({
    configured: true,
    everyHours: 12,
    localBlocked: true,
    hasKey: false,
    canEdit: false,
  });
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const [made, same] = await Promise.all([ben.api(vault.vaultRun, {}), ben.api(vault.vaultRun, {})]);
  expect(made).toMatchObject({ ok: true });
  expect(same).toEqual(made);
  const [key = ''] = [...bucket.objects.keys()].filter((name) => name.endsWith('.zvvault'));
  expect(key).toMatch(
    new RegExp(`^zovira/${world.orgId}/${ben.loadConfig().installId}/\\d{4}-\\d\\d-\\d\\dT\\d\\d-\\d\\d-\\d\\dZ\\.zvvault$`),
  );
  const sealed = bucket.objects.get(key)!;
  for (const word of ['Marsvik', 'SQLite', 'zovira.db', 'companyName']) expect(sealed.includes(word)).toBe(false);
  expect(await ann.api(vault.vaultMembers, {})).toMatchObject({
    members: [
      { name: 'Ann', current: false },
      { name: 'Ben', current: true, bytes: sealed.length },
    ],
  });

  // On a Monday morning nobody has fallen behind.
  const friday = { at: Date.now() - 70 * 3_600_000, bytes: sealed.length, key, fp: begun.fingerprint };
  expect(await world.ask(ben, 'orgVaultReport', friday)).toMatchObject({ ok: true });
  expect(await ann.api(vault.vaultMembers, {})).toMatchObject({ members: [{}, { name: 'Ben', at: friday.at, current: true }] });

  const [file, out] = [join(folder, 'ben.ZVVAULT'), join(folder, 'ben-snapshot.zip')];
  writeFileSync(file, sealed);
  // As file managers copy a path.
  const opens = () => ben.api(vault.vaultOpenBackup, { path: `"${file}"` });
  expect(await opens()).toMatchObject({ error: expect.stringContaining('Enter the recovery key first.') });
  expect(await ben.api(vault.vaultImportKey, { code: begun.recoveryKey.toLowerCase() })).toMatchObject({ ok: true, hasKey: true });
  const changed = Buffer.from(sealed);
  changed[changed.length >> 1]! ^= 1;
  writeFileSync(file, changed);
  expect(await opens()).toMatchObject({ ok: false, error: expect.stringContaining('it has been changed since it was made') });
  expect(existsSync(out)).toBe(false);
  writeFileSync(file, sealed);
  expect(await opens()).toMatchObject({ ok: true, out, meta: { name: 'Ben', email: 'ben@quill.example' } });
  mkdirSync(join(ben.dataDir, 'home'), { recursive: true });
  writeFileSync(join(ben.dataDir, 'home', 'ben.zvvault'), sealed);
  expect(await ben.api(vault.vaultOpenBackup, { path: '~/ben.zvvault' })).toMatchObject({ ok: true });
  expect(await ben.api(vault.vaultOpenBackup, { path: '~/anna.zvvault' })).toMatchObject({ error: 'There is no file at that path.' });

  // What another administrator changed since outlives a change of the other rules.
  const { fingerprint: _, ...before } = ann.loadConfig().orgVault!;
  await world.ask(ann, 'orgPolicySet', { vault: { ...before, everyHours: 6, localBackups: 'allow' } });
  expect(await ann.api(vault.vaultSettings, { required: true })).toMatchObject({ required: true, everyHours: 6, localBlocked: false });

  const dataDir = join(folder, 'replacement');
  const fresh = await startTestApp(features, { dataDir });
  const sent = await fresh.request('/api/backup/restore?includeConfig=true', { method: 'POST', body: await openAsBlob(out) });
  expect(await sent.json()).toMatchObject({ ok: true });
  await fresh.close();
  const restored = await startTestApp(features, { dataDir });
  expect(restored.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Marsvik Seafood' });
  // It has Ben's install id now, and an order to the computer that he lost is not for this one.
  expect(restored.loadConfig()).toMatchObject({ installId: ben.loadConfig().installId, restoredAt: expect.stringMatching(/^\d{4}-/) });
  await restored.close();
});

const publicKey = Buffer.alloc(32, 1).toString('base64');
test.each([
  [0, 24],
  ['soon', 24],
  [0.5, 1],
  [500, 168],
])('%s hours between backups read as %i', (everyHours, hours) => expect(normPolicy({ publicKey, everyHours })?.everyHours).toBe(hours));

test('a key of another length counts as no policy, and a backup is due once its hours are over', () => {
  expect(normPolicy({ publicKey: Buffer.alloc(31).toString('base64') })).toBeUndefined();
  const orgVault = normPolicy({ publicKey, everyHours: 2 })!;
  const vaultLast = { at: '2026-01-01T10:00:00.000Z', error: '' };
  const dueAt = (time: string): boolean => standing({ orgVault, vaultLast }, Date.parse(`2026-01-01T${time}Z`)).due;
  expect([dueAt('11:59:59'), dueAt('12:00:00'), dueAt('07:00:00')]).toEqual([false, true, true]);
});
