import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp, type RunningApp } from './kit/app.ts';

test('a locked computer that is marked lost erases itself when it opens; its records and its zone go on at a new one', async () => {
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address };
  await using anns = await startApp({ environment });
  await using bens = await startApp({ companies: 3, environment });
  await using next = await startApp({ environment });
  const send = async (app: RunningApp, path: string, sent: object = {}): Promise<Record<string, string>> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json() as Promise<Record<string, string>>;
  const verify = async (app: RunningApp, userEmail: string, userName: string): Promise<void> => {
    const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
    const appToken = world.cloud.callers.issue({ email: userEmail, installId });
    await send(app, '/api/config', { userEmail, userName, companyName: 'Quill', appToken });
  };
  const join = async (app: RunningApp): Promise<void> => {
    const { invite } = await send(anns, '/api/teamsync/invite', { label: 'Ben', email: 'ben@quill.example' });
    expect(await send(app, '/api/teamsync/join', { invite })).toMatchObject({ ok: true });
    await send(app, '/api/recsync/config', { enabled: true });
  };
  await Promise.all([
    verify(anns, 'ann@quill.example', 'Ann Lee'),
    ...[bens, next].map((app) => verify(app, 'ben@quill.example', 'Ben Roth')),
  ]);
  await send(anns, '/api/teamsync/key/mint');
  await send(anns, '/api/recsync/config', { enabled: true });
  await join(bens);
  await send(bens, '/api/entity/company', { record: { id: 'company-new', companyName: 'Nordlight' } });
  const zone = { entityType: 'company', entityId: 'company-new', title: 'Three loggers for Nordlight', overview: 'They ship in May.' };
  const { url = '' } = await send(bens, '/api/room/publish', zone);
  // It may be at work on this by itself just now.
  await expect.poll(() => send(bens, '/api/lost/work')).toMatchObject({ handOver: { ok: true } });
  const companies = async (app: RunningApp): Promise<number> => {
    await send(app, '/api/recsync/now');
    const { records } = (await (await app.request('/api/entity/company')).json()) as { records: object[] };
    return records.length;
  };
  await companies(bens);
  await expect.poll(() => companies(anns), { interval: 1000 }).toBe(4);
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
  // Both may stand there: the notice opens over the lock where the erasing has begun.
  await ben
    .getByRole('dialog', { name: /^(?:zovira is locked|This computer was removed)$/ })
    .first()
    .waitFor();
  const notice = ben.getByRole('dialog', { name: 'This computer was removed' });
  // It asks once soon after its start, which may have been before it was marked, and then not for half an hour.
  const state = async () => (await (await bens.request('/api/lost/state')).json()) as { lastCheck: string; wiped: object; wiping: boolean };
  await expect.poll(async () => (await state()).lastCheck).not.toBe('');
  const { wiped, wiping } = await state();
  if (!wiped && !wiping) await bens.restart();
  await notice.getByText('Ann Lee at Quill marked this computer lost.').waitFor({ timeout: 90_000 });
  await ben.keyboard.press('Escape');
  await ben.keyboard.press('Escape');
  await expect.poll(() => notice.isVisible()).toBe(true);
  await picture('erased', ben);
  await expect.poll(() => ben.evaluate('localStorage.length')).toBe(0);
  expect(await (await bens.request('/api/entity/company')).text()).not.toContain('Nordlight');

  await join(next);
  await ann.evaluate(`goPanel('organization')`);
  await ann.getByText(/erased .*: [1-9]\S* records/).waitFor();
  const list = ann.locator('#ldLostMount');
  await list.getByLabel('New computer').selectOption({ label: 'Ben Roth · ben@quill.example  (same email — likely the new computer)' });
  await list.getByRole('button', { name: 'Set' }).click();
  await ann.locator('.toast').getByText('New computer set').waitFor();
  await expect.poll(() => companies(next), { interval: 1000 }).toBe(4);
  const rooms = async (): Promise<object[]> => {
    await send(next, '/api/lost/work');
    return ((await (await next.request('/api/room/list')).json()) as { rooms: object[] }).rooms;
  };
  await expect
    .poll(rooms)
    .toMatchObject([{ title: 'Three loggers for Nordlight', entityName: 'Nordlight', entityId: 'company-new', published: true }]);
  await ben.goto(url);
  await ben.getByText('They ship in May.').first().waitFor();
  await picture('zone', ben);
});
