import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';
import { button } from './kit/go.ts';

/** What a person looks at all day: the page function that shows it, and what is there once it is drawn. */
const screens: [name: string, show: string, drawn: string][] = [
  ['home', "goPanel('summary')", '#dashNext .card'],
  ['a list', "goPanel('companies')", '#panel-companies :text("Marsvik Seafood")'],
  ['a record', "_openEntityPage('company', 'company-1')", '#panel-record .card[data-edkey=contacts] .face'],
  ['settings', "goPanel('config')", '#panel-config [role=tab]'],
  ['the menu manager', "goPanel('menus')", '#navManager .nm-card'],
  ['the palette', "_zvExternalSearch('mar')", '#cmdkList .face'],
  ['a question', "void _zvAskP('Name', '', { hint: 'As people call it' })", 'dialog:modal input'],
  ['the chat', '_zvChatOpen()', '#zvChatDock #dashInput'],
];

test('everyone can read and operate the main screens, in Light and in Dark', async () => {
  await using app = await startApp({ companies: 20, arranged: true });
  const page = await app.open();
  await page.locator('#topFind .find').waitFor();
  const faults: Record<string, string[]> = {};
  for (const theme of ['_light', '_dark']) {
    await page.evaluate(`switchThemePreset('${theme}')`);
    for (const [name, show, drawn] of screens) {
      await page.evaluate(`(async () => { await ${show}; })()`);
      await page.locator(drawn).first().waitFor();
      const found = await barriers(page);
      if (found.length) faults[`${name} in ${theme}`] = found;
      await page.evaluate("document.querySelectorAll('dialog:modal').forEach((dialog) => dialog.close()); _zvChatClose()");
    }
  }
  expect(faults).toEqual({});
  expect(await page.evaluate('_introAudit()'), 'pages of the menus that the help and the chat know only by their key').toEqual([]);
});

test('the frame is used by keyboard alone: a record is found, put aside, read beside another page, and the chat asked about it', async () => {
  await using app = await startApp({ companies: 20, arranged: true });
  const page = await app.open();
  const { keyboard } = page;
  const focused = (): Promise<string> => page.evaluate(`document.activeElement.id || document.activeElement.textContent.trim()`);
  const tabTo = async (wanted: string, key = 'Tab'): Promise<void> => {
    for (let presses = 0; (await focused()) !== wanted; presses++) {
      expect(presses, `${wanted} is reached with ${key}`).toBeLessThan(200);
      await keyboard.press(key);
    }
  };
  const heading = page.locator('#panel-record').getByText('Ingrid Moreau').first();
  await page.locator('#topFind .find').waitFor();

  await keyboard.press('Control+k');
  await page.getByRole('combobox', { name: 'Find anything' }).fill('ingrid mor');
  await page.locator('#cmdkList .on', { hasText: 'Ingrid Moreau' }).waitFor();
  await keyboard.press('Enter');
  await heading.waitFor();

  await tabTo('zvPageMinBtn', 'Shift+Tab');
  await keyboard.press('Enter');
  await heading.waitFor({ state: 'hidden' });
  await tabTo('Ingrid Moreau', 'Shift+Tab');
  await keyboard.press('Control+ArrowRight');
  await page.frameLocator('#zvSplitPane_right iframe').getByText('Ingrid Moreau').first().waitFor();
  await tabTo('✕', 'Shift+Tab');
  await keyboard.press('Enter');
  await page.locator('.split-pane').waitFor({ state: 'detached' });

  await keyboard.press('Alt+ArrowRight');
  await heading.waitFor();
  await tabTo('zvChatLaunch', 'Shift+Tab');
  await keyboard.press('Enter');
  await page.getByText('with Ingrid Moreau open').waitFor();
  expect(await focused()).toBe('dashInput');
  await keyboard.press('Escape');
  expect(await focused()).toBe('zvChatLaunch');
  // Whoever asks from the record's head is there again afterwards.
  await page.locator('#panel-record [onclick^=_zvHeaderAsk]').press('Enter');
  await page.getByText('with Ingrid Moreau open').waitFor();
  await keyboard.press('Escape');
  expect(await focused()).toBe('Ask');
});

test('the personal side shows its places in place of the lists of work, and the way back', async () => {
  await using app = await startApp({ companies: 3 });
  await app.request('/api/company/space', { method: 'POST', body: '{"companyId":"company-2","space":"life"}' });
  const page = await app.open();
  const companies = page.locator('#leftNav').getByRole('button', { name: 'Companies' });
  await companies.click();
  await page.getByRole('heading', { name: 'Companies' }).waitFor();
  await page.locator('#zvModeToggle').click();
  await page.getByRole('button', { name: 'Corvane Cold Logistics' }).waitFor();
  expect([await companies.count(), await page.getByRole('button', { name: 'Marsvik Seafood' }).count()]).toEqual([0, 0]);
  await page.locator('#zvModeToggle').click();
  await companies.waitFor();
  await page.getByRole('heading', { name: 'What are you working on?' }).waitFor();

  // Mail of work doesn't stay open on the personal side; a record that is read beside the page does.
  const { records } = (await (await app.request('/api/entity/email')).json()) as { records: { id: string; companyId: string }[] };
  await page.evaluate(`_inboxShowMessage('${records.find(({ companyId }) => companyId === 'company-1')?.id}')`);
  await button(page, /^Reply$/).waitFor();
  await page.evaluate(`_zvSplitOpen('right', 'company', 'company-1', 'Marsvik Seafood', 'building')`);
  const pane = page.frameLocator('#zvSplitPane_right iframe').getByRole('heading', { name: 'Marsvik Seafood', level: 1 });
  await pane.waitFor();
  await page.locator('#zvModeToggle').click();
  await page.getByText('Choose a conversation to read it.').waitFor({ state: 'attached' });
  await page.waitForTimeout(500);
  expect(await pane.isVisible()).toBe(true);
});

test('who is added on the personal side is kept from colleagues, and so is a place that is named with them', async () => {
  await using app = await startApp();
  const page = await app.open();
  await page.locator('#zvModeToggle').click();
  const add = async (name: string, company = ''): Promise<void> => {
    await button(page, 'Contacts').click();
    await button(page, 'New contact').click();
    const form = page.getByRole('dialog', { name: 'New Contact' });
    await form.getByLabel('First name').fill(name);
    await form.getByLabel('Company').fill(company);
    await form.getByRole('button', { name: 'Create' }).click();
    await page.getByRole('heading', { name, level: 1 }).waitFor();
  };
  await add('Jonas');
  await add('Mika', 'Yoga Loft');
  await button(page, 'Contacts').click();
  await page.getByRole('grid').getByText('Mika').waitFor();
  const read = async (type: string): Promise<unknown> =>
    ((await (await app.request(`/api/entity/${type}`)).json()) as { records: [] }).records;
  expect(await read('contact')).toEqual(
    expect.arrayContaining(['Jonas', 'Mika'].map((firstName) => expect.objectContaining({ firstName, teamSyncOff: true }) as unknown)),
  );
  expect(await read('company')).toMatchObject([{ companyName: 'Yoga Loft', space: 'life' }]);
});

test('what floats over the page stays within the window at the largest font size', async () => {
  await using app = await startApp({ companies: 3 });
  const page = await app.open({ viewport: { width: 1280, height: 800 } });
  await page.locator('#topFind .find').waitFor();
  await page.evaluate("setFontSize(150); goPanel('companies')");
  for (const [show, id] of [
    ['_zvChatOpen()', 'zvChatDock'],
    ["_zvExternalSearch('o')", 'cmdkList'],
    ["_zvSplitOpen('right', 'company', 'company-1', 'Marsvik Seafood', 'building')", 'zvSplitPane_right'],
  ]) {
    await page.evaluate(`(async () => { await ${show}; })()`);
    const { x = -1, y = -1, width = 0, height = 0 } = (await page.locator(`#${id}`).boundingBox()) ?? {};
    expect([x >= 0, y >= 0, x + width <= 1280, y + height <= 800, id === 'zvSplitPane_right' ? width : 640], id).toEqual([
      true,
      true,
      true,
      true,
      640,
    ]);
    await page.keyboard.press('Escape');
  }
});
