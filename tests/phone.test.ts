import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';

test('a phone finds an account and saves a note that the open record shows; it opens again after a reload, and off the network', async () => {
  await using app = await startApp({ companies: 12 });
  const desk = await app.open();
  await desk.evaluate("_ceOpenLinkedRecord('company', 'company-1')");
  const { rec } = await (await app.request('/api/m/entity?type=company&id=company-1')).json();

  // A window stands in for the phone: the LAN door has tests of its own.
  const phone = await app.open({ viewport: { width: 390, height: 844 } });
  await phone.goto(`${app.server.address}/m`);
  await phone.getByText('This phone has no pairing token for this Mac.').waitFor();
  await phone.goto(`${app.server.address}/m?lan=a-token-of-twenty-characters`);
  await phone.getByText('live from your Mac').waitFor();
  expect(phone.url()).toBe(`${app.server.address}/m`);
  await phone.getByRole('searchbox').fill(rec.name.toUpperCase());
  await phone.locator('[data-id=company-1]').click();
  await phone.getByRole('textbox').fill('Wants the <b>big</b> freezer watched');
  expect(await barriers(phone)).toEqual([]);
  // The note arrives and its answer gets lost; the words outlast a reload and the phone's own way back, and are saved again.
  await phone.route(
    '**/api/m/note',
    async (asked) => {
      await asked.fetch();
      await asked.abort();
    },
    { times: 1 },
  );
  await phone.getByRole('button', { name: 'Save to the Mac' }).click();
  await phone.getByText('Your Mac doesn’t answer.').waitFor();
  await phone.goBack();
  await phone.getByText('Not saved yet').waitFor();
  await phone.locator('[data-id=company-1]').first().click();
  await phone.reload();
  await phone.getByText('Add a note').waitFor();
  await phone.goBack();
  await phone.getByText('Not saved yet').waitFor();
  await phone.locator('[data-id=company-1]').first().click();
  // What is typed while a note is saved is the next note, also for who goes back and returns meanwhile.
  const held = Promise.withResolvers<void>();
  await phone.route('**/api/m/note', (asked) => held.promise.then(() => asked.continue()), { times: 1 });
  await phone.getByRole('button', { name: 'Save to the Mac' }).click();
  await phone.getByRole('textbox').press('End');
  await phone.getByRole('textbox').pressSequentially(' by May');
  await phone.goBack();
  await phone.locator('[data-id=company-1]').first().click();
  held.resolve();
  await phone.getByText('Saved to your Mac.').waitFor();
  expect(await phone.getByRole('textbox').inputValue()).toBe('by May');
  // That was said of the note before.
  await phone.getByRole('textbox').press('!');
  expect(await phone.getByText('Saved to your Mac.').count()).toBe(0);
  await desk.getByText('Wants the <b>big</b> freezer watched').first().waitFor();

  const { notes } = await (await app.request('/api/m/entity?type=company&id=company-1')).json();
  expect(notes.filter(({ text }: { text: string }) => text.includes('freezer watched'))).toHaveLength(1);

  // A call written down opens behind its beginning.
  const text = `${'They spoke of the cold hall. '.repeat(50)}That was all.`;
  await app.request('/api/m/note', { method: 'POST', body: JSON.stringify({ type: 'company', id: 'company-1', text }) });
  await phone.reload();
  await phone.locator('summary').waitFor();
  expect(await phone.getByText('That was all.').isVisible()).toBe(false);
  await phone.locator('summary').click();
  await phone.getByText('That was all.').waitFor();

  // Scanned once at the office, and opened anew on the road.
  const scanned = await app.open();
  const kept = scanned.waitForResponse(`${app.server.address}/m`);
  await scanned.goto(`${app.server.address}/m?lan=a-token-of-twenty-characters`);
  await (await kept).finished();
  await scanned.context().setOffline(true);
  const away = await scanned.context().newPage();
  await away.goto(`${app.server.address}/m`);
  await away.getByText('cached copy, last synced').waitFor();
});

test('a phone that was laid aside shows what was written since; out of reach it keeps what it showed', async () => {
  await using app = await startApp({ companies: 12 });
  const phone = await app.open({ viewport: { width: 390, height: 844 } });
  await phone.clock.install();
  await phone.goto(`${app.server.address}/m?lan=a-token-of-twenty-characters`);
  await phone.locator('[data-id=company-1]').click();
  await phone.getByText('Add a note').waitFor();
  const text = 'Written at the desk since';
  await app.request('/api/m/note', { method: 'POST', body: JSON.stringify({ type: 'company', id: 'company-1', text }) });
  const turn = (hidden: boolean): Promise<unknown> =>
    phone.evaluate(`Object.defineProperty(document, 'hidden', { value: ${hidden}, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'))`);
  const layAside = async (): Promise<void> => {
    await turn(true);
    await phone.clock.fastForward('20:00');
    await turn(false);
  };
  await layAside();
  await phone.getByText(text).waitFor();
  await phone.context().setOffline(true);
  const failed = phone.waitForEvent('requestfailed', (asked) => asked.url().includes('/api/m/entity'));
  await layAside();
  await failed;
  expect(await phone.getByText(text).isVisible()).toBe(true);
});
