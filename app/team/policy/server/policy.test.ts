import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { setPassphrase } from '#frame/security/shared/lock.ts';
import { imitatePrograms } from '../../../../services/stand-ins/system-programs.ts';
import { applyManaged } from '../shared/managed.ts';
import { policyStatus, setPolicy } from '../shared/policy.ts';
import { parseManaged, readManaged, scrub } from './managed-config.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zovira-it-'));
  vi.stubEnv('ZOVIRA_MACHINE_DIR', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});
const leave = (name: string, content: unknown): string => {
  const path = join(folder, name);
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  return path;
};
/** Any route that serves data. */
const read = async (app: TestApp): Promise<[number, Record<string, unknown>]> => {
  const answer = await app.request('/api/config');
  return [answer.status, (await answer.json()) as Record<string, unknown>];
};

test('data is refused with its reasons until the computer is as it must be', async () => {
  let said = 'FileVault is Off, but will be enabled after the next restart.';
  const { feature, calls } = imitatePrograms({ fdesetup: () => said });
  const app = await startTestApp([...features, feature]);
  onTestFinished(() => app.close());
  expect(await app.api(policyStatus, {})).toMatchObject({ blocked: false, policy: { source: 'none' }, disk: { state: 'off' } });
  expect((await read(app))[0]).toBe(200);

  expect(await app.api(setPolicy, { requireDiskEncryption: true, requireAppLock: true })).toMatchObject({ blocked: true });
  const texts = 'The disk is not encrypted (FileVault is off). App Lock has no passphrase.';
  const reasons = [{ code: 'disk' }, { code: 'applock' }];
  expect(await read(app)).toMatchObject([
    423,
    { policy: true, error: `This installation’s security policy is not met — ${texts}`, reasons },
  ]);
  // A disk check that takes long answers by a ticket.
  expect((await app.request('/api/late/none')).status).toBe(404);
  const asked = calls.length;
  await app.api(policyStatus, {});
  expect(calls).toHaveLength(asked);
  said = 'FileVault is On.';
  expect(await app.api(policyStatus, { recheck: '1' })).toMatchObject({ disk: { state: 'on' }, reasons: [{ code: 'applock' }] });
  expect(await app.api(setPassphrase, { passphrase: 'a long walk home' })).toMatchObject({ ok: true });
  expect((await read(app))[0]).toBe(200);
});

test('right after the start an encrypted disk is not taken for one that can’t be checked', async () => {
  // As Windows' own tools save it.
  leave('policy.json', `\ufeff${JSON.stringify({ requireDiskEncryption: 'True', strictDiskCheck: 1, requireAppLock: 'false' })}`);
  const app = await startTestApp([...features, imitatePrograms({ fdesetup: () => 'FileVault is On.' }).feature]);
  onTestFinished(() => app.close());
  expect((await read(app))[0]).toBe(200);
  expect(await app.api(policyStatus, {})).toMatchObject({
    policy: { requireDiskEncryption: true, strictDiskCheck: true, requireAppLock: false },
  });
});

test.each([
  ['1\r\n', { state: 'on', detail: 'BitLocker protection on (C:)' }],
  ['2\r\n', { state: 'off' }],
  ['', { state: 'unknown', detail: expect.stringContaining('manage-bde gave no answer') }],
])('a Windows user who is no administrator hears of the disk too: %j', async (said, disk) => {
  const denied = { ok: false, why: 'failed', error: 'Access denied' } as const;
  const programs = imitatePrograms({ 'manage-bde': () => denied, powershell: () => said }, 'win32');
  const app = await startTestApp([...features, programs.feature]);
  onTestFinished(() => app.close());
  expect(await app.api(policyStatus, { recheck: '1' })).toMatchObject({ disk });
});

test('what IT left on the computer counts before the settings, and nobody lifts a rule by saving one', async () => {
  const app = await startTestApp([...features, imitatePrograms({}, 'linux').feature]);
  onTestFinished(() => app.close());
  await app.saveConfig({ orgName: 'Quill', orgSec: { security: { requireAppLock: true, blockExports: true } } });
  expect(await app.api(policyStatus, {})).toMatchObject({ blocked: true, policy: { requireAppLock: true, org: { requireAppLock: true } } });
  // The organization's rule is no choice of this computer.
  await app.api(setPolicy, { requireAppLock: false, requireDiskEncryption: false });
  expect(app.loadConfig().policy).toEqual({ requireDiskEncryption: false });
  await app.api(setPassphrase, { passphrase: 'a long walk home' });
  await app.api(writeConfig, { orgSec: {}, policy: {}, userName: 'Ann' } as object);
  expect(app.loadConfig()).toMatchObject({ userName: 'Ann', orgSec: { security: { blockExports: true } } });

  const exported = await app.request('/api/export/vcard?id=c1');
  expect([exported.status, await exported.json()]).toMatchObject([
    403,
    { exportsOff: true, error: expect.stringContaining('Quill has turned off exports.') },
  ]);

  const path = leave('policy.json', 'not JSON');
  const later = Date.now() + 2000;
  app.now = () => later;
  expect(await app.api(policyStatus, {})).toMatchObject({
    managedPath: path,
    policy: { source: 'managed', broken: true, machineWide: true },
  });
  expect(await app.api(setPolicy, { strictDiskCheck: true })).toMatchObject({ ok: false, error: expect.stringContaining(path) });
});

test.each([
  [
    { orgId: 'Quill-1', joinCode: 'ab12', emailDomain: '@Quill.example' },
    { value: { orgId: 'quill-1', orgName: 'quill-1', joinCode: 'AB12', emailDomain: 'quill.example' } },
  ],
  [{ orgId: 'q', invite: 'zvteam1:x', joinCode: 'ab' }, { value: { invite: 'zvteam1:x', joinCode: '' } }],
  [
    { orgId: 'q', sso: { issuer: 'https://id.quill.example//', clientId: 'c' } },
    { value: { sso: { issuer: 'https://id.quill.example' } } },
  ],
  [
    { orgId: 'q', sso: { issuer: 'http://id.quill.example', clientId: 'c' } },
    { error: 'sso needs an https issuer address and a clientId' },
  ],
  [{ orgId: 'q', emailDomain: 'quill' }, { error: 'emailDomain is not a domain name' }],
  [{ orgName: 'Quill' }, { error: 'managed.json needs an orgId (letters, digits, - and _)' }],
  [[], { error: 'managed.json must be one object' }],
])('of what IT wrote, %j is read as %j', (given, read) => {
  expect(parseManaged(JSON.stringify(given))).toMatchObject(read);
});

test('the administrator’s file decides the organization, a person’s own may bring the invite, which is taken out once spent', async () => {
  const own = leave('own.json', `\ufeff${JSON.stringify({ orgId: 'quill', invite: 'zvteam1:x', note: 'seat 4' })}`);
  const machine = join(folder, 'machine.json');
  // The redirection of a Windows script writes UTF-16.
  writeFileSync(machine, `\ufeff${JSON.stringify({ orgId: 'quill', orgName: 'Quill' })}`, 'utf16le');
  expect(await readManaged(own, machine)).toMatchObject({ machineWide: true, tokenPath: own, value: { invite: 'zvteam1:x' } });
  const other = leave('other.json', { orgId: 'harlow', invite: 'zvteam1:y' });
  expect(await readManaged(other, machine)).toMatchObject({ value: { invite: '' }, ignored: expect.stringContaining('(harlow)') });
  expect(await readManaged(own, leave('broken.json', '{'))).toMatchObject({ ok: false, error: expect.stringContaining('not valid JSON') });
  expect(await scrub(own, () => {})).toBe('scrubbed');
  expect(JSON.parse(readFileSync(own, 'utf8'))).toEqual({ orgId: 'quill', note: 'seat 4' });
  expect(await scrub(own, () => {})).toBe('none');
  expect(readdirSync(folder).some((name) => name.includes('.tmp-'))).toBe(false);
});

test('an invite that IT took from another organization is not used', async () => {
  const invite = `zvteam1:org-harlow:AB12-CD34:${Buffer.alloc(32).toString('base64url')}`;
  const path = leave('managed.json', { orgId: 'org-quill', invite });
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const error = `The invite in ${path} is for another organization (org-harlow) than its orgId (org-quill).`;
  expect(await app.api(applyManaged, {})).toMatchObject({ state: 'failed', error });
});

test('whoever has left the organization of an invite that is still in IT’s file is told to ask for another', async () => {
  const invite = 'zvteam1:x';
  leave('managed.json', { orgId: 'quill', orgName: 'Quill', invite });
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ claimedOrgId: 'quill' });
  expect(await app.api(applyManaged, {})).toMatchObject({ state: 'joined' });
  leave('managed.json', { orgId: 'quill', orgName: 'Quill', invite });
  await app.saveConfig({ claimedOrgId: '' });
  const told = { state: 'bound', note: expect.stringContaining('Join with the invite that your administrator sends you.') };
  expect(await app.api(applyManaged, {})).toMatchObject(told);
  expect(await app.api(applyManaged, {})).toMatchObject(told);

  // The same holds once an administrator has declined the request.
  const { used = '' } = app.loadConfig().managedApplied ?? {};
  const tsPendingJoin = { invite, orgId: 'quill', orgName: 'Quill', at: '' };
  await app.saveConfig({ tsPendingJoin, managedApplied: { state: 'waiting', note: '', at: '', used } });
  expect(await app.api(applyManaged, {})).toMatchObject({ state: 'waiting', note: 'Quill has been asked to let this computer in.' });
  await app.saveConfig({ tsPendingJoin: undefined });
  expect(await app.api(applyManaged, {})).toMatchObject(told);
});
