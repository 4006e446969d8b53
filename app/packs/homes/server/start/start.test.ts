import { expect, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { customTypes } from '#book/records/server/door.ts';
import { recordSummary, startList } from '#day/start/shared/records.ts';
import { mailLog } from '#packs/events/shared/mail-log.ts';
import type { EventRecord } from '#packs/events/shared/event.ts';
import { eventEmails, publishEvent, sendPageLink } from '#packs/events/shared/routes.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { makeOpenHouse, openHouseSetup, sellerHomes, startZone } from '../../shared/start-routes.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { feedbackRow } from './zone.ts';

const fields = { listingAgent: 'ref:contact', seller: 'ref:contact', listingStatus: 'pill' };
const listing = { type: 'on_market', label: 'Listings', isPlace: true, fields: Object.keys(fields), fieldTypes: fields };

test('an agent’s homes come with their sellers, pages and coming open houses, and say who may hold them open', async () => {
  const app = await startTestApp(features);
  await app.use(customTypes).change((types) => types.set('on_market', listing as never));
  const put = (type: string, record: object): Promise<unknown> => app.store.put(tableName(type), record as AnyRecord);
  // Who has no contact of their own yet holds their first open house all the same.
  await put('on_market', { id: 'first', name: '9 Z Street', listingStatus: 'Active' });
  await app.saveConfig({ userEmail: 'new@agent.example', userName: 'Nia Holt' });
  expect(await app.api(openHouseSetup, { listing: 'first' })).toMatchObject({ hosts: [{ name: 'Nia Holt', role: 'You' }] });
  await app.store.remove(tableName('on_market'), 'first');

  await app.saveConfig({ userEmail: 'me@agent.example' });
  await put('contact', { id: 'me', firstName: 'Ada', lastName: 'Lund', email: 'me@agent.example' });
  const mine = { listingAgentRef: 'contact:me', listPrice: 500_000 };
  await put('on_market', { id: 'sold', address: '1 A Street', name: '1 A Street', listingStatus: 'Sold', ...mine });
  await put('on_market', { id: 'other', name: '2 B Street', listingStatus: 'Active', seller: 'sam@home.example' });
  await put('on_market', { id: 'own', name: '3 C Street', listingStatus: 'Active', description: 'A yard with an old oak.', ...mine });
  const day = (days: number): string => new Date(app.now() + days * 86_400_000).toISOString().slice(0, 10);
  await put('open_house', { id: 'past', listing: 'own', openHouseDate: day(-2) });
  await put('open_house', { id: 'off', listing: 'own', openHouseDate: day(2), status: 'Cancelled' });
  await put('open_house', { id: 'next', listingRef: 'on_market:own', openHouseDate: day(3), startTime: '13:00', endTime: '15:00' });

  const answer = await app.api(sellerHomes, {});
  expect(answer.ok && answer.homes).toMatchObject([
    { id: 'own', mine: true, ohs: [{ id: 'next', time: '13:00 – 15:00', live: false }] },
    { id: 'other', mine: false, seller: { id: '', name: 'sam@home.example', email: 'sam@home.example' } },
    { id: 'sold', closed: true },
  ]);
  expect(await app.api(openHouseSetup, { listing: 'own' })).toMatchObject({ hosts: [{ id: 'me', role: 'You · Listing Agent' }], me: 'me' });
  expect(await app.api(openHouseSetup, { listing: 'gone' })).toEqual({ ok: false, error: 'listing not found' });
  expect(await app.api(startZone, { id: 'gone' })).toMatchObject({ ok: false });

  const plan = {
    listingId: 'own',
    kind: 'open',
    date: day(4),
    start: '13:00',
    end: '15:00',
    note: 'Coffee and cake.',
    fromName: '',
  } as const;
  const asked = { ...plan, hosts: ['me', 'gone'], publish: true, signIn: true, invite: ['me'] };
  expect(await app.api(makeOpenHouse, { ...asked, end: '13:00' })).toMatchObject({ error: 'The end time has to be after the start.' });
  // Without the services nothing is out, and the record stands all the same.
  const made = await app.api(makeOpenHouse, asked);
  expect(made.ok && made.parts.map(({ ok }) => ok)).toEqual([true, false, false]);
  expect(await app.store.find(tableName('open_house'), {})).toHaveLength(4);
  expect(made.ok && app.store.get(tableName('open_house'), made.id)).toMatchObject({
    listingRef: 'on_market:own',
    teamRoles: { me: 'host' },
    description: 'Coffee and cake.\n\nA yard with an old oak.',
  });
  // Pressed again for the same hours, it goes on with that record, and whoever got the invite gets no other.
  await app.store.patch(tableName('open_house'), made.ok ? made.id : '', { _invited: ['me'] } as object);
  const again = await app.api(makeOpenHouse, asked);
  expect(again.ok && [again.id, again.parts.map(({ ok }) => ok)]).toEqual([made.ok && made.id, [true, false, null]]);
  expect(await app.store.find(tableName('open_house'), {})).toHaveLength(4);
  await app.close();
});

test('buyers are listed by where they look for a home, sellers by where theirs is, and a home tells what is planned on its listing', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate' });
  const put = (type: string, record: object): Promise<unknown> => app.store.put(tableName(type), record as AnyRecord);
  for (const firstName of ['Ana', 'Ben', 'Walt']) await put('contact', { id: firstName.toLowerCase(), firstName, personCity: 'Salem' });
  await put('buyer_need', { id: 'n1', buyerRef: 'contact:ana', areas: 'Cedar Bend, Mill Lake' });
  await put('buyer_need', { id: 'n2', buyerRef: 'contact:ben', areas: 'Riverton' });
  await put('property', { id: 'home', name: '18 Juniper Lane', address: '18 Juniper Lane', city: 'Cedar Bend' });
  await put('on_market', { id: 'offer', propertyRef: 'property:home', sellerRef: 'contact:walt', listingStatus: 'Active' });
  const listed = async (who: object): Promise<unknown> => {
    const answer = await app.api(startList, { type: 'contact', q: 'cedar bend', ...who });
    return answer.ok && answer.rows.map(({ id }) => id);
  };
  expect([await listed({ buyers: '1' }), await listed({ sellers: '1' })]).toEqual([['ana'], ['walt']]);

  await app.store.patch('buyer_need', 'n1', { priceMin: 350_000, priceMax: 450_000 });
  expect(await app.api(startList, { type: 'buyer_need', min: 400_000 })).toMatchObject({ rows: [{ id: 'n1', figure: '$450K' }] });

  const date = new Date(app.now() + 3 * 86_400_000).toISOString().slice(0, 10);
  await put('open_house', { id: 'open', name: 'Open on Sunday', listingRef: 'on_market:offer', openHouseDate: date });
  expect(await app.api(recordSummary, { type: 'property', id: 'home' })).toMatchObject({ next: [{ title: 'Open on Sunday' }] });
  await app.close();
});

test('buyers invited while the page of an open house was down get its link once it is up, and nothing a third time', async () => {
  await using world = await startWorld(features, ['me@agent.example']);
  const [app] = world.installs;
  const openHouse = { type: 'open_house', label: 'Open houses', capabilities: ['event'], fields: [] };
  await app.use(customTypes).change((types) => types.set('on_market', listing as never).set('open_house', openHouse as never));
  await app.store.put(tableName('on_market'), { id: 'own', name: '3 C Street', city: 'Cedar', listingStatus: 'Active' } as AnyRecord);
  await app.store.put('contact', { id: 'ana', firstName: 'Ana', email: 'ana@buyer.example' });
  const date = new Date(app.now() + 4 * 86_400_000).toISOString().slice(0, 10);
  const plan = { listingId: 'own', kind: 'open', date, start: '13:00', end: '15:00', note: '', fromName: '' } as const;
  const hold = (): Promise<unknown> => app.api(makeOpenHouse, { ...plan, hosts: [], publish: true, signIn: false, invite: ['ana'] });
  // Should the app end while a mail is leaving, the record has noted it.
  const { deliveries } = world.smtp;
  const noted: unknown[] = [];
  vi.spyOn(deliveries, 'push').mockImplementation((one) => {
    const [{ _invited, _withoutLink } = {} as EventRecord] = app.store.getAll(tableName('open_house')) as EventRecord[];
    noted.push([_invited, _withoutLink]);
    return Array.prototype.push.call(deliveries, one);
  });
  await world.restartCloud(hold);
  await hold();
  await hold();
  expect(noted).toEqual([
    [['ana'], ['ana']],
    [['ana'], []],
  ]);
  const haveLink = (): boolean[] =>
    world.smtp.deliveries.map(({ source }) => String(source).replaceAll('=\r\n', '').includes(world.cloud.address));
  expect(haveLink()).toEqual([false, true]);
  expect(String(world.smtp.deliveries[0]?.source)).toContain('3 C Street, Cedar is open');
  const [house] = await app.store.find(tableName('open_house'), {});
  expect(await app.api(mailLog, { type: 'open_house', id: house!.id })).toMatchObject({
    counts: { sent: 2 },
    sent: [{ name: 'Ana' }, { name: 'Ana' }],
  });
  expect(await app.api(eventEmails, { type: 'open_house', id: house!.id })).toMatchObject({ sent: 2 });
  // Published from its record, it asks first, and two presses send one mail.
  await app.store.patch(tableName('open_house'), house!.id, { _withoutLink: ['ana'] } as object);
  expect(await app.api(publishEvent, { recordId: house!.id })).toMatchObject({ ok: true, withoutLink: 1 });
  await Promise.all([1, 2].map(() => app.api(sendPageLink, { recordId: house!.id })));
  expect(haveLink()).toEqual([false, true, true]);
  // Nobody is asked again and again about somebody who wants no mail.
  await app.store.patch(tableName('open_house'), house!.id, { _withoutLink: ['ana'] } as object);
  await app.store.patch('contact', 'ana', { status: 'Opted out' });
  expect(await app.api(publishEvent, { recordId: house!.id })).not.toHaveProperty('withoutLink');
});

test('a home that a buyer is still to see is not called seen, and nothing was said of it', async () => {
  const app = await startTestApp(features);
  await app.use(customTypes).change((types) => types.set('on_market', listing as never));
  const put = (type: string, record: object): Promise<unknown> => app.store.put(tableName(type), record as AnyRecord);
  await put('contact', { id: 'ana', firstName: 'Ana', email: 'ana@buyer.example' });
  await put('buyer_zone', { id: 'zone', name: 'Ana' });
  await app.store.link('zone', 'ana');
  const day = (days: number): string => new Date(app.now() + days * 86_400_000).toISOString().slice(0, 10);
  const seen = { coming: { showingDate: day(3) }, shown: { showingDate: day(-3) }, rated: { showingDate: day(-2), feedback: 'Too small' } };
  for (const [id, showing] of Object.entries(seen)) {
    await put('on_market', { id, name: id, listingStatus: 'Active' });
    await put('showing', { id: `s-${id}`, buyer: 'Ana', buyerRef: 'contact:ana', listingId: id, ...showing });
  }
  const question = { kind: 'question', at: '2026-02-03T10:00:00Z', name: 'Ana', text: 'Is the roof new?', about: 'listing:shown' };
  await put('prospect_room', { id: 'R', entityType: 'buyer_zone', entityId: 'zone', activity: [question] });
  const zone = await app.api(startZone, { id: 'zone' });
  // One who answers it knows which of the homes it is about.
  expect(zone.ok && zone.feed).toMatchObject([{ text: 'asked about shown: Is the roof new?' }]);
  expect(zone.ok && [zone.homes.map(({ id }) => id).toSorted(), zone.feedback.map(({ home }) => home)]).toEqual([
    ['rated', 'shown'],
    ['rated'],
  ]);
  await app.close();
});

test('what a buyer answered after a showing reads in the words of its questions', () => {
  const questions = [
    null,
    { key: 'interestlevel', options: [{ v: 'hi', l: 'Want it' }] },
    { key: 'yard', label: 'The yard', kind: 'text' },
  ];
  const said = {
    id: 's',
    buyer: 'Ana Whit',
    listingId: 'L',
    questions,
    answers: { interestlevel: 'hi', yard: ' Small ', thoughts: 'Nice' },
  };
  expect(feedbackRow(said, new Map())).toMatchObject({
    who: 'Ana',
    addr: 'A home',
    homeType: 'on_market',
    level: 'hi',
    interest: 'Want it',
    rows: [{ label: 'The yard', value: 'Small', text: true }],
    thoughts: 'Nice',
  });
});
