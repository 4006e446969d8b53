import { expect, onTestFinished, test, vi } from 'vitest';
import { fails, startAi } from '../services/stand-ins/ai.ts';
import { startApp } from './kit/app.ts';
import { button, openFromList } from './kit/go.ts';
import { settled } from './kit/settled.ts';

test('nothing is approved until the agents are on; then a change is, and a mail without a mailbox opens in the composer', async () => {
  await using app = await startApp({ companies: 6 });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ signature: '<p>Elin Hale, Quill</p>' }) });
  const [page, other] = [await app.open(), await app.open()];
  for (const window of [other, page]) await window.locator('#qvlPill', { hasText: 'agents · dry · 3' }).waitFor();
  await page.locator('#qvlPill').click();
  await page.getByText('The agents are off').waitFor();
  expect(await button(page, 'Update').isDisabled()).toBe(true);

  await button(page, 'Turn agents on').click();
  await button(page, 'Send all 2').waitFor();
  await other.locator('#qvlPill', { hasText: 'agents · on · 3' }).waitFor();
  await button(page, 'Update').click();
  await page.locator('#qvlPill', { hasText: 'agents · on · 2' }).waitFor();

  await page.getByRole('tab', { name: 'Settings' }).click();
  await page.locator('#qvlHour').fill('27');
  await page.getByRole('combobox', { name: 'Slipping deals' }).selectOption('auto');
  await page.getByText('deal slip: always do it').first().waitFor();
  await button(page, 'Save').click();
  await button(page, /^They run at 23:00/).waitFor();

  await page.getByRole('tab', { name: 'Waiting' }).click();
  // A press right after a card was settled passes for the second half of a double click, and no hand is as quick as this.
  const letter = page.locator('[contenteditable]', { hasText: /one gateway is enough[^]*Elin Hale, Quill/ });
  await vi.waitFor(async () => {
    if (!(await letter.isVisible())) await button(page, 'Send').click({ timeout: 2000 });
    await letter.waitFor({ timeout: 2000 });
  });
  expect(await page.locator('#qvlMount [data-pid]').count()).toBe(2);

  // A draft that was only looked at is still the agents', and one that was edited shows so.
  const draft = async () => (await (await app.request('/api/entity/email_send/proposal-1-draft')).json()) as { record: { kind: string } };
  await page.evaluate('_inboxComposeClose()');
  const before = (await draft()).record.kind;
  // The first press is at work until the list is read again.
  await vi.waitFor(async () => {
    await button(page, 'Edit').click();
    await page.locator('#inbCmpBody2').waitFor({ timeout: 2000 });
  });
  await page.locator('#inbCmpBody2').press('Control+Home');
  await page.keyboard.type('Gladly. ');
  await page.evaluate('_inboxComposeClose()');
  await page.locator('#qvlMount .qvl-words', { hasText: 'Gladly. Hi Dana' }).waitFor();
  expect([before, (await draft()).record.kind]).toEqual([expect.not.stringContaining('user_draft'), 'user_draft']);
});

test('rows of Needs doing are cleared one by one and together, and come back with Undo', async () => {
  await using app = await startApp();
  const put = (type: string, record: object) => app.request(`/api/entity/${type}`, { method: 'POST', body: JSON.stringify({ record }) });
  await put('company', { id: 'sea', companyName: 'Marsvik' });
  await put('opportunity', { id: 'deal', name: 'Sensors', companyId: 'sea', closeDate: '2020-01-02' });
  await put('activity', { id: 'task', activityType: 'task', subject: 'Ring Ann', status: 'open', companyId: 'sea' });
  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik');
  const deal = page.locator('[data-needrow]', { hasText: 'Sensors was to close' });

  await deal.getByRole('button', { name: 'Put away for a week' }).click();
  // The offer to undo stays as long as the pointer rests on it.
  await page.locator('#needsCleared').hover();
  await deal.waitFor({ state: 'detached' });
  await button(page, 'Undo').click();
  await deal.waitFor();

  // Each new drawing of the card ends the picking, and one may still be on its way.
  await vi.waitFor(async () => {
    if (!(await page.locator('#zvnbAll').isVisible())) await page.locator('#zvnbToggle').click();
    await page.locator('#zvnbAll').check({ timeout: 2000 });
    await page.locator('#zvnbDone').click({ timeout: 2000 });
  });
  await page.getByText('1 done, 1 cleared').first().waitFor();
  await button(page, 'Undo clearing').click();
  await deal.waitFor();
  await expect.poll(() => page.locator('[data-needrow]').count()).toBe(1);

  await button(page, 'Run agents').click();
  await page.locator('[data-needpid]').getByRole('button', { name: 'Review' }).click();
  await page.locator('[data-needbox]').getByText('Also adds 1 task').waitFor();
});

test('what is picked in Needs doing stays what was ticked, whatever comes in meanwhile', async () => {
  await using app = await startApp();
  const put = (type: string, record: object) => app.request(`/api/entity/${type}`, { method: 'POST', body: JSON.stringify({ record }) });
  const task = (id: string, dueDate: string) =>
    put('activity', { id, activityType: 'task', subject: `Ring ${id}`, status: 'open', companyId: 'sea', dueDate });
  await put('company', { id: 'sea', companyName: 'Marsvik' });
  await task('ann', '2020-03-03');
  await task('bo', '2020-03-04');
  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik');
  await page.evaluate(settled);
  // A run that was started elsewhere and found nothing shows too.
  await app.request('/api/qvl/run-account', { method: 'POST', body: JSON.stringify({ type: 'company', id: 'sea' }) });
  await page.locator('#zvNeedsAgentLine', { hasText: 'looked here just now' }).waitFor();

  await page.locator('#zvnbToggle').click();
  await page.getByRole('checkbox', { name: 'Select: Ring ann' }).check();
  await task('first', '2020-01-01');
  await page.evaluate('_entityDetailRefresh()');
  await page.locator('#zvnbDone').click();
  await page.getByText('1 done').first().waitFor();
  await page.locator('[data-needrow]', { hasText: 'Ring first' }).waitFor();
  await page.locator('[data-needrow]', { hasText: 'Ring ann' }).waitFor({ state: 'detached' });
});

test('a document’s row stays when its scan fails, and goes when its review is applied', async () => {
  await using app = await startApp();
  const model = await startAi(fails.down);
  onTestFinished(() => model.close());
  const post = (path: string, body: object) => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  await post('/api/config', model.config('custom'));
  await post('/api/entity/company', { record: { id: 'sea', companyName: 'Marsvik' } });
  const upload = '/api/documents/stream?entityType=company&entityId=sea&filename=rfp.txt&mimeType=text/plain';
  expect((await app.request(upload, { method: 'PUT', body: 'Send us your bid. '.repeat(30) })).ok).toBe(true);
  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik');

  await button(page, 'Read it in').click();
  await page.getByText('Could not enrich').first().waitFor();
  model.say({ json: { tasks: [{ subject: 'Send the bid', due: '2099-01-02' }] } });
  await button(page, 'Read it in').click();
  await button(page, 'Apply').click();
  await page.locator('[data-needrow]', { hasText: 'Send the bid' }).waitFor();
  await page.locator('[data-needrow]', { hasText: 'rfp.txt' }).waitFor({ state: 'detached' });
});
