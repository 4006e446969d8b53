import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startAi, type AiStandIn } from '../../../../../services/stand-ins/ai.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import { dealRead, dealReadHtml, offerRead, offerReadHtml, priceCheck, standingOffer } from '../../shared/home-reads.ts';
import { values } from '../index.ts';
import { offerPrices } from './offer-read.ts';

const listing = { type: 'on_market', id: 'offer' };
const day = (back: number): string => new Date(Date.now() - back * 86_400_000).toISOString().slice(0, 10);
let app: TestApp;
let model: AiStandIn;

beforeAll(async () => {
  [model, app] = [await startAi(), await startTestApp(features)];
  await app.api(installPack, { id: 'real_estate', sample: false });
  const home = { city: 'Cedar Bend', zip: '97103', sqft: 2000 };
  await app.store.put('property', { id: 'home', address: '1 Elm Street', ...home });
  await app.store.put('on_market', {
    ...listing,
    propertyRef: 'property:home',
    listingStatus: 'Active',
    listPrice: 550_000,
    originalPrice: 580_000,
    listDate: day(80),
  });
  for (const [at, price] of [480_000, 500_000, 520_000].entries())
    await app.store.put('property', {
      id: `near${at}`,
      address: `${at} Oak Street`,
      ...home,
      lastSalePrice: price,
      lastSaleDate: day(40 + at),
    });
  await app.store.put('property', { id: 'old', address: '9 Oak Street', ...home, lastSalePrice: 90_000, lastSaleDate: '2001-01-01' });
  await app.store.put('property', { id: 'let', address: '8 Oak Street', ...home, lastSalePrice: 2400, lastSaleDate: day(9) });
  await app.store.put('mls_closing', {
    id: 'c',
    address: '2 Oak St',
    city: 'Cedar Bend',
    state: 'OR',
    zip: '97103',
    closePrice: 520_000,
    closeDate: day(42),
    sqft: 2000,
    beds: '3',
    baths: '2',
    yearBuilt: '',
    propertyType: '',
    mls: 'C',
  });
});
afterAll(async () => {
  await app.close();
  await model.close();
});

test('a price stands beside the sales around it, each counted once, and too few are no measure', async () => {
  const checked = await app.api(priceCheck, { ...listing, force: false });
  expect(checked).toMatchObject({
    ok: true,
    none: '',
    check: { price: 550_000, expected: 500_000, offBy: 10, n: 3, medianPerSqft: 250, where: '97103' },
  });
  // Asked for less since, it is less far off, and what it was first offered for is kept.
  await app.store.put('on_market', { id: 'cut', createdAt: day(9), propertyRef: 'property:home', listPrice: 550_000 });
  await app.store.patch('on_market', 'cut', { listPrice: 525_000 });
  expect(app.store.get('on_market', 'cut')?.originalPrice).toBe(550_000);
  await expect.poll(() => app.store.get('property', 'home')?.priceCheck).toMatchObject({ price: 525_000, offBy: 5 });
  // Listed anew under another number, it is asked for what the new listing says.
  await app.store.put('on_market', { id: 'anew', propertyRef: 'property:home', listingStatus: 'Active', listPrice: 510_000 });
  await expect.poll(() => app.store.get('property', 'home')?.priceCheck).toMatchObject({ price: 510_000, offBy: 2 });
  for (const id of ['cut', 'anew']) await app.store.remove('on_market', id);
  // A slip that is put right on the user's own day is no reduction, though another day has begun in Greenwich.
  const now = vi.spyOn(app, 'now').mockReturnValue(Date.parse('2030-01-02T01:00Z'));
  vi.stubEnv('TZ', 'America/Los_Angeles');
  await app.store.put('on_market', { id: 'slip', createdAt: '2030-01-01T23:00:00.000Z', propertyRef: 'property:other', listPrice: 55 });
  await app.store.patch('on_market', 'slip', { listPrice: 550_000 });
  vi.unstubAllEnvs();
  now.mockRestore();
  expect(app.store.get('on_market', 'slip')).not.toHaveProperty('originalPrice');
  await app.store.remove('on_market', 'slip');
  // Its size was typed wrong.
  const expected = async (sqft: number): Promise<number | undefined> => {
    await app.store.patch('property', 'home', { sqft });
    const again = await app.api(priceCheck, { ...listing, force: false });
    return again.ok ? again.check?.expected : undefined;
  };
  expect([await expected(2400), await expected(2000)]).toEqual([600_000, 500_000]);
  await app.store.put('property', { id: 'far', address: '5 Far Road', zip: '99999', sqft: 900 });
  expect(await app.api(priceCheck, { type: 'property', id: 'far', force: true })).toMatchObject({
    none: expect.stringMatching(/^Too few sales/),
  });
  await app.store.put('on_market', { id: 'loose', listingStatus: 'Active', listPrice: 1 });
  expect(await app.api(priceCheck, { type: 'on_market', id: 'loose', force: true })).toMatchObject({
    none: expect.stringContaining('not attached'),
  });
});

test('what to offer rests on figures, with an AI or without, and never passes what the home is worth by far', async () => {
  expect(await app.api(offerReadHtml, listing)).toEqual({ ok: true, html: '', read: null });
  const asked = await app.api(offerRead, { ...listing, force: false });
  if (!asked.ok) throw new Error(asked.error);
  const { opening, target, walkAway, stance, leverage } = asked.read;
  expect([opening < target, target <= walkAway, walkAway < 550_000, stance]).toEqual([true, true, true, 'buyer']);
  expect(leverage).toEqual(expect.arrayContaining(['The price came down by $30,000 already.']));
  expect(await app.api(offerRead, { ...listing, force: false })).toEqual(asked);
  expect(await app.api(offerReadHtml, { ...listing, theme: 'app' })).toMatchObject({ html: expect.stringContaining('What favours you') });

  await app.saveConfig(model.config('anthropic'));
  // A price of the model's own is left out.
  model.say({ json: { headline: 'Go <low>.', why: ['**It waits.** Offer $432,100 today.'], opening: 1 } });
  const worded = await app.api(offerRead, { ...listing, force: true });
  expect(worded).toMatchObject({ read: { opening, headline: 'Go <low>.', why: ['It waits.'], leverage } });
  expect(await app.api(offerReadHtml, listing)).toMatchObject({ html: expect.stringContaining('Go &lt;low&gt;.') });
  expect(await app.api(offerRead, { type: 'property', id: 'far', force: false })).toMatchObject({
    ok: false,
    error: expect.stringContaining('not for sale'),
  });

  // Listed before at another price, and let: neither is measured by what the home is offered for now.
  const known = { propertyRef: 'property:home', listPrice: 450_000 };
  await app.store.put('on_market', { id: 'again', ...known, listingStatus: 'Active' });
  await app.store.put('on_market', { id: 'gone', ...known, listingStatus: 'Expired' });
  await app.store.put('on_market', { id: 'rent', ...known, listingStatus: 'Active', listPrice: 2400 });
  const read = (id: string) => app.api(offerRead, { type: 'on_market', id, force: false });
  model.say('no idea');
  expect(await read('again')).toMatchObject({ read: { why: [expect.stringContaining('is 10% under that')] } });
  expect(await read('gone')).toMatchObject({ error: expect.stringContaining('not for sale') });
  expect(await read('rent')).toMatchObject({ error: expect.stringContaining('no price to buy it for') });
  for (const id of ['again', 'gone', 'rent']) await app.store.remove('on_market', id);

  const hot = offerPrices({ listPrice: 400_000, cut: 0, daysOnMarket: 2, asking: { n: 0, perSqft: 0, own: 0 }, starred: 9, askedToSee: 9 });
  expect(hot).toMatchObject({ stance: 'seller', confidence: 'low' });
  expect(hot.opening).toBeGreaterThan(395_000);
});

test('a deal is judged by the AI, and what it leaves out or gets wrong is left out', async () => {
  model.say({
    json: {
      headline: 'Priced high.',
      summary: 'A lot.',
      good: ['Big'],
      ratings: { price: { level: 1, why: 'Over the sales' }, resale: { level: 7 } },
    },
  });
  expect(await app.api(dealRead, { ...listing, force: false })).toMatchObject({
    ok: true,
    read: { mode: 'listing', ratings: [{ key: 'price', level: 1, word: 'High for what it is' }] },
  });
  expect(model.asked.at(-1)?.prompt).toContain('such a home would bring about $500,000');
  expect(await app.api(dealReadHtml, { ...listing, theme: 'app' })).toMatchObject({ html: expect.stringContaining('Priced high.') });
  model.say('no idea');
  expect(await app.api(dealRead, { ...listing, force: true })).toMatchObject({
    ok: false,
    error: expect.stringContaining('could be read'),
  });

  // Beside another price buyers read neither the judgement of the old one nor what to offer on it.
  const stored = () => app.store.get('on_market', 'offer') as Listing;
  const headline = async () => (await values.homeCard!({ ...stored(), _type: 'on_market' as never }, null, app)).marketRead?.headline;
  expect([await headline(), standingOffer(stored())?.listPrice]).toEqual(['Priced high.', 550_000]);
  model.say({ json: { headline: 'Fair now.' } });
  await app.store.patch('on_market', 'offer', { listPrice: 500_000 });
  expect([await headline(), standingOffer(stored())]).toEqual([undefined, undefined]);
  await expect.poll(headline).toBe('Fair now.');
});
