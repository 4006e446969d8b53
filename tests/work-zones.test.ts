import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test('a teammate gets a page from the walk, works on it, and what they ask for stands on the owner’s side', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 5, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const post = async (path: string, sent: object): Promise<Record<string, string>> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json() as Promise<Record<string, string>>;
  const { userEmail: email = '', installId = '' } = (await (await app.request('/api/config')).json()) as Record<string, string>;
  await post('/api/config', { appToken: world.cloud.callers.issue({ email, installId }) });
  const page = await app.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));

  await page.locator('.nav-item[data-panel="shared-accounts"]').click();
  await page.getByRole('button', { name: 'New zone' }).click();
  await page.getByRole('menuitem', { name: 'Work Zone' }).click();
  const walk = page.getByRole('dialog', { name: 'New Work Zone' });
  const next = walk.getByRole('button', { name: 'Next' });
  await next.click();
  await walk.getByText('Pick somebody, or type them in.').waitFor();
  await walk.getByLabel('Name', { exact: true }).fill('Mia Berg');
  await walk.getByLabel('Email').fill(' Mia@Halewright.example');
  await next.click();
  await walk.getByLabel('Add an account').fill('marsvik');
  await walk.getByRole('button', { name: '+ Add' }).click();
  await next.click();
  await next.click();
  await walk.getByRole('button', { name: 'Publish the page' }).click();
  await walk.getByRole('button', { name: /Send mia@halewright.example the invite/ }).click();
  await walk.getByRole('button', { name: 'Sent' }).waitFor();
  const [invite] = world.smtp.deliveries;
  const link = /http\S+[?&]p=[\w-]+/.exec(invite!.source.toString().replace(/=\r\n/g, '').replaceAll('=3D', '='))?.[0] ?? '';
  await page.keyboard.press('Escape');

  const reader = await (await page.context().browser()!.newContext()).newPage();
  await reader.goto(link);
  await reader.getByText('You: Mia').waitFor();
  await reader.getByRole('button', { name: 'Marsvik Seafood' }).first().click();
  await reader.getByPlaceholder('Add a to-do…').fill('Call the plant');
  await reader.getByRole('button', { name: 'Add', exact: true }).click();
  await reader.getByLabel('Done').check();
  await reader.getByLabel('New stage').selectOption('Closed Won');
  await reader.getByRole('button', { name: 'Propose' }).click();
  await reader.getByText('waiting on Elin').waitFor();

  const { zones } = (await (await app.request('/api/work-zone/list')).json()) as { zones: { id: string; roomId: string }[] };
  const made = zones.find(({ roomId }) => roomId)!;
  const filed = async (): Promise<object> => {
    await post('/api/room/activity', { id: made.roomId });
    return ((await (await app.request(`/api/work-zone/get?id=${made.id}`)).json()) as { zone: object }).zone;
  };
  await expect.poll(filed).toMatchObject({
    todos: [{ text: 'Call the plant', done: true, by: 'Mia Berg' }],
    proposals: [{ stage: 'Closed Won', status: 'open' }],
  });

  await page.locator('.nav-item[data-panel="shared-accounts"]').click();
  await page.getByRole('tab', { name: 'Shares and Zones' }).click();
  const line = page.locator(`[data-zone="${made.roomId}"]`);
  await line
    .getByRole('button', { name: /Edit|Manage|Open/ })
    .first()
    .click();
  await page.locator('#wzPage .wz-asked', { hasText: 'stage → Closed Won' }).waitFor();
  await page.frameLocator('#wzFrame').getByText('Preview —').waitFor();

  // Back from an account leads here, where what was typed still stands.
  await page.getByLabel('Add an account').fill('tun');
  await page.getByRole('region', { name: 'Accounts' }).getByText('Marsvik Seafood').click();
  await page.getByRole('heading', { name: 'Marsvik Seafood', level: 1 }).waitFor();
  await page.evaluate('_navGoBack()');
  await expect.poll(() => page.locator('#wzPage #wzFind').filter({ visible: true }).inputValue()).toBe('tun');

  const targets = page.getByRole('region', { name: 'Targets' });
  await targets.getByRole('button', { name: 'Add targets' }).click();
  const adding = page.getByRole('dialog', { name: 'Add targets' });
  await adding.getByLabel('Accounts').fill('1. Marsvik Seafood\n2. Tundra Foods');
  await adding.getByRole('button', { name: 'Look them up' }).click();
  await adding.getByLabel('Website of Tundra Foods').fill('tundra.example');
  await adding.getByRole('button', { name: 'Add to the page' }).click();
  await targets.getByText('Tundra Foods').waitFor();
  await page.getByRole('button', { name: 'Update now' }).click();
  await page.getByText('The page is up').first().waitFor();
  await reader.reload();
  await reader.getByRole('button', { name: 'Targets 2' }).click();
  await reader.getByLabel('Where Tundra Foods stands').selectOption('Meeting set');
  const standing = async (): Promise<unknown> => {
    await post('/api/room/activity', { id: made.roomId });
    return ((await (await app.request(`/api/work-zone/targets/export?id=${made.id}`)).json()) as { csv: string }).csv;
  };
  await expect.poll(standing).toContain('Tundra Foods,Meeting set,Mia Berg');

  await page.getByRole('button', { name: 'Unpublish' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Unpublish' }).click();
  await page.locator('#wzPage').getByText('NOT PUBLISHED').waitFor();
  await reader.reload();
  await reader.getByText('Call the plant').waitFor({ state: 'detached' });
  expect(faults).toEqual([]);
});
