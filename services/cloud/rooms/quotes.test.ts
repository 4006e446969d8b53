import { expect, test } from 'vitest';
import { dealMetrics } from '#book/deals/shared/pricing-routes.ts';
import { _briefZoneItems } from '#day/briefs/server/account/builder.ts';
import { features } from '#features.server.ts';
import { publishTestZone } from '#zones/hub/server/testing.ts';
import { pullZone } from '#zones/hub/shared/zone.ts';
import { startWorld } from '../testing.ts';
import { closeRequest, postQuote, pricingRequests, quoteZones, updateQuote } from '#zones/quotes/shared/routes.ts';
import { quoteRequests } from '#zones/quotes/server/door.ts';

const line = { productId: '', name: 'Logger', tier: '', unit: '', note: '', qty: 1, unitPrice: 1200, discountPct: 0, year: 0 };
const version = (v: number, unitPrice: number) => ({ v, at: '2026-02-03', opts: {}, termMonths: 0, lines: [{ ...line, unitPrice }] });

test('a reader asks for a quote, and the seller’s answer outlives a page that was written before it', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const rows = [{ item: 'From', price: '$900' }];
  const written = { id: 'p', kind: 'pricing', title: 'Pricing', rows };
  const publish = (changed: object = {}, basedOn = '') => {
    const blocks = [{ ...written, ...changed }];
    return publishTestZone(app, { blocks, rawBlocks: [...blocks, { id: 'h', kind: 'section', hidden: true }], basedOn });
  };
  const { id, ref, ask } = await publish();
  const firstBuild = app.store.get('prospect_room', id)?.publishedAt;
  const deal = { id: 'Opp-1', name: 'Loggers', companyId: 'Comp-1', stage: 'Proposal', proposals: [version(1, 1000), version(2, 1200)] };
  await app.store.put('product', { id: 'Prod-1', name: 'Logger', pricingMetrics: ['## Size', 'Seats', 'Sites'] });
  await app.store.put('opportunity', { ...deal, productIds: ['Prod-1'] });
  await app.store.put('opportunity', { id: 'Opp-2', name: 'Service', companyId: 'Comp-1', stage: 'Proposal' });
  await ask('roomDelta', { ref, dev: 'phone', kind: 'quote', fields: { Seats: '5' }, request: true, name: 'Elin Berg' });
  await app.api(pullZone, { id });

  // The numbers answer the deal's own questions, and its account's brief names it.
  expect(await app.api(dealMetrics, { opportunityId: 'Opp-1' })).toMatchObject({
    values: { Seats: '5' },
    valuesMeta: { Seats: { source: 'zone', who: 'Elin Berg' } },
  });
  expect(await _briefZoneItems(app, 'Comp-1')).toMatchObject([{ rec: { requested: true, oppName: 'Loggers' } }]);

  const open = await app.api(pricingRequests, {});
  expect(open).toMatchObject({
    list: [
      {
        roomId: id,
        email: 'elin@marsvik.example',
        fields: { Seats: '5' },
        opps: [{ id: 'Opp-1', open: true, version: 2 }, { id: 'Opp-2' }],
      },
    ],
  });
  const { at = '' } = ('list' in open && open.list[0]) || {};
  const sent = { roomId: id, at, oppId: 'Opp-1', email: true };
  expect(await app.api(postQuote, { ...sent, oppId: 'gone' })).toMatchObject({ ok: false });
  expect(await app.use(quoteRequests)('Comp-1')).toHaveLength(1);
  const presses = await Promise.all([app.api(postQuote, sent), app.api(postQuote, sent)]);
  expect(presses).toMatchObject([
    { ok: true, v: 2 },
    { ok: false, error: 'That request has already been answered.' },
  ]);
  expect(await app.use(quoteRequests)()).toEqual([]);
  // The customer holds it, so an edit makes another version.
  expect(app.store.get('opportunity', 'Opp-1')?.proposals).toMatchObject([{ v: 1 }, { v: 2, used: true, usedAs: 'zone' }]);
  expect(world.smtp.deliveries.filter(({ to }) => String(to).includes('elin@marsvik.example'))).toHaveLength(1);

  const shown = async (): Promise<unknown> => (await ask('roomGet', { ref, dev: 'phone' })).payload?.blocks?.[0]?.rows;
  const posted = [{ item: 'Logger', price: '$1,200' }];
  expect(await shown()).toMatchObject(posted);
  const held = () => app.store.get('prospect_room', id);
  expect(held()?.publishedAt).not.toBe(firstBuild);
  expect(held()?.rawBlocks).toMatchObject([{ id: 'p', oppId: 'Opp-1', rows: posted }, { hidden: true }]);

  await publish({ title: 'What it costs' }, firstBuild);
  expect(held()?.rawBlocks).toMatchObject([{ title: 'What it costs', rows: posted }, { hidden: true }]);
  await publish({ rows: [{ item: 'By hand' }] }, firstBuild);
  expect(await shown()).toEqual([{ item: 'By hand' }]);
  await publish({}, held()?.publishedAt);
  expect(await shown()).toEqual(rows);

  expect(await app.api(quoteZones, { oppId: 'Opp-1' })).toMatchObject({ zones: [{ id, hasPricing: true, rows: 1 }] });
  const builtBefore = held()?.publishedAt;
  expect(await app.api(updateQuote, { oppId: 'Opp-1', roomId: id, version: 1, notify: false })).toMatchObject({
    v: 1,
    rows: 1,
    notified: 0,
  });
  expect(await shown()).toMatchObject([{ price: '$1,000' }]);
  // Two rounds went out while the builder stood open.
  await app.api(updateQuote, { oppId: 'Opp-1', roomId: id, version: 2, notify: false });
  await publish({ title: 'Prices' }, builtBefore);
  expect(await shown()).toMatchObject(posted);

  // Another deal's quote takes its place, also once the page is published from the builder; the questions stay the first deal's.
  await app.store.patch('opportunity', 'Opp-2', { proposals: [version(1, 300)] });
  await app.api(updateQuote, { oppId: 'Opp-2', roomId: id, notify: false });
  await publish({ oppId: 'Opp-1', rows: [{ item: 'Service', price: '$300' }] }, held()?.publishedAt);
  expect(held()?.content?.blocks).toMatchObject([{ oppId: 'Opp-1' }]);
  expect(await app.api(quoteZones, { oppId: 'Opp-2' })).toMatchObject({ zones: [{ tied: true, otherDeal: false }] });
  expect(await app.api(quoteZones, { oppId: 'Opp-1' })).toMatchObject({ zones: [{ tied: false, otherDeal: true }] });
  expect(await app.api(closeRequest, { roomId: id, at })).toEqual({ ok: true });
});

test('each reader’s own quote, and the first of two in one section, outlive a page that was written before them', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const contacts = ['elin', 'ben', 'cleo'].map((name) => ({ id: `Cont-${name}`, name, email: `${name}@marsvik.example` }));
  const { id } = await publishTestZone(app, { contacts });
  const stored = () => app.store.get('prospect_room', id);
  const viewers = Object.entries(stored()?.content?.viewers ?? {});
  const idOf = (name: string): string => viewers.find(([, viewer]) => viewer.name === name)?.[1].id ?? '';
  const rows = [{ item: 'From', price: '$900' }];
  const blocks = [
    { id: 'elin', kind: 'pricing', rows, audIds: [idOf('elin')] },
    { id: 'all', kind: 'pricing', rows },
    { id: 'docs', kind: 'docs', rows: [{ label: 'v1.pdf' }] },
  ];
  const linked = blocks.map((block) =>
    block.id === 'all' ? { ...block, quoteDocId: 'd', quoteLabel: 'v1.pdf', quoteLocked: true } : block,
  );
  await publishTestZone(app, { contacts, blocks: linked, rawBlocks: linked });
  const opened = stored()?.publishedAt;
  const now = app.now();
  const at = (name: string): string => new Date(now - name.charCodeAt(0)).toISOString();
  const asked = viewers.map(([ref, { name = '' }]) => ({ kind: 'quote', requested: true, name, ref, at: at(name) }));
  await app.store.patch('prospect_room', id, { activity: asked });
  const oldQuotes = [];
  for (const [place, name] of ['elin', 'ben', 'cleo'].entries()) {
    await app.store.put('opportunity', { id: `Opp-${name}`, name, companyId: 'Comp-1', proposals: [version(1, 1000 * (place + 1))] });
    const answer = await app.api(postQuote, { roomId: id, at: at(name), oppId: `Opp-${name}`, email: false });
    oldQuotes.push(answer.ok ? answer.oldQuote : answer.error);
  }
  // The seller hears that the earlier prices can still be read.
  expect(oldQuotes).toEqual([undefined, 'v1.pdf', undefined]);
  await publishTestZone(app, { contacts, blocks: linked, rawBlocks: linked, basedOn: opened });
  const prices = (stored()?.content?.blocks ?? []).map((block) => block.rows?.[0]?.price);
  expect(prices).toEqual(['$1,000', '$3,000', undefined]);
});
