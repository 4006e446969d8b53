import { expect, onTestFinished, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { dealMoney, saveNetSheet } from '../shared/net-sheet.ts';
import * as quote from '../shared/proposal.ts';

/** The page that would be printed stands in for its PDF; the journey through the app prints a real one. */
const printer = { services: [provide(pdfPrinter, () => ({ htmlToPdfBuffer: async (html: string) => Buffer.from(html) }))] };
const oppId = 'd1';
const priced = (unitPrice: string | number): quote.Draft => ({ oppId, lines: [{ name: 'Logger', qty: '2', unitPrice }] });

async function start(): Promise<TestApp> {
  const app = await startTestApp([...features, printer]);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', companyLogo: 'http://marsvik.example/logo.png' });
  await app.store.put('opportunity', { id: oppId, name: 'Loggers', company: ' marsvik seafood', termMonths: 24 });
  return app;
}

test('a quote that stood open while its deal was merged is saved on the one that stays', async () => {
  const app = await start();
  await app.store.put('opportunity', { id: 'd2', name: 'Loggers', company: ' marsvik seafood' });
  await app.api(dupesMerge, { type: 'opportunity', keepId: 'd2', mergeIds: [oppId] });
  expect(await app.api(quote.saveProposal, priced(100))).toMatchObject({ ok: true, version: 1 });
  expect(app.store.get('opportunity', 'd2')?.proposals).toMatchObject([{ v: 1, lines: [{ unitPrice: 100 }] }]);
});

test('saves refine one version until it is handed over; then it stays as it was', async () => {
  const app = await start();
  const save = (price: number, how: quote.Saving): Promise<object> => app.api(quote.saveProposal, { ...priced(price), ...how });
  await save(100, {});
  const mailed = await save(110, { version: '1', markUsed: true, usedAs: 'email' });
  expect(mailed).toMatchObject({
    version: 1,
    used: true,
    html: expect.stringMatching(/^(?!.*<img).*Prepared for Marsvik Seafood.*\$440/s),
  });
  expect(await save(110, { version: '1' })).toEqual(mailed);
  // The buyer holds it as it was handed over last.
  expect(await save(110, { version: '1', markUsed: true, usedAs: 'zone' })).toEqual(mailed);
  expect(await save(120, { version: '1' })).toMatchObject({ version: 2, used: false });
  await app.store.patch('opportunity', oppId, { termMonths: 36 });
  expect(await app.api(quote.proposalSheet, { oppId, version: 1 })).toMatchObject({
    versions: [
      { v: 1, total: 440, usedAs: 'zone' },
      { v: 2, total: 480 },
    ],
    latest: { lines: [{ unitPrice: 110 }] },
  });
  // Two windows refine the same version: what the first one saved is not lost.
  const opened = app.store.get('opportunity', oppId)?.proposals?.[1]?.at ?? '';
  expect(await save(130, { version: '2', at: opened })).toMatchObject({ version: 2 });
  expect(await save(140, { version: '2', at: 'earlier' })).toMatchObject({ version: 3 });
  expect(await app.api(quote.deleteProposal, { oppId, v: 3 })).toMatchObject({ ok: true });
  expect(await app.api(quote.deleteProposal, { oppId, all: true })).toMatchObject({
    needsForce: true,
    error: expect.stringContaining('v1 was put on a zone'),
  });
  expect(await app.api(quote.deleteProposal, { oppId, all: true, force: true })).toEqual({ ok: true, removed: [1, 2], left: 0 });
  expect(await save(100, { version: '2' })).toMatchObject({ version: 1 });
});

test('a figure that can’t be read is refused, not priced as nothing', async () => {
  const app = await start();
  expect(await app.api(quote.renderProposal, priced('$1.5k'))).toMatchObject({ totals: { perYear: 3000, contractTotal: 6000 } });
  expect(await app.api(quote.saveProposal, priced('about ten'))).toMatchObject({
    error: expect.stringContaining('Line 1: “about ten” is no amount'),
  });
  expect(app.store.get('opportunity', oppId)?.proposals).toBeUndefined();
});

test('a PDF is filed with the account, and marks its version', async () => {
  const app = await start();
  expect(await app.api(quote.proposalPdf, { oppId, save: true })).toMatchObject({ ok: false });
  await app.api(quote.saveProposal, priced(100));
  expect(await app.api(quote.proposalPdf, { oppId, version: '', save: true })).toMatchObject({
    saved: true,
    filename: 'Pricing - Loggers v1.pdf',
  });
  expect(app.store.getAll('document')).toMatchObject([
    { entityId: 'c1', mimeType: 'application/pdf', source: 'proposal', docCategory: 'Proposal' },
  ]);
  expect(app.store.get('opportunity', oppId)?.proposals).toMatchObject([{ used: true, usedAs: 'filed' }]);

  // What a partner buys for itself is quoted to the partner.
  await app.store.put('partner', { id: 'p1', name: 'Corvane' });
  await app.store.put('opportunity', { id: 'own', name: 'Spares', partnerId: 'p1' });
  expect(await app.api(quote.saveProposal, { ...priced(100), oppId: 'own' })).toMatchObject({
    html: expect.stringContaining('Prepared for Corvane'),
  });
  await app.api(quote.proposalPdf, { oppId: 'own', version: '', save: true });
  expect(app.store.getAll('document').at(-1)).toMatchObject({ entityType: 'partner', entityId: 'p1' });
});

test('a product has each tier once, and no more than it may', async () => {
  const app = await start();
  const add = (name: string, productId = 'p1'): Promise<object> => app.api(quote.addProductTier, { productId, name });
  await app.store.put('product', { id: 'p1', name: 'Logger' });
  const tiers = Array.from({ length: quote.MAX_TIERS - 1 }, (_, at) => ({ name: ` Tier ${at}` }));
  await app.api(quote.saveTiers, { productId: 'p1', tiers: [...tiers, { unit: 'nameless' }] });
  expect([await add('tier 1'), await add('x'.repeat(81)), await add('One more'), await add(' '), await add('Pro', 'p2')]).toMatchObject([
    { added: false },
    { added: true, tiers: expect.arrayContaining([{ name: 'x'.repeat(80), unit: '', note: '' }]) },
    { error: `This product already has ${quote.MAX_TIERS} tiers.` },
    { error: 'Give the tier a name.' },
    { error: 'That product is not in the catalog.' },
  ]);
  // The card was open when a quote added one.
  expect(await app.api(quote.saveTiers, { productId: 'p1', tiers: [{ name: 'Tier 0' }, { name: 'Pro' }], before: tiers })).toMatchObject({
    tiers: [{ name: 'Tier 0' }, { name: 'Pro' }, { name: 'x'.repeat(80) }],
  });
});

test('a listing keeps its net sheet as numbers, and knows its offers', async () => {
  const app = await start();
  const listing = { type: tableName('on_market'), id: 'l1' };
  await app.store.put(listing.type, { id: 'l1', netSheet: { sellerCredits: 500, otherSellerCosts: 9 } });
  await app.store.put(tableName('offer'), { id: 'o1', listingRef: 'on_market:l1' });
  await app.api(saveNetSheet, { ...listing, netSheet: { payoff: '$400,000', commissionPct: '5 %', sellerCredits: '' } });
  for (const [key, typed] of Object.entries({ payoff: 'most', commissionPct: '$20,000' }))
    expect(await app.api(saveNetSheet, { ...listing, netSheet: { [key]: typed } })).toMatchObject({ ok: false });
  const money = await app.api(dealMoney, listing);
  expect(money.ok && [money.record.netSheet, money.offers.length]).toEqual([{ payoff: 400_000, commissionPct: 5, otherSellerCosts: 9 }, 1]);
  // What a buyer is credited is mostly named as a share of the price.
  await app.store.patch(listing.type, 'l1', { listPrice: '$500,000' });
  await app.api(saveNetSheet, { ...listing, netSheet: { sellerCredits: '2.5 %' } });
  expect(await app.api(dealMoney, listing)).toMatchObject({ record: { netSheet: { sellerCredits: 12_500 } } });
});
