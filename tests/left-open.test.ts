import { expect, test } from 'vitest';
import { serverBundle } from '../tools/build-server.ts';
import { runServer } from '../tools/run-server.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('in a browser, its Back and Forward go over the pages that were opened, also after a reload', async () => {
  await using app = await startApp({ companies: 5 });
  const page = await app.open();
  const title = (name: string): Promise<void> => page.getByRole('heading', { name, level: 1 }).waitFor();
  for (const name of ['Companies', 'Contacts', 'Leads']) {
    await button(page, name).click();
    await title(name);
  }
  await page.goBack();
  await title('Contacts');
  // The app's own way back counts as well.
  await page.keyboard.press('Alt+ArrowLeft');
  await title('Companies');
  await page.goForward();
  await title('Contacts');
  await page.reload();
  await title('Contacts');
  await page.goBack();
  await title('Companies');

  await page.getByRole('grid', { name: 'Companies' }).getByText('Marsvik Seafood').click();
  await title('Marsvik Seafood');
  await button(page, 'Add a contact').click();
  await page.getByRole('dialog').waitFor();
  await page.goBack();
  expect(await page.getByRole('dialog').isVisible()).toBe(true);
});

test('a tab that was left open while the app was started anew is let in with the next one, and holds nothing up there', async () => {
  await using app = await startApp({ companies: 5 });
  const left = await app.open();
  await button(left, 'Companies').click();
  await app.server.stop();
  const port = Number(new URL(app.server.address).port);
  app.server = await runServer({ dataDir: app.dataDir, script: serverBundle, environment: { ZOVIRA_STAY: '1' }, port });
  const notice = left.locator('.toast', { hasText: 'zovira can’t read or save anything right now' });
  await notice.waitFor();
  // It is refused, and tries again later and later: after the second time in 20 seconds.
  const refused = (): Promise<unknown> => left.waitForResponse((answer) => answer.url().endsWith('/events') && answer.status() === 403);
  await refused();
  await refused();

  const page = await left.context().newPage();
  await page.goto(await app.server.invite());
  // By itself it would only try again 40 seconds after that.
  await notice.waitFor({ state: 'detached', timeout: 30_000 });
});

test('a window that stood open while the app was updated is loaded anew, but not while something is typed', async () => {
  await using app = await startApp({ companies: 5 });
  const page = await app.open();
  await button(page, 'Companies').click();
  await page.getByRole('grid', { name: 'Companies' }).getByText('Marsvik Seafood').click();
  await page.getByRole('textbox', { name: 'Add a note' }).fill('Wants three loggers');
  await page.evaluate('window.isOld = true');
  const entry = await page.evaluate<string>(`document.querySelector('script[type=module][src]').src`);
  const gone = (): Promise<unknown> => page.waitForResponse((answer) => answer.url() === entry && answer.status() === 404);
  const update = async (): Promise<void> => {
    await page.route(entry, (route) => route.fulfill({ status: 404 }), { times: 1 });
    await Promise.all([gone(), app.restart()]);
  };
  await update();
  expect(await page.getByRole('textbox', { name: 'Add a note' }).inputValue()).toBe('Wants three loggers');
  await page.getByRole('textbox', { name: 'Add a note' }).fill('');
  await update();
  await expect.poll(() => page.evaluate('window.isOld').catch(() => true)).toBeUndefined();
  await page.getByRole('heading', { name: 'Marsvik Seafood', level: 1 }).waitFor();
});
