import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Route } from '#core/shared/route.ts';
import { tableName } from '#core/shared/records.ts';
import { bulkUpdate } from '#book/records/shared/bulk-routes.ts';
import { columnConfig } from '#book/records/shared/column-routes.ts';
import { deleteRecord, linkRecords, saveRecord } from '#book/records/shared/record-routes.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import * as club from '../shared/club.ts';
import { daysOf, practiceDates } from '../shared/practice-days.ts';
import { followCalendar } from './dues.ts';
import { shares } from './payments.ts';

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.api(installPack, { id: 'club' });
  await app.store.put('club_season', { id: 's', name: 'Spring', startDate: '2000-01-01', duesAmount: '100' });
  return app;
}
/** The answer of a route that does not refuse. */
async function ask<Sent, Answer>(app: TestApp, route: Route<Sent, Answer>, sent: Sent): Promise<Answer> {
  const answer = await app.api(route, sent);
  expect(answer).toMatchObject({ ok: true });
  return answer as Answer;
}
const member = (app: TestApp, id: string, more: object = {}): Promise<unknown> =>
  app.store.put('club_member', { id, name: id, role: 'Youth rider', ...more });
const venmo = (id: string, payer: string, amount: string, from = 'venmo@venmo.com'): object => ({
  id,
  messageId: id,
  from: `Venmo <${from}>`,
  subject: `Fwd: ${payer} paid you $${amount}`,
  date: '2026-03-02T09:00:00Z',
  // As it reads once the HTML is gone: invisible padding for the list, and the amount in pieces.
  bodyText: `${'\u034f\u200c \u00ad'.repeat(9)}\n${payer} paid you\n$\n${amount.replace('.', '\n.\n')}\nSpring dues, thank you\nSee transaction`,
});

test('a payment for two riders is split by what they owe, once, and nothing is filed twice', async () => {
  const app = await start();
  await app.store.put('contact', { id: 'c', firstName: 'Dana', lastName: 'Okafor', email: 'dana@okafor.example' });
  for (const id of ['Mara', 'Theo']) await member(app, id, { contact: 'Dana Okafor' });
  for (const mail of [venmo('v1', 'Dana Okafor', '150.00'), venmo('v2', 'Dana Okafor', '9', 'pay@notvenmo.example')])
    await app.store.put(tableName('email'), mail as { id: string });
  expect(await ask(app, club.venmoScan, {})).toMatchObject({ looked: 1, filed: 1, matched: 0, needs: 1 });
  expect(await ask(app, club.venmoScan, {})).toMatchObject({ looked: 1, filed: 0 });
  const { needs } = await ask(app, club.duesBoard, { id: 's' });
  expect(needs).toMatchObject([{ payer: 'Dana Okafor', amount: 150, note: 'Spring dues, thank you', suggest: ['Mara', 'Theo'] }]);
  const sent = { paymentId: needs[0]!.id, memberIds: ['Mara', 'Theo'] };
  expect(await ask(app, club.assignPayment, sent)).toMatchObject({ assigned: [{ amount: 100 }, { amount: 50 }] });
  expect(await app.api(club.assignPayment, sent)).toMatchObject({ ok: false });
  expect(app.store.getLinked('s')).toHaveLength(2);
  const board = await ask(app, club.duesBoard, { id: 's' });
  expect(board.members.map(({ name, status, balance }) => [name, status, balance])).toEqual([
    ['Theo', 'Partial', 50],
    ['Mara', 'Paid', 0],
  ]);
  expect(board.totals).toEqual({ expected: 200, collected: 150, outstanding: 50, paidUp: 1, owing: 2 });
  const asked = { ...venmo('v3', 'Dana Okafor', '50.00'), subject: 'Dana Okafor paid your $50.00 request' };
  await app.store.put(tableName('email'), { ...asked, id: 'v3' });
  expect(await ask(app, club.venmoScan, {})).toMatchObject({ looked: 2, filed: 1 });
  expect(app.store.getAll('dues_payment').find(({ sourceId }) => sourceId === 'v3')).toMatchObject({
    payer: 'Dana Okafor',
    amount: 50,
    paymentNote: 'Spring dues, thank you',
  });
  expect([shares(100, [0, 0, 0]), shares(50, [100, 100])]).toEqual([
    [33.33, 33.33, 33.34],
    [50, 0],
  ]);
  expect(await ask(app, club.markPaid, { memberId: 'Theo', method: 'CHECK' })).toMatchObject({
    payment: { amount: 50, method: 'CHECK' },
    dues: { status: 'Paid' },
  });
  expect(await app.api(club.markPaid, { memberId: 'Theo' })).toMatchObject({ error: 'Nothing owed. Type an amount to record one anyway.' });
  expect(app.store.get('club_member', 'Theo')).toMatchObject({ duesStatus: 'Paid', duesPaid: 100 });
});

test('who paid for one child is asked about the next payment, once it is more than that child owes', async () => {
  const app = await start();
  await app.store.put('contact', { id: 'c', firstName: 'Dana', lastName: 'Okafor' });
  for (const id of ['Mara', 'Theo']) await member(app, id, { contact: 'Dana Okafor' });
  await app.store.patch('club_member', 'Mara', { venmoName: 'Dana Okafor' });
  const rows: [amount: string, matched: number][] = [
    ['200.00', 0],
    ['100.00', 1],
    ['90.00', 0],
  ];
  for (const [amount, matched] of rows) {
    await app.store.put(tableName('email'), venmo(amount, 'Dana Okafor', amount) as { id: string });
    expect([amount, await ask(app, club.venmoScan, {})]).toMatchObject([amount, { filed: 1, matched }]);
  }
  // Nobody else owes anything, so what comes on top is hers.
  await ask(app, club.markPaid, { memberId: 'Theo' });
  await app.store.put(tableName('email'), venmo('tip', 'Dana Okafor', '5.00') as { id: string });
  expect(await ask(app, club.venmoScan, {})).toMatchObject({ matched: 1 });
});

test('who pays the dues of two is asked about, also where only one is known to be theirs', async () => {
  const app = await start();
  for (const id of ['Rosa', 'Ivo']) await member(app, id);
  const pay = async (amount: string): Promise<unknown> => {
    await app.store.put(tableName('email'), venmo(amount, 'Rosa', amount) as { id: string });
    return ask(app, club.venmoScan, {});
  };
  expect(await pay('200.00')).toMatchObject({ matched: 0, needs: 1 });
  expect(await pay('110.00')).toMatchObject({ matched: 1 });
});

test('a payment that was written down by hand is not counted again when its mail is read', async () => {
  const app = await start();
  await member(app, 'Mara');
  const paidBy = (method: string, date: string): Promise<unknown> =>
    ask(app, club.markPaid, { memberId: 'Mara', amount: '50', method, date, payer: 'Dana Okafor' });
  await paidBy('venmo', '2026-03-04');
  await paidBy('cash', '2026-03-02');
  await app.store.put(tableName('email'), venmo('v1', 'Dana Okafor', '50.00') as { id: string });
  expect(await ask(app, club.venmoScan, {})).toMatchObject({ looked: 1, filed: 0 });
  expect(app.store.getAll('dues_payment').map(({ method, sourceId }) => [method, sourceId])).toEqual([
    ['Venmo', 'v1'],
    ['Cash', undefined],
  ]);
  // A second one of the same amount is another payment.
  await app.store.put(tableName('email'), venmo('v2', 'Dana Okafor', '50.00') as { id: string });
  expect(await ask(app, club.venmoScan, {})).toMatchObject({ looked: 2, filed: 1 });
  expect(app.store.getAll('dues_payment')).toHaveLength(3);
});

test('what was paid last year does not pay for a season of the same name', async () => {
  const app = await start();
  await member(app, 'Mara');
  await ask(app, club.markPaid, { memberId: 'Mara' });
  expect(await ask(app, club.memberDues, { id: 'Mara' })).toMatchObject({ dues: { status: 'Paid' } });
  await app.store.patch('club_season', 's', { endDate: '2020-01-01' });
  await app.store.put('club_season', { id: 'next', name: 'Spring', startDate: '2020-01-02', duesAmount: '120' });
  expect(await ask(app, club.memberDues, { id: 'Mara' })).toMatchObject({ season: { id: 'next' }, dues: { paid: 0, balance: 120 } });
});

test('on the day on which another season begins, nobody has paid for it yet', async () => {
  const app = await start();
  await app.store.patch('club_season', 's', { endDate: '2999-05-31' });
  await app.store.put('club_season', { id: 'next', name: 'Fall', startDate: '2999-06-01', duesAmount: '120' });
  await member(app, 'Mara');
  await ask(app, club.markPaid, { memberId: 'Mara' });
  let day = '2999-05-31T12:00';
  const settle = followCalendar({ ...app, now: () => Date.parse(day) });
  const after = async (): Promise<unknown> => (await settle(), app.store.get('club_member', 'Mara')?.duesStatus);
  expect(await after()).toBe('Paid');
  day = '2999-06-01T12:00';
  expect(await after()).toBe('Unpaid');
});

test('dues that are paid before the season begins are offered to its riders, and a season’s name may return each year', async () => {
  const app = await start();
  await app.store.patch('club_season', 's', { endDate: '2999-01-01' });
  await app.store.put('club_season', { id: 'old', name: 'Fall', startDate: '1999-01-01', endDate: '1999-12-31', duesAmount: '50' });
  await app.store.put('club_season', { id: 'next', name: 'Fall', startDate: '2999-02-01', duesAmount: '100' });
  await app.store.put('contact', { id: 'c', firstName: 'Dana', lastName: 'Okafor' });
  for (const id of ['Mara', 'Theo']) await member(app, id, { contact: 'Dana Okafor', season: 'Fall' });
  for (const [id, payer] of Object.entries({ v1: 'Dana Okafor', v2: 'Aunt Joy' }))
    await app.store.put(tableName('email'), venmo(id, payer, '200.00') as { id: string });
  await ask(app, club.venmoScan, {});
  const { needs } = await ask(app, club.duesBoard, { id: 'next' });
  expect(needs.map(({ payer }) => payer).toSorted()).toEqual(['Aunt Joy', 'Dana Okafor']);
  await ask(app, club.assignPayment, { paymentId: needs[0]!.id, memberIds: ['Mara', 'Theo'] });
  expect(await ask(app, club.duesBoard, { id: 'next' })).toMatchObject({ totals: { paidUp: 2 } });
  // What came in for a season stands there, also once its riders have gone on to the one after.
  for (const id of ['Mara', 'Theo']) await app.store.patch('club_member', id, { season: 'Spring' });
  expect(await ask(app, club.duesBoard, { id: 'next' })).toMatchObject({ members: [], received: 200 });
});

test('a payment that is typed in a list counts at once', async () => {
  const app = await start();
  await member(app, 'Mara');
  const payment = { name: 'Mara', memberId: 'Mara', amount: '60', paidDate: '2026-03-02', season: 'Spring' };
  const saved = await ask(app, saveRecord, { type: 'dues_payment', record: payment });
  const entityId = 'id' in saved ? saved.id : '';
  await expect.poll(() => app.store.get('club_member', 'Mara')?.duesStatus).toBe('Partial');
  expect((await ask(app, club.memberDues, { id: 'Mara' })).dues.payments).toMatchObject([{ payer: 'Mara', amount: 60 }]);
  await ask(app, deleteRecord, { entityType: 'dues_payment', entityId });
  await expect.poll(() => app.store.get('club_member', 'Mara')?.duesStatus).toBe('Unpaid');
});

test('members owe what their season costs now', async () => {
  const app = await start();
  await member(app, 'Mara');
  const [season] = await app.store.find('club_season', {});
  await app.store.put('dues_payment', { id: 'd', name: 'Mara', memberId: 'Mara', amount: '60', paidDate: '2026-03-02', season: 'Spring' });
  const status = () => app.store.get('club_member', 'Mara')?.duesStatus;
  await expect.poll(status).toBe('Partial');
  await app.store.patch('club_season', season!.id, { duesAmount: '60' });
  await expect.poll(status).toBe('Paid');
});

test('a new member owes at once, and both parents lead to their child', async () => {
  const app = await start();
  for (const id of ['Ada', 'Ben', 'Cem']) await app.store.put('contact', { id, firstName: id, lastName: 'Okafor' });
  const saved = await ask(app, saveRecord, { type: 'club_member', record: { name: 'Mara', contact: 'Ada Okafor, Ben Okafor' } });
  const id = 'id' in saved ? saved.id : '';
  await expect.poll(() => app.store.get('club_member', id)?.duesStatus).toBe('Unpaid');
  await expect.poll(() => app.store.getLinked(id).toSorted()).toEqual(['Ada', 'Ben']);
  await app.store.patch('club_member', id, { contact: 'Ben Okafor, Cem Okafor', duesStatus: 'Paid' });
  await expect.poll(() => app.store.getLinked(id).toSorted()).toEqual(['Ben', 'Cem']);
  await expect.poll(() => app.store.get('club_member', id)?.duesStatus).toBe('Unpaid');
});

test('a parent who is written down after the child leads to it, by name or by address', async () => {
  const app = await start();
  await member(app, 'Mara', { contact: 'Dana Okafor' });
  await member(app, 'Theo', { contact: 'dana@okafor.example' });
  await member(app, 'Ines', { contact: 'Dana Halloran' });
  await member(app, 'Lea', { contact: 'Okafor, Dana' });
  await member(app, 'Ole', { contact: 'Mama <dana@okafor.example>, Ben Okafor' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Okafor', email: 'dana@okafor.example' });
  await expect.poll(() => app.store.getLinked('dana').toSorted()).toEqual(['Lea', 'Mara', 'Ole', 'Theo']);
  await app.store.patch('club_member', 'Mara', { contact: 'Dana Halloran' });
  await expect.poll(() => app.store.getLinked('dana').toSorted()).toEqual(['Lea', 'Ole', 'Theo']);
});

test('what is worked out of the payments is shown, and nobody is asked for it', async () => {
  const app = await start();
  await member(app, 'Mara');
  const type = tableName('club_member');
  expect(await ask(app, columnConfig, { type })).toMatchObject({ readonlyFields: expect.arrayContaining(['duesStatus', 'duesPaid']) });
  const paid = { type, ids: ['Mara'], field: 'duesStatus', mode: 'set', value: 'Paid' } as const;
  expect(await app.api(bulkUpdate, { ...paid, ids: ['Mara'] })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Dues status is kept/),
  });
});

test('whoever joined on the website owes once the club has taken them in', async () => {
  const app = await start();
  await member(app, 'Mara', { status: 'Interested' });
  await app.store.patch('club_member', 'Mara', { status: 'Active' });
  await expect.poll(() => app.store.get('club_member', 'Mara')?.duesStatus).toBe('Unpaid');
});

test('a practice that is moved to another day is named after that day, unless it has a name of its own', async () => {
  const app = await start();
  await app.store.put('practice_series', { id: 'p', name: 'Devo', days: 'Tue', startDate: '2999-01-01', endDate: '2999-01-09' });
  await ask(app, club.makePractices, { id: 'p' });
  const [practice] = app.store.getAll('practice');
  const moved = await app.store.patch('practice', practice!.id, { practiceDate: '2999-01-02' });
  expect([practice!.name, moved?.name]).toEqual(['Devo · Tue, Jan 1', 'Devo · Wed, Jan 2']);
  await app.store.patch('practice', practice!.id, { name: 'Relay night' });
  expect(await app.store.patch('practice', practice!.id, { practiceDate: '2999-01-03' })).toMatchObject({ name: 'Relay night' });
  await app.store.patch('practice_series', 'p', { name: 'Devo skills' });
  await expect.poll(() => app.store.getAll('practice').map(({ name }) => name)).toContain('Devo skills · Tue, Jan 8');
  await member(app, 'Mara');
  const { payment } = await ask(app, club.markPaid, { memberId: 'Mara', amount: '12,50' });
  expect(payment.amount).toBe(12.5);
  expect(await app.store.patch('dues_payment', payment.id, { amount: '60' })).toMatchObject({ name: 'Mara · $60.00' });
});

test('practices to come follow their series to another hour, but for one that has its own', async () => {
  const app = await start();
  const series = { name: 'Devo', days: 'Tue', startDate: '2999-01-01', endDate: '2999-01-16', startTime: '5:30 PM', location: 'Mill Pond' };
  await app.store.put('practice_series', { id: 'p', ...series });
  await ask(app, club.makePractices, { id: 'p' });
  const [moved, held] = app.store.getAll('practice');
  await app.store.patch('practice', moved!.id, { startTime: '10:00 AM' });
  await app.store.patch('practice', held!.id, { practiceDate: '2020-01-07' });
  await app.store.patch('practice_series', 'p', { startTime: '6:00 PM', location: 'Larch Hill' });
  const read = (): unknown[] => app.store.getAll('practice').map(({ startTime, location }) => `${startTime} ${location}`);
  await expect.poll(read).toEqual(['10:00 AM Larch Hill', '5:30 PM Mill Pond', '6:00 PM Larch Hill']);
});

test('a practice for all calls everybody’s name, one of two groups both', async () => {
  const app = await start();
  for (const group of ['Devo', 'Masters', 'Girls and boys']) await member(app, group, { group });
  const rows: [string, string[]][] = [
    ['All', ['Devo', 'Girls and boys', 'Masters']],
    ['Devo & masters', ['Devo', 'Masters']],
    ['Girls and boys', ['Girls and boys']],
  ];
  for (const [group, called] of rows) {
    await app.store.put('practice', { id: 'p', practiceDate: '2026-03-03', group });
    expect((await ask(app, club.rollCall, { id: 'p' })).riders.map(({ id }) => id)).toEqual(called);
  }
});

test('days are read as people write them, and a long season is finished by pressing again', async () => {
  const rows: [string, number[]][] = [
    ['Tue, Thu', [2, 4]],
    ['tu th', [2, 4]],
    ['weekdays', [1, 2, 3, 4, 5]],
    ['weekday', []],
    ['Mon-Wed', [1, 3]],
  ];
  for (const [text, days] of rows) expect([text, daysOf(text)]).toEqual([text, days]);
  const app = await start();
  const november = { days: 'Thu', startDate: '2026-11-19', endDate: '2026-12-10' };
  expect(practiceDates({ ...november, skipDates: 'Nov 26, 2026-12-03' }, '2026-01-01')).toEqual(['2026-11-19', '2026-12-10']);
  const winter = { days: 'Tue', startDate: '2026-12-15', endDate: '2027-01-12' };
  for (const skipDates of [
    'Dec 20 - Jan 3, 1/5',
    'Dec 22-29; Jan 5, 2027',
    '12/20-1/5',
    'Dec 20, 2026 – Jan 5, 2027',
    '2026-12-20 to 2027-01-05',
    '12/22/2026-1/5/2027',
    '20.12. bis 5.1.',
    '22. Dezember, 29.12., 5 janvier',
    'Dec 22 (Christmas); 12/29; 01/05/27',
  ])
    expect([skipDates, practiceDates({ ...winter, skipDates }, '2026-01-01')]).toEqual([skipDates, ['2026-12-15', '2027-01-12']]);
  const endDate = new Date(Date.now() + 400 * 86_400_000).toISOString().slice(0, 10);
  await app.store.put('practice_series', { id: 'p', name: 'Devo', days: 'Tue, Thu, Sat', endDate });
  const { toMake } = await ask(app, club.seriesPlan, { id: 'p' });
  expect((await ask(app, club.makePractices, { id: 'p' })).made).toBe(120);
  await app.store.patch('practice_series', 'p', { name: 'Devo skills' });
  expect((await ask(app, club.makePractices, { id: 'p' })).made).toBe(toMake - 120);
  expect((await ask(app, club.makePractices, { id: 'p' })).made).toBe(0);
});

test('roll call counts riders alone, two racers of one name are entered once each, and lists follow the roster', async () => {
  const app = await start();
  await app.store.put('contact', { id: 'c', firstName: 'Dana', lastName: 'Okafor', email: 'dana@okafor.example' });
  await member(app, 'a', { name: 'Sam Lind', racer: 'Yes', contact: 'c' });
  await member(app, 'b', { name: 'Sam Lind', racer: 'Yes' });
  await member(app, 'coach', { role: 'Head coach' });
  await app.store.put('practice', { id: 'p', practiceDate: '2026-03-03' });
  await member(app, 'snow', { role: 'Snowboarder' });
  await member(app, 'gone', { status: 'Quit in May' });
  await member(app, 'next', { status: 'Waitlist' });
  await member(app, 'money', { role: 'Treasurer' });
  const roll = await ask(app, club.saveRollCall, { id: 'p', attended: ['a', 'coach'], status: 'canceled' });
  expect(roll.riders.map(({ id }) => id).toSorted()).toEqual(['a', 'b', 'snow']);
  expect([roll.here, roll.practice.status, app.store.get('practice', 'p')?.attendanceCount]).toEqual([1, 'Scheduled', 1]);

  await app.store.put('race', { id: 'r', name: 'Classic' });
  expect(await ask(app, club.addRacers, { id: 'r', memberIds: ['a'] })).toMatchObject({ made: 1, notYet: [{ id: 'b' }] });
  expect(await ask(app, club.addRacers, { id: 'r' })).toMatchObject({ made: 1, notYet: [] });
  await app.store.put('race', { id: 'next year', name: 'Classic' });
  // In the lists of entries too, the race has the name that it has now; who is taken off it doesn't start.
  await app.store.patch('race', 'r', { name: 'Spring Classic' });
  await expect.poll(() => app.store.getAll('race_entry').map(({ race }) => race)).toEqual(['Spring Classic', 'Spring Classic']);
  const [first] = app.store.getAll('race_entry');
  await app.api(linkRecords, { type: 'race', action: 'unlink', fromId: 'r', toId: first!.id });
  expect(await ask(app, club.racers, { id: 'r' })).toMatchObject({ entries: { length: 1 }, notYet: { length: 1 } });
  expect(await ask(app, club.racers, { id: 'next year' })).toMatchObject({ entries: [], notYet: { length: 2 } });

  const { lists } = await ask(app, club.syncGroups, { seasonId: 's' });
  const everyone = lists.find(({ key }) => key === 'everyone')!;
  expect(everyone).toMatchObject({ name: 'Spring · Everyone', count: 1, added: 1 });
  await app.store.patch(tableName(everyone.type), everyone.id, { name: 'All of us' } as object);
  await app.store.patch('club_member', 'a', { status: 'Left' });
  const again = (await ask(app, club.syncGroups, { seasonId: 's' })).lists.find(({ key }) => key === 'everyone');
  expect(again).toMatchObject({ id: everyone.id, name: 'All of us', count: 0, removed: 1 });
  await ask(app, club.saveRollCall, { id: 'p', attended: ['b'] });
  expect(app.store.get('practice', 'p')).toMatchObject({ attendedIds: ['b', 'a'], attendanceCount: 2 });
});

test('dues follow the member whom a payment is given to, and are filed once by two looks at the mails', async () => {
  const app = await start();
  for (const id of ['Mara', 'Theo']) await member(app, id, { venmoName: `${id} Okafor` });
  await app.store.put(tableName('email'), venmo('v1', 'Mara Okafor', '60.00') as { id: string });
  await Promise.all([ask(app, club.venmoScan, {}), ask(app, club.venmoScan, {})]);
  const [payment, ...more] = app.store.getAll('dues_payment');
  expect([payment?.memberId, more]).toEqual(['Mara', []]);

  await ask(app, setRef, { entityType: 'dues_payment', entityId: payment!.id, key: 'member', refType: 'club_member', refId: 'Theo' });
  const paid = (): unknown[] => ['Mara', 'Theo'].map((id) => Number(app.store.get('club_member', id)?.duesPaid || 0));
  await expect.poll(paid).toEqual([0, 60]);
  await app.store.patch('dues_payment', payment!.id, { member: 'Mara' });
  await expect.poll(paid).toEqual([60, 0]);
  expect(await app.api(club.markPaid, { memberId: 'Theo', amount: '5o' })).toMatchObject({ ok: false });

  await app.store.remove('dues_payment', payment!.id);
  await expect.poll(paid).toEqual([0, 0]);
  expect(await ask(app, club.venmoScan, {})).toMatchObject({ looked: 1, filed: 0 });
});

test('a payment that nobody was sure of counts once its page names the member', async () => {
  const app = await start();
  await member(app, 'Mara');
  await app.store.put(tableName('email'), venmo('v1', 'Aunt Joy', '100.00') as { id: string });
  await ask(app, club.venmoScan, {});
  const [payment] = app.store.getAll('dues_payment');
  await ask(app, setRef, { entityType: 'dues_payment', entityId: payment!.id, key: 'member', refType: 'club_member', refId: 'Mara' });
  expect(await ask(app, club.duesBoard, { id: 's' })).toMatchObject({ needs: [], totals: { paidUp: 1 } });
});

test('a payment that is linked on a member’s page counts for them, and a member on a season’s page rides in it', async () => {
  const app = await start();
  await member(app, 'Mara');
  await app.store.put('club_season', { id: 'next', name: 'Fall', startDate: '2999-06-01', duesAmount: '100' });
  await app.store.put(tableName('email'), venmo('v1', 'Aunt Joy', '100.00') as { id: string });
  await ask(app, club.venmoScan, {});
  const join = (type: 'club_member' | 'club_season', fromId: string, toId: string): Promise<unknown> =>
    ask(app, linkRecords, { type: tableName(type), action: 'link', fromId, toId });
  await join('club_member', 'Mara', app.store.getAll('dues_payment')[0]!.id);
  await expect.poll(() => app.store.get('club_member', 'Mara')?.duesStatus).toBe('Paid');
  expect(await ask(app, club.duesBoard, { id: 's' })).toMatchObject({ needs: [] });
  await join('club_season', 'next', 'Mara');
  await expect.poll(() => app.store.get('club_member', 'Mara')).toMatchObject({ season: 'Fall', duesStatus: 'Unpaid' });
});

test('mail goes to the parent whom a member names, not to another person of that name', async () => {
  const app = await start();
  for (const id of ['other', 'parent'])
    await app.store.put('contact', { id, firstName: 'Dana', lastName: 'Okafor', email: `${id}@okafor.example` });
  await member(app, 'Mara', { contact: 'Dana Okafor', contactRef: 'contact:parent' });
  expect((await ask(app, club.memberDues, { id: 'Mara' })).people).toMatchObject([{ id: 'parent' }]);
});
