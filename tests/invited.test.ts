// A new colleague in the browser, on the real cloud.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { features } from '#features.server.ts';
import { mintKey, teamInvite } from '#team/organization/shared/routes.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test.each([
  ['with the first code that is asked for', false],
  ['without a code where IT has set the computer up', true],
])('whoever was invited by their company verifies their address and joins it %s', async (_, isByIt) => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [ann] = world.installs;
  await ann.api(mintKey, {});
  const made = await ann.api(teamInvite, { email: 'ben@quill.example' });
  const invite = made.ok ? made.invite : '';
  const folder = mkdtempSync(join(tmpdir(), 'zovira-it-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  if (isByIt)
    writeFileSync(join(folder, 'managed.json'), JSON.stringify({ orgId: ann.loadConfig().claimedOrgId, orgName: 'Quill', invite }));
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address, ZOVIRA_MACHINE_DIR: folder };
  await using app = await startApp({ greets: true, environment });
  const page = await app.open();
  const organization = page.getByRole('dialog', { name: 'Your company' });
  if (isByIt) await organization.getByText('This computer was set up for Quill.').waitFor();
  else await organization.getByLabel('Code').fill(invite);
  if (process.env['ZOVIRA_SHOT']) await page.screenshot({ path: process.env['ZOVIRA_SHOT'] });
  await organization.getByRole('button', { name: 'Join' }).click();

  const identity = page.getByRole('dialog', { name: 'Sharing identity' });
  async function verify(email: string): Promise<void> {
    for (const [label, text] of Object.entries({ Email: email, Name: 'Ben Lund', Company: 'Quill' }))
      await identity.getByLabel(label, { exact: true }).fill(text);
    await identity.getByRole('button', { name: 'Send code' }).click();
    await identity.getByText('Code sent').waitFor();
    const [, code = ''] = /code is (\d{6})/.exec(world.smtp.deliveries.at(-1)!.source.toString())!;
    await identity.getByLabel('Code').fill(code);
    await identity.getByRole('button', { name: 'Verify' }).click();
  }
  if (!isByIt) {
    await verify('ben@home.example');
    await organization.getByText('This invite is for another address than ben@home.example.').waitFor();
    await organization.getByRole('button', { name: 'Use another address' }).click();
  }
  await verify('ben@quill.example');
  await page.getByRole('heading', { name: 'You’re in Quill.' }).waitFor();
});
