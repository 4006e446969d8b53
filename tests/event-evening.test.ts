import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page, Route } from 'playwright-core';
import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp, type RunningApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';

async function startBoth() {
  const world = await startWorld([], []);
  const app = await startApp({ companies: 10, arranged: true, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const { userEmail, installId } = await config(app);
  const appToken = world.cloud.callers.issue({ email: userEmail, installId });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ appToken }) });
  return { world, app };
}
const config = async (app: RunningApp): Promise<{ userEmail: string; installId: string }> =>
  (await app.request('/api/config')).json() as Promise<{ userEmail: string; installId: string }>;
const post = async (app: RunningApp, path: string, sent: object): Promise<Record<string, unknown>> =>
  (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json() as Promise<Record<string, unknown>>;
async function elsewhere(page: Page): Promise<Page> {
  const context = await page
    .context()
    .browser()!
    .newContext({ viewport: { width: 390, height: 844 } });
  return context.newPage();
}

test('two hosts rate a guest at the door on their phones; the card, the notes and the recap agree', async () => {
  const { world, app } = await startBoth();
  await using _world = world;
  await using _app = app;
  const page = await app.open();
  const recordId = 'event-1';
  const hosts = ['contact-1', 'contact-2'];
  for (const personId of hosts) {
    await post(app, '/api/entity/marketing_event', { action: 'link', fromId: recordId, toId: personId });
    await post(app, '/api/events/team-role', { recordId, personId, role: 'host' });
  }
  // Words on a light colour are dark.
  await post(app, '/api/entity/field-value', { entityType: 'marketing_event', entityId: recordId, key: 'themeAccent', value: '#ffd400' });
  const { url } = (await post(app, '/api/events/publish', { recordId })) as { url: string };

  const guest = await elsewhere(page);
  await guest.goto(`${url}?ref=contact-2`);
  await guest.getByLabel('Name').fill('Cy Fir');
  await guest.getByLabel('Email').fill('cy@fir.example');
  await guest.getByRole('button', { name: 'Register' }).click();
  await guest.getByRole('heading', { name: 'You’re registered' }).waitFor();
  await post(app, '/api/events/pull', {});

  expect(await post(app, '/api/events/checkin-invite', { recordId })).toMatchObject({ ok: true, failed: 0 });
  const mails = world.smtp.deliveries.map(({ source }) => String(source).replaceAll('=\r\n', '').replaceAll('=3D', '='));
  const links = [...new Set(mails.flatMap((mail) => mail.match(/https?:\/\/[^\s"<]+\/checkin\/[^\s"<]+/)?.[0] ?? []))];
  expect(links.length).toBeGreaterThanOrEqual(2);
  const doors = [await elsewhere(page), await elsewhere(page)];
  for (const [at, door] of doors.entries()) await door.goto(links[at]!);
  await doors[0]!.locator('.person').first().waitFor();
  expect(await barriers(doors[0]!)).toEqual([]);
  for (const [at, rating] of ['Hot', 'Ice'].entries()) {
    const door = doors[at]!;
    const row = door.locator('.person', { hasText: 'Cy Fir' });
    if (!at) {
      await row.getByRole('button', { name: 'Check in' }).click();
    }
    // The other host's page follows.
    await row.getByRole('button', { name: 'Here' }).waitFor();
    await row.getByText('Rate or write a note').click();
    await row.getByRole('button', { name: rating, exact: true }).click();
    await row.locator(`[data-rate][aria-pressed=true]`, { hasText: rating }).waitFor();
    const note = row.getByRole('textbox');
    await note.fill(`Said ${rating}`);
    await note.blur();
    await row.locator('summary', { hasText: `Said ${rating}` }).waitFor();
  }
  await doors[0]!.getByRole('button', { name: 'Add and check in' }).click();
  const refusal = doors[0]!.getByText('Enter a name.');
  await refusal.waitFor();
  expect(await refusal.evaluate((line) => line.getBoundingClientRect().top)).toBeGreaterThanOrEqual(0);

  await page.evaluate(`_openEntityPage('marketing_event', '${recordId}')`);
  await page.getByRole('button', { name: 'Pull registrations' }).click();
  const row = page.locator('.card[data-edkey=event_registered] .li', { hasText: 'Cy Fir' });
  await row.getByText('Split').waitFor();
  await row.getByText('Came').waitFor();

  const { registrants } = (await (await app.request(`/api/events/registrants?recordId=${recordId}`)).json()) as {
    registrants: { id: string; email: string; ref: string }[];
  };
  const guests = registrants.filter(({ email }) => email === 'cy@fir.example');
  expect(guests).toMatchObject([{ ref: 'contact-2' }]);

  // A tone that the user sets holds, whatever a host writes after that.
  type Notes = { records: { id: string; text: string; toneOverride?: string }[] };
  const notes = async (): Promise<Notes['records']> =>
    ((await (await app.request(`/api/entity/note?about=${guests[0]!.id}`)).json()) as Notes).records.filter(({ text }) =>
      text.startsWith('Said'),
    );
  await page.evaluate(`_openEntityPage('lead', '${guests[0]!.id}')`);
  const hot = (await notes()).find(({ text }) => text.startsWith('Said Hot'))!;
  expect(hot.toneOverride).toBe('positive');
  await page.evaluate(`_setNoteMeta('${hot.id}', 'tone', 'negative')`);
  await expect.poll(async () => (await notes()).find(({ id }) => id === hot.id)?.toneOverride).toBe('negative');
  await page.keyboard.press('Escape');
  const again = await elsewhere(page);
  await again.goto(links[0]!);
  const note = again.locator('.person', { hasText: 'Cy Fir' });
  await note.locator('summary').click();
  await note.getByRole('textbox').fill('Said Hot, and wants a visit');
  await note.getByRole('textbox').blur();
  await note.locator('summary', { hasText: 'wants a visit' }).waitFor();
  await post(app, '/api/events/pull', {});
  expect((await notes()).find(({ id }) => id === hot.id)).toMatchObject({
    toneOverride: 'negative',
    text: expect.stringContaining('wants a visit'),
  });

  await page.evaluate(`_openEntityPage('marketing_event', '${recordId}')`);
  await page.getByRole('button', { name: 'Recap', exact: true }).click();
  await page.getByText('1 attended · 0 no-show').waitFor();
  const told = page.frameLocator('#evRcFrame').getByText('1 of 5 registered guests came');
  await told.waitFor();
  const { records } = (await (await app.request(`/api/entity/note?about=${recordId}`)).json()) as Notes;
  expect(records.some(({ text }) => text.includes('1 of 5 registered guests came'))).toBe(true);
  await page.locator('.card[data-edkey=event_performance]', { hasText: '1 of 5 guests' }).waitFor();

  // What the other host marks while a finger is down takes no press.
  const [other, door] = doors as [Page, Page];
  const [first, second] = await door.locator('.person', { hasText: 'Check in' }).locator('.who').allTextContents();
  await door.locator('.person', { hasText: second }).getByRole('button', { name: 'Check in' }).hover();
  await door.mouse.down();
  await other.locator('.person', { hasText: first }).getByRole('button', { name: 'Check in' }).click();
  await other.locator('.person', { hasText: first }).getByRole('button', { name: 'Here' }).waitFor();
  const read = door.waitForResponse((answer) => answer.url().endsWith('/checkinGet'));
  await door.evaluate(`document.dispatchEvent(new Event('visibilitychange'))`);
  await (await read).finished();
  await door.waitForTimeout(100);
  await door.mouse.up();
  for (const name of [first, second]) await door.locator('.person', { hasText: name }).getByRole('button', { name: 'Here' }).waitFor();

  // In a hall without a connection a mark waits on the phone, also while the page is closed.
  const [third] = await door.locator('.person', { hasText: 'Check in' }).locator('.who').allTextContents();
  await door.context().setOffline(true);
  await door.locator('.person', { hasText: third }).getByRole('button', { name: 'Check in' }).click();
  await door.locator('.person', { hasText: third }).getByRole('button', { name: 'Here' }).waitFor();
  await door.getByText('kept on this phone').waitFor();
  await door.goto('about:blank');
  await door.goto(links[1]!);
  await door.locator('.person', { hasText: third }).getByRole('button', { name: 'Here' }).waitFor();
  await door.goto('about:blank');
  await door.context().setOffline(false);
  await door.goto(links[1]!);
  await other.locator('.person', { hasText: third }).getByRole('button', { name: 'Here' }).waitFor();

  // Whose answer was lost is on the list all the same, and stays there when the next guest is typed over them.
  const lose = async (route: Route): Promise<void> => {
    await route.fetch();
    await route.abort();
  };
  await door.route('**/checkinWalkIn', lose, { times: 1 });
  const add = async (name: string): Promise<void> => {
    await door.getByLabel('Name').fill(name);
    await door.getByRole('button', { name: 'Add and check in' }).click();
  };
  await add('Gil Oak');
  await door.getByText('there is no connection right now').waitFor();
  await add('Hana Elm');
  await door.locator('.person', { hasText: 'Hana Elm' }).waitFor();
  await door.evaluate(`document.dispatchEvent(new Event('visibilitychange'))`);
  await door.locator('.person', { hasText: 'Gil Oak' }).waitFor();
});

test('a form on a plain web page brings a graded lead, until its key is rotated', async () => {
  const { world, app } = await startBoth();
  await using _world = world;
  await using _app = app;
  const page = await app.open();
  const { form } = (await (await app.request('/api/site/snippets')).json()) as { form: string };
  expect(form).toBe('');
  await post(app, '/api/leads/form', { rotate: false });
  const made = (await (await app.request('/api/site/snippets')).json()) as { form: string };
  const site = createServer((_, answer) => answer.end(`<!doctype html><title>Quorvel</title><h1>Our site</h1>${made.form}`)).listen(
    0,
    '127.0.0.1',
  );
  await new Promise((listening) => site.once('listening', listening));
  try {
    const visitor = await elsewhere(page);
    const send = async (name: string, email: string): Promise<void> => {
      await visitor.goto(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);
      await visitor.locator('input[name=name]').fill(name);
      await visitor.locator('input[name=email]').fill(email);
      await Promise.all([
        visitor.waitForResponse((answer) => answer.url().includes('/leads/submit')),
        visitor.locator('form button, form [type=submit]').first().click(),
      ]);
    };
    await send('Cy Fir', 'cy@fir.example');
    await post(app, '/api/leads/pull', {});
    const leads = async (): Promise<object[]> =>
      ((await (await app.request('/api/entity/lead')).json()) as { records: { email?: string }[] }).records.filter(({ email = '' }) =>
        email.endsWith('@fir.example'),
      );
    await expect.poll(leads).toMatchObject([{ name: 'Cy Fir', quality: 'strong' }]);
    await post(app, '/api/leads/form', { rotate: true });
    await send('Dee Fir', 'dee@fir.example');
    await post(app, '/api/leads/pull', {});
    expect(await leads()).toHaveLength(1);
  } finally {
    site.close();
  }
});
