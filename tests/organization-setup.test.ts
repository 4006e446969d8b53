import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startBucket } from '../services/stand-ins/bucket.ts';
import { trustedCertificate } from '../services/stand-ins/stand-in.ts';
import { startApp } from './kit/app.ts';

test('an administrator sets backups, rules and people up in one walk, and no file leaves the app after it', async () => {
  const bucket = await startBucket();
  const folder = mkdtempSync(join(tmpdir(), 'zovira-setup-'));
  onTestFinished(async () => {
    await bucket.close();
    rmSync(folder, { recursive: true });
  });
  const trusted = join(folder, 'trusted.pem');
  writeFileSync(trusted, trustedCertificate().cert);
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address, NODE_EXTRA_CA_CERTS: trusted };
  await using app = await startApp({ companies: 5, environment });
  const post = (path: string, sent: object) => app.request(path, { method: 'POST', body: JSON.stringify(sent) });
  const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
  const userEmail = 'ann@quill.example';
  await post('/api/config', {
    userEmail,
    userName: 'Ann',
    orgName: 'Quill',
    appToken: world.cloud.callers.issue({ email: userEmail, installId }),
  });
  await post('/api/teamsync/key/mint', {});

  const page = await app.open();
  let pictures = 0;
  const picture = async (): Promise<void> => {
    const named = process.env['ZOVIRA_SHOT'];
    if (named) await page.screenshot({ path: `${named}-${(pictures += 1)}.png` });
  };
  await page.evaluate(`goPanel('config').then(() => switchConfigTab('security'))`);
  const strip = page.locator('#zvOrgSetupStrip');
  await strip.getByText('0 of 4 in place').waitFor();
  await picture();
  await strip.getByRole('button', { name: 'Start' }).click();
  const walk = page.locator('dialog#zvOrgSetup');
  const press = (name: string) => walk.getByRole('button', { name, exact: true }).click();
  await picture();
  await press('Start');
  await picture();
  await press('Save and continue');
  await walk.getByText('The issuer address and the client ID are both needed.').waitFor();
  await walk.getByLabel('Client ID').fill('zovira-at-quill');
  await press('Leave this for later ›');
  await press('Back');
  expect(await walk.getByLabel('Client ID').inputValue()).toBe('zovira-at-quill');
  await press('Leave this for later ›');
  await press('Make the recovery key');
  await walk.locator('.vault-key span').first().waitFor();
  const groups = await walk.locator('.vault-key span').allTextContents();
  expect(groups).toHaveLength(13);
  await walk.getByLabel('Last group').fill('wrong');
  await walk.getByText('I have saved the recovery key').click();
  await press('Continue');
  await walk.getByText('That is not the last group of the key.').waitFor();
  await picture();
  await walk.getByLabel('Last group').fill(` ${groups.at(-1)!.toLowerCase()}`);
  await press('Continue');
  const { settings } = bucket;
  const fields = {
    Bucket: settings.bucket,
    Region: settings.region,
    'Access key ID': settings.accessKeyId,
    'Store address': settings.endpoint,
  };
  for (const [label, value] of Object.entries(fields)) await walk.getByLabel(label, { exact: true }).fill(value);
  await walk.getByLabel('Secret key').fill('not the secret of it');
  await press('Test the bucket and turn on');
  await walk.getByText('The bucket did not take a test file. S3 said 403').waitFor();
  expect(await walk.getByLabel('Bucket', { exact: true }).inputValue()).toBe(settings.bucket);
  await picture();
  await walk.getByLabel('Secret key').fill(settings.secretAccessKey);
  await press('Test the bucket and turn on');
  await walk.getByText('No exports: data stays in the app').click();
  await press('Save and continue');
  await walk.getByLabel('Email').fill('ben@quill.example');
  await press('Make the invite');
  await walk.getByText('The invite for ben@quill.example').waitFor();
  await picture();
  await press('Finish');
  await walk.getByText('3 of 4 in place').waitFor();
  await picture();
  await press('Done');
  await strip.getByText('3 of 4 in place').waitFor();

  const vault = page.locator('section.card', { has: page.locator('#zvVaultBody') });
  await vault.getByRole('button', { name: 'Back up now' }).click();
  await page.locator('.toast-title', { hasText: 'Backed up' }).waitFor();
  await vault.getByRole('cell', { name: 'covered' }).waitFor();
  await page.locator('#zvComplianceCard').getByRole('cell', { name: 'Ann' }).waitFor();
  await picture();
  await vault.scrollIntoViewIfNeeded();
  await picture();
  expect([...bucket.objects.keys()].filter((key) => key.endsWith('.zvvault'))).toHaveLength(1);

  await vault.getByText('Another bucket or other keys for it').click();
  for (const [label, value] of Object.entries(fields)) await vault.getByLabel(label, { exact: true }).fill(value);
  await vault.getByLabel('Secret key').fill('not the secret of it');
  await vault.getByRole('button', { name: 'Test the bucket and use it' }).click();
  await vault.getByText('S3 said 403').waitFor();
  await vault.scrollIntoViewIfNeeded();
  await picture();

  let downloads = 0;
  page.on('download', () => (downloads += 1));
  await page.evaluate(`_etExport('company', 'csv', 'download')`);
  await page.locator('.toast-msg', { hasText: 'Quill has turned off exports.' }).waitFor();
  const pressChip = (kind: string, type: string, id: string) =>
    page.evaluate(
      `{ const chip = document.createElement('button'); _zvExportChip(chip, ${JSON.stringify({ kind, type, id })}); chip.click(); }`,
    );
  const { records } = (await (await app.request('/api/entity/contact')).json()) as { records: { id: string }[] };
  const person = records[0]!.id;
  await page.evaluate(`document.querySelector('#toasts').replaceChildren()`);
  await pressChip('vcard', 'contact', person);
  await page.locator('.toast-msg', { hasText: 'Quill has turned off exports.' }).waitFor();
  expect(downloads).toBe(0);
  expect((await app.request(`/api/export/vcard?type=contact&id=${person}`)).status).toBe(403);
  await picture();
  const meeting = { id: 'Act-meeting', activityType: 'Meeting', subject: 'The cold room', meetingStart: '2026-12-30T10:00:00Z' };
  expect((await post('/api/entity/activity', { record: meeting })).ok).toBe(true);
  await pressChip('ics', 'activity', meeting.id);
  await expect.poll(() => downloads).toBe(1);
});
