import { expect, onTestFinished, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { packs } from '#packs/registry/server/door.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { slotsId } from '#insight/dashboards/shared/slots.ts';
import { features } from '#features.server.ts';
import { startAsk } from '../shared/ask.ts';
import { readBlocks, setBlocks } from '../shared/blocks.ts';
import { startDay } from '../shared/day.ts';
import { startHome } from '../shared/home.ts';
import { clearNeed, type NeedRow, startNeeds } from '../shared/needs.ts';
import { afterUpdate, planUpdate, recordSummary, startFields, startList, startListings } from '../shared/records.ts';
import { startSignals } from '../shared/signals.ts';
import { actOnTask, tasksDue } from '../shared/tasks-due.ts';
import { type HomesForSale, homesForSale } from './door.ts';
import { tidyBounces } from './needs/bounces.ts';
import { addDays, moveDue, nextMonday } from './tasks-due.ts';

async function start(...more: Parameters<typeof startTestApp>[0]): Promise<TestApp> {
  const app = await startTestApp([...features, ...more]);
  onTestFinished(() => app.close());
  app.now = () => noon;
  return app;
}
/** The day is neither new nor nearly over, whenever the tests run. */
const noon = new Date().setHours(12, 0, 0, 0);
const at = (hours: number): Date => new Date(noon + hours * 3_600_000);
const today = localDay(at(0));

test('the day, what waits and the state of the account tell of the same tasks and meetings', async () => {
  const app = await start();
  const tomorrow = addDays(today, 1);
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  const activities = {
    late: { subject: 'Send the quote', dueDate: addDays(today, -3), companyId: 'c1' },
    now: { subject: 'Call about the roof', dueDate: `${today}T15:30:00` },
    next: { subject: 'Order', dueDate: tomorrow },
    visit: { subject: 'Visit', companyId: 'c1', meetingStart: `${today}T00:01:00`, meetingEnd: `${today}T00:02:00` },
    // Set up where the day had begun already.
    fair: { subject: 'Fair', activityType: 'meeting', allDay: true, dueDate: tomorrow, meetingStart: `${tomorrow}T00:00:00+14:00` },
    tour: { subject: 'Tour', allDay: true, dueDate: tomorrow, meetingStart: `${tomorrow}T00:00:00`, endDate: addDays(today, 3) },
    off: { subject: 'Called off', meetingStart: `${today}T00:01:00`, status: 'cancelled' },
    did: { subject: 'Done', dueDate: today, status: 'done', completedAt: at(0).toISOString() },
  };
  for (const [id, one] of Object.entries(activities)) await app.store.put('activity', { id, ...one });
  await app.store.put('email_send', {
    id: 's1',
    to: 'dana@marsvik.example',
    subject: 'The roof',
    status: 'sent',
    sentAt: at(0).toISOString(),
  });

  const home = await app.api(startHome, {});
  expect(home).toMatchObject({
    today: {
      metrics: [
        { go: 'meetings', value: '1', note: 'Done for today' },
        { go: 'events', value: '0' },
        { go: 'tasks', label: 'Tasks due today', value: '2', note: '1 overdue', warn: true },
        { go: 'emails', value: '1' },
      ],
      items: [
        { title: 'Visit', ackId: 'visit', sub: 'Marsvik Seafood', ref: { type: 'company', id: 'c1' } },
        { title: 'Call about the roof', time: expect.stringContaining(':30') },
        { title: 'Send the quote', time: 'Any time' },
      ],
      sent: [{ id: 's1', to: 'dana@marsvik.example', subject: 'The roof' }],
    },
  });
  expect(await app.api(startDay, { date: tomorrow })).toMatchObject({
    items: [
      { title: 'Fair', time: 'Any time' },
      { title: 'Tour', time: 'Any time' },
      { title: 'Order', time: 'Any time' },
    ],
    sent: [],
  });
  expect(await app.api(startDay, { date: addDays(today, 3) })).toMatchObject({ items: [{ title: 'Tour', time: 'Any time' }] });
  const needs = async (): Promise<NeedRow[]> => ((await app.api(startNeeds, {})) as { rows: NeedRow[] }).rows;
  expect(await needs()).toMatchObject([
    { kind: 'tasks', title: '2 tasks · 1 overdue, 1 due today', sub: 'Send the quote — Marsvik Seafood', urgent: true },
  ]);
  expect(await app.api(startSignals, {})).toMatchObject({
    need: [{ text: '2 tasks due (1 overdue)' }],
    now: [],
    did: [{ text: '1 task done today' }],
  });

  await app.api(actOnTask, { id: 'late', action: 'done' });
  await app.api(actOnTask, { id: 'now', action: 'nextweek' });
  expect(await app.api(tasksDue, {})).toMatchObject({ rows: [] });
  expect(await needs()).toEqual([]);
  const moved = new Date(app.store.get('activity', 'now')?.dueDate ?? '');
  expect([localDay(moved), moved.getHours(), moved.getMinutes()]).toEqual([nextMonday(today), 15, 30]);
  expect(await app.api(actOnTask, { id: 'gone', action: 'done' })).toMatchObject({ ok: false });
});

test('a task that runs over several days is due on each of them, and late once the last has gone', async () => {
  const app = await start();
  await app.store.put('activity', { id: 'trip', subject: 'Set up the stand', dueDate: addDays(today, -2), endDate: addDays(today, 1) });
  await app.store.put('activity', { id: 'over', subject: 'Fair', dueDate: addDays(today, -9), endDate: addDays(today, -1) });
  expect(await app.api(tasksDue, {})).toMatchObject({
    rows: [
      { id: 'over', due: addDays(today, -1), overdue: true },
      { id: 'trip', due: today, overdue: false },
    ],
  });
  expect(await app.api(startDay, { date: addDays(today, 1) })).toMatchObject({ items: [{ title: 'Set up the stand' }] });
});

test.each([
  ['2026-03-02', '2026-03-09'],
  ['2026-03-01', '2026-03-02'],
  ['2026-02-28', '2026-03-02'],
])('the Monday after %s is %s', (day, monday) => expect(nextMonday(day)).toBe(monday));

test('a moved due date keeps its form', () => {
  expect(['', undefined, 'soon', '2026-03-02'].map((due) => moveDue(due, '2026-03-09'))).toEqual(
    Array.from({ length: 4 }, () => '2026-03-09'),
  );
});

test('a reply that waits names its writer as they are called', async () => {
  const app = await start();
  const mail = { dir: 'in', from: '"Dr. Anna Lind" <anna@x.example>', fromName: 'Dr. Anna Lind', addr: 'anna@x.example' } as const;
  await app.store.put('email', { id: 'm', ...mail, subject: 'Re: Sensors', body: 'Ten, please.', date: new Date().toISOString() });
  expect(await app.api(startNeeds, {})).toMatchObject({ rows: [{ kind: 'replies', sub: 'Anna: Re: Sensors' }] });
});

test('people whose mail came back wait for the user until they are cleared, and one follow-up of each is enough', async () => {
  const app = await start();
  const bounce = {
    kind: 'hard' as const,
    retargeted: false,
    exhausted: true,
    cancelled: 0,
    auto: false,
    code: '550',
    reason: '',
    subject: '',
    at: '',
  };
  const person = (id: string): Promise<unknown> => app.store.put('contact', { id, firstName: id, email: `${id}@marsvik.example` });
  await Promise.all(['dana', 'erik'].map(person));
  const heard = (id: string, to: string, more: object = {}): Promise<unknown> =>
    app.store.put('relay_bounce', { id, ...bounce, to: `${to}@marsvik.example`, contactId: to, handledAt: at(0).toISOString(), ...more });
  await heard('b1', 'dana');
  await heard('b2', 'dana');
  await heard('b3', 'erik', { kind: 'left' });
  await heard('b4', 'frida', { retargeted: true });
  const task = (id: string, contactId: string, to: string, date: string): Promise<unknown> =>
    app.store.put('activity', {
      id,
      source: 'bounce',
      activityType: 'follow_up',
      status: 'open',
      contactId,
      date,
      subject: `Email bounced: X — ${to}@marsvik.example`,
    });
  await task('old', 'dana', 'dana', '2026-01-01');
  await task('new', 'dana', 'dana', '2026-02-01');
  await task('tried', 'frida', 'frida', '2026-02-01');

  expect([await tidyBounces(app), await tidyBounces(app)]).toEqual([2, 0]);
  expect(['old', 'new', 'tried'].map((id) => app.store.get('activity', id)?.status)).toEqual(['done', 'open', 'done']);
  expect(await app.api(startNeeds, {})).toMatchObject({
    rows: [
      {
        kind: 'bounces',
        title: '2 event addresses to fix',
        sub: expect.stringContaining('1 bounced · 1 left the company'),
        open: { panel: 'activities' },
      },
    ],
  });
  expect(await app.api(clearNeed, { kind: 'tasks' })).toMatchObject({ ok: false, error: 'nothing to clear for that' });
  expect(await app.api(clearNeed, { kind: 'bounces' })).toEqual({ ok: true, people: 2, bounces: 3, tasks: 1 });
  expect(await app.api(clearNeed, { kind: 'bounces' })).toEqual({ ok: true, people: 0, bounces: 0, tasks: 0 });
  expect(await app.api(startNeeds, {})).toMatchObject({ rows: [] });
});

test('a mailbox counts as connected only with a password, and rules once somebody chose them', async () => {
  const app = await start();
  const setup = async (): Promise<object> => ((await app.api(startNeeds, {})) as { setup: object }).setup;
  await app.saveConfig({ emailProvider: 'custom', smtpHost: 'mail.example', imapHost: 'mail.example', gmailEmail: 'ann@quill.example' });
  expect(await setup()).toEqual({ connect_mail: false, rules: false, targets: false, backup: false });
  await app.saveConfig({ gmailAppPassword: 'secret', quotaAmount: 100_000 });
  expect(await setup()).toMatchObject({ connect_mail: true, targets: true });
  // An organization that keeps all backups itself leaves its members none to set up.
  await app.saveConfig({ orgVault: { publicKey: 'p', localBackups: 'block' } } as object);
  expect(await setup()).toMatchObject({ backup: true });
});

test('hot people are those who may be written to, and a meeting that nothing followed is offered for two days', async () => {
  const app = await start();
  const hot = { hot: true, hotAt: at(-1).toISOString(), hotReason: 'Clicked a link' };
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', email: 'dana@marsvik.example', ...hot });
  await app.store.put('contact', { id: 'out', firstName: 'Out', email: 'out@marsvik.example', status: 'opt-out', ...hot });
  await app.store.put('lead', { id: 'won', name: 'Won', email: 'won@marsvik.example', converted: true, ...hot });
  const met = (id: string, hours: number, more: object = {}): Promise<unknown> =>
    app.store.put('activity', { id, subject: id, status: 'done', outcome: 'held', meetingStart: at(hours).toISOString(), ...more });
  await Promise.all([
    met('old', -50),
    met('first', -30),
    met('last', -1),
    met('off', -2, { outcome: 'not_held' }),
    met('followed', -3, { afterAt: 'x' }),
  ]);
  expect(await app.api(startNeeds, {})).toMatchObject({
    rows: [
      { kind: 'after', title: 'After the meeting — last (+1 more)', open: { after: 'last' } },
      { kind: 'hot', title: '1 person is hot', sub: 'Dana — clicked a link', open: { rec: { type: 'contact', id: 'dana' } } },
    ],
  });
});

test('the dashboard’s slots are filled once with the start page, and the widgets from before always come back', async () => {
  const app = await start();
  const before = { 3: { type: 'clock' } };
  await app.store.put('entity_def', { id: slotsId, slots: before });
  expect(await app.api(readBlocks, {})).toEqual({ ok: true, slots: before, startBlocks: '', canRestore: false });
  for (let turn = 0; turn < 2; turn += 1) {
    expect(await app.api(setBlocks, { apply: true })).toMatchObject({
      startBlocks: 'on',
      slots: { 0: { part: 'item', k: 'today' }, 4: { k: 'list' }, 5: { part: 'recent' }, 8: { part: 'day' }, 9: { part: 'agenda' } },
    });
    expect(await app.api(setBlocks, { restore: true })).toEqual({ ok: true, slots: before, startBlocks: 'off', canRestore: true });
  }
  const anew = { 3: { type: 'clock' }, 5: { type: 'weather' } };
  await app.store.patch('entity_def', slotsId, { slots: anew });
  await app.api(setBlocks, { apply: true });
  expect(await app.api(setBlocks, { restore: true })).toMatchObject({ slots: anew });
});

const homes: HomesForSale = {
  types: () => [{ type: tableName('home'), label: 'Homes', agents: ['listingAgent'] }],
  summary: (record: AnyRecord) => ({
    addr: String(record['name']),
    town: String(record['town'] ?? ''),
    zip: '',
    status: String(record['status'] ?? 'Active'),
    price: String(record['listPrice']),
    priceRaw: record['listPrice'] as number,
    beds: 3,
  }),
  isClosed: (status) => /sold/i.test(status),
  people: async () => new Set(),
  peopleAt: async () => new Set(),
  offered: async () => undefined,
  me: async () => undefined,
};

test('homes for sale are found by their words, and a new price is planned, stored as a number and becomes history', async () => {
  const app = await start({ services: [provide(homesForSale, () => homes)] });
  const type = tableName('home');
  const fields = ['name', 'town', 'status', 'listPrice', 'sellerRef'];
  await app
    .use(customTypes)
    .change((types) =>
      types.set(type, { type, label: 'Homes', labelSingular: 'Home', fields, isPlace: true, fieldTypes: { sellerRef: 'ref:contact' } }),
    );
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', email: 'dana@marsvik.example' });
  await app.store.put(type, { id: 'h1', name: '12 Elm Street', town: 'Lake Forest', listPrice: 1_100_000, sellerRef: 'contact:dana' });
  await app.store.put(type, { id: 'h2', name: '14 Elm Street', town: 'Lake Forest', listPrice: 900_000, status: 'Sold' });

  expect(await app.api(startListings, { q: 'homes in lake forest under 1.2m' })).toMatchObject({
    total: 1,
    rows: [{ id: 'h1', typeLabel: 'Homes' }],
    chips: ['On the market', 'In Lake Forest', 'Under $1.2M'],
  });
  expect(await app.api(startListings, { q: 'my listings' })).toMatchObject({ total: 0, chips: ['Yours', 'On the market'] });
  await app.store.put(type, { id: 'h3', name: '16 Elm Street', status: 'Active Under Contract' });
  await app.store.put(type, { id: 'h5', name: '18 Elm Street', status: 'Under agreement' });
  expect(await app.api(startListings, { q: 'homes in escrow' })).toMatchObject({ total: 2, chips: ['In escrow'] });
  await app.store.put(type, { id: 'h4', name: '3 Oak Lane', town: 'St. Louis', listPrice: 300_000 });
  for (const q of [
    'homes in st. louis under 2m',
    '3 beds in St. Louis',
    'homes in st louis mo',
    'homes in saint helens',
    'homes in 63101',
  ]) {
    const found = await app.api(startListings, { q });
    expect(found.ok && found.rows.map(({ id }) => id), q).toEqual(/louis/i.test(q) ? ['h4'] : []);
  }
  expect(await app.api(startFields, { type, id: 'h1' })).toMatchObject({
    name: '12 Elm Street',
    hints: { price: 'listPrice' },
    fields: expect.arrayContaining([expect.objectContaining({ key: 'listPrice', kind: 'currency', display: '$1,100,000' })]),
  });

  expect(await app.api(planUpdate, { type, id: 'h1', changes: { listPrice: 'a lot' } })).toMatchObject({
    ok: false,
    error: expect.stringContaining('1.04M'),
  });
  expect(await app.api(planUpdate, { type, id: 'h1', changes: { listPrice: '$1.1M' } })).toMatchObject({ nothing: true });
  const plan = await app.api(planUpdate, { type, id: 'h1', changes: { listPrice: '1.04M', status: ' ' } });
  if (!plan.ok) throw new Error(plan.error);
  expect(plan).toMatchObject({
    changes: { listPrice: { from: 1_100_000, to: 1_040_000 } },
    notify: { emails: ['dana@marsvik.example'], body: expect.stringContaining('$1,040,000 (it was $1,100,000)') },
  });
  await app.api(saveFieldValue, { entityType: type, entityId: 'h1', key: 'listPrice', value: plan.changes['listPrice']?.to });
  expect(await app.api(afterUpdate, { type, id: 'h1', changes: plan.changes })).toEqual({ ok: true, history: true });
  expect(app.store.get(type, 'h1')).toMatchObject({
    listPrice: 1_040_000,
    originalPrice: 1_100_000,
    priceHistory: [{ from: '1100000', to: '1040000', source: 'start' }],
  });
  expect(await app.api(afterUpdate, { type: 'contact', id: 'dana', changes: plan.changes })).toEqual({ ok: true, history: false });
});

test('open bids are those that nobody has decided on', async () => {
  const app = await start();
  const type = tableName('bid');
  await app.api(installPack, { id: 'contracting' });
  const bids = { kitchen: 'Accepted', floor: 'Sent', roof: 'Incomplete', shed: 'Declined' };
  for (const [id, status] of Object.entries(bids)) await app.store.put(type, { id, name: id, status, amount: 64_000 });
  const list = await app.api(startList, { type, state: 'open' });
  expect(list.ok && list.rows.map(({ id }) => id).toSorted()).toEqual(['floor', 'roof']);
});

test('people, deals and files are found by where their customer is and by whose they are, and what is active needs no such word', async () => {
  const app = await start();
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', companyCity: 'Astoria', companyState: 'Oregon' });
  await app.store.put('company', { id: 'c2', companyName: 'Orchard Cellars', companyState: 'Idaho' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', companyId: 'c1', company: 'Marsvik Seafood' });
  await app.store.put('contact', {
    id: 'ben',
    firstName: 'Ben',
    companyId: 'c1',
    personCity: 'Boise',
    personState: 'ID',
    status: 'inactive',
  });
  await app.store.put('opportunity', { id: 'roof', name: 'Cold room', companyId: 'c1' });
  await app.store.put('document', { id: 'terms', filename: 'Terms.pdf', entityType: 'opportunity', entityId: 'roof' });
  await app.store.put('document', { id: 'memo', filename: 'Memo.pdf' });
  await app.store.put('lead', { id: 'new', name: 'Cal', status: 'New' });
  await app.store.put('lead', { id: 'was', name: 'Dee', status: 'Converted', converted: true });
  const found = async (given: NonNullable<(typeof startList)['sent']>): Promise<string[]> => {
    const list = await app.api(startList, given);
    return list.ok ? list.rows.map(({ id }) => id).toSorted() : [];
  };
  expect(await found({ type: 'contact', q: 'astoria' })).toEqual(['ann']);
  expect(await found({ type: 'contact', q: 'Idaho' })).toEqual(['ben']);
  expect(await found({ type: 'company', q: 'OR' })).toEqual(['c1']);
  expect(await found({ type: 'contact', q: 'Astoria, OR' })).toEqual(['ann']);
  await app.store.put('partner', { id: 'dock', companyName: 'Harbor', companyCity: 'Astoria' });
  expect(await found({ type: 'partner', q: 'astoria' })).toEqual(['dock']);
  expect(await found({ type: 'opportunity', q: 'Oregon' })).toEqual(['roof']);
  expect(await found({ type: 'contact', q: 'Ann at Marsvik' })).toEqual(['ann']);
  expect(await found({ type: 'document', q: 'marsvik' })).toEqual(['terms']);
  expect(await found({ type: 'contact', state: 'active' })).toEqual(['ann']);
  expect(await found({ type: 'company', state: 'active' })).toEqual(['c1', 'c2']);
  expect(await found({ type: 'lead', state: 'open' })).toEqual(['new']);
});

test('a list holds what its words, state and limits ask for, the largest first, and a summary tells where a record stands', async () => {
  const app = await start();
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  const deals = {
    roof: ['Cold room', 'Proposal', 90_000],
    ice: ['Ice machine', 'Closed Won', 80_000],
    van: ['Van', 'Qualified', 40_000],
    dock: ['Dock', 'Proposal', 2_000_000],
  };
  for (const [id, [name, stage, amount]] of Object.entries(deals))
    await app.store.put('opportunity', {
      id,
      name: String(name),
      stage: String(stage),
      amount: amount as number,
      companyId: 'c1',
      company: 'Marsvik Seafood',
    });
  expect(await app.api(startList, { type: 'opportunity', state: 'open', min: 50_000, max: '', q: '' })).toMatchObject({
    total: 2,
    sum: 2_090_000,
    rows: [{ id: 'dock' }, { id: 'roof', name: 'Cold room', tag: 'Proposal', figure: '$90K' }],
    chips: ['Open', 'Over $50K'],
  });
  expect(await app.api(startList, { type: 'opportunity', q: 'marsvik ice' })).toMatchObject({ rows: [{ id: 'ice' }] });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee' });
  await app.store.patch('opportunity', 'ice', { contactId: 'ann' });
  expect(await app.api(startList, { type: 'opportunity', q: 'Ann Lee' })).toMatchObject({ rows: [{ id: 'ice' }], total: 1 });

  const plan = await app.api(planUpdate, { type: 'opportunity', id: 'roof', changes: { closeDate: '12/24', stage: 'negotiation' } });
  expect(plan).toMatchObject({ changes: { closeDate: { to: expect.stringMatching(/^\d{4}-12-24$/) }, stage: { to: 'Negotiation' } } });
  expect(await app.api(planUpdate, { type: 'opportunity', id: 'roof', changes: { stage: 'Soon' } })).toMatchObject({ ok: false });
  for (const closeDate of ['31/12', '31/02/2027', 'feb 30', 'next month', 'last friday'])
    expect(await app.api(planUpdate, { type: 'opportunity', id: 'roof', changes: { closeDate } })).toMatchObject({
      error: expect.stringMatching(/^Close date: “[^:]* is no date/),
    });
  const [year = 0, month = 0] = today.split('-').map(Number);
  const lastOfMonth = new Date(year, month, 0);
  for (const [closeDate, day] of [
    ['the day after tomorrow', addDays(today, 2)],
    [`end of ${lastOfMonth.toLocaleDateString('en-US', { month: 'long' })}`, localDay(lastOfMonth)],
  ] as const)
    expect(await app.api(planUpdate, { type: 'opportunity', id: 'roof', changes: { closeDate } })).toMatchObject({
      changes: { closeDate: { to: day } },
    });
  const won = await app.api(planUpdate, { type: 'opportunity', id: 'roof', changes: { stage: 'won' } });
  expect(won).toMatchObject({ changes: { stage: { to: 'Closed Won' } } });

  await app.store.put('activity', {
    id: 'a1',
    subject: 'Visit',
    companyId: 'c1',
    status: 'done',
    activityType: 'call',
    completedAt: '2026-01-05T10:00:00Z',
  });
  await app.store.put('activity', { id: 'a2', subject: 'Quote', companyId: 'c1', dueDate: today });
  // Nobody has said yet what became of these two.
  const passed = { companyId: 'c1', activityType: 'meeting', status: 'open', meetingStart: `${addDays(today, -2)}T10:00:00Z` };
  await app.store.put('activity', { id: 'a3', subject: 'Tasting', ...passed });
  await app.store.put('activity', {
    id: 'a4',
    subject: 'Fair',
    ...passed,
    allDay: true,
    dueDate: addDays(today, -3),
    endDate: addDays(today, -2),
  });
  const written = { entityType: 'company', entityId: 'c1', companyId: 'c1', date: '2026-01-04T10:00:00Z' };
  await app.store.put('note', { ...written, id: 'n1', text: 'They want 15 loggers.\nBy spring.' });
  await app.store.put('note', { ...written, id: 'n2', text: 'Stage changed', system: true });
  // The call that this one tells of was logged from it.
  await app.store.put('note', { ...written, id: 'n3', text: 'Call with Dana' });
  const call = { companyId: 'c1', source: 'note', activityType: 'call', status: 'done', completedAt: '2026-01-03T10:00:00Z' };
  await app.store.put('activity', { ...call, id: 'Log-n3', subject: 'Dana called' });
  expect(await app.api(recordSummary, { type: 'company', id: 'c1' })).toMatchObject({
    name: 'Marsvik Seafood',
    done: [
      { kind: 'Call', title: 'Visit' },
      { kind: 'Note', title: 'They want 15 loggers.' },
      { kind: 'Call', title: 'Dana called' },
    ],
    next: [{ when: today, title: 'Quote' }],
    linked: [{ type: 'opportunity', items: { length: 4 } }],
  });
  expect(await app.api(recordSummary, { type: 'company', id: 'c9' })).toMatchObject({ ok: false, error: 'not found' });
});

test('a partner’s summary tells of its people and deals, as a customer’s does, and a task on one of them whose it is', async () => {
  const app = await start();
  await app.store.put('partner', { id: 'p1', name: 'Nordic Cooling' });
  await app.store.put('contact', { id: 'ben', firstName: 'Ben', lastName: 'Dahl', partnerId: 'p1', partnerName: 'Nordic Cooling' });
  await app.store.put('opportunity', { id: 'd1', name: 'Cold room', partnerId: 'p1', partnerName: 'Nordic Cooling' });
  const call = { subject: 'First call', activityType: 'call', status: 'done', completedAt: '2026-01-05T10:00:00Z' };
  await app.store.put('activity', { id: 'a1', ...call, entityType: 'contact', entityId: 'ben' });
  await app.store.put('activity', { id: 'a2', subject: 'Send the drawings', entityType: 'opportunity', entityId: 'd1', dueDate: today });
  expect(await app.api(recordSummary, { type: 'partner', id: 'p1' })).toMatchObject({
    companyId: 'p1',
    done: [{ title: 'First call' }],
    next: [{ title: 'Send the drawings' }],
    linked: [
      { type: 'contact', items: [{ id: 'ben' }] },
      { type: 'opportunity', items: [{ id: 'd1' }] },
    ],
  });
  expect(await app.api(tasksDue, {})).toMatchObject({ rows: [{ id: 'a2', who: 'Cold room · Nordic Cooling' }] });
});

test('an agent’s day holds the showings, events and open houses, and a summary what was said of a home', async () => {
  const app = await start();
  await app.use(packs).install(app.use(packs).getPack('real_estate')!);
  const at = { date: today, time: '15:00' };
  await app.store.put(tableName('showing_day'), {
    id: 'd1',
    name: 'Three homes',
    ...at,
    stops: [{ id: 's1', listingId: 'h1', at: '15:00' }],
  });
  await app.store.put(tableName('marketing_event'), { id: 'e1', name: 'Spring dinner', date: today, time: '7:00 PM' });
  await app.store.put(tableName('open_house'), { id: 'o1', name: '12 Elm Street', openHouseDate: today });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', email: 'ann@quill.example' });
  await app.saveConfig({ userEmail: 'ann@quill.example' });
  await app.store.put('on_market', {
    id: 'h1',
    name: '12 Elm Street — Listing',
    listPrice: 900_000,
    listingAgentRef: 'contact:dana',
    listingStatus: 'Active',
  });
  await app.store.put('showing', {
    id: 's1',
    listingId: 'h1',
    buyer: 'Erik',
    answers: { kitchen: 'small', thoughts: 'Too dark' },
    interestLevel: 'High',
  });

  expect(await app.api(startDay, { date: '' })).toMatchObject({
    items: [{ title: 'Three homes' }, { title: 'Spring dinner' }, { title: '12 Elm Street', time: 'Any time' }],
  });
  // Nine in the evening of the 10th in Honolulu is the next morning in London.
  const far = { name: 'Supper in Honolulu', date: '2030-05-10', time: '9:00 PM', timeZone: 'Pacific/Honolulu' };
  await app.store.put(tableName('marketing_event'), { id: 'e2', ...far });
  const shown = ['2030-05-10', '2030-05-11'].map(async (date) => ((await app.api(startDay, { date })) as { items: object[] }).items.length);
  expect(await Promise.all(shown)).toEqual(new Date('2030-05-11T07:00Z').getDate() === 11 ? [0, 1] : [1, 0]);
  expect(await app.api(startHome, {})).toMatchObject({ listingsOn: true, pack: { re: true } });
  await app.store.put('contact', { id: 'walt', firstName: 'Walt' });
  await app.store.patch(tableName('on_market'), 'h1', { sellerRef: 'contact:walt' });
  await app.store.put(tableName('property'), { id: 'p1', name: '12 Elm Street', hoaFee: 145, purchasePrice: 700_000 });
  expect(await app.api(startAsk, { q: 'my sellers' })).toMatchObject({ view: 'list', type: 'contact', f: { sellers: true } });
  expect(await app.api(startList, { type: 'contact', sellers: '1' })).toMatchObject({
    plural: 'Sellers',
    rows: [{ id: 'walt' }],
    total: 1,
  });
  expect(await app.api(startList, { type: 'property' })).toMatchObject({ sum: 700_000, rows: [{ figure: '$700K' }] });
  expect(await app.api(startListings, { q: 'my listings under 1m' })).toMatchObject({
    rows: [{ id: 'h1', addr: '12 Elm Street', price: '$900,000' }],
  });
  await app.store.patch(tableName('on_market'), 'h1', { listingStatus: 'Under contract' });
  await app.store.patch(tableName('showing_day'), 'd1', { date: addDays(today, 2) });
  await app.store.link('walt', 'd1');
  await app.store.patch(tableName('open_house'), 'o1', { listingRef: 'on_market:h1' });
  const tour = { when: `${addDays(today, 2)}T15:00`, kind: 'Showings', title: 'Three homes' };
  expect(await app.api(recordSummary, { type: 'contact', id: 'walt' })).toMatchObject({ next: [tour] });
  expect(await app.api(recordSummary, { type: 'on_market', id: 'h1' })).toMatchObject({
    stands: { text: 'Under contract.', source: 'From the listing itself' },
    next: [{ when: today, kind: 'Open house' }, tour],
    feedback: [{ who: 'Erik', chips: [{ q: 'Kitchen', v: 'Small' }], note: 'Too dark', loved: true }],
    roles: {},
  });
  await app.store.patch(tableName('on_market'), 'h1', { listingStatus: 'Sold', closeDate: '2026-03-04' });
  expect(await app.api(recordSummary, { type: 'on_market', id: 'h1' })).toMatchObject({
    stands: { text: expect.stringMatching(/^Sold, closed /) },
  });
});
