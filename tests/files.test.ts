import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { pdfOf } from '#book/documents/server/testing.ts';
import { startAi } from '../services/stand-ins/ai.ts';
import { startApp } from './kit/app.ts';

/** Drops a file as the desktop would, on whatever lies under the pointer. */
async function drop(target: Locator, name: string, bytes: Buffer): Promise<void> {
  const files = `(() => { const held = new DataTransfer(); held.items.add(new File([new Uint8Array([${[...bytes]}])], ${JSON.stringify(name)})); return held; })()`;
  await target.dispatchEvent('drop', { dataTransfer: await target.page().evaluateHandle(files) });
}
const toast = (page: Page, words: string): Promise<void> => page.locator('.toast', { hasText: words }).first().waitFor();
const choose = (page: Page, name: string): Promise<void> => page.getByRole('menuitem', { name }).click();

test('a dropped file lies under its company, is found by its words, and is noted, renamed and moved on the Files page', async () => {
  await using app = await startApp({ companies: 3, arranged: true });
  const page = await app.open();
  page.on('pageerror', (error) => expect.soft(error).toBeUndefined());
  const onDisk = (...parts: string[]): boolean => existsSync(join(app.dataDir, 'home/zovira', ...parts));
  await page.evaluate(`_openEntityPage('contact', 'contact-1')`);
  await page.locator('.card:visible').first().waitFor();
  await drop(page.locator('h1:visible').first(), 'Offer.pdf', pdfOf('Prices for www.cold.example', 'Turbot keeps for nine days'));
  await toast(page, 'Uploaded 1 document');
  expect(onDisk('Companies/Marsvik Seafood/PDFs/Offer.pdf')).toBe(true);
  await expect.poll(async () => (await app.request('/api/search-all?q=turbot')).text(), { timeout: 180_000 }).toContain('Offer.pdf');
  await page.keyboard.press('ControlOrMeta+k');
  await page.keyboard.type('turbot');
  await page.locator('#cmdkList', { hasText: 'Offer.pdf' }).waitFor();
  await page.keyboard.press('Escape');

  await page.locator('.nav-item[data-panel=documents]').click();
  await page.locator('[data-gkey="c:company-1"] > .two').click();
  const row = (name: string): Locator => page.locator('#zvFilesTree [data-fkey]', { hasText: name }).first();
  await row('Offer.pdf').locator('.two').click();
  await page.locator('#zvFilesTxt', { hasText: 'Turbot' }).selectText();
  await page.locator('#zvFilesTxt').dispatchEvent('mouseup');
  await page.locator('#zvFilesSelChip').waitFor();
  await page.getByRole('button', { name: 'Save to account…' }).click();
  await page.locator('#zvFilesSelGo').click();
  await toast(page, 'Filed as intel.');

  await row('Offer.pdf').click({ button: 'right' });

  await choose(page, 'Rename…');
  await page.keyboard.type('Terms.pdf\n');
  await page.locator('#zvFilesPane h3', { hasText: 'Terms.pdf' }).waitFor();
  await row('Terms.pdf').dragTo(page.locator('.files-targets .chip', { hasText: 'Trips' }));
  await toast(page, 'It is now in Trips');
  expect([onDisk('Folders/Trips/PDFs/Terms.pdf'), onDisk('Companies')]).toEqual([true, false]);

  await page.locator('.files-targets .chip', { hasText: 'Trips' }).click();
  await page.getByLabel('Amount of Terms.pdf').fill('17.80');
  await page.keyboard.press('Tab');
  await page.locator('#zvFilesHead', { hasText: '$400' }).waitFor();

  rmSync(join(app.dataDir, 'home/zovira/Folders/Trips/PDFs/Terms.pdf'));
  await row('Terms.pdf').locator('.two').click();
  await page.locator('#zvFilesFrame', { hasText: 'This file is not on disk' }).waitFor();

  await page.evaluate(`_zvDocsOpenFor('company-2')`);
  await row('Their suppliers.csv').locator('.two').click();
  await page.locator('#zvFilesAccLegend', { hasText: '1 already in zovira (highlighted) · 1 new' }).waitFor();
  await page.getByRole('button', { name: '1 older' }).click();

  await page.getByRole('button', { name: 'Compare' }).click();
  await page.getByRole('button', { name: 'New only (1)' }).click();
  expect(await page.locator('[data-ros]').allInnerTexts()).toEqual([expect.stringContaining('Tarn Ice Works')]);

  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Import accounts' }).click();
  await page.locator('.zvAccMap').first().waitFor();
  await page.getByRole('button', { name: 'Import', exact: true }).click();
  await toast(page, 'Imported: 1 new company');

  await drop(page.locator('#zvFilesPane'), 'Marsvik Seafood NDA.txt', Buffer.from('Keep it quiet.'));
  await page.locator('#dropSuggested .li', { hasText: 'Marsvik Seafood' }).click();
  await toast(page, '1 document added');
  expect(onDisk('Companies/Marsvik Seafood/Text/Marsvik Seafood NDA.txt')).toBe(true);
});

test('a dropped mail is remembered and cited, and loose files are tidied and put back', async () => {
  await using app = await startApp({ companies: 2 });
  const model = await startAi('Nine days [1].');
  await using _ = { [Symbol.asyncDispose]: () => model.close() };
  await app.request('/api/config', {
    method: 'POST',
    body: JSON.stringify(model.config('custom')),
    headers: { 'content-type': 'application/json' },
  });
  const page = await app.open();
  page.on('pageerror', (error) => expect.soft(error).toBeUndefined());
  await page.evaluate(`goPanel('memory')`);
  const question = 'turbot keeps turbot fresh turbot';
  await drop(
    page.locator('#memHits'),
    'a.eml',
    Buffer.from(
      `From: j@fish.example\nSubject: K\xfchlraum\nContent-Type: text/plain; charset=latin1\n\n${`${question} `.repeat(9)}`,
      'latin1',
    ),
  );
  await toast(page, 'Email imported');
  await page.locator('#memIndexBtn').click();
  await toast(page, 'Memory indexed');
  await page.locator('#memQ').fill(question);
  await page.keyboard.press('Enter');
  await page.locator('#memAnswer button').waitFor();
  await page.locator('#memAnswer button').click();
  await page.locator('#inboxMsgPane', { hasText: 'Kühlraum' }).waitFor();

  const loose = join(app.dataDir, 'home/Desktop/Marsvik Seafood plan.txt');
  mkdirSync(join(loose, '..'), { recursive: true });
  writeFileSync(loose, 'Dock 2');
  writeFileSync(join(loose, '../Screenshot 1.png'), 'x');
  await page.evaluate('_zvDocsOpen()');
  await page.getByRole('button', { name: 'Tidy' }).click();
  await page.getByRole('button', { name: 'Desktop' }).click();
  await page.locator('.zvTidyRow').first().waitFor();
  await page.getByRole('button', { name: 'File the ticked ones' }).click();
  await toast(page, '1 file filed into zovira · 1 tucked away on the Mac');
  expect(existsSync(loose)).toBe(false);
  await page.locator('.toast').getByRole('button', { name: 'Undo' }).click();
  await toast(page, 'Put back 2 files');
  expect(readFileSync(loose, 'utf8')).toBe('Dock 2');
});
