import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('a series is built for the ticked people, an email gets the owner’s words, and automatic needs a second yes', async () => {
  await using app = await startApp({ companies: 20 });
  const page = await app.open();
  await page.waitForFunction(() => '_zvZoneCampOpen' in globalThis);
  await page.evaluate("void _zvZoneCampOpen('Room-sample-2')");
  const window = page.locator('#zvZcModal');
  /** Has the answer to a step wait, as while an AI writes. */
  async function holdBack(verb: string): Promise<() => void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    await page.route(`**/api/room/campaign/${verb}`, async (route) => {
      await promise;
      await route.continue();
    });
    return resolve;
  }
  const people = window.locator('.zvZcWho');
  await people.first().waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: `${process.env['PICTURES']}/setup.png` });
  await window.getByRole('textbox', { name: 'Their industry' }).fill('Seafood');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: 'Discard what you typed?' }).getByRole('button', { name: 'Cancel' }).click();
  for (const one of (await people.all()).slice(1)) await one.uncheck();
  await window.locator('#zvZcMode').selectOption('auto');
  // Who double-clicks has not read what is asked.
  await window.locator('#zvZcGo').dblclick();
  await expect.poll(() => window.locator('#zvZcNote').textContent()).toContain('the first email goes to 1 person within minutes');
  await people.nth(1).check();
  expect(await window.locator('#zvZcGo').textContent()).toBe('Build the series');
  await people.nth(1).uncheck();
  await window.locator('#zvZcMode').selectOption('approve');
  const release = await holdBack('start');
  await window.locator('#zvZcGo').click();
  await page.evaluate("void _zvZoneCampOpen('Room-sample-2')");
  await window.getByRole('button', { name: 'Build the series' }).waitFor();
  release();

  await window.getByRole('button', { name: 'Why it fits' }).click();
  const mail = window.frameLocator('iframe');
  await mail.getByText('Everything in one place').last().waitFor();
  // Whoever tries the button counts as no visit of the reader's.
  expect(await mail.getByRole('link', { name: 'Open your zone' }).getAttribute('href')).toMatch(/[?&]p=[^&]+&pk=/);
  if (process.env['PICTURES']) await page.screenshot({ path: `${process.env['PICTURES']}/mail.png` });
  await window.getByRole('button', { name: 'Edit' }).click();
  await window.getByRole('textbox', { name: 'Subject' }).fill('Your cold rooms');
  await window.getByText('Everything in one place').last().fill('We walked your cold rooms together');
  if (process.env['PICTURES']) await page.screenshot({ path: `${process.env['PICTURES']}/edit.png` });
  await window.getByRole('button', { name: 'Save' }).click();
  await mail.getByText('We walked your cold rooms together').waitFor();
  await window.getByRole('button', { name: 'Back' }).click();
  await window.getByRole('button', { name: /Your cold rooms/ }).waitFor();

  const written = await holdBack('refresh');
  await window.getByRole('button', { name: 'Write again' }).click();
  await window.getByRole('button', { name: /Your cold rooms/ }).click();
  await window.getByRole('button', { name: 'Edit', exact: true }).click();
  await window.getByRole('textbox', { name: 'Subject' }).fill('Half typed');
  written();
  await page.getByRole('region', { name: 'Notices' }).getByText('The emails were written again').waitFor();
  expect(await window.getByRole('textbox', { name: 'Subject' }).inputValue()).toBe('Half typed');
  await window.getByRole('button', { name: 'Save' }).click();
  await window.getByRole('button', { name: 'Edit', exact: true }).waitFor();
  await window.getByRole('button', { name: 'Back' }).click();
  await window.getByRole('button', { name: /Half typed/ }).waitFor();

  // Whoever reads one email after the other finds the list where they left it.
  await page.setViewportSize({ width: 1440, height: 400 });
  await window.evaluate((dialog) => dialog.scrollTo(0, 9999));
  await window.getByRole('button', { name: /What they have not opened yet/ }).click();
  await window.getByRole('button', { name: 'Back' }).click();
  await expect.poll(() => window.evaluate((dialog) => dialog.scrollTop)).toBeGreaterThan(0);

  await window.getByRole('button', { name: /^Approve all/ }).click();
  await window.getByText('Waiting for your OK', { exact: true }).first().waitFor({ state: 'detached' });
  await window.getByRole('button', { name: 'Stop the series' }).click();
  await page.getByRole('button', { name: 'Stop it' }).click();
  await window.getByText('This series is stopped').waitFor();
});
