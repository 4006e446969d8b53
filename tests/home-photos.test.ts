import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

/** As an inspector's program prints it: what was looked at, how it stood, and what was seen. */
const report = `<h1>Inspection report</h1><p>Inspector: Lou Park<br>Company: Harbor Home Inspections<br>Inspection Date: 3/8/2030</p>
  <p>Roofing<br>Flashing<br>Defective<br>Lifted at the chimney.</p><p>Gutters<br>Marginal<br>Full of leaves.</p><p>Plumbing<br>Acceptable<br>No leaks seen.</p>`;

test('an inspection report that is uploaded on a listing is read there, and a photo that is added keeps the cover', async () => {
  await using app = await startApp({ packs: ['real_estate'] });
  const page = await app.open();
  page.on('pageerror', ({ message }) => expect(message).toBe(''));
  const printer = await page.context().newPage();
  await printer.setContent(report);
  const [pdf, picture] = [await printer.pdf(), await printer.screenshot()];
  await printer.close();
  const { records } = (await (await app.request('/api/entity/on_market')).json()) as { records: { id: string; name: string }[] };
  await page.evaluate(`_openEntityPage('on_market', ${JSON.stringify(records.find(({ name }) => name.startsWith('18 Juniper'))?.id)})`);

  const photos = page.locator('.card[data-edkey=home_photos]');
  const cover = await photos.locator('img').first().getAttribute('src');
  const chosen = page.waitForEvent('filechooser');
  await photos.getByRole('button', { name: 'Add photos' }).click();
  await (await chosen).setFiles({ name: 'Kitchen.png', mimeType: 'image/png', buffer: picture });
  await expect.poll(() => photos.locator('img').count()).toBe(4);
  expect(await photos.locator('img').first().getAttribute('src')).toBe(cover);

  const inspections = page.locator('.card[data-edkey=home_inspections]');
  const file = page.waitForEvent('filechooser');
  await inspections.getByRole('button', { name: 'Upload a report' }).click();
  await (await file).setFiles({ name: 'Juniper report.pdf', mimeType: 'application/pdf', buffer: pdf });
  await page.locator('#toasts').getByText('2 items read from the report').waitFor();
  await page.getByText('1 to fix, 1 to watch — on the listing and the property, 1 page').waitFor();
  await inspections.getByRole('button', { name: 'Home inspection' }).click();
  await page.getByRole('dialog').getByText('Lifted at the chimney').first().waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/home-inspection.png' });
});
