import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type RunningApp, startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

async function save(app: RunningApp, type: string, record: object): Promise<void> {
  const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ record }) };
  expect((await app.request(`/api/entity/${type}`, init)).status).toBe(200);
}
async function stored(app: RunningApp, type: string, id: string): Promise<Record<string, unknown>> {
  return ((await (await app.request(`/api/entity/${type}/${id}`)).json()) as { record: Record<string, unknown> }).record;
}
async function openRecord(app: RunningApp, type: string, id: string): Promise<Page> {
  const page = await app.open();
  await button(page, /Find anything/).waitFor();
  await page.evaluate(`_openEntityPage(${JSON.stringify(type)}, ${JSON.stringify(id)})`);
  return page;
}
const toast = (page: Page, words: string): Promise<void> => page.locator('.toast', { hasText: words }).waitFor();

test('a deal is dragged to a win, says why and what was bought, and then stays where it is', async () => {
  await using app = await startApp({ companies: 3 });
  await save(app, 'company', { id: 'c1', companyName: 'Tromsø Fisk' });
  await save(app, 'opportunity', {
    id: 'd1',
    name: 'Ice house',
    stage: 'Qualified',
    amount: 600_000,
    companyId: 'c1',
    company: 'Tromsø Fisk',
  });
  await save(app, 'opportunity', { id: 'd2', name: 'Net pens', stage: 'Demo planned' });
  const page = await app.open();
  await button(page, 'Pipeline').click();
  const column = (stage: string): Locator => page.locator(`[data-stage="${stage}"]`);
  const drag = (from: string, to: string): Promise<void> => column(from).getByText('Ice house').dragTo(column(to).locator('header'));
  // Put back where it stood, it keeps the stage that another system named.
  await column('Prospecting').getByText('Net pens').dragTo(column('Prospecting').locator('header'));
  await drag('Qualified', 'Proposal');
  await toast(page, 'Moved to Proposal');
  expect(await stored(app, 'opportunity', 'd2')).toMatchObject({ stage: 'Demo planned' });
  expect(await page.locator('.quota.met').count()).toBe(0);

  // A card's button shows with its card alone, and Tab finds it.
  await page.getByRole('grid', { name: 'Proposal' }).press('Tab');
  expect(await page.evaluate('document.activeElement.title')).toMatch(/^More about /);

  await drag('Proposal', 'Closed Won');
  await page.getByRole('combobox', { name: 'Reason' }).selectOption('Price');
  await button(page, 'Close as won').click();
  await page.getByRole('checkbox', { name: 'Cold room logger' }).check();
  await button(page, 'Save').click();
  await toast(page, 'Tromsø Fisk now owns 1 product');
  await page.locator('.quota.met').waitFor();
  await drag('Closed Won', 'Proposal');
  await toast(page, 'Closed Won deals can’t be moved.');
  expect(await stored(app, 'opportunity', 'd1')).toMatchObject({
    closeReason: 'Price',
    stageHistory: [{ from: 'Qualified' }, { stage: 'Closed Won' }],
  });

  await column('Closed Won').getByText('Ice house').click();
  await button(page, '✓ Customer').waitFor();
});

test('a deal that is closed in its form, in a list or by typing asks why, and keeps its stage where the user thinks better of it', async () => {
  await using app = await startApp({ companies: 3 });
  for (const id of ['form', 'list', 'ticked', 'typed'])
    await save(app, 'opportunity', { id, name: `Harbour ${id}`, stage: 'Qualified', companyId: 'company-1' });
  const page = await openRecord(app, 'opportunity', 'form');
  const stageOf = async (id: string): Promise<unknown> => (await stored(app, 'opportunity', id))['stage'];
  const lose = async (id: string, press: () => Promise<unknown>): Promise<void> => {
    await press();
    await page.locator('#oppReasonModal').getByRole('button', { name: 'Cancel' }).click();
    await page.locator('#oppReasonModal').waitFor({ state: 'detached' });
    expect(await stageOf(id)).toBe('Qualified');
    await press();
    await page.getByRole('combobox', { name: 'Reason' }).selectOption('Budget');
    await button(page, 'Close as lost').click();
    await expect.poll(() => stageOf(id)).toBe('Closed Lost');
    expect(await stored(app, 'opportunity', id)).toMatchObject({ closeReason: 'Budget', lostReason: 'Budget' });
  };
  await lose('form', async () => {
    await page.evaluate('toggleOppDetailEdit(true)');
    await page.locator('#edtForm [name=stage]').selectOption('Closed Lost');
    await page
      .locator('.card', { has: page.locator('#edtForm') })
      .getByRole('button', { name: 'Save', exact: true })
      .click();
  });

  await button(page, 'Opportunities').click();
  const row = page.getByRole('row', { name: /Harbour list/ });
  await lose('list', async () => {
    await row.locator('[data-field=stage]').dblclick();
    await row.locator('select').selectOption('Closed Lost');
  });
  await page
    .getByRole('row', { name: /Harbour ticked/ })
    .getByRole('checkbox')
    .check();
  await button(page, 'Edit field').click();
  await page.locator('#bulkFieldSelect').selectOption('stage');
  await page.locator('#bulkStatusSelect').selectOption('Closed Lost');
  await lose('ticked', () => page.locator('#bulkUpdateApplyBtn').click());

  await button(page, 'Dashboard').click();
  await button(page, 'Switch to Start').click();
  await page.locator('#zvsInHost #dashInput').fill('move the Harbour typed deal to lost');
  for (const key of ['Escape', 'Enter']) await page.locator('#dashInput').press(key);
  await lose('typed', () => page.locator('.zvs-upd').getByRole('button', { name: 'Save' }).click());
  await page.getByText('Stage is now Closed Lost').waitFor();
});

test('a quote with a ramp has the same figures in its preview, its PDF and its mail, and an edit after the PDF makes v2', async () => {
  await using app = await startApp({ companies: 3 });
  await save(app, 'opportunity', {
    id: 'd1',
    name: 'Ice house',
    termMonths: 24,
    product: 'Cold room logger',
    companyId: 'company-1',
    // As an import leaves a deal whose person is not on file.
    contactName: 'Eva Holm',
    contactEmail: 'eva@marsvik.example',
  });
  const page = await openRecord(app, 'opportunity', 'd1');
  await button(page, 'Build a quote').click();
  const line = (number: number): Locator => page.getByRole('group', { name: `Line ${number}` });
  await line(1).getByLabel('Unit price').fill('12,000');
  await line(1).getByRole('button', { name: 'Copy into the next year' }).click();
  await line(2).getByTitle('When this line applies').selectOption('custom');
  await line(2).getByTitle('The month of the contract').fill('7');
  await line(2).getByLabel('Unit price').fill('1200');
  const figures = ['Months 7–18', '$24,000', '$12,600', '$25,200'];
  for (const figure of figures) await page.frameLocator('#ppFrame').getByText(figure).first().waitFor();

  const [download] = await Promise.all([page.waitForEvent('download'), button(page, 'PDF').click()]);
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  const pdf = await getDocument({ data: new Uint8Array(readFileSync(await download.path())) }).promise;
  const printed = (await (await pdf.getPage(1)).getTextContent()).items.map((item) => ('str' in item ? item.str : '')).join('');
  for (const figure of figures) expect(printed).toContain(figure);

  await page.getByText('sent — edits become a new version').waitFor();
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await line(2).getByLabel('Unit price').fill('2400');
  await button(page, 'Copy').click();
  await page.getByText('Copied — paste').waitFor();
  expect(await page.evaluate('navigator.clipboard.readText()')).toContain('$26,400');
  await page.getByRole('dialog').getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByText('Saved as v2.').waitFor();
  expect((await stored(app, 'opportunity', 'd1'))['proposals']).toMatchObject([
    { used: true, lines: [{}, { unitPrice: 1200 }] },
    { lines: [{}, { unitPrice: 2400 }] },
  ]);

  for (const [version, price] of [
    ['1', '1200'],
    ['2', '2400'],
  ] as const) {
    await page.getByTitle('Open a saved version').selectOption(version);
    await expect.poll(() => line(2).getByLabel('Unit price').inputValue()).toBe(price);
  }
  await page.frameLocator('#ppFrame').getByText('$26,400').first().waitFor();
  await button(page, 'Save & email it').click();
  await page.getByText('To Eva Holm. This is v2 on the deal.').waitFor();
  for (const figure of ['Months 7–18', '$24,000', '$26,400']) await page.locator('[contenteditable]').getByText(figure).first().waitFor();
  expect((await stored(app, 'opportunity', 'd1'))['proposals']).toMatchObject([{ v: 1 }, { v: 2, used: true }]);
});

test('a listing’s net sheet and its offers follow a changed payoff at once', async () => {
  await using app = await startApp();
  const netSheet = { commissionPct: 5, price: 1_000_000 };
  await save(app, 'on_market', { id: 'l1', name: '4 Elm St', address: '4 Elm St', listPrice: 1_100_000, netSheet });
  const page = await openRecord(app, 'on_market', 'l1');
  expect(await page.getByLabel('Sale price').inputValue()).toBe('1,000,000');
  await button(page, 'Record an offer').click();
  await page.getByLabel('Buyer', { exact: true }).fill('The Bergs');
  await button(page, 'Record the offer').click();
  await page.getByText('The offer amount is the one number the compare needs.').waitFor();
  await page.getByLabel('Offer amount').fill('900k');
  await button(page, 'Record the offer').click();
  await page.getByText('nets $855,000').waitFor();
  await page.getByLabel('Mortgage payoff').fill('400,000');
  await page.keyboard.press('Tab');
  for (const figure of ['$550,000', 'nets $455,000']) await page.getByText(figure).waitFor();
});

test('a new contact makes their company or finds it by the address, and a new deal links to both', async () => {
  await using app = await startApp();
  await save(app, 'company', { companyName: 'Nordvik', companyUrl: 'nordvik.example' });
  const page = await app.open();
  await button(page, /Find anything/).waitFor();
  const modal = page.locator('#newEntityModal');
  const fill = (name: string, text: string): Promise<void> => modal.getByRole('textbox', { name, exact: true }).fill(text);
  const addPerson = async (first: string, email: string, company: string, hint: string): Promise<void> => {
    await page.evaluate('openNewContactModal()');
    await fill('First name', first);
    if (company) await fill('Company', company);
    await fill('Notes', `Met ${first} at the fair`);
    await fill('Email', email);
    await modal.getByText(hint).waitFor();
    await page.keyboard.press('Enter');
    await page.getByRole('heading', { name: first }).waitFor();
    await page.getByText(`Met ${first} at the fair`).first().waitFor();
  };
  await addPerson('Ida', 'ida@birch.example', 'Birch', '+ Will create new company "Birch"');
  await button(page, 'Birch').click();
  await page.getByRole('heading', { name: 'Birch' }).waitFor();
  await button(page, 'Dashboard').click();
  await addPerson('Jon', 'Jon Moe <jon@nordvik.example>', '', '✓ Will link to existing company "Nordvik"');

  // Nobody comes onto file twice unasked.
  await page.evaluate('openNewContactModal()');
  await fill('First name', 'Jonny');
  await fill('Email', 'JON@nordvik.example');
  await button(page, 'Create').click();
  await modal.getByRole('alert').getByText('On file already? Jon.').waitFor();
  await button(page, 'Open it').click();
  await page.getByRole('heading', { name: 'Jon', exact: true }).waitFor();

  await page.evaluate('openNewOpportunityModal()');
  await modal.getByText('✓ Linked to "Nordvik"').waitFor();
  expect(await modal.getByLabel('Contact').inputValue()).toBe('jon@nordvik.example');
  await fill('Contact', '');
  await fill('Name', 'Ice house');
  await fill('Company', 'nordv');
  await button(page, 'Create').click();
  await modal.getByRole('alert').getByText('must link to an existing company').waitFor();
  await fill('Company', 'NORDVIK');
  await modal.getByText('✓ Linked to existing company "Nordvik"').waitFor();
  await fill('Contact', 'Joan');
  await button(page, 'Create').click();
  await modal.getByRole('alert').getByText('Pick the contact from the dropdown').waitFor();
  await fill('Contact', 'JON');
  await modal.getByText('✓ Linked to Jon').waitFor();
  await fill('Contact', 'jo');
  await modal.getByRole('button', { name: /^Jon/ }).click();
  await button(page, 'Create').click();
  await page.getByRole('heading', { name: 'Ice house' }).waitFor();
  expect(await (await app.request('/api/opportunities?all=1')).json()).toMatchObject({
    opps: [{ company: 'Nordvik', companyId: expect.any(String), contactEmail: 'jon@nordvik.example' }],
  });
});

test('a contact gets a message file and a booked call, and a starred company stays so', async () => {
  await using app = await startApp({ companies: 3 });
  const page = await openRecord(app, 'contact', 'contact-1');
  await page.getByRole('tab', { name: 'Outreach' }).click();
  await button(page, 'Message files').click();
  await page.getByRole('combobox', { name: 'Template' }).selectOption('Introduction.eml');
  await button(page, 'Generate').click();
  await button(page, '✕ Done').click();
  await page.getByText('The cold rooms at Marsvik Seafood').filter({ visible: true }).first().waitFor();
  await button(page, 'Call Booked').click();
  await button(page, 'Confirm').click();
  await page.getByText('Call booked — sequence cleared.').first().waitFor();
  expect(await stored(app, 'contact', 'contact-1')).toMatchObject({ status: 'call booked', callBooked: 'yes' });

  await page.evaluate(`_openEntityPage('company', 'company-1')`);
  await button(page, 'Star this company').click();
  await button(page, 'Unstar this company').waitFor();
  await page.reload();
  await button(page, /Find anything/).waitFor();
  await page.evaluate(`_openEntityPage('company', 'company-1')`);
  await button(page, 'Unstar this company').waitFor();
});

test('the list of companies tells customers from prospects, and follows a change', async () => {
  await using app = await startApp();
  await save(app, 'company', { companyName: 'Nordvik', customerOverride: 'on' });
  for (const id of ['Birch', 'Alder']) await save(app, 'company', { id, companyName: id });
  const page = await app.open();
  await button(page, 'Companies').click();
  const list = page.locator('#companyList');
  await button(page, /^Prospects/).click();
  await list.getByText('Nordvik').waitFor({ state: 'hidden' });
  await list.getByText('Birch').waitFor();
  await save(app, 'company', { id: 'Birch', customerOverride: 'on' });
  await list.getByText('Birch').waitFor({ state: 'hidden' });
  await list.getByText('Alder').waitFor();
});

test('an activity type that is added in Settings is offered on a deal', async () => {
  await using app = await startApp({ companies: 3 });
  const page = await app.open();
  await button(page, /Settings$/).click();
  await button(page, 'Data')
    .or(page.getByRole('tab', { name: 'Data' }))
    .click();
  await button(page, 'Add a type').click();
  await page.keyboard.type('Demo');
  await page.keyboard.press('Enter');
  await toast(page, '"Demo" already exists');
  await page.keyboard.type(' day');
  await page.keyboard.press('Enter');
  await toast(page, 'Activity type added');
  await page.reload();
  await button(page, /Find anything/).waitFor();
  await page.evaluate(`_openEntityPage('opportunity', 'deal-1')`);
  await page.getByRole('tab', { name: 'Deal desk' }).click();
  await page.getByRole('option', { name: 'Demo day', includeHidden: true }).first().waitFor({ state: 'attached' });
});
