import { cpSync, existsSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { openZip } from '#core/server/zip-reader.ts';
import { features } from '#features.server.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { transport } from '#team/sharing/server/door.ts';
import { orgRecords, recordSync } from '#team/sync/server/door.ts';
import { startTeam } from '../../../../../services/cloud/testing-team.ts';
import { startBucket } from '../../../../../services/stand-ins/bucket.ts';
import { exportsState } from '../../shared/exports.ts';
import { complianceMembers, offboardRelease, offboardStatus } from '../../shared/leaving.ts';
import { policyStatus } from '../../shared/policy.ts';
import { setSsoPolicy } from '../../shared/sso.ts';
import { vaultOpenBackup, vaultSetupBegin, vaultSetupConfirm } from '../../shared/vault.ts';
import { sso } from '../sso/sso.ts';
import { _offboard } from './index.ts';
import { isLeftover } from './leftovers.ts';

const code = async (app: TestApp): Promise<number> => (await app.request('/api/entity/company')).status;
/** Every byte that a folder holds. */
function bytesOf(folder: string): Buffer {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return Buffer.concat(files.map((entry) => readFileSync(join(entry.parentPath, entry.name))));
}

test('a seat deactivated at “erase” keeps its data until a backup of it is in the company’s bucket, and then nothing', async () => {
  const bucket = await startBucket();
  onTestFinished(() => bucket.close());
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  const { installId: member = '' } = ben.loadConfig();
  await ann.use(sso).refresh();
  expect(await ann.api(setSsoPolicy, { security: { offboard: 'erase' } })).toMatchObject({ ok: true });

  await ben.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const offer = { entityType: 'company', entityId: 'Comp-1', filename: 'Offer.txt', mimeType: 'text/plain' };
  const { id } = await ben.use(documentFiling).file(offer, Buffer.from('the offer to Marsvik'));
  const filed = (await ben.use(documentFiling).pathOf(id))!;
  const own = join(filed, '..', 'own.txt');
  writeFileSync(own, 'put there by hand');
  mkdirSync(join(ben.dataDir, 'calls'));
  writeFileSync(join(ben.dataDir, 'calls', 'call.txt'), 'a call with Marsvik');
  writeFileSync(`${ben.store.path}.pre-restore`, 'Marsvik, as it was before');

  const check = async (): Promise<void> => {
    await ben.use(_offboard).check('asked');
    await ben.use(_offboard).settled();
  };
  await world.ask(ann, 'setMemberStatus', { memberInstallId: member, status: 'inactive' });
  await check();
  expect(await code(ben)).toBe(423);
  const how = async () => (await ben.api(policyStatus, {})) as { reasons: { how: string }[] };
  expect((await how()).reasons[0]?.how).toContain('nothing has been erased yet (it has no backup storage yet)');

  // The storage comes too late for this seat to read of it, so an admin opens it again.
  expect(await ann.api(offboardRelease, { installId: member })).toMatchObject({ ok: true, erased: false });
  await check();
  expect(await code(ben)).toBe(200);
  const begun = await ann.api(vaultSetupBegin, {});
  const typed = begun.ok ? begun.recoveryKey.split('-').at(-1)! : '';
  expect(await ann.api(vaultSetupConfirm, { typed, understood: true, s3: bucket.settings })).toMatchObject({ ok: true });
  await world.ask(ann, 'setMemberStatus', { memberInstallId: member, status: 'active' });
  await ben.use(sso).refresh();

  bucket.down = true;
  await world.ask(ann, 'setMemberStatus', { memberInstallId: member, status: 'inactive' });
  await check();
  expect(await code(ben)).toBe(423);
  expect((await how()).reasons[0]?.how).toContain('(S3 said 503 SlowDown');
  expect(ben.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Marsvik Seafood' });
  expect(existsSync(filed)).toBe(true);
  expect(await ann.api(complianceMembers, {})).toMatchObject({
    members: [{ name: 'Ann', backup: { ok: false, detail: 'None yet' } }],
    deactivated: [{ name: 'Ben', level: 'erase', state: 'waiting-backup' }],
  });

  bucket.down = false;
  const later = Date.now() + 11 * 60_000;
  ben.now = () => later;
  await check();
  expect(ben.lines.filter((line) => /^\[(erase|offboard|vault)/.test(line)).at(-1)).toMatch(/\[erase\] erased \d+ row\(s\)/);
  const [[, sealed] = [], ...more] = [...bucket.objects].filter(([key]) => key.includes(member));
  const backup = join(ann.dataDir, 'ben.zvvault');
  writeFileSync(backup, sealed!);
  const opened = await ann.api(vaultOpenBackup, { path: backup });
  const zip = await openZip(opened.ok ? opened.out : '');
  expect([more.length, zip.entries.map(({ name }) => name)]).toEqual([
    0,
    expect.arrayContaining(['zovira.db', expect.stringMatching(/^files\/.*Marsvik Seafood.*\/Offer\.txt$/)]),
  ]);
  await zip.close();
  expect(await code(ben)).toBe(410);
  expect((await ben.request('/api/whoami')).status).toBe(200);
  expect(await ben.api(offboardStatus, {})).toMatchObject({ erased: { acked: true, by: 'Ann', org: 'Quill' } });
  expect([existsSync(filed), existsSync(own)]).toEqual([false, true]);
  expect(bytesOf(ben.dataDir).includes('Marsvik')).toBe(false);
  expect(
    Object.keys(JSON.parse(readFileSync(ben.config.path, 'utf8'))).filter((key) => !key.endsWith('Url') && key !== 'roomBaseUrl'),
  ).toEqual(['wiped']);
  expect(await ann.api(complianceMembers, {})).toMatchObject({
    deactivated: [{ state: 'erased', backup: expect.stringContaining(`${member}/`) }],
  });
  expect(await ann.api(offboardRelease, { installId: member })).toMatchObject({ ok: true, erased: true });

  // A folder goes with the test's install, so the next start has a copy.
  const dataDir = join(ann.dataDir, 'ben');
  cpSync(ben.dataDir, dataDir, { recursive: true });
  const again = await startTestApp(features, { dataDir });
  await expect.poll(() => again.loadConfig().installId).toMatch(/^inst_/);
  expect(again.loadConfig().installId).not.toBe(member);
  expect(again.store.count('company')).toBe(0);
  await again.close();
});

test('what the organization shared stays on a locked computer, and goes from one that is to lose it', async () => {
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  const { installId: member = '' } = ben.loadConfig();
  const seat = (status: string): Promise<unknown> => world.ask(ann, 'setMemberStatus', { memberInstallId: member, status });
  await ben.store.put('company', { id: 'Comp-own', companyName: 'Own' });
  await ben.store.put(
    'company',
    { id: 'Comp-theirs', companyName: 'Theirs', syncedFromInstall: ann.loadConfig().installId ?? '' },
    { actor: 'sync' },
  );
  const left = (): string[] => ben.store.getAll('company').map(({ id }) => id);
  const text = async (): Promise<string> => ((await ben.api(policyStatus, {})) as { reasons: { how: string }[] }).reasons[0]?.how ?? '';

  await ann.api(setSsoPolicy, { security: { offboard: 'lock' } });
  // What the seat's phones can fetch goes with it.
  const phoneData = (): unknown => world.cloud.db.prepare('SELECT installId FROM transport_bundles').pluck().all();
  await ben.use(transport).ask('a test', 'deviceBundlePush', { bundle: { data: 'sealed' } });
  expect(phoneData()).toEqual([member]);
  // Asked just before, it knows of no deactivation.
  await ben.use(_offboard).check('asked');
  await seat('inactive');
  expect(phoneData()).toEqual([]);
  await ben.use(orgRecords)._rsOnNotMember('test');
  expect([left(), await text()]).toEqual([['Comp-own', 'Comp-theirs'], expect.stringMatching(/^Nothing on this computer has been erased/)]);
  expect(await ben.api(offboardStatus, {})).toMatchObject({ mark: { level: 'lock', state: 'locked', by: 'Ann' } });

  await world.restartCloud(async () => {
    // Offline, whatever was true stays true.
    expect(await ben.use(_offboard).check('asked')).toMatchObject({ ok: false, offboard: true });
  });
  await seat('active');
  expect(await ben.use(_offboard).check('asked')).toEqual({ ok: true, offboard: false });
  expect(await code(ben)).toBe(200);

  await ann.api(setSsoPolicy, { security: { offboard: 'purge' } });
  await seat('inactive');
  await ben.use(_offboard).check('asked');
  expect([left(), await text()]).toEqual([
    ['Comp-own'],
    expect.stringMatching(/^The data Quill shared with this computer has been removed/),
  ]);
  expect(await code(ben)).toBe(423);
});

test('the rules of an organization end with the membership, whether somebody leaves it or is taken off', async () => {
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example', 'cy@quill.example']);
  const [ann, ben, cy] = world.installs;
  const codes = (): Promise<number[]> => Promise.all([code(ben), code(cy)]);
  const rules = {
    security: { requireAppLock: true, blockExports: true },
    sso: { issuer: 'https://id.example', clientId: 'quill', required: true },
  };
  expect(await ann.api(setSsoPolicy, rules)).toMatchObject({ ok: true });
  await Promise.all([ben, cy].map((app) => app.use(sso).refresh()));
  expect(await codes()).toEqual([423, 423]);

  await world.ask(ben, 'leave');
  await ben.use(orgRecords)._rsPurgeOrgData();
  await world.ask(ann, 'setMemberStatus', { memberInstallId: cy.loadConfig().installId, status: 'inactive' });
  await cy.use(recordSync).pullCycle();
  expect(await codes()).toEqual([200, 200]);
  expect(await cy.api(exportsState, {})).toEqual({ ok: true, off: '' });
});

test('whatever the app writes into its data folder by name is known to the erase', () => {
  const root = join(import.meta.dirname, '../../../..');
  const named = globSync('**/*.ts', { cwd: root })
    .filter((file) => !file.endsWith('.test.ts'))
    .flatMap((file) => [...readFileSync(join(root, file), 'utf8').matchAll(/dataDir, ['"`]([^'"`/]+)/g)].map(([, name = '']) => name));
  const staying = new Set(['out', 'home', 'zovira.config.json', 'managed.json', 'policy.json']);
  expect(named.length).toBeGreaterThan(20);
  expect([...new Set(named)].filter((name) => !isLeftover(name) && !staying.has(name))).toEqual([]);
});
