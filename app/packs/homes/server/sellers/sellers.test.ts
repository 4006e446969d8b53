import { expect, test, vi } from 'vitest';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { address } from '#core/shared/addresses.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { publishing, rooms, zoneActivity } from '#zones/hub/server/door.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import type { Listing } from '../../shared/home-records.ts';
import type { SellerContent } from '../../shared/seller-content.ts';
import {
  noteToSeller,
  publishSellerPage,
  saveSellerPage,
  sellerDocuments,
  sellerPageStatus,
  sellerWeekly,
  shareSellerDocuments,
  unpublishSellerPage,
  type SellerFields,
} from '../../shared/seller-page.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import type { Milestone } from '../../shared/transaction.ts';
import { _bzFaqUpsert } from '../zones/questions.ts';
import { listings } from '../door.ts';
import { around } from './around.ts';
import { sellerBlocks } from './page.ts';
import { _szPayload } from './content.ts';
import { _szRoomFor, followSellers, makeFollower } from './publish.ts';
import { saleSteps } from './sale.ts';
import { _szTakeDownSweep, _szUnpublishCore } from './take-down.ts';
import { _szThreadAdd } from './thread.ts';
import { sellerWeek } from './weekly-mail.ts';

test('a seller’s page asks for its code, follows the listing and brings back what the seller wrote', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const [home] = await ida.store.find('on_market', { property: '18 Juniper Lane' });
  const listingId = home!.id;
  expect(await ida.api(publishSellerPage, { listingId: 'gone' })).toMatchObject({ ok: false, error: 'That listing is not on file.' });
  const cells = { like: { label: 'Like it?', counts: { yes: 2 }, options: [{ v: 'yes', l: 'Yes' }] } };
  const faq = [{ key: 'howoldistheroof', q: 'How old is the roof?', a: '', source: 'buyer', at: new Date(ida.now()).toISOString() }];
  await ida.store.patch('on_market', listingId, { faq, sdFeedback: { structured: { n: 2, byField: cells } } });
  const file = (filename: string, mimeType: string) =>
    ida.use(documentFiling).file({ entityType: 'on_market', entityId: listingId, filename, mimeType }, Buffer.from(filename));
  const report = await file('Inspection.pdf', 'application/pdf');
  await file('front.heic', '');
  expect(await ida.api(sellerDocuments, { listingId })).toMatchObject({ rows: [{ id: report.id, from: 'listing', ok: true }] });

  await ida.store.put('showing_day', { id: 'day', date: '2026-01-05', stops: [{ id: 's', listingId }] });
  await ida.api(saveSellerPage, { listingId, canAnswer: true, password: ' juniper ', show: { nearby: false } });
  const published = await ida.api(publishSellerPage, { listingId });
  expect(published).toMatchObject({ ok: true, url: expect.stringContaining('http') });
  const [room] = await ida.store.find('prospect_room', { entityId: listingId });
  const ask = async (op: string, more: object = {}) =>
    (
      await fetch(address(ida.loadConfig(), 'transportProxyUrl'), {
        method: 'POST',
        body: JSON.stringify({ op, room: room!.roomToken, ...more }),
      })
    ).json();
  expect(await ask('roomGet')).not.toHaveProperty('payload');
  const open = { password: 'juniper', name: 'Sam' };
  const page = (await ask('roomGet', open)) as { payload: { seller: SellerContent } };
  expect(page).toMatchObject({
    payload: { title: '18 Juniper Lane', seller: { feedback: { n: 2 }, showings: [{ date: '2026-01-05', answers: 0 }], canAnswer: true } },
  });
  expect(page.payload.seller).not.toHaveProperty('nearby');

  expect(await ida.api(shareSellerDocuments, { listingId, ids: [report.id, 'other'] })).toMatchObject({ live: true, picked: 2, shared: 1 });
  expect(await ida.api(noteToSeller, { listingId, text: 'Two showings on Saturday.' })).toMatchObject({
    live: true,
    thread: [{ from: 'agent' }],
  });
  const openHouse = { listingRef: `on_market:${listingId}`, startTime: '13:00', endTime: '16:00' };
  await ida.store.put(tableName('open_house'), { id: 'past', date: '2026-01-03', ...openHouse } as object as { id: string });
  await ida.store.put(tableName('open_house'), { id: 'next', date: '2999-01-03', ...openHouse } as object as { id: string });
  await ida.store.put(tableName('open_house'), { id: 'off', date: '2999-01-04', status: 'Cancelled', ...openHouse } as object as {
    id: string;
  });
  await ida.store.put('lead', { id: 'guest', eventId: 'past', attended: true });
  await ida.store.patch('on_market', listingId, { listPrice: 425_000 });
  await ida.store.patch('property', propertyIdOf(home!), { address: '18b Juniper Lane' });
  expect([await followSellers(ida), await followSellers(ida)]).toEqual([1, 0]);
  const openHouses = [{ date: '2999-01-03' }, { date: '2026-01-03', came: 1 }];
  expect(await ask('roomGet', open)).toMatchObject({
    payload: { title: '18b Juniper Lane', seller: { home: { price: '$425,000' }, openHouses } },
  });
  expect(await _szRoomFor(ida, listingId)).toMatchObject({ entityName: '18b Juniper Lane' });
  // Who was there is often ticked off the day after.
  const follow = makeFollower(ida);
  await follow();
  await ida.store.patch('lead', 'guest', { attended: false });
  await follow();
  expect(await ask('roomGet', open)).toMatchObject({ payload: { seller: { openHouses: [{}, { came: 0 }] } } });
  // What the service has of a file is not asked for again, so one bad answer takes nothing off the page, wherever the file lies by now.
  await expect.poll(() => ida.use(documentFiling).pathOf(report.id)).toContain('18b Juniper');
  const delivering = vi.spyOn(ida.use(rooms), 'deliverDocument').mockRejectedValue(new Error('Not now.'));
  await ida.store.patch('on_market', listingId, { listPrice: 420_000 });
  expect(await followSellers(ida)).toBe(1);
  delivering.mockRestore();
  const docs = [{ name: 'Inspection.pdf' }];
  expect(await ask('roomGet', open)).toMatchObject({ payload: { seller: { home: { price: '$420,000' }, docs } } });

  const form = { kind: 'form', formTitle: 'x', ...open };
  await ask('roomDelta', { ...form, ref: 'seller-note', fields: { 'Your note': 'Thank you!' } });
  await ask('roomDelta', { ...form, ref: 'seller-answer:howoldistheroof', fields: { 'Your answer': 'Six years.' } });
  await ida.use(zoneActivity)._roomPullMerge(ida.loadConfig(), room!);
  await expect
    .poll(() => ida.store.get('on_market', listingId))
    .toMatchObject({
      faq: [{ a: 'Six years.' }],
      sellerThread: [{ from: 'agent' }, { from: 'seller', text: 'Thank you!' }],
    });
  expect(await ida.api(sellerWeekly, { listingId })).toMatchObject({
    ok: true,
    text: expect.stringContaining('How old is the roof? — Six years.'),
  });

  // What the agent advises a buyer is not for the seller.
  await _bzFaqUpsert(ida, listingId, 'Would they take less?', 'With your 450,000 I would open at 415,000.');
  const week = await ida.api(sellerWeekly, { listingId });
  expect(week).toMatchObject({ text: expect.stringContaining('Would they take less? — Answered by your agent.') });

  // Sources write one town in several ways.
  await ida.store.patch('property', propertyIdOf(home!), { city: ida.store.get('property', propertyIdOf(home!))!.city!.toUpperCase() });
  await ida.api(saveSellerPage, { listingId, show: { nearby: true } });
  expect(await ask('roomGet', open)).toMatchObject({ payload: { seller: { nearby: expect.arrayContaining([expect.anything()]) } } });

  expect(await ida.api(unpublishSellerPage, { listingId })).toEqual({ ok: true });
  expect(await ida.api(sellerPageStatus, { listingId })).toMatchObject({ room: { unpublishedAt: expect.any(String) } });

  // Once the listing is deleted, its page shows nothing any more.
  await ida.api(publishSellerPage, { listingId });
  expect(await ask('roomGet', open)).toMatchObject({ ok: true });
  await ida.store.remove('on_market', listingId);
  await expect.poll(() => ask('roomGet', open)).toMatchObject({ gone: true });
});

test('the first open step of a sale is under way, with its day or its delay', () => {
  const at = (key: string, more: Partial<Milestone>): Milestone =>
    ({
      key,
      label: '',
      field: 'closingDate',
      date: '2030-01-04',
      days: 3,
      status: '',
      overdue: false,
      contingency: false,
      anchor: false,
      ...more,
    }) as Milestone;
  const shown = (milestones: Milestone[], isUnderContract = true): string[] =>
    saleSteps(milestones, isUnderContract, 'Ida Berg').map(({ state, detail }) => `${state} ${detail}`.trim());
  const [done, due] = [at('acceptance', { status: 'done' }), at('earnestMoney', {})];
  expect(shown([done, due]).slice(0, 3)).toEqual(['done', 'now in 3 days', 'next']);
  const late = at('earnestMoney', { days: -1, overdue: true });
  const rest = [at('inspection', {}), at('title', { status: 'waived' }), at('appraisal', { status: 'cleared' })];
  expect(shown([done, late, ...rest]).slice(1, 5)).toEqual([
    'now past its date — Ida is on it',
    'next in 3 days · contingency',
    'waived waived by the buyer',
    'done cleared',
  ]);
  expect(new Set(shown([], false))).toEqual(new Set(['next']));
});

test('a thread holds each message once, and the last two hundred', () => {
  const listing: SellerFields = {};
  const add = (text: string, at: string, from = 'seller'): boolean => _szThreadAdd(listing, from, text, at);
  expect([add('  ', '1'), add('Hello', '1'), add(' Hello ', '1'), add('Hello', '1', 'me')]).toEqual([false, true, false, true]);
  for (let at = 1000; at < 1200; at += 1) add('More', `${at}`);
  expect(listing.sellerThread).toHaveLength(200);
  expect(listing.sellerThread![0]).toMatchObject({ at: '1000' });
});

test('the week’s mail says when it was quiet, and escapes what buyers wrote', () => {
  const home = { address: '4 Elm St', town: '', price: '', status: 'Active' };
  const quiet: SellerContent = { at: '2030-01-10T12:00:00Z', home, agent: 'Ida', steps: saleSteps([], false, 'Ida') };
  expect(sellerWeek({ ...quiet, showings: [], questions: [] }).text).toContain('no showings, no new feedback and no questions');
  // What the agent leaves off the page may well have happened.
  expect(sellerWeek({ ...quiet, questions: [] }).text).toMatch(/quiet week at 4 Elm St: no questions\./);
  expect(sellerWeek(quiet).html).not.toMatch(/deal/);
  const questions = [{ key: 'q', q: 'Is it <2 miles & flat?', a: '', at: '2030-01-09T12:00:00Z' }];
  const openHouses = [
    { date: '2030-01-12', time: '1:00 PM – 4:00 PM' },
    { date: '2030-01-05', time: '', came: 3 },
  ];
  expect(sellerWeek({ ...quiet, openHouses }).text).toMatch(/Jan 5: 3 visitors signed in[^]+Jan 12, 1:00 PM – 4:00 PM/);
  const cell = { key: 'k', label: 'Do you like it?', kind: 'chips', options: ['Yes'], counts: { Yes: 2 }, avg: undefined, max: undefined };
  const days = ['2030-01-09', '2030-01-08', '2030-01-08'].map((date) => ({ date, answers: 1 }));
  expect(sellerWeek({ ...quiet, showings: days }).text).toContain('- 3 showings: Jan 9, Jan 8 (2)');
  const seen = { showings: [{ date: '2030-01-09', answers: 2 }], feedback: { n: 2, cells: [cell], notes: [] } };
  expect(sellerWeek({ ...quiet, ...seen }).text).toContain('- Do you like it? Yes (2)');
  const busy = sellerWeek({ ...quiet, questions, deal: { salePrice: 400_000, closingDate: '2030-02-01' } });
  expect(busy.html).toContain('Is it &lt;2 miles &amp; flat?');
  expect(busy.text).toMatch(/Where the deal stands\n- Sale price \$400,000/);
  expect(busy.text).not.toMatch(/quiet/);
  // Nor is the week in which they took an offer, and it comes first.
  const accepted = { key: 'acceptance', label: 'Offer accepted', date: '2030-01-08', state: 'done' as const, detail: '', what: '' };
  const signed = { ...quiet, showings: [], steps: [accepted], deal: { salePrice: 400_000, closingDate: '2030-02-01' } };
  expect(sellerWeek(signed).text).toMatch(/^Here is the week.*\n\nWhere the deal stands/);
  expect(sellerWeek({ ...signed, at: '2030-01-20T12:00:00Z' }).text).toMatch(/quiet.*\n\nWhere the deal stands/);
});

test('of what sold nearby a seller reads what has a price or a day', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  for (const [id, sale] of Object.entries({ bare: {}, priced: { soldPrice: 499_000 }, dated: { closeDate: '2026-03-02' } }))
    await app.store.put('on_market', { id, property: id, listingStatus: 'Sold', ...sale });
  expect((await app.use(around).sold()).map(({ id }) => id)).toEqual(['dated', 'priced']);
  await app.close();
});

test('a seller reads what homes like theirs ask, and each showing once', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  await app.store.put('property', { id: 'own', address: '4 Elm St', city: 'Cedar Bend' });
  const put = (id: string, listPrice: number, more = {}) =>
    app.store.put('on_market', { id, property: id, city: 'Cedar Bend', listingStatus: 'Active', listPrice, ...more } as Listing);
  for (let at = 1; at <= 12; at += 1) await put(`flat ${at}`, 100_000 + at);
  for (const [id, price] of Object.entries({ villa: 1_300_000, manor: 1_100_000 })) await put(id, price);
  await put('own', 1_200_000, { propertyRef: 'property:own' });
  await put('own by the service', 1_200_000, { propertyRef: 'property:own' });
  // A showing that was booked here, of which the booking service mailed too, was one; that of another hour is another.
  const stops = [{ id: 's', listingId: 'own', at: '11:00' }];
  await app.store.put('showing_day', { id: 'day', date: '2020-01-04', hostedListingId: 'own', stops });
  for (const showingTime of ['11:00', '15:00']) {
    const noticed = { listingId: 'own', showingDate: '2020-01-04', showingStatus: 'Confirmed', noticeAt: '2020-01-02' };
    await app.store.put('showing', { id: showingTime, showingTime, ...noticed });
  }
  await app.store.put('showing_day', { id: 'next', date: '2999-01-05', stops: [{ id: 's', listingId: 'own', at: '14:00' }] });
  const content = await _szPayload(app, app.loadConfig(), app.use(listings)._bzFindListing('own')!);
  const { nearby = [], showings, coming } = content;
  expect(showings).toHaveLength(2);
  expect(coming).toEqual([{ date: '2999-01-05', at: '14:00' }]);
  expect(JSON.stringify(sellerBlocks(content))).toContain('2:00 PM');
  // Some services call it so.
  await put('own', 1_200_000, { propertyRef: 'property:own', listingStatus: 'Under agreement' });
  expect(await _szPayload(app, app.loadConfig(), app.use(listings)._bzFindListing('own')!)).toHaveProperty('deal');
  expect([nearby.length, nearby.slice(-2).map(({ address }) => address)]).toEqual([8, ['manor', 'villa']]);
  await app.close();
});

test('a seller page comes down by its rule', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const homes = tableName('on_market');
  await app
    .use(customTypes)
    .change((types) => void types.set(homes, { key: homes, label: 'Home', fields: [] } as unknown as TypeDefinition));
  app.now = () => new Date('2026-03-31T12:00').getTime();
  const cases: [status: string, rule: object | undefined, soldDate: string, why?: string][] = [
    ['Sold', undefined, '2020-01-01'],
    ['Active', { when: 'date', date: '2026-03-30' }, '', 'on 2026-03-30'],
    ['Sold', { when: 'sold30' }, '2026-03-01', '30 days after it sold'],
    ['Sold', { when: 'sold30' }, '2026-03-02'],
    ['Withdrawn', { when: 'sold' }, '', 'it came off the market'],
    ['Expired', { when: 'sold30' }, ''],
    // As a feed has it whose service lists the home no more.
    ['Off market', { when: 'sold' }, '', 'it came off the market'],
    ['Clsd', { when: 'sold30' }, '2026-03-01', '30 days after it sold'],
  ];
  for (const [n, [status, sellerTakeDown, soldDate]] of cases.entries()) {
    await app.store.put(homes, { id: `h${n}`, status, sellerTakeDown, soldDate });
    await app.use(publishing).publish({ payload: {}, fields: { id: `z${n}`, entityType: 'seller_zone', entityId: `h${n}` } });
  }
  expect(await _szTakeDownSweep(app)).toBe(5);
  for (const [n, [, , , why]] of cases.entries())
    expect(app.store.get('prospect_room', `z${n}`)?.unpublishReason).toBe(why && `${why}, as set when the page was made`);
  expect(await _szUnpublishCore(app, 'h1')).toEqual({ ok: true, already: true });
  expect(await app.store.find('note', { entityId: 'h1' })).toHaveLength(1);
  // Whoever publishes it again wants it up; another day holds anew.
  const again = () => app.use(publishing).publish({ payload: {}, fields: { id: 'z1', entityType: 'seller_zone', entityId: 'h1' } });
  await again();
  expect(await _szTakeDownSweep(app)).toBe(0);
  await app.store.patch(homes, 'h1', { sellerTakeDown: { when: 'date', date: '2026-03-31' } } as object);
  expect(await _szTakeDownSweep(app)).toBe(1);
  // A merge of two listings may leave it a second page; a colleague's is theirs to take down.
  const shared = { id: 'a colleague’s', entityType: 'seller_zone', entityId: 'h1', teamZone: true, roomToken: 'theirs' };
  await app.store.put('prospect_room', { ...shared, publishedAt: '2026-03-01T08:00:00.000Z' } as never);
  for (const id of ['twin', 'other twin'])
    await app.use(publishing).publish({ payload: {}, fields: { id, entityType: 'seller_zone', entityId: 'h1' } });
  expect(await _szRoomFor(app, 'h1')).toMatchObject({ id: expect.stringContaining('twin') });
  expect(await _szUnpublishCore(app, 'h1')).toMatchObject({ unpublishedAt: expect.any(String) });
  expect((await app.store.find('prospect_room', { entityId: 'h1' })).filter(isLive).map(({ id }) => id)).toEqual([shared.id]);

  expect(app.store.get('prospect_room', 'z5')?.offMarketSeenAt).toBe('2026-03-31');
  await app.store.patch(homes, 'h5', { status: 'Active' });
  await _szTakeDownSweep(app);
  expect(app.store.get('prospect_room', 'z5')).not.toHaveProperty('offMarketSeenAt');

  // One that a lost computer left is this one's now, to be taken down and published again like any other.
  const url = 'https://pages.example/left';
  await app.store.put(homes, { id: 'h9', sellerPageUrl: url, pageInstallId: 'inst_lost' });
  const left = { entityType: 'seller_zone', entityId: 'h9', roomToken: 'left', publishedAt: '2026-03-01T08:00:00.000Z', url };
  await app.store.put('prospect_room', { id: 'z9', ...left, handedFrom: 'inst_lost' });
  await expect.poll(() => app.store.get(homes, 'h9')).toMatchObject({ pageInstallId: app.loadConfig().installId });
  await app.store.patch('prospect_room', 'z9', { unpublishedAt: '2026-03-31T12:00:00.000Z' });
  await expect.poll(() => app.store.get(homes, 'h9')).toMatchObject({ sellerPageUrl: '' });
});
