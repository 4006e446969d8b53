import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { documentText } from '#book/documents/shared/document.ts';
import { startAi, type AiAnswer } from '../services/stand-ins/ai.ts';
import { startApp, type RunningApp } from './kit/app.ts';

const post = (app: RunningApp, path: string, sent: object): Promise<Response> =>
  app.request(path, { method: 'POST', body: JSON.stringify(sent) });
const read = async <Answer>(app: RunningApp, path: string): Promise<Answer> => (await (await app.request(path)).json()) as Answer;

async function say(page: Page, words: string): Promise<void> {
  await page.locator('#dashInput').fill(words);
  await page.keyboard.press('Enter');
}

test('the chat finds, counts, prepares a record and writes a document', async () => {
  await using app = await startApp({ companies: 5 });
  const model = await startAi();
  await using _ = { [Symbol.asyncDispose]: () => model.close() };
  await post(app, '/api/config', model.config('anthropic'));
  await post(app, '/api/entity/company', { record: { companyName: 'Harlow Foods', companyCity: 'Dover' } });
  const page = await app.open();
  const [box, thread] = [page.locator('#dashInput'), page.locator('#dashMessages')];
  const contacts = async (): Promise<number> =>
    (await read<{ records: object[] }>(app, '/api/entity/contact')).records.filter((one) => !('_pendingConfirm' in one)).length;
  const before = await contacts();

  await say(page, 'add contact Dana Lee at Harlow');
  await expect.poll(() => page.locator('#ecLast').inputValue()).toBe('Lee');
  expect([model.asked.length, await contacts()]).toEqual([0, before]);
  await page.evaluate("document.querySelector('dialog:modal').close(); goPanel('summary')");

  model.say({ tools: [{ name: 'query_records', input: { entity_type: 'contact', group_by: 'personState' } }] }, ({ prompt }) => prompt);
  await say(page, 'How many contacts per state?');
  await thread.locator('.answer', { hasText: /(Oregon|OR)\D+\d/ }).waitFor();

  model.say('In Dover.', 'Nobody yet.');
  await box.fill('where is @Marsv');
  await page.getByRole('option', { name: /^Marsvik Seafood/ }).click();
  await box.pressSequentially('beside @Harl');
  await page.getByRole('option', { name: 'Harlow Foods Company' }).click();
  await page.keyboard.press('Enter');
  await thread.getByText('In Dover.').waitFor();
  await say(page, 'and who works there?');
  await thread.getByText('Nobody yet.').waitFor();
  const parts = ['Dover', '@Marsvik Seafood  [company]', '@Harlow Foods  [company]'];
  expect(model.asked.slice(-2).map(({ system }) => parts.map((part) => system.includes(part)))).toEqual([
    [true, true, true],
    [true, false, false],
  ]);

  const slow = Promise.withResolvers<AiAnswer>();
  const fields = { firstName: 'Dana', company: 'Harlow Foods' };
  model.say({ tools: [{ name: 'create_record', input: { entityType: 'contact', fields } }] }, () => slow.promise);
  await say(page, 'add Dana at Harlow');
  await page.locator('#zvPill_messages').click();
  slow.resolve('**Ready** <b>for review</b>');
  await expect.poll(() => page.evaluate('_zvChatAiHtml')).toContain('for review');
  await page.locator('#zvPill_chat').click();
  await thread.getByText('Ready <b>for review</b>').waitFor();
  await thread.getByRole('button', { name: 'Review: Dana' }).click();
  await page.locator('#confirmCreateModal').waitFor();
  expect(await contacts()).toBe(before);
  await page.evaluate("document.querySelector('dialog:modal').close()");

  await box.fill('@Harl');
  await page.getByRole('option', { name: 'Harlow Foods Company' }).click();
  await page.locator('#panel-record').getByText('Harlow Foods').first().waitFor();
  const markdown = '## Where it stands\nHarlow Foods packs soups in Dover, and wants a second cold room before the summer.';
  model.say({ tools: [{ name: 'write_document', input: { title: 'Harlow review', markdown } }] }, 'It is filed.');
  await page.locator('#zvChatLaunch').click();
  await say(page, 'Write this account up as a PDF');
  const chip = thread.getByRole('button', { name: 'Harlow review' });
  await chip.click();
  await page.getByRole('dialog', { name: /harlow-review.*\.pdf/ }).waitFor();
  const docId = /_zvTlDocOpen\(["']([^"']+)/.exec((await chip.getAttribute('onclick')) ?? '')?.[1];
  const { path } = documentText;
  // Documents are read in a thread of their own, which gives way to everything else.
  const text = async (): Promise<string | undefined> => (await read<{ text?: string }>(app, `${path}?docId=${docId}`)).text;
  await expect.poll(text, { timeout: 180_000 }).toContain('second cold room');
});

test('a note that is pinned during another window’s refresh is kept; help answers, and keeps a log that it can’t send', async () => {
  await using app = await startApp({ companies: 5 });
  const [first, second] = [await app.open(), await app.open()];
  await second.locator('.dc-figure', { hasText: '$' }).waitFor();
  await post(app, '/api/entity/opportunity', { record: { name: 'More', stage: 'Proposal', amount: 9_000_000 } });
  const [asked, pinned] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  await second.route('**/api/dashboard/query*', async (route) => {
    asked.resolve();
    await pinned.promise;
    await route.continue();
  });
  const refreshed = second.evaluate('_dashRefreshCards()');
  await asked.promise;
  await first.locator('#dashPanelRight .dp-invite').click();
  await first.getByRole('menuitem', { name: 'Note', exact: true }).click();
  await first.locator('#dashNoteText').fill('Call Dana');
  await first.getByRole('button', { name: 'Pin the note' }).click();
  await first.locator('.dc-note', { hasText: 'Call Dana' }).waitFor();
  pinned.resolve();
  await refreshed;
  await app.restart();
  for (const page of [first, second]) {
    await page.reload();
    await page.locator('.dc-note', { hasText: 'Call Dana' }).waitFor();
  }

  await post(app, '/api/config', { supportEmail: 'help@maker.example', systemEmailUrl: 'http://127.0.0.1:9' });
  await first.locator('#zvPill_support').click();
  await say(first, 'How do I import?');
  await first.locator('.sup-sources').getByRole('button', { name: 'Import a spreadsheet' }).waitFor();
  await say(first, 'send the log: it froze');
  await first.getByText('it has NOT reached zovira support yet').waitFor();
  await first.getByRole('button', { name: 'Open the Support page' }).click();
  await first.getByRole('tab', { name: 'My requests' }).click();
  await first.getByText('App log from the Support chat: it froze').waitFor();
});
