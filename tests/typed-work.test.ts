import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { button, openFromList } from './kit/go.ts';

test('what is typed outlives Escape, a click in the menu and Done', async () => {
  await using app = await startApp({ companies: 10 });
  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik Seafood');

  await page.getByRole('textbox', { name: 'Add a note' }).fill('Wants three loggers');
  await page.keyboard.press('Enter');
  await page.locator('#entityNoteText').waitFor();
  for (const _ of [1, 2]) {
    await page.keyboard.press('Escape');
    await page.getByText('Discard what you typed?').waitFor();
    await page.keyboard.press('Escape');
    await page.getByText('Discard what you typed?').waitFor({ state: 'detached' });
  }
  expect(await page.locator('#entityNoteText').inputValue()).toBe('Wants three loggers');
  await page.keyboard.press('Escape');
  await button(page, 'Discard').click();

  await button(page, 'Edit fields').click();
  const revenue = page.getByRole('textbox', { name: 'Revenue' });
  await revenue.fill('12 months');
  await button(page, 'Contacts').click();
  await page.locator('.toast', { hasText: 'Your changes to Marsvik Seafood are not saved yet' }).waitFor();
  await button(page, 'Back to it').click();
  await expect.poll(() => revenue.inputValue()).toBe('12 months');
  await revenue.press('Enter');
  await page.getByText('“12 months” is no amount').waitFor();
  await revenue.fill('1.500.000,00');
  await revenue.press('Enter');
  await page.locator('.card dd', { hasText: '$1,500,000' }).waitFor();

  await button(page, /^Add a contact/).click();
  await page.getByRole('textbox', { name: 'First name' }).fill('Ysolde');
  await page.keyboard.press('Escape');
  await page.locator('#confirmModal').getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('dialog', { name: 'Add a contact' }).getByRole('button', { name: 'Done', exact: true }).click();
  await page.getByText('Ysolde was added').first().waitFor();
});

test('a window asks before it closes over typed work, and locks without asking', async () => {
  await using app = await startApp({ companies: 10 });
  const page = await app.open();
  let asked = 0;
  page.on('dialog', (question) => void (asked++, question.dismiss()));
  const close = async (): Promise<number> => {
    const before = asked;
    await page.close({ runBeforeUnload: true });
    await expect.poll(() => asked).toBe(before + 1);
    return asked;
  };
  await page.evaluate(`goPanel('followup-library')`);
  await button(page, 'New template').click();
  await page.getByLabel('Subject', { exact: true }).fill('Half a sen');
  expect(await close()).toBe(1);
  expect(await page.getByLabel('Subject', { exact: true }).inputValue()).toBe('Half a sen');
  await page.keyboard.press('Escape');
  await button(page, 'Discard').click();

  await openFromList(page, 'Companies', 'Marsvik Seafood');
  await button(page, 'Edit fields').click();
  await page.getByRole('textbox', { name: 'City' }).fill('Berg');
  expect(await close()).toBe(2);

  // Nor does a page beside it, which hears of the lock a moment later.
  await page.evaluate(`_zvSplitOpen('right', 'company', 'company-2', 'Beside', 'building')`);
  const beside = page.frameLocator('.split-pane iframe');
  await beside.getByRole('button', { name: 'Edit fields' }).click();
  await beside.getByRole('textbox', { name: 'City' }).fill('Tal');
  await page.evaluate(`onEvent({ type: 'app_lock' })`);
  await page.locator('.split-pane').waitFor({ state: 'detached' });
  await page.getByRole('textbox', { name: 'City' }).waitFor({ state: 'detached' });
  expect(asked).toBe(2);
});

test('what is typed in a pane beside the page moves with it, and isn’t closed away unasked', async () => {
  await using app = await startApp({ companies: 10, arranged: true });
  const page = await app.open();
  await page.locator('#topFind .find').waitFor();
  await page.evaluate(`_zvSplitOpen('right', 'company', 'company-1', 'Marsvik Seafood', 'building')`);
  const pane = page.locator('.split-pane');
  const inside = page.frameLocator('.split-pane iframe');
  await inside.getByRole('button', { name: 'Edit fields' }).click();
  const city = inside.getByRole('textbox', { name: 'City' });
  await city.fill('Berg');
  await pane.getByRole('button', { name: 'Move this pane' }).click();
  await page.locator('#zvSplitPane_left').waitFor();
  expect(await city.inputValue()).toBe('Berg');
  for (const name of ['Close this pane', 'Close the pane and open']) {
    await pane.getByRole('button', { name }).click();
    await page.locator('#confirmModal').getByRole('button', { name: 'Cancel' }).click();
    expect(await city.inputValue()).toBe('Berg');
  }
  await city.press('Enter');
  await inside.getByText('Berg').first().waitFor();

  // Whoever goes on in there finds that page named above it, and opens it full size.
  await page.frames().at(-1)!.evaluate(`_openEntityPage('company', 'company-2')`);
  const name = await inside
    .getByRole('heading', { level: 1 })
    .getByText(/^(?!Marsvik)./)
    .first()
    .textContent();
  await pane.locator('header').getByText(name!.trim()).waitFor();
  await pane.getByRole('button', { name: 'Close the pane and open' }).click();
  await page.locator('#viewEntityDetail h1').getByText(name!.trim()).waitFor();
});

test('a restore that waits is told in every window, also in one that opens later', async () => {
  await using app = await startApp();
  const page = await app.open();
  const { path } = (await (await app.request('/api/backup/snapshot?dest=folder')).json()) as { path: string };
  await page.waitForFunction(() => '_openEntityPage' in globalThis);
  const body = JSON.stringify({ name: path.split(/[\\/]/).at(-1), includeConfig: false });
  await app.request('/api/backup/restore-file', { method: 'POST', headers: { 'content-type': 'application/json' }, body });
  for (const window of [page, await app.open()]) await window.locator('.toast', { hasText: 'A restore is waiting' }).waitFor();
});

test('ticks of a roll call that is not saved yet outlive a change of the practice', async () => {
  await using app = await startApp({ packs: ['club'] });
  const save = async (record: object): Promise<{ id: string }> =>
    (await (
      await app.request('/api/entity/practice', {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ record }),
      })
    ).json()) as { id: string };
  const { id } = await save({ name: 'Hills', practiceDate: '2026-03-03', status: 'Scheduled' });
  const page = await app.open();
  await page.evaluate(`_openEntityPage('practice', '${id}')`);
  await page.getByRole('checkbox', { name: 'Mara Okafor' }).check();
  await save({ id, location: 'Mill Pond' });
  await button(page, 'Newer data — refresh').click();
  await page.locator('.card dd', { hasText: 'Mill Pond' }).waitFor();
  expect(await page.getByRole('checkbox', { name: 'Mara Okafor' }).isChecked()).toBe(true);
  await page.getByRole('button', { name: 'Mark done' }).click();
  await page.locator('.toast', { hasText: 'Practice done' }).waitFor();
  expect(await (await app.request(`/api/club/roll-call?id=${id}`)).json()).toMatchObject({ here: 1, practice: { status: 'Done' } });
});
