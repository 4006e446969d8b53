import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

interface Stored {
  id: string;
  text?: string;
  entityType?: string;
  entityId?: string;
  name?: string;
  email?: string;
}

test('from a company’s page into its Deep Dive: a note stays there, a reply is written beside its thread, and a passage becomes a lead', async () => {
  await using app = await startApp({ companies: 20, arranged: true });
  const all = async (type: string): Promise<Stored[]> => {
    const answer = (await (await app.request(`/api/entity/${type}`)).json()) as { records: Stored[] };
    return answer.records;
  };
  const page = await app.open();
  await page.evaluate(`_openEntityPage('company', 'company-1')`);
  await page.locator('.rcx-acts').getByRole('button', { name: 'Deep Dive' }).click();
  const [sections, content, details, actions] = [2, 3, 4, 5].map((at) => page.locator(`#ddCol${at}`));
  await expect.poll(() => page.locator('#ddHeader h1').textContent()).toBe('Marsvik Seafood');

  await sections!.getByRole('button', { name: 'Notes', exact: true }).click();
  await details!.getByPlaceholder('Type @ to name').fill('The cold room hums');
  await details!.getByRole('button', { name: 'Enter note' }).click();
  await expect.poll(() => content!.textContent()).toContain('The cold room hums');
  const note = (await all('note')).find(({ text }) => text === 'The cold room hums');
  expect(note).toMatchObject({ entityType: 'company', entityId: 'company-1' });

  await sections!.getByRole('button', { name: 'Zone', exact: true }).click();
  await content!.getByRole('button', { name: 'Take off this zone' }).waitFor();
  await content!.getByRole('heading', { name: 'Documents that its zones get' }).waitFor();

  await sections!.getByRole('button', { name: 'Emails' }).click();
  await actions!.getByRole('button', { name: 'Reply', exact: true }).click();
  await actions!
    .getByRole('textbox', { name: /message|body|text/i })
    .last()
    .pressSequentially('Thank you');
  await sections!.getByRole('button', { name: 'Contacts' }).click();
  // What was written is kept as a draft of the account.
  await sections!.getByRole('button', { name: 'Emails' }).click();
  await expect.poll(() => actions!.textContent()).toMatch(/Drafts.*Re: /s);

  await button(page, 'Inbox').click();
  await page.getByRole('tab', { name: /^Inbox/ }).click();
  await page.locator('#panel-inbox [data-rowsel]', { hasText: 'Truck and dock sensors' }).first().click();
  const words = page.locator('#panel-inbox .bub-text:visible').first();
  await words.click({ clickCount: 3 });
  await words.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'New lead from this' }).click();
  const form = page.getByRole('dialog', { name: 'New lead from this email' });
  await form.getByLabel('Email').fill('norwell@elsewhere.example');
  await form.getByRole('button', { name: 'Save as a new lead' }).click();
  await expect.poll(async () => (await all('lead')).map(({ email }) => email)).toContain('norwell@elsewhere.example');
});
