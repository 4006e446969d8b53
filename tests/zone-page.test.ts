// The zone page in real browsers, on the real rooms service, with the owner's install behind it.
import { readFile } from 'node:fs/promises';
import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { records } from '#book/records/server/index.ts';
import { publishing, rooms, zoneActivity } from '#zones/hub/server/door.ts';
import { hub } from '#zones/hub/server/index.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { PublishOptions } from '#zones/hub/shared/operations.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { FN_LINE } from '#zones/reader-page/shared/links.ts';
import { bookingPage, customerZone, workZone } from '#zones/reader-page/shared/samples.ts';
import { hashOf } from '../services/cloud/callers.ts';
import { startWorld, type World } from '../services/cloud/testing.ts';
import { accountsClient, startAccounts } from '../services/stand-ins/accounts.ts';
import type { StandIn } from '../services/stand-ins/stand-in.ts';
import { barriers } from './kit/barriers.ts';
import { startBrowser } from './kit/browser.ts';

let browser: Browser;
let accounts: StandIn;
let world: World<[string]>;

beforeAll(async () => {
  [browser, accounts] = await Promise.all([startBrowser(), startAccounts()]);
  world = await startWorld([records, hub], ['ann@quill.example'] as [string], {
    more: { SIGN_IN_KEY: 'web-key', SIGN_IN_URL: accounts.url },
  });
});
afterAll(() => Promise.all([browser.close(), accounts.close(), world[Symbol.asyncDispose]()]));

async function publish(payload: ZonePayload, options: PublishOptions = {}) {
  const [ann] = world.installs;
  const { zone } = await ann.use(publishing).publish({ payload, fields: { entityType: 'company', entityId: 'Comp-1' }, ...options });
  return {
    url: `${world.cloud.address}/r/${zone.roomToken}/the-zone`,
    withdraw: () => ann.use(publishing).unpublish(zone.id),
    restore: () => ann.use(publishing).publish({ payload, fields: { id: zone.id } }),
    change: (more: ZonePayload) =>
      ann.use(publishing).republish(zone.id, (content) => ({ ...content, ...more, publishedAt: new Date().toISOString() })),
    /** What the owner's app has of the readers' acts of these kinds. */
    async acts(...kinds: string[]): Promise<Act[]> {
      const pulled = await ann.use(zoneActivity)._roomPullMerge(ann.loadConfig(), zone);
      return (pulled.ok ? pulled.activity : []).filter(({ kind }) => kinds.includes(kind)).toSorted((a, b) => a.at.localeCompare(b.at));
    },
  };
}

/** A browser of its own that reaches nothing but the service; a fault of the page fails the test. */
async function visit(url: string, look: BrowserContextOptions = {}, before?: string): Promise<Page> {
  const context = await browser.newContext({ reducedMotion: 'reduce', ...look });
  await context.route(
    ({ origin }) => origin !== world.cloud.address,
    (route) => route.abort(),
  );
  const page = await context.newPage();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  page.on('console', (line) => line.text().startsWith('[room]') && faults.push(line.text()));
  onTestFinished(async () => {
    await context.close();
    expect(faults).toEqual([]);
  });
  if (before) await page.addInitScript(before);
  await page.goto(url);
  return page;
}

const press = (page: Page, name: string | RegExp): Promise<void> => page.getByRole('button', { name, exact: true }).first().click();
const shows = (page: Page, words: string): Promise<void> => page.getByText(words).filter({ visible: true }).first().waitFor();
const openTab = (page: Page, label: string): Promise<void> => page.locator('.zp-rail button', { hasText: label }).click();

test('the built page holds the line that an app replaces when it serves the page itself', () => {
  expect(world.cloud.page('zone')).toContain(FN_LINE);
});

test('two readers see each other’s acts and a new build, and a half-typed answer stays', async () => {
  const zone = await publish(customerZone());
  const [elin, guest] = await Promise.all([visit(`${zone.url}?p=elin`), visit(zone.url, { locale: 'de-DE' })]);
  await Promise.all([openTab(elin, 'Q&A'), openTab(guest, 'Q&A')]);
  expect([(await elin.getByText('For Elin', { exact: true }).count()) > 0, await guest.getByText('For Elin').count()]).toEqual([true, 0]);
  await shows(guest, 'What you write here is kept for a year.');
  expect(await guest.locator('[data-key="Recent updates"] .zp-line').count()).toBe(1);
  const answerBox = guest.locator('.zp-thread', { hasText: 'keep packing' }).getByPlaceholder('Add an answer…');
  await answerBox.fill('We could move to');

  await elin.getByLabel('Ask a question here').fill('=HYPERLINK("https://evil.example")');
  await press(elin, 'Ask a question');
  await shows(elin, 'Sent — answers land right here.');
  await elin.getByLabel('Agree the layout').check();
  await zone.change({
    title: 'Two cold rooms',
    blocks: [{ kind: 'section', title: 'News', body: 'A second room.' }, ...customerZone().blocks!],
  });
  for (const words of ['=HYPERLINK', '2 of 3 complete', 'Two cold rooms']) await shows(guest, words);
  await guest.keyboard.type(' the shed');
  expect(await answerBox.inputValue()).toBe('We could move to the shed');

  await guest.locator('.zp-thread', { hasText: 'keep packing' }).getByPlaceholder('Your name').fill('Tor');
  await guest.keyboard.press('Enter');
  await shows(elin, 'We could move to the shed');
  await press(guest, '↓ Export ▾');
  const [saved] = await Promise.all([guest.waitForEvent('download'), press(guest, 'Spreadsheet (.csv)')]);
  const sheet = await readFile(await saved.path(), 'utf8');
  for (const cells of [`"'=HYPERLINK(`, ';Yes: we build beside the old room.;Ann Quill;']) expect(sheet).toContain(cells);

  await openTab(elin, 'Pricing');
  await elin.getByLabel('Tonnes a week').fill('40');
  await press(elin, 'Request a quote');
  await press(elin, 'OK');
  await shows(elin, 'Quote requested — the team has been emailed.');
  await expect.poll(() => guest.getByLabel('Tonnes a week').inputValue()).toBe('40');
  expect(await zone.acts('question', 'task', 'quote')).toMatchObject([{ ref: 'elin' }, { taskId: 't2', done: true }, { requested: true }]);

  await openTab(guest, 'Pricing');
  await guest.getByLabel('Tonnes a week').fill('');
  await press(guest, 'Save values');
  await expect.poll(() => elin.getByLabel('Tonnes a week').inputValue()).toBe('');
});

test('a step that its reader opened again by a slip is done once the seller ticks it', async () => {
  const tasks = [{ id: 't1', label: 'Sign the offer' }];
  const zone = await publish({ title: 'The offer', tasks });
  const page = await visit(`${zone.url}?p=elin`);
  const box = page.getByLabel('Sign the offer');
  await box.check();
  await shows(page, '1 of 1 complete');
  await box.uncheck();
  await shows(page, '0 of 1 complete');
  await zone.change({ tasks: [{ ...tasks[0]!, done: true, doneAt: new Date().toISOString() }] });
  await shows(page, '1 of 1 complete');
  await box.uncheck();
  await shows(page, '0 of 1 complete');
});

test('a section that its owner renames while it is read stays open', async () => {
  const texts = (...titles: string[]) => ({ blocks: titles.map((title) => ({ kind: 'section', title, body: `On ${title}` })) });
  const zone = await publish(texts('Aims', 'Scope', 'Terms'));
  const page = await visit(zone.url);
  await openTab(page, 'Scope');
  await zone.change(texts('Aims', 'Scope of work', 'Terms'));
  await shows(page, 'On Scope of work');
  expect(await page.locator('.zp-rail [aria-current="true"]').innerText()).toBe('Scope of work');
});

test('an open page says so once its zone is withdrawn, and gives back what was typed once it is up again', async () => {
  const zone = await publish(customerZone());
  const page = await visit(zone.url);
  await shows(page, 'A new cold room for Marsvik');
  await openTab(page, 'Q&A');
  await page.getByLabel('Ask a question here').fill('Does the old room stay');
  await zone.withdraw();
  await shows(page, "This room isn't available");
  await zone.restore();
  await expect.poll(() => page.getByLabel('Ask a question here').inputValue()).toBe('Does the old room stay');
});

test('who unticks the notifications of this device gets none any more', async () => {
  const { url } = await publish(customerZone());
  // No push service reaches a browser under test.
  const subscribed = `const held = { unsubscribe: async () => (window.ended = true) };
    const worker = { pushManager: { getSubscription: async () => (window.ended ? null : held) } };
    Object.defineProperty(navigator, 'serviceWorker', { value: { getRegistration: async () => worker } });`;
  const page = await visit(`${url}?p=elin`, {}, subscribed);
  await press(page, 'Subscribe');
  const box = page.getByLabel(/notify me on this device/);
  await expect.poll(() => box.isChecked()).toBe(true);
  await box.uncheck();
  await page.locator('#subEmail').press('Enter');
  await expect.poll(() => page.evaluate('window.ended')).toBe(true);
});

test('steps and questions that are for one reader show to nobody else, and sections without content to nobody at all', async () => {
  const audIds = [customerZone().viewers?.['elin']?.id ?? ''];
  const blocks = [
    { kind: 'tasks', title: 'Waiting on you', audIds, rows: [{ id: 't9', label: 'Sign for the board' }] },
    { kind: 'qa', audIds, rows: [{ q: 'What may it cost?', a: 'A third less' }] },
    { kind: 'pricing', title: 'Pricing', rows: [], quoteFields: [] },
    { kind: 'cases', title: 'Customer examples', rows: [{ label: '', url: '' }] },
    { kind: 'docs', title: 'For the board', audIds, rows: [{ label: 'Offer', url: 'https://quill.example/offer.pdf' }] },
    {
      kind: 'pricing',
      title: 'What it costs',
      rows: [{ item: 'Cold room', price: '$184,000' }],
      quoteLabel: 'Offer',
      quoteLocked: true,
      quoteFields: ['Doors'],
    },
  ];
  const { url } = await publish({ ...customerZone(), tasks: [], qa: [], blocks });
  const [elin, guest] = await Promise.all([visit(`${url}?p=elin`), visit(url)]);
  await Promise.all([openTab(elin, 'Q&A'), openTab(guest, 'Q&A')]);
  for (const words of ['Waiting on you', 'Sign for the board', 'What may it cost?']) {
    await shows(elin, words);
    expect(await guest.getByText(words).count()).toBe(0);
  }
  const warning = 'Everybody who reads this page sees them.';
  await shows(elin, warning);
  expect(await guest.getByText(warning).count()).toBe(0);
  const quote = { name: 'Open the quote', includeHidden: true };
  expect([await elin.getByRole('button', quote).count(), await guest.getByRole('button', quote).count()]).toEqual([1, 0]);
  // Their quote is there, so its questions are closed.
  expect(await elin.getByText('Get a quote').count()).toBe(0);
  expect(await guest.locator('.zp-rail').innerText()).not.toMatch(/Pricing|Customer examples/);
});

test('what counts as read is open before its reader: the first section, the one that they press, or the one that they scroll to', async () => {
  const texts = ['Details', 'Safety', 'Pricing', 'Terms', 'Service'].map((title) => ({ kind: 'section', title, body: 'A line on it.' }));
  const long = { kind: 'section', title: 'All of it', body: 'One more line.\n\n'.repeat(80) };
  const { url } = await publish({ ...customerZone(), blocks: [...texts, long] });
  const page = await visit(`${url}?ref=elin`, { viewport: { width: 1200, height: 900 } });
  const lit = page.locator('.zp-rail [aria-current="true"]');
  async function told(): Promise<unknown> {
    const poll = await page.waitForRequest((request) => request.postData()?.includes('"have"') === true);
    return (JSON.parse(poll.postData() ?? '{}') as { tab?: string }).tab;
  }
  expect([await told(), await lit.innerText()]).toEqual(['Details', 'Details']);
  // The next section, which is closed, comes to the reading line.
  const { y = 0 } = (await page.locator('.zp-pane', { hasText: 'Safety' }).boundingBox()) ?? {};
  await page.mouse.move(700, 450);
  await page.mouse.wheel(0, y - 345);
  await expect.poll(() => lit.innerText()).toBe('Safety');
  expect(await told()).toBe('Details');
  await openTab(page, 'All of it');
  await openTab(page, 'Terms');
  expect([await told(), await lit.innerText()]).toEqual(['Terms', 'Terms']);
  // The keyboard goes along, past all that stands between.
  expect(await page.evaluate(() => document.activeElement?.matches('[aria-expanded=true]') && document.activeElement.textContent)).toBe(
    'Terms',
  );
  await page.mouse.move(700, 450);
  await page.mouse.wheel(0, 1500);
  await expect.poll(() => lit.innerText()).toBe('All of it');
  expect(await told()).toBe('All of it');
  // The one before it comes to the line as well, and leaves it again.
  const { y: top = 0 } = (await page.locator('.zp-pane', { hasText: 'Service' }).boundingBox()) ?? {};
  await page.mouse.wheel(0, top - 290);
  await expect.poll(() => lit.innerText()).toBe('Service');
  await page.mouse.wheel(0, 60);
  await expect.poll(() => lit.innerText()).toBe('All of it');
});

test('on a phone, the strip of sections goes along with its reader', async () => {
  const page = await visit((await publish(customerZone())).url, { viewport: { width: 390, height: 800 } });
  const lit = page.locator('.zp-rail [aria-current="true"]');
  await shows(page, 'Overview');
  await page.mouse.move(200, 500);
  const scrollOn = async (): Promise<string> => page.mouse.wheel(0, 100).then(() => lit.innerText());
  await expect.poll(scrollOn).toContain('Q&A');
  await expect.poll(async () => (await lit.boundingBox())?.x).toBeLessThan(390);
});

test.each([390, 820])('the seller’s logo never comes after the title, in a window of %i pixels', async (width) => {
  const logoMine = bookingPage().sharedBy!.logo!;
  const title = 'A new cold room for Marsvik Seafood and all of its halls';
  const page = await visit((await publish({ ...customerZone(), title, logoMine })).url, { viewport: { width, height: 800 } });
  const [logo, heading] = await Promise.all([
    page.locator('.zp-logo').boundingBox(),
    page.getByRole('heading', { name: title }).boundingBox(),
  ]);
  expect(logo!.y).toBeLessThan(heading!.y + heading!.height);
});

test('every answer of a form arrives, and what is typed outlives a slow send, a section that moves and a reload', async () => {
  const site = { id: 'site', kind: 'form', title: 'Your site', fields: ['Floor load'] };
  const people = {
    kind: 'form',
    title: 'People',
    fields: ['Name', 'Name'],
    groups: ['Buyer', 'Invoices'].map((label, at) => ({ label, at })),
  };
  const zone = await publish({ ...customerZone(), blocks: [people, site] });
  const page = await visit(`${zone.url}?p=elin`);
  await page.getByLabel('Name').nth(0).fill('Ana');
  await page.getByLabel('Name').nth(1).fill('Bo');
  await press(page, 'Send');
  await shows(page, 'Sent · thank you');
  expect(await zone.acts('form')).toMatchObject([{ fields: { Name: 'Ana', 'Invoices — Name': 'Bo' } }]);

  await openTab(page, 'Your site');
  await page.getByLabel('Floor load').fill('Two');
  await zone.change({ blocks: [{ ...site, title: 'The floor' }, people] });
  await page.locator('.zp-rail button', { hasText: 'The floor' }).waitFor();
  await page.keyboard.type(' tonnes');
  expect(await page.getByLabel('Floor load').inputValue()).toBe('Two tonnes');
  // A phone that was put away for a while loads the page anew.
  await page.reload();
  await openTab(page, 'The floor');
  expect(await page.getByLabel('Floor load').inputValue()).toBe('Two tonnes');
  expect(await page.getByLabel('Name').nth(0).inputValue()).toBe('');

  await openTab(page, 'Q&A');
  const sending = Promise.withResolvers<void>();
  await page.route('**/transport', async (route) => {
    if (route.request().postData()?.includes('"question"')) await sending.promise;
    await route.fallback();
  });
  const box = page.getByLabel('Ask a question here');
  await box.fill('How long does it take?');
  await press(page, 'Ask a question');
  await box.fill('And who');
  sending.resolve();
  await shows(page, 'Sent — answers land right here.');
  expect(await box.inputValue()).toBe('And who');
});

test('decks, calls, requests, subscriptions and the export work, and the owner learns what was read', async () => {
  const [ann] = world.installs;
  const h = await ann.use(rooms).deliverDocument(Buffer.from('%PDF-1.4 terms'), 'application/pdf');
  const zone = await publish({
    ...customerZone(),
    blocks: [{ kind: 'section', title: 'Terms', docs: [{ name: 'Terms.pdf', h }] }, ...customerZone().blocks!],
  });
  const page = await visit(`${zone.url}?ref=elin`);
  async function saved(button: string): Promise<string> {
    const [file] = await Promise.all([page.waitForEvent('download'), press(page, button)]);
    return readFile(await file.path(), 'utf8');
  }
  expect(await saved('Download')).toBe('%PDF-1.4 terms');
  await openTab(page, 'Overview');
  await page.getByRole('link', { name: 'prices' }).click();
  await press(page, 'Open the quote');
  await page.keyboard.press('ArrowRight');
  await shows(page, '· page 2 of 2');
  await page.keyboard.press('Escape');
  await press(page, 'Walk through the plant');
  await shows(page, 'Recording password — herring');
  const [recording] = await Promise.all([page.waitForEvent('popup'), page.getByRole('link', { name: 'Listen to the recording' }).click()]);
  await recording.close();
  expect(await page.locator('.zp-player iframe').getAttribute('src')).toBe('https://player.vimeo.com/video/12345');

  // A document that is added before the one that is being read leaves it at its page.
  const deck = page.locator('.zp-deck', { hasText: 'Proposal' });
  await openTab(page, 'Links & video');
  await deck.getByRole('button', { name: 'Next page' }).click();
  const [own] = customerZone().blocks!.find(({ kind }) => kind === 'docs')!.rows!;
  await zone.change({
    blocks: [{ kind: 'docs', title: 'Drawings', rows: [{ ...own, label: 'The site' }] }, ...customerZone().blocks!],
  });
  await expect.poll(() => page.locator('.zp-deck small').allTextContents()).toEqual(['page 1 of 2', 'page 2 of 2']);

  await openTab(page, 'About your site');
  await page.getByLabel('Floor load').fill('2 t');
  await press(page, 'Send');
  await shows(page, 'Thanks — your answers were sent.');
  // The press counts; the browser's own question about a program for calls would take the keys that follow.
  await page.evaluate(`addEventListener('click', (press) => press.target.closest('[href^="tel:"]') && press.preventDefault())`);
  await page.getByLabel('Call Ann Quill').click();
  await press(page, 'Make a request');
  await page.keyboard.type('A visit to Harlow');
  await press(page, 'Send request');
  await page.locator('#reqDialog').waitFor({ state: 'hidden' });
  await press(page, 'Subscribe');
  await page.keyboard.type('dana@marsvik.example');
  await page.keyboard.press('Escape');
  await press(page, 'Subscribe');
  expect(await page.locator('#subEmail').inputValue()).toBe('dana@marsvik.example');
  await page.keyboard.press('Enter');
  await shows(page, '✓ Subscribed');
  await press(page, 'Export ▾');
  const exported = await saved('Download the page (HTML)');
  expect(exported).toContain('Fitted and tested');
  // The banner turns from one to the next; the file has them all.
  for (const { title } of customerZone().highlights!) expect(exported).toContain(title);
  // A document is there with all its pages.
  for (const words of ['A new cold room', 'The layout']) expect(exported).toContain(`${encodeURIComponent(words)}%3C%2Ftext%3E`);
  expect(exported).not.toMatch(/onclick|<form|<script|start (?:a|the) thread/);

  expect(await zone.acts('form', 'request')).toMatchObject([{ fields: { 'Floor load': '2 t' } }, { to: ['ann@quill.example'] }]);
  const read = (await zone.acts('tab', 'doc')).map(({ label }) => label);
  expect(read.toSorted()).toEqual([
    'About your site',
    'Links & video',
    'Overview',
    'Pricing',
    'Proposal',
    'Terms.pdf',
    'Walk through the plant',
  ]);
});

test('markup and script addresses in every text run nothing, and an embedded page can’t reach the zone', async () => {
  const attack = `javascript:top.ran=1//"'><img src=x onerror=top.ran=1>[a](javascript:top.ran=1)</textarea><script>top.ran=1</script>`;
  const kept = new Set(['kind', 'publishedAt', 'lens']);
  const poisoned = (payload: ZonePayload): ZonePayload =>
    JSON.parse(JSON.stringify(payload), (key, value: unknown) => (typeof value === 'string' && !kept.has(key) ? attack + value : value));
  const html = `<body><script>try { localStorage.length; document.write('read') } catch { document.write('kept out') }</script>`;
  const customer = poisoned(customerZone());
  customer.blocks?.unshift({ kind: 'embed', html });

  for (const payload of [customer, poisoned(workZone('partner')), poisoned(workZone())]) {
    const page = await visit((await publish(payload)).url);
    await page.locator('.zp-rail').waitFor();
    if (payload === customer) await page.frameLocator('iframe[sandbox]').getByText('kept out').waitFor();
    const found = await page.evaluate(() => {
      const unsafe = (): Element[] => [
        ...document.querySelectorAll('#zone :is(script, [href^="javascript" i], [src^="javascript" i], [src="x"])'),
      ];
      const places = [...document.querySelectorAll<HTMLElement>('.zp-rail button, .zp-covering')].map(
        (one) => one.getAttribute('onclick') ?? '',
      );
      return places.flatMap((go) => (new Function(go)(), unsafe().map(({ outerHTML }) => outerHTML)));
    });
    expect([found, await page.evaluate('window.ran')]).toEqual([[], undefined]);
  }
});

test('the password opens the zone, and a mailed code gives a reader on the shared link their name', async () => {
  const zone = await publish(customerZone(), { passwordHash: hashOf('fjord') });
  const page = await visit(zone.url);
  await page.getByPlaceholder('Password').fill('lake');
  await press(page, 'Open');
  await shows(page, 'That password didn’t work.');
  expect(await page.locator('#zone').textContent()).not.toContain('Marsvik');
  await page.getByPlaceholder('Password').fill('fjord ');
  await page.context().setOffline(true);
  await press(page, 'Open');
  await shows(page, 'Check your connection');
  await page.context().setOffline(false);
  await press(page, 'Try again');
  await shows(page, 'A new cold room for Marsvik');
  // It is not asked for again in this tab.
  await page.reload();

  await press(page, 'Sign in');
  await page.locator('#identDialog').getByPlaceholder('Your name').fill('Tor Lund');
  await page.locator('#identDialog').getByPlaceholder('you@company.com').fill('tor@marsvik.example');
  await press(page, 'Email me the code');
  await shows(page, 'Code sent to tor@marsvik.example');
  const [, code = ''] = /code is (\d{6})/.exec(String(world.smtp.deliveries.at(-1)?.source)) ?? [];
  await page.keyboard.type('1 2 3 4 5 6\n');
  await shows(page, 'That code is not right.');
  await press(page, 'Cancel');
  await press(page, 'Sign in');
  expect(await page.getByText('That code is not right.').count()).toBe(0);
  await press(page, 'Email me the code');
  await shows(page, 'A code was already sent');
  await page.keyboard.type(`${code.slice(0, 3)}-${code.slice(3)}`);
  await page.getByRole('button', { name: 'Verify' }).dblclick({ delay: 30 });
  await shows(page, 'Verified — welcome, Tor Lund!');
  await shows(page, 'You: Tor');
  await openTab(page, 'Q&A');
  await page.getByPlaceholder('Write a comment…').fill('Looks right.');
  await press(page, 'Post comment');
  await page.locator('.zp-line', { hasText: 'Looks right.' }).waitFor();
  expect(await zone.acts('comment')).toMatchObject([{ name: 'Tor Lund', ref: expect.any(String) }]);
  expect(await page.evaluate('JSON.stringify(localStorage)')).not.toContain('fjord');
});

test('a zone that requires an account turns a stranger away and opens to its viewer', async () => {
  const page = await visit((await publish({ ...customerZone(), requireSignIn: true })).url, {}, accountsClient);
  async function signIn(email: string, password: string = 'right'): Promise<void> {
    await page.getByPlaceholder('you@company.com').fill(email);
    await page.getByPlaceholder('Password').fill(password);
    await press(page, 'Sign in');
  }
  await signIn('elin@marsvik.example', 'left');
  await shows(page, 'That address and password don’t fit together.');
  await signIn('eve@else.example');
  await press(page, 'Use another account');
  await signIn('elin@marsvik.example');
  await shows(page, 'You: Elin · sign out');
});

test('whatever is pressed in the preview, the service receives nothing', async () => {
  const builder = await visit(`${world.cloud.address}/nothing`);
  const sent: string[] = [];
  builder.on('request', (request) => request.method() === 'POST' && sent.push(request.postData() ?? ''));
  for (const payload of [customerZone(), workZone('partner'), bookingPage()]) {
    await builder.setContent(`<iframe src="${world.cloud.address}/r/?preview=1&p=elin"></iframe>`);
    const frame = builder.frames()[1]!;
    await builder.evaluate((shown) => frames[0]?.postMessage({ type: 'zv-room-preview', payload: shown }, '*'), payload);
    await frame.getByText('Nothing here is live.').waitFor();
    const refusals = await frame.evaluate(async () => {
      const all = <Kind extends HTMLElement>(selector: string): Kind[] => [...document.querySelectorAll<Kind>(selector)];
      addEventListener('click', (click) => (click.target as Element).closest('a') && click.preventDefault());
      let told = 0;
      for (const go of ['', ...all('.zp-rail button, .zp-covering').map((one) => one.getAttribute('onclick') ?? '')]) {
        if (document.querySelector('.zp-pane') && go) break;
        new Function(go)();
        for (const box of all<HTMLInputElement>('textarea, input:is(:not([type]), [type=email])')) box.value = 'ann@quill.example';
        for (const control of all('a, [type=checkbox], button:not(.zp-covering, .zp-tab, [onclick*=wzShow], [onclick*=wzGo])'))
          control.click();
        for (const form of all('form[onsubmit]')) form.dispatchEvent(new Event('submit', { cancelable: true }));
        await new Promise((done) => setTimeout(done));
        told += all('dialog, .zp-said').filter(({ textContent }) => textContent.includes('This is a preview')).length;
        for (const dialog of all<HTMLDialogElement>('dialog')) dialog.close();
      }
      return told;
    });
    expect(refusals).toBeGreaterThan(0);
  }
  expect(sent).toEqual([]);
});

test('a slot that was booked meanwhile is refused before anything is sent, and a one-tap link books once', async () => {
  const payload = bookingPage();
  const [first, ...others] = payload.booking!.slots!;
  const zone = await publish(payload);
  const late = await visit(zone.url, { viewport: { width: 390, height: 320 } });
  await late.getByRole('img', { name: 'Quill Cooling' }).waitFor();
  await late.locator('[data-bkslot]').first().click();
  await late.keyboard.type('Tor');
  // No confirmation would ever reach it.
  await late.locator('#bkEmail').fill('tor.lund@marsvik');
  await late.keyboard.press('Enter');
  await shows(late, 'A valid email');
  await late.locator('#bkEmail').fill('tor@marsvik.example');

  const offered = (slot: object | undefined): string =>
    `${zone.url}?bk=${Buffer.from(JSON.stringify({ ...slot, em: 'elin@marsvik.example', nm: 'Elin' })).toString('base64url')}`;
  const early = await visit(offered(first));
  await shows(early, 'Booked');
  // The mail named the time in the host's zone.
  await shows(early, 'Times in');
  await early.reload();
  await shows(early, 'Booked');
  await zone.change({ booking: { ...payload.booking, slots: others } });
  await late.keyboard.press('Enter');
  await shows(late, 'That time was just taken');
  await expect.poll(() => late.locator('#bkFailure').evaluate((line) => line.getBoundingClientRect().top)).toBeGreaterThan(0);
  expect(await late.locator('[data-bkslot]').count()).toBe(2);
  await shows(await visit(offered(first)), 'If it was you who booked it');
  // Another of the offered times is no second meeting before that is asked for.
  await early.goto(offered(others[0]));
  await shows(early, 'You have a meeting on');
  expect(await zone.acts('form')).toMatchObject([{ formTitle: 'booking', fields: { slot: first?.s, email: 'elin@marsvik.example' } }]);
  await early.locator('#bkGo').click();
  await shows(early, '✓ Booked');
  expect(await zone.acts('form')).toMatchObject([{}, { fields: { slot: others[0]?.s } }]);
});

test('an act whose answer got lost, and that is sent again, counts once', async () => {
  const [zone, times] = [await publish(customerZone()), await publish(bookingPage())];
  /** The service takes the next act of this kind, and the page never hears of it. */
  async function loseAnswer(page: Page, kind: string): Promise<void> {
    let isLost = false;
    await page.route('**/transport', async (route) => {
      if (isLost || !route.request().postData()?.includes(`"kind":"${kind}"`)) return route.fallback();
      isLost = true;
      await route.fetch();
      await route.abort('connectionreset');
    });
  }

  const page = await visit(`${zone.url}?p=elin`, { viewport: { width: 390, height: 844 } });
  await press(page, 'Make a request');
  await page.keyboard.type('The price for twelve rooms');
  world.smtp.deliveries.length = 0;
  await loseAnswer(page, 'request');
  await press(page, 'Send request');
  await shows(page, 'Could not send — try again.');
  await press(page, 'Send request');
  await page.locator('#reqDialog').waitFor({ state: 'hidden' });
  expect(await zone.acts('request')).toMatchObject([{ text: 'The price for twelve rooms' }]);
  expect(world.smtp.deliveries).toHaveLength(1);

  const visitor = await visit(times.url, { viewport: { width: 390, height: 844 } });
  await visitor.locator('[data-bkslot]').first().click();
  await visitor.locator('#bkName').fill('Tor');
  await visitor.locator('#bkEmail').fill('tor@marsvik.example');
  await loseAnswer(visitor, 'form');
  await visitor.locator('#bkGo').click();
  await shows(visitor, 'could not submit — try again');
  // Their own booking has taken the slot off the page since.
  await times.change({ booking: { ...bookingPage().booking, slots: bookingPage().booking!.slots!.slice(1) } });
  await visitor.locator('#bkGo').click();
  await shows(visitor, '✓ Booked');
  expect(await times.acts('form')).toHaveLength(1);
  await visitor.reload();
  await shows(visitor, 'You have a meeting on');
});

test('on a phone, and by keyboard alone, a Work Zone’s reader adds a to-do, logs a call and drops a file', async () => {
  const zone = await publish(workZone());
  const page = await visit(`${zone.url}?p=ben`, { viewport: { width: 375, height: 740 } });
  async function tabTo(selector: string): Promise<void> {
    await page.locator(selector).first().waitFor();
    while (!(await page.evaluate((wanted) => document.activeElement?.matches(wanted), selector))) await page.keyboard.press('Tab');
  }
  await tabTo('[data-key="Comp-1"] .zp-covering');
  await page.keyboard.press('Enter');
  await tabTo('[placeholder="Add a to-do…"]');
  await page.keyboard.type('Measure the door\n');
  await shows(page, 'Measure the door');

  // A send that fails gives the text back.
  await page.route('**/transport', (route) => (route.request().postData()?.includes('wz_log') ? route.abort() : route.fallback()));
  await tabTo('[placeholder^="What was said"]');
  await page.keyboard.type('She wants two doors.');
  await tabTo('form[onsubmit^="wzLog"] button');
  await page.keyboard.press('Enter');
  await shows(page, 'Could not save — try again.');
  await page.unroute('**/transport');
  await page.keyboard.press('Escape');
  await tabTo('form[onsubmit^="wzLog"] button');
  await page.keyboard.press('Enter');

  await tabTo('[type="file"]');
  await page.setInputFiles('[type="file"]', { name: 'PLAN.PDF', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4\n%%EOF') });
  await shows(page, 'PLAN.PDF');
  // Where Excel is installed, a browser names this type.
  await page.setInputFiles('[type="file"]', { name: 'Prices.csv', mimeType: 'application/vnd.ms-excel', buffer: Buffer.from('a,b') });
  await shows(page, 'Prices.csv');
  // What is sent while the last thing is still on its way may overtake it.
  const titled = ({ formTitle, label }: Act): string => formTitle ?? label ?? '';
  await expect
    .poll(async () => (await zone.acts('form', 'drop')).toSorted((a, b) => titled(a).localeCompare(titled(b))))
    .toMatchObject([
      { label: 'PLAN.PDF', about: 'account:Comp-1' },
      { label: 'Prices.csv', mime: 'text/csv' },
      { formTitle: 'wz_log', fields: { text: 'She wants two doors.', channel: 'call' } },
      { formTitle: 'wz_todo', name: 'Ben Ash', fields: { text: 'Measure the door', accountId: 'Comp-1' } },
    ]);
  expect(await page.evaluate('[location.hash, document.documentElement.scrollWidth]')).toEqual(['#p=acct-Comp-1', 375]);

  // What was typed on a page waits there, and a to-do that is unticked returns to its list.
  await page.getByPlaceholder('Write a note…').fill('Half a thought');
  await openTab(page, 'Home');
  const tick = page.locator('[data-id="k1"] input');
  await tick.check();
  await tick.uncheck();
  await press(page, 'Accept');
  expect(await page.getByLabel('Done').count()).toBe(3);
  await page.locator('[data-key="Comp-1"] .zp-covering').click();
  expect(await page.getByPlaceholder('Write a note…').inputValue()).toBe('Half a thought');
  // What was chosen outlives a reload with it.
  await page.getByLabel('New stage').selectOption('Closed Won');
  await page.reload();
  await expect.poll(() => page.getByLabel('New stage').inputValue()).toBe('Closed Won');
  expect(await page.getByPlaceholder('Write a note…').inputValue()).toBe('Half a thought');

  // What left while another page was open doesn't wait there again.
  const sending = Promise.withResolvers<void>();
  await page.route('**/transport', async (route) => {
    if (route.request().postData()?.includes('Does he want ice')) await sending.promise;
    await route.fallback();
  });
  const question = page.getByPlaceholder(/^Ask the rep/);
  await question.fill('Does he want ice?');
  await page.locator('form[onsubmit^="wzAsk"] button').click();
  await openTab(page, 'Home');
  const taken = page.waitForResponse((response) => Boolean(response.request().postData()?.includes('Does he want ice')));
  sending.resolve();
  await (await taken).finished();
  await page.locator('[data-key="Comp-1"] .zp-covering').click();
  await shows(page, 'Does he want ice?');
  expect(await question.inputValue()).toBe('');

  await page.getByText('Add a deal of your own').click();
  await page.getByPlaceholder('Deal name').fill('Ice store');
  await page.getByPlaceholder('Amount').fill('a lot');
  await press(page, 'Add deal');
  await shows(page, '“a lot” is no amount of money.');
  await page.keyboard.press('Escape');
  await page.getByPlaceholder('Amount').fill('15k');
  await press(page, 'Add deal');
  await shows(page, '$15K');
  expect((await zone.acts('form')).at(-1)).toMatchObject({ formTitle: 'wz_deal', fields: { deal: 'Ice store', amount: '15000' } });
});

test('everyone can read and operate what each kind of zone shows', async () => {
  const found: Record<string, string[]> = {};
  const midnight = { ...customerZone(), look: 'midnight' };
  for (const [kind, payload] of Object.entries({
    customerZone: customerZone(),
    midnight,
    yellow: { ...customerZone(), accent: '#ffd400' },
    navyAtMidnight: { ...midnight, accent: '#0b1d51' },
    workZone: workZone(),
    bookingPage: bookingPage(),
  })) {
    const { url } = await publish(payload);
    for (const colorScheme of ['dark', 'light'] as const) {
      const page = await visit(`${url}?p=elin`, { colorScheme });
      await page.locator('h1').first().waitFor();
      const tabs = colorScheme === 'light' ? await page.locator('.zp-rail button').all() : [];
      found[`${kind} in ${colorScheme}`] = await barriers(page);
      for (const tab of tabs) {
        await tab.click();
        found[`${kind}, ${await tab.textContent()}`] = await barriers(page);
      }
    }
  }
  expect(Object.entries(found).filter(([, barred]) => barred.length)).toEqual([]);
});
