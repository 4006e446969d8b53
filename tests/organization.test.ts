import { expect, test } from 'vitest';
import type { Page } from 'playwright-core';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp, type RunningApp } from './kit/app.ts';

/** Makes the app the verified install of a person. */
async function verify(
  app: RunningApp,
  email: string,
  userName: string,
  issue: (email: string, installId: string) => string,
): Promise<void> {
  const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
  const body = JSON.stringify({ userEmail: email, userName, companyName: 'Quill', appToken: issue(email, installId) });
  await app.request('/api/config', { method: 'POST', body });
}

test('a colleague joins with one pasted invite once an administrator approves, works on the team’s accounts under a manager’s eyes, and keeps only their own when removed', async () => {
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address };
  await using anns = await startApp({ companies: 3, environment });
  await using bens = await startApp({ environment });
  const issue = (email: string, installId: string): string => world.cloud.callers.issue({ email, installId });
  await Promise.all([verify(anns, 'ann@quill.example', 'Ann Lee', issue), verify(bens, 'ben@quill.example', 'Ben Roth', issue)]);
  const [ann, ben] = await Promise.all([anns.open(), bens.open()]);
  const faults: string[] = [];
  for (const page of [ann, ben]) page.on('pageerror', ({ message }) => faults.push(message));
  const press = (page: Page, name: string): Promise<void> => page.getByRole('button', { name, exact: true }).click();
  const told = (page: Page, words: string): Promise<void> => page.locator('.toast').getByText(words).last().waitFor();
  const openPairing = (page: Page): Promise<unknown> => page.evaluate(`goPanel('config'); _cfgSub('integrations', 'team')`);

  await openPairing(ann);
  await press(ann, 'Found an organization');
  await told(ann, 'Org key minted');
  await ann.evaluate(`goPanel('organization')`);
  await ann.getByText('Every join waits for an administrator').click();
  await told(ann, 'Approval required');
  await ann.getByPlaceholder('Their email (required)').fill('ben@quill.example');
  await press(ann, 'Copy the whole invite');
  await told(ann, 'Invite created');
  const made = (await (await anns.request('/api/org/admin')).json()) as { org: { invites: Record<string, { email: string }> } };
  const [code] = Object.keys(made.org.invites);
  const { pairing } = (await (await anns.request('/api/teamsync/key/pairing')).json()) as { pairing: string };
  const [, orgId, key] = pairing.split(':');

  await openPairing(ben);
  await ben.locator('#tsInvite').fill(`zvteam1:${orgId}:${code}:${key}`);
  await press(ben, 'Join');
  await ben.getByText('Waiting for approval').waitFor();
  await ann.evaluate(`goPanel('organization')`);
  await press(ann, 'Approve');
  await told(ann, 'They are in.');
  await press(ben, 'Check again');
  await told(ben, 'Approved · paired with');

  for (const page of [ann, ben]) {
    await openPairing(page);
    await page.getByText('Share my records with my team').click();
    await told(page, 'Shared records on');
  }
  await ben.getByRole('button', { name: 'Companies' }).first().click();
  await ben.getByText('Marsvik Seafood').first().click();
  await ben.getByRole('heading', { name: 'Marsvik Seafood' }).first().waitFor();

  const send = async (app: RunningApp, path: string, sent: object): Promise<unknown> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json();
  const companies = async (): Promise<string[]> => {
    await send(bens, '/api/recsync/now', {});
    const { records } = (await (await bens.request('/api/entity/company')).json()) as { records: { id: string }[] };
    return records.map(({ id }) => id).toSorted();
  };
  await send(bens, '/api/recsync/config', { enabled: true });
  await send(anns, '/api/recsync/config', { enabled: true, defaultAud: 'org' });
  await send(anns, '/api/recsync/now', {});
  await expect.poll(companies, { interval: 1000 }).toEqual(['company-1', 'company-2', 'company-3']);

  // Both work on one account at the same time, and each has what the other wrote.
  const account = async (app: RunningApp): Promise<object> => {
    for (const each of [bens, anns]) await send(each, '/api/recsync/now', {});
    return ((await (await app.request('/api/entity/company/company-1')).json()) as { record: object }).record;
  };
  await Promise.all([
    send(bens, '/api/entity/company', { record: { id: 'company-1', companyPhone: '+1 503 555 0100' } }),
    send(anns, '/api/entity/company', { record: { id: 'company-1', companyCity: 'Ilwaco' } }),
  ]);
  const both = { companyName: 'Marsvik Seafood', companyPhone: '(503) 555-0100', companyCity: 'Ilwaco' };
  for (const app of [anns, bens]) await expect.poll(() => account(app), { interval: 1000 }).toMatchObject(both);

  // Ann becomes Ben’s manager, and reads on the Team page what he does there.
  await ann.evaluate(`goPanel('organization')`);
  await ann.getByLabel('Who Ben Roth reports to').selectOption({ label: 'reports to Ann Lee' });
  await told(ann, 'Reporting line saved');
  const deal = { name: 'Twelve loggers', stage: 'Proposal', amount: 48_000, companyId: 'company-1', company: 'Marsvik Seafood' };
  await send(bens, '/api/entity/opportunity', { record: deal });
  await send(bens, '/api/teamsync/push', { force: true });
  await ann.evaluate(`goPanel('team')`);
  await press(ann, 'Your team');
  const team = ann.getByRole('dialog', { name: 'Your team' });
  await team.locator('.li', { hasText: 'Ben Roth' }).getByRole('button', { name: 'Add' }).click();
  await press(ann, 'Done');
  await press(ann, 'Pull now');
  await ann.getByRole('row', { name: /^Ben Roth/ }).waitFor();
  await ann.getByRole('tab', { name: 'Activity' }).click();
  await ann.locator('.td-metrics').getByText('New deals').click();
  await ann.getByText('Twelve loggers').first().waitFor();

  await send(bens, '/api/entity/company', { record: { companyName: 'Ben’s own' } });
  await expect.poll(companies).toHaveLength(4);
  await ann.evaluate(`goPanel('organization')`);
  const roster = ann.locator('#orgRosterMount').getByText('Ben Roth', { exact: true });
  await roster.first().waitFor();
  await press(ann, 'Deactivate');
  await ann.getByRole('dialog').getByRole('button', { name: 'Deactivate' }).click();
  await roster.first().waitFor({ state: 'detached' });
  await expect.poll(companies, { interval: 1000 }).toHaveLength(1);
  expect(await companies()).not.toContain('company-1');
  expect(faults).toEqual([]);
});
