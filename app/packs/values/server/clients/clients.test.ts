import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { contactIndex } from '#packs/homes/server/door.ts';
import { briefExtras } from '#day/briefs/shared/morning-brief.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startStandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { startMortgageRates, type RateService } from '../../../../../services/stand-ins/mortgage-rates.ts';
import type { Hood } from '#packs/market/shared/neighbourhood.ts';
import { homeValueClients, queueHomeValues, refreshHomeValues, setHomeValueMonthly } from '../../shared/home-value.ts';
import { _hvBalance, _hvLoan, _hvMonthsSince, _hvPmt, _hvRefi, type Loan } from '../../shared/loan.ts';
import { homeValueMail } from './mail.ts';
import { clientMarks } from './mark.ts';
import { homeValues } from './watch.ts';

const day = (back: number): string => new Date(Date.now() - back * 86_400_000).toISOString().slice(0, 10);
let app: TestApp;
let service: RateService;
beforeAll(async () => {
  const thursday = day(((new Date().getUTCDay() + 3) % 7) + 7);
  [service, app] = [await startMortgageRates(thursday), await startTestApp(features)];
  await app.saveConfig({ fredUrl: service.url, ffiecUrl: service.url });
  await app.api(installPack, { id: 'real_estate', sample: false });
  const person = (id: string, firstName: string, more = {}): Promise<unknown> =>
    app.store.put('contact', { id, firstName, lastName: 'Odell', email: `${id}@mail.example`, ...more });
  await person('walter', 'Walter');
  await person('one', 'Sam');
  await person('two', 'Sam');
  await person('vip', 'Vera', { clientStatus: 'VIP', email: '' });
  const home = { city: 'Cedar Bend', zip: '97103', sqft: 2000 };
  await app.store.put('property', { id: 'juniper', address: '18 Juniper Lane', owner: 'Walter Odell', purchasePrice: 1, ...home });
  await app.store.put('property', { id: 'mill', address: '7 Mill Court', owner: 'Vera Odell', zip: '11111' });
  for (const at of [1, 2, 3])
    await app.store.put('property', {
      id: `near${at}`,
      address: `${at} Oak Street`,
      ...home,
      lastSalePrice: 500_000,
      lastSaleDate: day(30),
    });
  const deal = { transactionStatus: 'Closed', side: 'Buyer', property: '18 Juniper Lane', salePrice: 400_000, closingDate: day(3 * 365) };
  await app.store.put('transaction', { id: 'sale', name: 'Juniper', buyer: 'Walter Odell', ...deal });
  await app.store.put('transaction', { id: 'unclear', name: 'Unclear', ...deal, buyer: 'Sam Odell' });
  await app.store.put('transaction', {
    id: 'sold',
    name: 'Sold only',
    ...deal,
    buyer: 'Walter Odell',
    side: 'Seller',
    property: '7 Mill Court',
  });
});
afterAll(async () => {
  await app.close();
  await service.close();
});

test('a loan is worked out from the rate of the week in which they closed', () => {
  expect([Math.round(_hvPmt(320_000, 6, 360)), Math.round(_hvBalance(320_000, 6, 360, 60)), _hvBalance(100, 0, 10, 4)]).toEqual([
    1919, 297_774, 60,
  ]);
  expect([_hvMonthsSince('2025-08-31', Date.parse('2025-10-30')), _hvMonthsSince('2999-01-01', Date.now()), _hvMonthsSince('', 0)]).toEqual(
    [1, 0, 0],
  );

  const now = Date.parse('2026-02-10');
  const history = [
    ['2020-01-02', 3],
    ['2023-10-26', 7.79],
  ] as const;
  const loan = (downPayment: number, financingType = 'Conventional', bought = '2023-11-01'): Loan =>
    _hvLoan(400_000, bought, { id: 'o', financingType, downPayment }, history, now);
  expect(loan(100_000)).toMatchObject({ amount: 300_000, rate: 7.79, months: 27, assumed: [expect.stringContaining('7.79%')] });
  expect(loan(25)).toMatchObject({ amount: 300_000 });
  expect(loan(400_000)).toMatchObject({ amount: 320_000, assumed: ['20% down', expect.any(String)] });
  expect(loan(5, 'All CASH')).toEqual({ cash: true, amount: 0, balance: 0, payment: 0, assumed: [] });
  expect(loan(5, '', '2010-01-01')).toMatchObject({ unknownRate: true });

  const rates = (rate: number) => ({ asOf: '2026-02-05', thirty: { rate }, source: '' });
  expect(_hvRefi(loan(0), rates(6.2))).toMatchObject({ verdict: 'save', left: 333, save: expect.any(Number) });
  expect([rates(7.5), rates(8)].map((week) => _hvRefi(loan(0), week).verdict)).toEqual(['close', 'keep']);
  expect([_hvRefi(loan(5, 'cash'), rates(6)).verdict, _hvRefi(loan(0), undefined).verdict]).toEqual(['rates', 'none']);
  expect(_hvRefi({ ...loan(0), months: 340 }, rates(3)).verdict).toBe('close');
});

test('past clients stand on the board with their home, and a name that two share names nobody', async () => {
  expect(await app.api(homeValueClients, {})).toMatchObject({
    rows: [
      { key: 'vip|mill', source: 'owner', price: 0, report: null },
      { key: 'walter|juniper', source: 'transaction', price: 400_000, monthly: false },
    ],
    notes: [{ name: 'Unclear', why: 'the buyer on it is not a contact on file' }],
  });
  const { _hvMarkClients } = app.use(clientMarks);
  expect(await _hvMarkClients()).toEqual({ set: 1, cleared: 0 });
  const marks = { clientStatus: 'Past client', pastClientHome: '18 Juniper Lane', pastClientBy: 'zovira' };
  expect(app.store.get('contact', 'walter')).toMatchObject(marks);
  expect(app.store.get('contact', 'vip')?.clientStatus).toBe('VIP');
  expect(await _hvMarkClients()).toEqual({ set: 0, cleared: 0 });
});

test('a home’s value is mailed once a month, held for the agent, and says so when there is no fair number', async () => {
  const refreshed = await app.api(refreshHomeValues, { keys: ['walter|juniper'] });
  expect(refreshed).toMatchObject({
    failed: [],
    rows: [
      { report: null },
      { report: { value: 500_000, gain: 100_000, noValue: '', refi: { verdict: 'keep' }, assumed: ['20% down', expect.any(String)] } },
    ],
  });
  expect(await app.api(setHomeValueMonthly, { key: 'walter|juniper', on: true })).toEqual({ ok: true });
  await app.saveConfig({ userName: 'Ida Alm' });
  await app.use(homeValues)._hvMonthlyTick();
  await app.use(homeValues)._hvMonthlyTick();
  const [mail, ...others] = await app.store.find('scheduled_email', { kind: 'home_value' });
  expect(others).toEqual([]);
  expect(mail).toMatchObject({
    contactId: 'walter',
    status: 'paused',
    inlineBody: expect.stringMatching(/about \$500,000.*about \$\d+,000<.*Ida Alm$/s),
  });
  expect(await app.api(homeValueClients, {})).toMatchObject({ rows: [{}, { monthly: true, queuedThisMonth: true }] });
  // Nobody pressed for it, so the brief tells that it waits.
  expect(await app.api(briefExtras, {})).toMatchObject({ heldMails: [{ title: 'Walter Odell', sub: mail!.inlineSubject }] });

  await app.store.patch('contact', 'vip', { email: 'vera@mail.example' });
  const both = await app.api(queueHomeValues, { keys: ['vip|mill', 'walter|juniper'] });
  expect(both).toMatchObject({
    queued: [{ name: 'Vera Odell', noValue: expect.stringContaining('Too few sales') }],
    skipped: [{ name: 'Walter Odell', why: expect.stringContaining('there already') }],
  });
  // Its subject is the agent's to change.
  await app.store.patch('scheduled_email', mail!.id, { inlineSubject: 'Walter, a word on your home' });
  await app.use(homeValues)._hvMonthlyTick();
  expect(app.store.get('scheduled_email', mail!.id)?.status).toBe('paused');
  // One that nobody read in its month gives way to the next.
  await app.store.patch('property', 'juniper', { hvQueuedMonth: '2020-01' });
  expect(await app.api(queueHomeValues, { keys: ['walter|juniper'] })).toMatchObject({ queued: [{}] });
  const written = await app.store.find('scheduled_email', { contactId: 'walter' });
  expect(written.map(({ status }) => status).toSorted()).toEqual(['cancelled', 'paused']);
  const last = (await app.store.find('scheduled_email', { contactId: 'vip' }))[0];
  expect(last?.inlineBody).toMatch(/no fair number .* 7 Mill Court .*The average 30-year rate is 6\.85%/s);
  const report = { contactId: 'vip', at: '', noValue: 'Too few sales' };
  const quiet = homeValueMail({ first: '', address: '7 Mill Court', report, hood: { soldYear: 1, medianSold: 0 } as Hood, signature: '' });
  expect(quiet.body).toContain('Around you, 1 home changed hands');

  // Who has sold the home hears no more of what it is worth, and nor does whoever bought it before the last buyer.
  await app.store.put('property', { id: 'dune', address: '5 Dune Road', owner: 'Vera Odell' });
  const dune = { transactionStatus: 'Closed', property: '5 Dune Road' };
  await app.store.put('transaction', { id: 'first', ...dune, side: 'Buyer', buyerRef: 'contact:one', closingDate: day(900) });
  await app.store.put('transaction', {
    id: 'second',
    ...dune,
    side: 'Seller',
    seller: 'Vera Odell',
    buyerRef: 'contact:two',
    closingDate: day(9),
  });
  await app.store.put('transaction', { id: 'third', ...dune, side: 'Both', buyerRef: 'contact:two', closingDate: day(9) });
  const why = 'sold this home since';
  expect(await app.api(queueHomeValues, { keys: ['one|dune', 'two|dune', 'vip|dune'] })).toMatchObject({
    queued: [{ name: 'Sam Odell' }],
    skipped: [{ why }, { why }],
  });
  // A deed of their own, by a county that writes no accents, is no sale.
  await app.store.patch('contact', 'two', { lastName: 'Ódell' });
  const named = await app.use(contactIndex)();
  expect(['sam odell', 'Sam Ódell'].map(named.byName)).toEqual([['one', 'two'], ['two']]);
  await app.store.patch('property', 'dune', { owner: 'ODELL SAM', purchaseDate: day(-200) });
  const theirs = await app.api(queueHomeValues, { keys: ['two|dune'] });
  expect(theirs).toMatchObject({ skipped: [{ why: expect.stringContaining('there already') }] });
  await app.store.patch('property', 'dune', { owner: 'Rosa Lind', purchaseDate: day(-200) });
  expect(await app.api(queueHomeValues, { keys: ['two|dune'] })).toMatchObject({ queued: [], skipped: [{ why }] });
  // Nor does the mail go that waits since the days in which it was theirs.
  await app.store.patch('transaction', 'third', { buyerRef: '', buyer: 'Rosa Lind' });
  await app.use(homeValues)._hvMonthlyTick();
  expect((await app.store.find('scheduled_email', { contactId: 'two' })).map(({ status }) => status)).toEqual(['cancelled']);

  // Its seller hears the price from the same agent.
  await app.store.put('on_market', { id: 'offer', propertyRef: 'property:mill', listingStatus: 'Pending', listPrice: 300_000 });
  await app.store.patch('property', 'mill', { hvQueuedMonth: '' });
  expect(await app.api(queueHomeValues, { keys: ['vip|mill'] })).toMatchObject({ skipped: [{ why: 'this home is for sale now' }] });
  await app.store.remove('on_market', 'offer');

  // A couple with one address gets one mail, and an address that unsubscribed gets none.
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Odell', email: 'Walter@mail.example' });
  await app.store.patch('property', 'juniper', { owner: '', ownerRef: 'contact:ann' });
  await app.store.put('email_track', { id: 'left', toKey: 'vera@mail.example', unsubscribedAt: day(1) });
  await app.store.patch('property', 'mill', { hvQueuedMonth: '' });
  expect(await app.api(queueHomeValues, { keys: ['ann|juniper', 'vip|mill'] })).toMatchObject({
    queued: [],
    skipped: expect.arrayContaining([
      { name: 'Ann Odell', why: expect.stringContaining('there already') },
      { name: 'Vera Odell', why: 'opted out of email' },
    ]),
  });

  // An owner from a county's roll was never a client, until the agent says so.
  const isPast = async (): Promise<unknown> => (
    await app.use(clientMarks)._hvMarkClients(),
    app.store.get('contact', 'peter')?.pastClientHome
  );
  await app.store.put('contact', { id: 'peter', firstName: 'Peter', lastName: 'Lind', source: 'County record' });
  await app.store.put('property', { id: 'river', address: '100 River Rd', ownerRef: 'contact:peter' });
  await expect.poll(isPast).toBeFalsy();
  await app.store.patch('contact', 'peter', { clientStatus: 'Past client' });
  await expect.poll(isPast).toBe('100 River Rd');

  // Who no longer has the home is no past client any more, as far as the app said so.
  await app.store.remove('transaction', 'sale');
  await app.store.patch('property', 'juniper', { owner: '', ownerRef: '' });
  // The board may have asked for the marking as well.
  await expect.poll(async () => (await app.use(clientMarks)._hvMarkClients(), app.store.get('contact', 'walter')?.clientStatus)).toBe('');
});

test('closings from a list find their buyers and homes however the list writes them', async () => {
  const people = [
    ['wei', 'Wei', 'Zhang'],
    ['ute', 'Dr. Ute', 'Müller'],
    ['lena', 'Lena', 'Marsh'],
    ['tom', 'Tom', 'Marsh'],
  ] as const;
  for (const [id, firstName, lastName] of people) await app.store.put('contact', { id, firstName, lastName });
  await app.store.put('property', { id: 'elm', address: '10 NW Elm Ct', city: 'Cedar Bend' });
  await app.store.put('property', { id: 'elm-far', address: '10 NW Elm Ct', city: 'Astoria' });
  for (const [id, buyer] of Object.entries({ wei: 'Zhang, Wei', ute: 'Ute Müller', lena: 'Lena & Tom Marsh', tom: 'Tom Marsh' }))
    await app.store.put('transaction', {
      id: `of-${id}`,
      transactionStatus: 'Closed',
      buyer,
      property: '10 Northwest Elm Court, Cedar Bend',
    });
  const board = await app.api(homeValueClients, {});
  const keys = board.ok ? board.rows.map(({ key }) => key) : [];
  expect(keys.filter((key) => /elm/.test(key)).toSorted()).toEqual(['lena|elm', 'tom|elm', 'ute|elm', 'wei|elm']);
});

test('values of many homes take one look at the loan market, also where it does not answer', async () => {
  const [down, away] = [await startStandIn([]), await startTestApp(features)];
  await away.saveConfig({ fredUrl: down.url, ffiecUrl: down.url });
  await away.api(installPack, { id: 'real_estate', sample: false });
  for (const id of ['a', 'b', 'c']) {
    await away.store.put('contact', { id, firstName: id, lastName: 'Odell' });
    await away.store.put('property', { id: `home-${id}`, address: `${id} Road`, owner: `${id} Odell`, purchasePrice: 300_000 });
  }
  const asked = async (keys: string[]): Promise<number> => {
    const before = down.received.length;
    expect(await away.api(refreshHomeValues, { keys })).toMatchObject({ ok: true, failed: [] });
    return down.received.length - before;
  };
  const one = await asked(['a|home-a']);
  expect([one > 0, await asked(['a|home-a', 'b|home-b', 'c|home-c'])]).toEqual([true, one]);
  await Promise.all([away.close(), down.close()]);
});
