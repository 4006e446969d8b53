// A home buyer's page in a browser, on the real rooms service, with the agent's install behind it.
import { mkdirSync } from 'node:fs';
import sharp from 'sharp';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { documentFiling } from '#book/documents/server/door.ts';
import { features } from '#features.server.ts';
import { pullFeed, saveFeed } from '#packs/feeds/shared/feeds.ts';
import { buyerPages } from '#packs/homes/server/door.ts';
import { createBuyerZone, publishBuyerZone, zoneInterest } from '#packs/homes/shared/buyer-zone.ts';
import { saveFaq } from '#packs/homes/shared/faq.ts';
import { listingBuyers, queueMatches } from '#packs/homes/shared/matches-routes.ts';
import { propertyIdOf } from '#packs/homes/shared/listing.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { createDay } from '#packs/showings/shared/day-flow.ts';
import type { DealRead } from '#packs/values/shared/home-reads.ts';
import { zoneActivity } from '#zones/hub/server/door.ts';
import { answerQuestion } from '#zones/hub/shared/zone.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startListingFeeds } from '../services/stand-ins/listing-feeds.ts';
import { barriers } from './kit/barriers.ts';
import { startBrowser } from './kit/browser.ts';

const house = (colour: string): Promise<Buffer> =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="800"><rect width="1200" height="800" fill="#bcd7e8"/><rect y="560" width="1200" height="240" fill="#7fa36b"/><path d="M300 380 600 180 900 380v260H300z" fill="${colour}"/><rect x="540" y="480" width="120" height="160" fill="#5b3f2c"/></svg>`,
    ),
  )
    .jpeg()
    .toBuffer();

const closing = { mls: 'R-77', zip: '97103', price: 438_000, status: 'Closed', agent: 'ida-7', changed: '2026-03-02T10:00:00Z' } as const;
const read: DealRead = {
  at: '2026-03-02T10:00:00Z',
  mode: 'listing',
  headline: 'Fairly priced for its size.',
  summary: 'It asks what its neighbors brought.',
  ratings: [{ key: 'condition', label: 'Condition', icon: 'wrench', level: 3, word: 'Move-in ready', why: 'New roof' }],
  good: ['A fenced yard'],
  watch: [],
};
const ownFeed = {
  id: '',
  provider: 'reso',
  label: 'My MLS',
  dataset: '',
  clientId: '',
  originatingSystem: '',
  agentMlsId: 'ida-7',
  auto: false,
  pullSold: false,
};

test('a buyer’s page follows the records, and what its readers do comes back to the agent', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const home = async (property: string) => (await ida.store.find('on_market', { property }))[0]!;
  const juniper = await home('18 Juniper Lane');
  for (const [at, colour] of ['#e9dfc9', '#c98f6b'].entries())
    await ida
      .use(documentFiling)
      .file({ entityType: 'on_market', entityId: juniper.id, filename: `house ${at}.jpg`, mimeType: 'image/jpeg' }, await house(colour));
  await ida.store.patch('on_market', juniper.id, { dealRead: read });
  await ida.store.patch('property', propertyIdOf(juniper), { localInsights: { at: read.at, air: { aqi: 31, band: 'Good', at: read.at } } });
  const pages = ida.use(buyerPages);
  await pages.settle();

  // One page a household: the couple of the example has theirs.
  const [ana] = await ida.store.find('contact', { firstName: 'Ana' });
  const made = await ida.api(createBuyerZone, { contactIds: [ana!.id] });
  const [zone] = ida.store.getAll('buyer_zone');
  expect(made).toMatchObject({ ok: true, id: zone!.id });
  const river = await home('402 River Road');
  const seen = [juniper, river].map(({ id }) => ({ id, type: 'on_market', note: 'Lockbox 4411', confirm: false }));
  const lunch = { kind: 'lunch', after: 1 } as const;
  const day = { date: '2999-05-04', start: '10:00', mins: 30, homes: seen, breaks: [lunch], contactIds: [ana!.id] };
  expect(await ida.api(createDay, day)).toMatchObject({ ok: true, breaks: 1 });
  const published = await ida.api(publishBuyerZone, { id: zone!.id });
  expect(published).toMatchObject({ ok: true, links: { [ana!.id]: expect.stringContaining('?') } });
  if (!published.ok) return;

  const browser = await startBrowser();
  onTestFinished(() => browser.close());
  const open = async (look: object): Promise<Page> => {
    const page = await (await browser.newContext({ reducedMotion: 'reduce', ...look })).newPage();
    page.on('pageerror', ({ message }) => expect(message).toBe(''));
    await page.goto(published.links[ana!.id]!);
    return page;
  };
  const page = await open({ viewport: { width: 1280, height: 900 } });
  const tab = (label: string): Promise<void> => page.locator('.zp-rail button', { hasText: label }).click();
  // The day that they are shown homes stands there with its lunch, and without what the agent noted for themselves.
  await tab('Showings');
  await page.getByText('Lunch').filter({ visible: true }).waitFor();
  expect(await page.content()).not.toContain('4411');
  await tab('Perfect fits');
  await tab('Listings');
  const tile = page.locator(`article[data-home="${juniper.id}"]`).filter({ visible: true });
  await tile.getByText('$438,000').waitFor();
  await tile.getByRole('img', { name: '18 Juniper Lane' }).waitFor();
  expect(await barriers(page)).toEqual([]);
  if (process.env['PICTURES']) {
    mkdirSync('out/shots', { recursive: true });
    await page.screenshot({ path: 'out/shots/buyer-page.png', fullPage: true });
    const phone = await open({ viewport: { width: 390, height: 844 }, colorScheme: 'dark' });
    await phone.locator('.zp-pane-head', { hasText: 'Listings' }).click();
    await phone.screenshot({ path: 'out/shots/buyer-page-phone.png', fullPage: true });
  }

  // What she does there reaches the agent.
  await tile.getByRole('button', { name: '☆ Star' }).click();
  await tile.getByRole('button', { name: '★ Starred' }).waitFor();
  await tile.getByRole('button', { name: 'Ask to see it' }).click();
  await tile.getByRole('button', { name: '✓ Asked to see it' }).waitFor();
  await tile.getByText('More about this home').click();
  await tile.locator('summary', { hasText: read.headline }).click();
  await tile.frameLocator('iframe').first().getByText('Move-in ready').waitFor();
  await tile.locator('summary', { hasText: 'Around this home' }).click();
  await tile.frameLocator('iframe').last().getByText('Air', { exact: true }).waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/buyer-page-read.png', fullPage: true });
  await tile.getByPlaceholder('Ask about this home…').fill('How old is the roof?');
  await tile.getByRole('button', { name: 'Ask', exact: true }).click();
  await tile.getByText('Sent — the answer comes').waitFor();
  const [room] = await ida.store.find('prospect_room', { entityType: 'buyer_zone' });
  await ida.use(zoneActivity)._roomPullMerge(ida.loadConfig(), room!);
  expect(await ida.api(listingBuyers, { id: juniper.id })).toMatchObject({
    rows: [{ name: 'Ana Whitfield', starred: true, requestedAt: expect.stringMatching(/^\d/) }],
  });
  const interest = await ida.api(zoneInterest, { listing: juniper.id });
  expect(interest).toMatchObject({
    people: [{ id: ana!.id, starred: true, zones: ['Whitfield Rudi Zadu'] }],
    questions: [{ text: 'How old is the roof?', by: ana!.id, answer: '' }],
  });
  expect(await ida.store.find('note', { kind: 'zone_question' })).toMatchObject([
    { entityId: ana!.id, text: expect.stringContaining('about 18 Juniper Lane') },
  ]);
  if (interest.ok) await ida.api(answerQuestion, { id: room!.id, at: interest.questions[0]!.at, a: 'It is from 2019.' });
  expect((await home('18 Juniper Lane')).faq).toMatchObject([
    { q: 'How old is the roof?', a: 'It is from 2019.', asked: 1, public: false },
  ]);
  await tab('Q&A');
  await page.getByText('It is from 2019.').filter({ visible: true }).first().waitFor();
  // Another household reads it once the agent makes it public.
  const [priya] = await ida.store.find('contact', { firstName: 'Priya' });
  const other = await ida.api(createBuyerZone, { contactIds: [priya!.id] });
  if (other.ok) await ida.api(publishBuyerZone, { id: other.id });
  const theirs = async () => {
    const [room] = await ida.store.find('prospect_room', { entityId: other.ok ? other.id : '' });
    return room?.content?.listings?.find(({ id }) => id === juniper.id)?.faq;
  };
  expect(await theirs()).toEqual([]);
  const answered = { key: 'howoldistheroof', q: 'How old is the roof?', a: 'It is from 2019.', public: true };
  await ida.api(saveFaq, { id: juniper.id, rows: [answered], removed: [] });
  await pages.settle();
  expect(await theirs()).toEqual([{ q: 'How old is the roof?', a: 'It is from 2019.' }]);
  await tab('Listings');

  // A price that changes shows on the open page unasked; a change nobody can see publishes nothing.
  await pages.settle();
  await ida.store.patch('on_market', juniper.id, { listPrice: 429_000 });
  await pages.settle();
  await tile.getByText('$429,000').waitFor();
  await tile.getByRole('button', { name: '★ Starred' }).waitFor();
  // So does its tax, from which the page works out what it costs a month.
  await ida.store.patch('property', propertyIdOf(juniper), { annualTax: 4321 });
  await pages.settle();
  const { listings: shown = [] } = ida.store.get('prospect_room', room!.id)?.content ?? {};
  expect(shown.find(({ id }) => id === juniper.id)?.annualTax).toBe(4321);
  const builds = async (): Promise<string | undefined> => ida.store.get('prospect_room', room!.id)?.publishedAt;
  const before = await builds();
  const { photoOrder = [] } = await home('18 Juniper Lane');
  await ida.store.patch('on_market', juniper.id, { photoOrder: [...photoOrder, 'gone'], listingAgent: 'Ida' });
  await pages.settle();
  expect(await builds()).toBe(before);

  // A home that comes onto the market is told as new; one that closes leaves.
  const alike = { propertyRef: juniper.propertyRef, property: '18 Juniper Lane', listPrice: 420_000, listingStatus: 'Active' };
  await ida.store.put('on_market', { id: 'twin', name: 'Twin', description: 'A fenced yard and a workshop.', ...alike });
  await pages.settle();
  await tab('Perfect fits');
  await page.locator('article[data-home="twin"]').getByText('New').waitFor();
  expect(ida.store.get('prospect_room', room!.id)?.autoRefreshWhy).toBe('new matches');
  const mls = await startListingFeeds([
    { ...closing, street: '18 Juniper Lane', city: 'Cedar Bend', soldFor: 431_000, closed: new Date().toISOString().slice(0, 10) },
  ]);
  onTestFinished(() => mls.close());
  await ida.store.patch('on_market', juniper.id, { mlsNumber: `MLS# ${closing.mls}` });
  const feed = await ida.api(saveFeed, { ...ownFeed, baseUrl: mls.url, secret: mls.secret });
  if (feed.ok) await ida.api(pullFeed, { id: feed.id });
  await expect.poll(() => ida.store.get('on_market', juniper.id)?.listingStatus).toBe('Sold');
  await pages.settle();
  await expect.poll(() => page.locator(`article[data-home="${juniper.id}"]`).count()).toBe(0);

  // One held mail a buyer, and a second press writes none.
  const ask = { listingIds: ['twin'], minFit: 'mid' as const };
  expect(await ida.api(queueMatches, ask)).toMatchObject({
    queued: [{ email: 'ana@whitfield.example', listings: 1, zone: true }],
    already: [],
  });
  expect(await ida.api(queueMatches, ask)).toMatchObject({ queued: [], already: [{ email: 'ana@whitfield.example' }] });
  const [mail] = await ida.store.find('scheduled_email', { kind: 'matches' });
  expect(mail).toMatchObject({ status: 'paused', matchListingIds: ['twin'], inlineBody: expect.stringContaining('#home=twin') });
});
