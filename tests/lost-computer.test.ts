import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp, type RunningApp } from './kit/app.ts';

test('an administrator marks a colleague’s locked computer lost; it erases itself when it opens, and tells so in its window', async () => {
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address };
  await using anns = await startApp({ environment });
  await using bens = await startApp({ companies: 3, environment });
  const send = async (app: RunningApp, path: string, sent: object = {}): Promise<Record<string, string>> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json() as Promise<Record<string, string>>;
  const verify = async (app: RunningApp, userEmail: string, userName: string): Promise<void> => {
    const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
    const appToken = world.cloud.callers.issue({ email: userEmail, installId });
    await send(app, '/api/config', { userEmail, userName, companyName: 'Quill', appToken });
  };
  await Promise.all([verify(anns, 'ann@quill.example', 'Ann Lee'), verify(bens, 'ben@quill.example', 'Ben Roth')]);
  await send(anns, '/api/teamsync/key/mint');
  const { invite } = await send(anns, '/api/teamsync/invite', { label: 'Ben', email: 'ben@quill.example' });
  expect(await send(bens, '/api/teamsync/join', { invite })).toMatchObject({ ok: true });
  for (const path of ['/api/lock/set', '/api/lock/now']) await send(bens, path, { passphrase: 'correct horse' });

  const ann = await anns.open();
  const picture = async (name: string, page = ann): Promise<void> => {
    const folder = process.env['ZOVIRA_SHOT'];
    if (folder) await page.screenshot({ path: `${folder}-${name}.png` });
  };
  await ann.evaluate(`goPanel('organization')`);
  await ann.getByRole('button', { name: 'Lost…' }).click();
  const dialog = ann.getByRole('dialog', { name: 'Is Ben Roth’s computer lost?' });
  await picture('dialog');
  await dialog.getByRole('button', { name: 'Mark lost and erase' }).click();
  await ann.locator('.toast').getByText('Marked lost').waitFor();
  await ann.getByText('erases itself when it next opens').last().waitFor();
  await picture('list');

  const ben = await bens.open();
  await ben.getByRole('dialog', { name: 'zovira is locked' }).waitFor();
  await bens.restart();
  const notice = ben.getByRole('dialog', { name: 'This computer was removed' });
  await notice.getByText('Ann Lee at Quill marked this computer lost.').waitFor({ timeout: 90_000 });
  await ben.keyboard.press('Escape');
  await ben.keyboard.press('Escape');
  expect(await notice.isVisible()).toBe(true);
  await picture('erased', ben);
  expect(await ben.evaluate('localStorage.length')).toBe(0);
  expect((await bens.request('/api/entity/company')).status).toBe(410);

  await ann.evaluate(`goPanel('organization')`);
  await ann.getByText(/erased .*: [1-9]\S* records/).waitFor();
});
