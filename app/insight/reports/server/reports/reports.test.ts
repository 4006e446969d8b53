import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { rows } from '#book/records/server/door.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { queryMetric } from '#day/home/shared/cards.ts';
import { queryRecords } from '#insight/dashboards/shared/query.ts';
import { runRule, saveRule } from '#outreach/automations/shared/routes.ts';
import { trackingList } from '#outreach/tracking/shared/tracking.ts';
import { accountReport, memberMail } from '../../shared/activity.ts';
import { pipelineAnalytics, sendAnalytics } from '../../shared/analysis.ts';
import { reportCsv } from '../../shared/data-report.ts';
import { readSpec, runReport } from '../../shared/report-spec.ts';
import { reports } from '../door.ts';
import { _otherDomain, _resolveNam } from './filed-items.ts';
import { _rptDateFields, _rptSchemaLines } from './schema.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

const types = {
  buyer: { labelSingular: 'Buyer', fields: ['name', 'email'] },
  offer: {
    label: 'Offers',
    vertical: 'real_estate',
    fields: ['name', 'buyer', 'seenAt', 'Rev. 2026'],
    fieldTypes: { buyer: 'ref:buyer', agent: 'ref', signed: 'date' },
  },
};

test('a report may use the fields of the records that a type refers to', async () => {
  const app = await startApp();
  await app.store.put('entity_def', { id: 'custom-entity-registry', types });
  const schema = app.use(reports)._rptSchema();
  const offer = schema.find(({ type }) => type === 'offer');
  expect(offer?.joins.map(({ label, fields }) => [label, fields[0]])).toEqual([
    ['Buyer', 'buyer.name'],
    ['Contacts', 'agent.firstName'],
  ]);
  expect(schema.find(({ type }) => type === 'company')?.joins).toEqual([]);
  expect(schema.find(({ type }) => type === 'contact')?.joins[0]?.fields).toContain('company.companyCity');
  const [line] = _rptSchemaLines([{ ...offer!, joins: offer!.joins.slice(0, 1) }]);
  expect(line).toBe(
    'offer (Offers, real estate pack): name, buyer, seenAt, Rev. 2026; joined fields: buyer.name, buyer.email; date fields: signed, seenAt',
  );
  expect(_rptDateFields(undefined, ['updatedAt', 'closeDate', 'seat', 'dueAt', 'createdAt'])).toEqual([
    'closeDate',
    'dueAt',
    'createdAt',
    'updatedAt',
  ]);

  await app.store.put(tableName('buyer'), { id: 'b1', name: 'Ana', email: 'ana@x.example' });
  await app.store.put(tableName('offer'), { id: 'o1', name: 'First', buyer: 'Ana', buyerRef: 'buyer:b1', 'Rev. 2026': 12 });
  await app.store.put(tableName('offer'), { id: 'o3', name: 'By its id', buyer: 'b1' });
  await app.store.put(tableName('offer'), { id: 'o2', name: 'Second', buyer: 'gone' });
  const { records } = await app
    .use(reports)
    ._dataReportRun({ entityType: 'offer', fields: ['name', 'buyer.email', 'Rev. 2026'], filters: { 'buyer.name': 'ana' } });
  expect(records).toEqual([
    { id: 'o1', name: 'First', 'buyer.email': 'ana@x.example', 'Rev. 2026': 12 },
    { id: 'o3', name: 'By its id', 'buyer.email': 'ana@x.example' },
  ]);
});

test('a place of the user’s own life is in no report, and no scheduled rule acts for it', async () => {
  const app = await startApp();
  for (const [id, companyName] of Object.entries({ c1: 'Harlow', c2: 'Elm Street Clinic' }))
    await app.store.put('company', { id, companyName });
  // As the record's menu moves it to the other side.
  const moved = await app.api(saveFieldValue, { entityType: 'company', entityId: 'c2', key: 'space', value: 'life' });
  expect(moved).toMatchObject({ ok: true });
  const { records } = await app.use(reports)._dataReportRun({ entityType: 'company', fields: ['companyName'] });
  expect(records).toEqual([{ id: 'c1', companyName: 'Harlow' }]);
  // Nor is what is filed there, whichever fields the report has.
  const fieldTypes = { agent: 'ref:contact' };
  await app.store.put('entity_def', { id: 'custom-entity-registry', types: { offer: { fields: ['name', 'agent'], fieldTypes } } });
  for (const companyId of ['c1', 'c2']) {
    await app.store.put('contact', { id: `person-${companyId}`, lastName: 'Rue', companyId });
    await app.store.put('note', { id: `note-${companyId}`, text: 'Monday', companyId });
    await app.store.put(tableName('offer'), { id: `offer-${companyId}`, name: 'Roof', agent: `person-${companyId}` });
  }
  const offers = await app.use(reports)._dataReportRun({ entityType: 'offer', fields: ['name', 'agent.lastName'] });
  expect(offers.records).toEqual([
    { id: 'offer-c1', name: 'Roof', 'agent.lastName': 'Rue' },
    { id: 'offer-c2', name: 'Roof' },
  ]);
  for (const entityType of ['contact', 'note']) {
    const run = await app.use(reports)._dataReportRun({ entityType, fields: ['text'] });
    expect(run.records.map(({ id }) => id)).toEqual([entityType === 'note' ? 'note-c1' : 'person-c1']);
  }
  const rule = {
    name: 'Review',
    trigger: { type: 'schedule', every: 'daily' },
    entityTypes: ['company'],
    actions: [{ type: 'task', subject: 'Review the account' }],
    approve: false,
  };
  const saved = await app.api(saveRule, { op: 'save', rule });
  await app.api(runRule, { op: 'run', id: saved.ok ? saved.rule.id : '' });
  expect(app.store.getAll('activity').map(({ entityId }) => entityId)).toEqual(['c1']);
});

test('the deals, people and mail of the user’s own life count in no figure of their work, and leave with no report', async () => {
  const app = await startApp();
  await app.saveConfig({ gmailEmail: 'ann@quill.example', extraInboxes: [{ email: 'ann@gmail.com' }] });
  const sentAt = new Date().toISOString();
  for (const space of ['work', 'life'] as const) {
    const accountEmail = space === 'work' ? 'ann@quill.example' : 'ann@gmail.com';
    const [companyId, contactId, email] = [`of-${space}`, `person-${space}`, `rue@${space}.example`];
    await app.store.put('company', { id: companyId, companyName: `Of ${space}`, space });
    await app.store.put('contact', { id: contactId, companyId, lastName: 'Rue', email });
    await app.store.put('opportunity', { id: `deal-${space}`, companyId, name: 'Rooms', stage: 'Proposal', amount: 500 });
    await app.store.put('email_send', { id: `mail-${space}`, contactId, accountEmail, to: email, status: 'sent', sentAt });
    await app.store.put('email_track', { id: `track-${space}`, contactId, accountEmail, toKey: email, subject: space, sentAt });
  }
  // A partner's people are of work, whichever mailbox they are written to from; who was only proposed is nobody yet.
  await app.store.put('partner', { id: 'partner', name: 'Corvane' });
  for (const [id, more] of Object.entries({ ally: { partnerId: 'partner' }, found: { companyId: 'of-work', _pendingConfirm: true } })) {
    await app.store.put('contact', { id, lastName: id, email: `${id}@corvane.example`, ...more });
    await app.store.put('email_send', { id: `mail-${id}`, contactId: id, accountEmail: 'ann@gmail.com', status: 'sent', sentAt });
  }
  await app.store.put('email_track', { id: 'track-ally', contactId: 'ally', accountEmail: 'ann@gmail.com', sentAt });
  // A friend is on file without an account.
  await app.store.put('contact', { id: 'friend', lastName: 'Friend', email: 'friend@home.example' });
  await app.store.put('email_send', { id: 'm3', contactId: 'friend', accountEmail: 'ann@gmail.com', status: 'sent', sentAt });
  await app.store.put('email_track', { id: 't3', contactId: 'friend', accountEmail: 'ann@gmail.com', sentAt });
  expect([
    await app.api(queryMetric, { metric: 'opportunities_value' }),
    await app.api(pipelineAnalytics, {}),
    await app.api(accountReport, { days: 7 }),
    await app.api(sendAnalytics, { days: 30 }),
    await app.api(trackingList, {}),
  ]).toMatchObject([
    { data: { value: 500 } },
    { totals: { open: 1 } },
    { nams: [{ contacts: 2, companies: [{ company: 'Of work' }, { company: 'Corvane' }] }] },
    { window: { sends: 2 } },
    { rows: [{ id: expect.stringMatching(/ally|work/) }, { id: expect.stringMatching(/ally|work/) }] },
  ]);
  const fields = ['emailsSent', 'lastName'];
  const people = await app.use(reports)._dataReportRun({ entityType: 'contact', fields, sortBy: 'lastName' });
  expect(people.records).toEqual([
    { id: 'ally', emailsSent: 1, lastName: 'ally' },
    { id: 'friend', emailsSent: 0, lastName: 'Friend' },
    { id: 'person-work', emailsSent: 1, lastName: 'Rue' },
  ]);
  // Once a friend works for an account, a window that holds the list reads it anew.
  const tag = (await app.request(trackingList.path)).headers.get('etag') ?? '';
  await app.store.patch('contact', 'friend', { companyId: 'of-work' });
  const again = await app.request(trackingList.path, { headers: { 'if-none-match': tag } });
  expect([again.status, await again.text()]).toEqual([200, expect.stringContaining('"t3"')]);
});

test('a report sorts, groups and keeps to its days', async () => {
  const app = await startApp();
  const day = (count: number): string => new Date(app.now() + count * 86_400_000).toISOString();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyCity: 'Salem' });
  await app.store.put('company', { id: 'c2', companyName: 'Marsvik', companyCity: 'SALEM' });
  const deals = [
    ['d1', 9, 3],
    ['d2', 100, -2],
    ['d3', 50, 40],
  ] as const;
  for (const [id, amount, inDays] of deals)
    await app.store.put('opportunity', { id, amount, closeDate: day(inDays), companyId: { d1: 'c1', d2: 'c2', d3: '' }[id] });
  const run = app.use(reports)._dataReportRun;
  const spec = { entityType: 'opportunity', fields: ['amount'], groupBy: 'company.companyCity', sortBy: 'amount', sortDir: 'desc' };
  expect(await run(spec)).toMatchObject({
    records: [{ id: 'd2' }, { id: 'd3' }, { id: 'd1' }],
    groups: [
      { key: 'Salem', count: 2 },
      { key: '(empty)', count: 1 },
    ],
  });
  expect((await run({ ...spec, dateField: 'closeDate', futureDays: 7 })).records.map(({ id }) => id)).toEqual(['d1']);
});

test('an account has the same manager in reports on whatever belongs to it', async () => {
  const app = await startApp();
  const contract = { fields: ['name', 'account'], fieldTypes: { account: 'ref:company' } };
  await app.store.put('entity_def', { id: 'custom-entity-registry', types: { contract } });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', accountOwner: 'Elin Hale' });
  await app.store.put('company', { id: 'c2', companyName: 'Marsvik' });
  for (const companyId of ['c1', 'c2']) await app.store.put('contact', { id: companyId, companyId, lastName: 'Rue', nam: 'Ben' });
  for (const account of ['c1', 'c2']) {
    await app.store.put(tableName('contract'), { id: account, name: 'Service', account });
    await app.store.put('opportunity', { id: account, name: 'Rooms', companyId: account });
  }
  const managers = [
    { key: 'Elin Hale', count: 1 },
    { key: 'Ben', count: 1 },
  ];
  const run = app.use(reports)._dataReportRun;
  expect((await run({ entityType: 'opportunity', groupBy: 'company.nam' })).groups).toEqual(managers);
  expect((await run({ entityType: 'contract', groupBy: 'account.nam' })).groups).toEqual(managers);
});

test('a report knows the quarters that lists know', async () => {
  const app = await startApp();
  app.now = () => new Date(2026, 10, 5).getTime();
  for (const closeDate of ['2026-09-30', '2026-10-01', '2026-12-31', '2027-01-01'])
    await app.store.put('opportunity', { id: closeDate, closeDate, amount: 5 });
  const during = async (op: string, value: string): Promise<string[][]> => {
    const form = { entityType: 'opportunity', fields: ['amount'], filters: { closeDate: { op, value } } };
    const { records } = await app.use(reports)._dataReportRun(form);
    const spec = readSpec({ entity: 'opportunity', filters: [{ field: 'closeDate', op, value }] });
    const described = await app.api(runReport, { spec });
    return [records, described.ok ? described.rows : []].map((rows) => rows.map(({ id }) => id));
  };
  const thisQuarter = ['2026-10-01', '2026-12-31'];
  expect(await during('contains', 'this quarter')).toEqual([thisQuarter, thisQuarter]);
  expect(await during('eq', 'Last quarter')).toEqual([['2026-09-30'], ['2026-09-30']]);
  expect(await during('gt', 'this quarter')).toEqual([['2027-01-01'], ['2027-01-01']]);
});

test('a deal counts for each member of its account’s team', async () => {
  const app = await startApp();
  for (const [id, names] of Object.entries({ c1: ['Ana', 'Ben'], c2: ['Ben', 'Ana'] })) {
    await app.store.put('company', { id, accountTeam: names.map((name) => ({ name })) as never });
    await app.store.put('opportunity', { id: `deal-${id}`, companyId: id });
  }
  const [field, entityType] = ['company.accountTeam', 'opportunity'];
  const { groups } = await app.use(reports)._dataReportRun({ entityType, fields: [field], groupBy: field });
  expect(groups).toEqual([
    { key: 'Ana', count: 2 },
    { key: 'Ben', count: 2 },
  ]);
  const file = await app.request(reportCsv.path, { method: 'POST', body: JSON.stringify({ entityType, fields: [field] }) });
  expect(await file.text()).toContain('"Ana, Ben"');
});

test('accounts stand by their size in reports and cards, however roughly it is known', async () => {
  const app = await startApp();
  for (const [at, companyEmployees] of ['51-200', '1,200', '11-50', '201-500'].entries())
    await app.store.put('company', { id: `c${at}`, companyEmployees });
  const [type, field, dir] = ['company', 'companyEmployees', 'desc'] as const;
  const spec = readSpec({ entity: type, fields: [field], sort: { field, dir } });
  const [data, described, card] = [
    await app.use(reports)._dataReportRun({ entityType: type, fields: [field], sortBy: field, sortDir: dir }),
    await app.api(runReport, { spec }),
    await app.api(queryRecords, { type, fields: [field], sort: { field, dir } }),
  ];
  const rows = ['c1', 'c3', 'c0', 'c2'].map((id) => ({ id }));
  expect([data.records, described, card]).toMatchObject([rows, { rows }, { rows }]);
});

test('a report says where outreach to people stands as their list does', async () => {
  const app = await startApp();
  await app.store.put('sequence', { id: 's1', name: 'Spring' });
  for (const person of [{ id: 'p1', currentSequence: 's1' }, { id: 'p2' }, { id: 'p3', status: 'replied' }])
    await app.store.put('contact', person);
  const { groups } = await app.use(reports)._dataReportRun({ entityType: 'contact', fields: ['status'], groupBy: 'status' });
  expect(groups.map(({ key }) => key).toSorted()).toEqual(['Active: Spring', 'Not enrolled', 'replied']);
});

test('a deal that closed before the day it was forecast for is reported, listed and summed by the day on which it closed', async () => {
  const app = await startApp();
  const day = (count: number): string => localDay(new Date(inDays(count, app.now())));
  await app.store.put('opportunity', { id: 'd1', name: 'Ice house', stage: 'Proposal', amount: 600, closeDate: day(40) });
  await app.store.patch('opportunity', 'd1', { stage: 'Closed Won' });
  const { records } = await app
    .use(reports)
    ._dataReportRun({ entityType: 'opportunity', fields: ['closeDate'], dateField: 'closeDate', days: 7 });
  expect(records).toEqual([{ id: 'd1', closeDate: day(0) }]);
  const filters = [{ field: 'closeDate', op: 'lte', value: day(0) }];
  expect(await app.api(queryRecords, { type: 'opportunity', filters, fields: ['closeDate'] })).toMatchObject({
    rows: [{ closeDate: day(0) }],
  });
  const byToday = { filters: { closeDate: { op: 'lte', val: day(0) } } } as const;
  expect(await app.use(rows).select('opportunity', byToday)).toEqual(['d1']);
});

test('who comes on file after a first exchange was written to, and answered, all the same', async () => {
  const app = await startApp();
  const date = new Date(app.now()).toISOString();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', accountTeam: [{ name: 'Ana' }] as never });
  await app.store.put('email', { id: 'm1', dir: 'out', to: 'Zoë Rue <zoe@gmail.com>, x@y.example', addr: 'x@y.example', date });
  await app.store.put('email', { id: 'm2', dir: 'in', from: 'Zoë Rue <Zoe@gmail.com>', to: 'ann@own.example', date });
  await app.store.put('contact', { id: 'p1', firstName: 'Zoë', email: 'rue@harlow.example', altEmail: 'zoe@gmail.com', companyId: 'c1' });
  const fields = ['emailsSent', 'repliesReceived'];
  for (const entityType of ['contact', 'company'])
    expect((await app.use(reports)._dataReportRun({ entityType, fields })).records).toMatchObject([{ emailsSent: 1, repliesReceived: 1 }]);
  expect(await app.api(memberMail, { member: 'Ana' })).toMatchObject({ totals: { sent: 1, received: 1 } });
});

test('an account counts its mails, calls, opens and clicks once, and has the manager whom most of its people name', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'https://harlow.example' });
  for (const [id, nam] of [
    ['p1', 'Ana'],
    ['p2', 'Ben '],
    ['p3', 'Ben'],
  ])
    await app.store.put('contact', { id: id!, nam: nam!, companyId: 'c1', email: `${id}@harlow.example` });
  const sentAt = new Date(app.now()).toISOString();
  await app.store.put('email_send', { id: 's1', status: 'sent', companyId: 'c1', contactId: 'p1', to: 'p1@harlow.example', sentAt });
  await app.store.put('email_send', { id: 's2', status: 'sent', to: 'Info <info@harlow.example>, x@other.example', sentAt: '2020-01-01' });
  await app.store.put('email_send', { id: 's3', status: 'draft', companyId: 'c1', sentAt });
  await app.store.put('email', { id: 'm1', dir: 'in', from: 'p1@harlow.example', contactId: 'p1', date: sentAt });
  await app.store.put('email', { id: 'm2', dir: 'in', from: 'p1@harlow.example', contactId: 'p1', date: sentAt, subject: 'Out of office' });
  await app.store.put('activity', { id: 'a1', contactId: 'p2', meetingStart: sentAt });
  await app.store.put('activity', { id: 'a2', companyId: 'c1', activityType: 'internal_meeting', meetingStart: sentAt });
  const tracked = { toKey: 'p1@harlow.example', contactId: 'p1', sentAt: '2026-01-01T10:00:00Z', openCount: 1 };
  await app.store.put(tableName('email_track'), { id: 't1', ...tracked, lastOpenAt: '2026-01-01T10:00:02Z', clickCount: 1 });
  await app.store.put(tableName('email_track'), { id: 't2', ...tracked, lastOpenAt: '2026-01-02T10:00:00Z' });

  const fields = ['contactsCount', 'nam', 'emailsSent', 'repliesReceived', 'callsBooked', 'emailOpens', 'emailClicks'];
  const run = app.use(reports)._dataReportRun;
  const { records } = await run({ entityType: 'company', fields });
  expect(records).toEqual([
    { id: 'c1', contactsCount: 3, nam: 'Ben', emailsSent: 2, repliesReceived: 1, callsBooked: 1, emailOpens: 1, emailClicks: 1 },
  ]);
  expect((await run({ entityType: 'company', fields: ['emailsSent'], days: 30 })).records).toEqual([{ id: 'c1', emailsSent: 1 }]);
  expect((await run({ entityType: 'contact', fields: ['emailsSent', 'company.emailsSent'], sortBy: 'email' })).records[0]).toEqual({
    id: 'p1',
    emailsSent: 1,
    'company.emailsSent': 2,
  });
  const weekAgo = new Date(app.now());
  weekAgo.setDate(weekAgo.getDate() - 7);
  await app.store.put('email_send', { id: 's4', status: 'sent', companyId: 'c1', sentAt: weekAgo.toISOString() });
  const inLast = async (days: number): Promise<unknown> =>
    (await run({ entityType: 'company', fields: ['emailsSent'], days })).records[0]?.['emailsSent'];
  expect([await inLast(7), await inLast(8)]).toEqual([1, 2]);
  expect(_resolveNam(' Own ', ['Ana'])).toBe('Own');
  expect(_otherDomain({ direction: 'INBOUND', from: '"Okafor, Mara" <mara@Firm.example>', to: 'me@own.example' })).toBe('firm.example');
});
