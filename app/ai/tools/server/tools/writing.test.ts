import { afterEach, beforeEach, expect, test } from 'vitest';
import { withCallerMark } from '#core/server/caller-mark.ts';
import { tableName } from '#core/shared/records.ts';
import { outsideMark } from '#ai/mcp/shared/allow.ts';
import { _oppStageOf } from '#book/deals/shared/stages.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { confirmRecord } from '#book/records/shared/review-routes.ts';
import { saveRule, type UnsavedRule } from '#outreach/automations/shared/routes.ts';
import type { PendingCreate, ToolInput } from '../../shared/tool.ts';
import { startToolApp, type ToolApp } from '../testing.ts';
import { _oppDate, readDealFields } from './deal-update.ts';

let app: ToolApp;
let enriched: unknown[];
beforeEach(async () => {
  enriched = [];
  app = await startToolApp({
    'POST /api/apollo/company-enrich': ({ companyId }) => (
      enriched.push(companyId),
      { ok: true, matched: true, filled: { companyCity: 'Leeds' } }
    ),
  });
  await app.store.put('company', { id: 'har', companyName: 'Harlow & Sons' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.test', companyId: 'har' });
  await app.store.put('opportunity', { id: 'deal', name: 'Loggers', company: 'Harlow & Sons', companyId: 'har', stage: 'Qualified' });
});
afterEach(() => app.close());
const update = (entity_type: string, entity_id: string, fields: ToolInput): Promise<string> =>
  app.read('update_record', { entity_type, entity_id, fields });

test('a new record waits for its review, under its account and with what it may repeat', async () => {
  const rule = {
    name: 'Greet',
    trigger: { type: 'record.created', entity: 'contact' },
    actions: [{ type: 'task', subject: 'Greet {name}' }],
  };
  expect(await app.api(saveRule, { op: 'save', rule: rule as UnsavedRule })).toMatchObject({ ok: true });
  const greeted = (): (string | undefined)[] => app.store.getAll('activity').map(({ subject }) => subject);
  const fields = { 'First Name': 'Dana', last_name: 'Roe', title: 'Buyer', company: 'harlow', id: 'ann', _pendingConfirm: false };
  const [staged] = (await app.call('create_record', { entityType: 'contact', fields })).actions as PendingCreate[];
  expect(staged).toMatchObject({ type: 'pending_create', label: 'Dana Roe', duplicates: [] });
  expect(app.store.get('contact', staged!.entityId)).toMatchObject({
    jobTitle: 'Buyer',
    companyId: 'har',
    company: 'Harlow & Sons',
    _pendingConfirm: true,
  });
  // Nothing acts on it before the user's yes.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(greeted()).toEqual([]);
  expect(
    await app.api(confirmRecord, { entityType: 'contact', entityId: staged!.entityId, record: staged!.record, edits: {} }),
  ).toMatchObject({ ok: true });
  await expect.poll(greeted).toEqual(['Greet Dana Roe']);

  const again = await app.call('create_record', { entityType: 'contact', fields: { name: 'Ann Lee', email: 'ann@harlow.test' } });
  expect(again.actions).toMatchObject([{ record: { firstName: 'Ann', lastName: 'Lee' }, duplicates: [{ id: 'ann' }] }]);
  const account = await app.call('create_record', {
    entityType: 'company',
    fields: { name: 'Quill', State: 'OR', relationship: 'customer' },
  });
  expect(account.actions).toMatchObject([{ record: { companyName: 'Quill', companyState: 'Oregon', customerOverride: 'on' } }]);

  await app.store.put('partner', { id: 'part', name: 'Corvane' });
  for (const where of [{ company: 'corvane' }, { companyId: 'part' }]) {
    const theirs = await app.call('create_record', { entityType: 'contact', fields: { name: 'Pia Lund', ...where } });
    expect(theirs.actions).toMatchObject([{ record: { partnerId: 'part', partnerName: 'Corvane' } }]);
  }

  // An outside assistant has no review card.
  const outside = await withCallerMark(outsideMark, () =>
    app.call('create_record', { entityType: 'company', fields: { name: 'Fenwick' } }),
  );
  expect(outside).toMatchObject({ result: expect.stringContaining('✓ Added the company Fenwick'), actions: [] });
  const [added] = await app.store.find('company', { companyName: 'Fenwick' });
  expect(added).not.toHaveProperty('_pendingConfirm');
});

test.each([
  ['automation', { name: 'Mail everybody' }],
  ['opportunity', { name: 'X', amount: 'plenty' }],
  ['contact', { phone: '1' }],
])('no %s is staged from %j', async (entityType, fields) => {
  expect(await app.call('create_record', { entityType, fields })).toMatchObject({ failed: true, actions: [] });
});

test('an update says what changed and what did not', async () => {
  expect(await update('contact', 'ann', { 'Job Title': 'Owner', mobile: '555', CONTACTID: 'x' })).toBe(
    '✓ Updated Ann Lee: jobTitle: (empty) → Owner; mobile: (empty) → 555. Not changed: CONTACTID (protected)',
  );
  expect(await update('company', 'har', { 'account type': 'customer' })).toContain('is now a CUSTOMER');
  expect(await update('company', 'har', { isCustomer: 'maybe' })).toMatch(/^Nothing to change/);
  expect(app.store.get('company', 'har')?.customerOverride).toBe('on');
  await app.store.put('partner', { id: 'part', name: 'Corvane' });
  expect(await update('partner', 'part', { accountType: 'customer' })).toMatch(/^Nothing to change on Corvane/);
});

test('a field is found however its words are parted, and a deal is won by its status too', async () => {
  await app.saveConfig({ userName: 'Sam Own' });
  await update('company', 'har', { 'account owner': 'Ann Lee' });
  expect(app.store.get('company', 'har')).toMatchObject({ accountOwner: 'Ann Lee' });
  await update('company', 'har', { owner: 'me' });
  expect(app.store.get('company', 'har')).toMatchObject({ accountOwner: 'Sam Own' });
  await update('company', 'har', { 'company number': '04812345', 'industry code': '2651', 'phone number': '+1 503 555 0148' });
  expect(app.store.get('company', 'har')).toMatchObject({ companyName: 'Harlow & Sons', companyPhone: expect.stringContaining('0148') });
  expect(app.store.get('company', 'har')?.companyIndustry).not.toBe('2651');
  expect(await update('opportunity', 'deal', { status: 'won' })).toContain('stage: Qualified → Closed Won');
  expect(await update('opportunity', 'deal', { status: 'On hold' })).toContain('status: (empty) → On hold');
  expect(await update('opportunity', 'deal', { status: 'open' })).toMatch(/^Nothing to change/);
});

test('a person moves to another account by its id, and a deal’s contact goes by name', async () => {
  await app.store.put('company', { id: 'acme-001', companyName: 'Acme' });
  await update('contact', 'ann', { companyId: 'acme-001' });
  expect(app.store.get('contact', 'ann')).toMatchObject({ companyId: 'acme-001', company: 'Acme' });
  // Who worked for a partner leaves it, also for one of two companies that are called alike.
  await app.store.put('partner', { id: 'kaya', name: 'Kaya Freight' });
  for (const id of ['peak-1', 'peak-2']) await app.store.put('company', { id, companyName: 'Peak' });
  await app.store.put('contact', { id: 'bea', firstName: 'Bea', company: 'Kaya Freight', partnerId: 'kaya', partnerName: 'Kaya Freight' });
  await update('contact', 'bea', { companyId: 'peak-2' });
  expect(app.store.get('contact', 'bea')).toMatchObject({ companyId: 'peak-2', company: 'Peak' });
  expect(app.store.get('contact', 'bea')?.partnerId).toBeUndefined();
  expect(await update('contact', 'ann', { companyId: 'Harlow', 'phone number': '555' })).toMatch(
    /phone: .* → 555\. Not changed: companyId "Harlow"/,
  );
  expect(await update('opportunity', 'deal', { contact: 'Ann' })).toMatch(/^Nothing to change .* contact "Ann"/);
  await update('opportunity', 'deal', { companyId: 'acme-001', contact: 'Ann' });
  expect(app.store.get('opportunity', 'deal')).toMatchObject({
    companyId: 'acme-001',
    company: 'Acme',
    contactId: 'ann',
    contactName: 'Ann Lee',
  });
  const fields = { name: 'Racks', company: 'Acme', contact: 'Ann Lee' };
  await app.call('create_record', { entityType: 'opportunity', fields });
  expect(app.store.getAll('opportunity').find(({ name }) => name === 'Racks')).toMatchObject({ contactId: 'ann' });
});

test('a person and a deal move to the account that is named, and stay where they are for a name that nobody has', async () => {
  await app.store.put('company', { id: 'fjord', companyName: 'Fjordline Seafood' });
  await app.store.put('contact', { id: 'cy', firstName: 'Cy', company: 'Harlow & Sons', companyId: 'har' });
  await app.store.put('opportunity', { id: 'ice', name: 'Ice', company: 'Harlow & Sons', companyId: 'har' });
  const home = (type: 'contact' | 'opportunity', id: string): unknown[] => {
    const { company, companyId } = app.store.get(type, id) ?? {};
    return [company, companyId];
  };
  expect(await update('contact', 'cy', { company: 'Nowhere Ltd' })).toMatch(/^Nothing to change .*create it first/);
  expect(await update('opportunity', 'ice', { company: 'Nowhere Ltd' })).toMatch(/^Nothing to change .*create it first/);
  expect([home('contact', 'cy'), home('opportunity', 'ice')]).toEqual(Array(2).fill(['Harlow & Sons', 'har']));
  await update('contact', 'cy', { employer: 'Fjordline' });
  await update('opportunity', 'ice', { 'account name': 'Fjordline' });
  expect([home('contact', 'cy'), home('opportunity', 'ice')]).toEqual(Array(2).fill(['Fjordline Seafood', 'fjord']));
  const { result } = await app.call('create_record', { entityType: 'opportunity', fields: { name: 'Vats', contact: 'Cy' } });
  expect(result).toContain('Vats at Fjordline Seafood');
});

test('a task and a meeting get another time in the words for it, and a meeting stays as long as it was', async () => {
  const meeting = { meetingStart: new Date(2027, 0, 4, 14).toISOString(), meetingEnd: new Date(2027, 0, 4, 15).toISOString() };
  await app.store.put('activity', { id: 'act', activityType: 'meeting', subject: 'Visit', dueDate: '2027-01-04', ...meeting });
  const stands = (): unknown => app.store.get('activity', 'act');
  await update('meeting', 'act', { title: 'Tour', start: '2027-01-05 16:00' });
  const moved = { meetingStart: new Date(2027, 0, 5, 16).toISOString(), meetingEnd: new Date(2027, 0, 5, 17).toISOString() };
  expect(stands()).toMatchObject({ subject: 'Tour', dueDate: '2027-01-05', ...moved });
  await update('activity', 'act', { 'due date': 'Jan 8, 2027' });
  expect(stands()).toMatchObject({ dueDate: '2027-01-08', meetingStart: new Date(2027, 0, 8, 16).toISOString() });
  expect(await update('task', 'act', { deadline: 'some day' })).toMatch(/^Nothing to change/);
  await update('task', 'act', { deadline: 'tomorrow' });
  expect(stands()).toMatchObject({ dueDate: localDay(new Date(inDays(1))) });
});

test('a field of a type that only its records tell is found by its words', async () => {
  await app.use(customTypes).change((types) => types.set('contract', { type: 'contract', label: 'Contracts' }));
  await app.store.put(tableName('contract'), { id: 'old', name: 'Old', startDate: '2026-01-01' });
  await app.call('create_record', { entityType: 'contract', fields: { name: 'New', 'start date': '1 Feb 2027' } });
  expect(app.store.getAll(tableName('contract')).find(({ name }) => name === 'New')).toMatchObject({ startDate: '2027-02-01' });
});

test('the days of the very first contract are read as days, by the words for its fields', async () => {
  await app.call('create_record', {
    entityType: 'contract',
    fields: { name: 'Cold rooms', 'end date': '31.12.2027', 'Renewal date': '1 Oct 2027' },
  });
  expect(app.store.getAll(tableName('contract'))).toMatchObject([{ endDate: '2027-12-31', renewalDate: '2027-10-01' }]);
});

test('a task without a year is due on the day that comes', async () => {
  const [month, day] = new Date(Date.now() - 86_400_000).toLocaleDateString('en-US', { month: 'short', day: 'numeric' }).split(' ');
  await app.read('create_task', { subject: 'Call', due_date: `${month} ${day}` });
  expect(app.store.getAll('activity')[0]?.dueDate).toMatch(new RegExp(`^${new Date(Date.now() - 86_400_000).getFullYear() + 1}-`));
});

test('a task lies ahead; what was approved late keeps the day that was meant', async () => {
  const dayOf = (days: number): string => localDay(new Date(inDays(days)));
  expect(await app.read('create_task', { subject: 'Call with Ann', due_date: dayOf(-1) })).toMatch(/^No task was added: .* is past/);
  const heldAt = new Date(Date.now() - 3 * 86_400_000).toISOString();
  await app.call('create_task', { subject: 'Call', due_date: dayOf(-2) }, 'contact', 'ann', heldAt);
  await app.read('create_task', { subject: 'Deck', due_date: 'N/A' });
  expect(app.store.getAll('activity').map(({ subject, dueDate }) => [subject, dueDate])).toEqual([
    ['Call', dayOf(-2)],
    ['Deck', ''],
  ]);
});

test('what a model did not find replaces nothing, and a link is stored as its address', async () => {
  await update('contact', 'ann', { phone: '415-555-0134' });
  expect(await update('contact', 'ann', { phone: 'N/A', mobile: { work: '1' }, email: '[Ann](mailto:ann.lee@harlow.test)' })).toMatch(
    /ann\.lee@harlow\.test\. Not changed: phone "N\/A" \(says nothing.*; mobile \(give/,
  );
  expect(app.store.get('contact', 'ann')).toMatchObject({ phone: '(415) 555-0134', email: 'ann.lee@harlow.test' });
  const fields = { name: 'Dana Roe', email: 'not found', phone: 'unknown' };
  const { actions } = await app.call('create_record', { entityType: 'contact', fields });
  expect(actions).toMatchObject([{ record: expect.not.objectContaining({ email: expect.anything(), phone: expect.anything() }) }]);
});

test('a person is made no customer, for nobody would see it', async () => {
  expect(await update('contact', 'ann', { isCustomer: true })).toContain('set accountType on that, har');
  expect(app.store.get('contact', 'ann')).not.toHaveProperty('isCustomer');
});

test('an event that the AI adds is one of the Events page, and a new street tells the one before', async () => {
  const added = await app.call('create_record', { entityType: 'event', fields: { name: 'Open house', date: '2027-03-04' } });
  expect(added).toMatchObject({
    result: expect.stringContaining('Staged the event Open house'),
    actions: [{ entityType: 'marketing_event' }],
  });
  await app.store.patch('company', 'har', { companyAddress: '1 Elm St' });
  expect(await update('company', 'har', { address: '9 Bay Rd' })).toBe('✓ Updated Harlow & Sons: companyAddress: 1 Elm St → 9 Bay Rd');
});

test('nobody is said to be on a list by a field of it', async () => {
  await app.store.put('list', { id: 'fair', name: 'Fair' });
  expect(await update('list', 'fair', { members: ['ann'], description: 'Oslo' })).toMatch(
    /description: \(empty\) → Oslo\. Not changed: members \(who is on a list is put there by link_records/,
  );
  expect(app.store.get('list', 'fair')).not.toHaveProperty('members');
});

test('a deal takes what can be read of its fields', async () => {
  expect(
    await update('opportunity', 'deal', { Stage: 'neg', 'Deal value': '$1.5k', probability: '150%', closeDate: 'soon', id: 'x' }),
  ).toBe(
    '✓ Updated Loggers (Harlow & Sons): stage: Qualified → Negotiation; amount: (empty) → 1500; probability: (empty) → 100. Not changed: closeDate "soon"; id (protected)',
  );
  expect(await update('opportunity', 'deal', { stage: 'closed' })).toMatch(
    /^Nothing to change on Loggers -- could not use: stage "closed" \(one of: Prospecting, /,
  );
  expect(await update('opportunity', 'deal', { amount: '12.500 €' })).toContain('amount: 1500 → 12500');
  await update('opportunity', 'deal', { reason: 'Price', stage: 'dead' });
  expect(app.store.get('opportunity', 'deal')).toMatchObject({ stage: 'Closed Lost', lostReason: 'Price' });
  expect(await update('opportunity', 'deal', { stage: 'won' })).toMatch(/^Could not update Loggers: /);
  expect(await update('opportunity', 'gone', { stage: 'won' })).toMatch(/^Opportunity not found: gone/);
  expect(['', 'Stage 9', 'closed-won!', 'pro', 'c', 'cust'].map(_oppStageOf)).toEqual([
    '',
    '',
    'Closed Won',
    'Prospecting',
    '',
    'Customer Commit',
  ]);
  expect(['Oct 15', '10/15', '2027-03-04T10:00', '2027-13-01', ''].map((text) => _oppDate(text, new Date(2026, 0, 1)))).toEqual([
    '2026-10-15',
    '2026-10-15',
    '2027-03-04',
    null,
    '',
  ]);
  const inDecember = ['Jan 15', 'Dec 3', '2026-01-15', '3/4/26'].map((closeDate) =>
    readDealFields({ closeDate }, '', new Date(2026, 11, 29)),
  );
  expect(inDecember.map(({ updates }) => updates['closeDate'])).toEqual(['2027-01-15', '2026-12-03', '2026-01-15', '2026-03-04']);
  const inJanuary = ['Closed Won', 'Proposal'].map((stage) => readDealFields({ closeDate: 'Dec 30', stage }, '', new Date(2027, 0, 2)));
  expect(inJanuary.map(({ updates }) => updates['closeDate'])).toEqual(['2026-12-30', '2027-12-30']);
  const shares = [0.6, '0.25', '60 percent', 5].map(
    (probability) => readDealFields({ probability }, '', new Date()).updates['probability'],
  );
  expect(shares).toEqual([60, 25, 60, 5]);
});

test('whoever buys what a deal that is won here names is a customer', async () => {
  await app.store.put('product', { id: 'logger', name: 'Logger' });
  await app.store.put('opportunity', { id: 'won', name: 'More loggers', stage: 'Negotiation', companyId: 'har', product: 'Logger' });
  await update('opportunity', 'won', { stage: 'won' });
  expect(app.store.get('company', 'har')?.ownedProducts).toMatchObject([{ productId: 'logger', oppName: 'More loggers' }]);
});

test('a deal’s own columns are found however they are spelled, and hold what they are made for', async () => {
  await app.use(columns).saveCustomColumnRegistry({ fieldDefs: { 'opportunity:Renewal Date': { dataType: 'date' } } as never });
  expect(await update('opportunity', 'deal', { 'renewal date': 'soon' })).toMatch(/^Nothing to change on Loggers/);
  await update('opportunity', 'deal', { 'renewal date': '31 Jan 2027', 'account manager': 'Kim' });
  expect(app.store.get('opportunity', 'deal')).toMatchObject({ 'Renewal Date': '2027-01-31', owner: 'Kim' });
});

test('what names no record is about that of the conversation, but a deletion never is', async () => {
  await app.call('update_deal_summary', { risks: 'Price' }, 'company', 'har');
  expect((await app.call('update_deal_summary', { budget: 'likely', need: 'huge' }, 'company', 'har')).result).toContain(
    'Not changed: need "huge" (one of: Urgent',
  );
  expect(app.store.get('opportunity', 'deal')?.dealSummary).toEqual({ risks: 'Price', budget: 'Likely' });
  await app.call('add_note', { text: '**Called**' }, 'contact', 'ann');
  expect(app.store.getAll('note')).toMatchObject([{ text: 'Called' }]);
  await app.call('create_task', { subject: 'Call', due_date: '2030-01-02' }, 'contact', 'ann');
  await app.call('log_email_send', { subject: 'Hello', sent_on: '2026-01-05' }, 'contact', 'ann');
  expect(localDay(new Date(app.store.getAll('email_send')[0]!.sentAt!))).toBe('2026-01-05');
  for (const table of ['note', 'activity', 'email_send'] as const)
    expect(await app.store.find(table, { companyId: 'har' })).toHaveLength(1);
  expect(await app.call('delete_record', {}, 'contact', 'ann')).toMatchObject({ failed: true });
  const several = { entity_type: 'contact', entity_id: ['bo', 'cy'], fields: { jobTitle: 'Buyer' } };
  expect(await app.call('update_record', several, 'contact', 'ann')).toMatchObject({ failed: true });
  expect(app.store.get('contact', 'ann')?.jobTitle).toBeUndefined();
  await app.call('unlink_records', { from_id: 'ann', to_id: 'har' });
  expect(app.store.get('contact', 'ann')?.companyId).toBeUndefined();
  await app.call('delete_record', { entity_type: 'contact', entity_id: 'ann' });
  expect(app.store.get('contact', 'ann')).toBeNull();
});

test('reading a record takes away mis-named keys, and no field that is somebody’s own', async () => {
  const contact = tableName('contact');
  await app.use(columns).saveCustomColumnRegistry({ customColumns: ['Owner'] });
  await app.store.patch(contact, 'ann', { FirstName: 'Anne', 'Account Manager': 'Bo', mobile: '555', phone: '1', Owner: 'Cy' });
  await app.store.patch('opportunity', 'deal', { owner: 'Cy' });
  expect(await app.read('get_record_context', { entity_type: 'contact', entity_id: 'ann' })).toContain('Account manager: Bo');
  await app.read('get_record_context', { entity_id: 'deal' });
  const record = app.store.get(contact, 'ann');
  expect(record).toMatchObject({ firstName: 'Ann', nam: 'Bo', mobile: '555', Owner: 'Cy' });
  expect([record?.['FirstName'], record?.['Account Manager'], app.store.get('opportunity', 'deal')?.owner]).toEqual([
    undefined,
    undefined,
    'Cy',
  ]);
});

test('a person is put on no account by a guess', async () => {
  const add = async (company: string, more = {}): Promise<unknown> => {
    const { result, actions } = await app.call('create_record', { entityType: 'contact', fields: { name: 'Eve Moss', company, ...more } });
    return (actions[0] as PendingCreate | undefined)?.record ?? result;
  };
  await app.store.put('company', { id: 'one', companyName: 'Apex' });
  await app.store.put('company', { id: 'two', companyName: 'Apex, Inc.' });
  expect(await add('Apex')).toMatch(
    /^Nothing was staged\. 2 companies could be meant by “Apex”: Apex \(id: one\), Apex, Inc\. \(id: two\)/,
  );
  expect(await add('Apex', { companyId: 'two' })).toMatchObject({ companyId: 'two' });
  for (const companyName of ['Orlick Foods', 'Orlick Logistics']) await app.store.put('company', { id: companyName, companyName });
  expect(await add('Orlick')).toMatch(/^Nothing was staged\. 2 companies could be meant by “Orlick”/);
  const unplaced = (await add('Harl')) as { companyId?: string };
  expect(unplaced).toMatchObject({ company: 'Harl' });
  expect(unplaced.companyId).toBeFalsy();
});

test('an outside assistant, whom no review card follows, adds nobody twice but on the user’s word', async () => {
  const fields = { name: 'Ann Lee', email: 'ann@harlow.test' };
  const add = (more = {}) => withCallerMark(outsideMark, () => app.read('create_record', { entityType: 'contact', fields, ...more }));
  expect(await add()).toMatch(/^Nothing was added: Ann Lee may be on file already: Ann Lee \(id: ann\)/);
  expect(await add({ anyway: true })).toMatch(/^✓ Added the contact Ann Lee/);
});

test('many people are added in one call, each once; enrichment needs its provider', async () => {
  const people = [
    { name: 'Bo Van Dyke' },
    { name: 'Bo Van Dyke' },
    { name: 'A. Lee', email: 'ANN@harlow.test' },
    { name: 'Cy', email: 'cy@' },
  ];
  expect(await app.read('prospect_add_people', { company: 'Harlow', people })).toBe(
    '✓ Added 1 of 4 people: Bo Van Dyke. 2 on file already: Bo Van Dyke, A. Lee. 1 not added: Cy (cy@ is no address).',
  );
  expect(await app.store.find('contact', { companyId: 'har' })).toHaveLength(2);
  const written = [
    'Dee Fox (CFO) dee@harlow.test',
    { full_name: 'Hal Soe', organization: 'Harlow', role: 'CEO', email: 'N/A' },
    { name: 'N/A' },
    'Oster, Jan <jan@harlow.test>',
  ];
  expect(await app.read('prospect_add_people', { people: written })).toMatch(
    /^✓ Added 3 of 4 people: Dee Fox, Hal Soe, Oster, Jan\. 1 not added/,
  );
  const added = app.store.getAll('contact').filter(({ jobTitle }) => jobTitle);
  expect(added).toMatchObject([
    { lastName: 'Fox', email: 'dee@harlow.test', jobTitle: 'CFO' },
    { lastName: 'Soe', companyId: 'har', jobTitle: 'CEO' },
  ]);
  expect(app.store.getAll('contact').at(-1)).toMatchObject({ firstName: 'Jan', lastName: 'Oster' });
  await app.store.put('partner', { id: 'part', name: 'Corvane' });
  expect(await app.read('prospect_add_people', { company: 'Corvane', people: [{ name: 'Di Marsh' }] })).toBe(
    '✓ Added 1 of 1 person: Di Marsh.',
  );
  expect(await app.read('prospect_enrich_many', { companies: ['har'] })).toMatch(/^No enrichment provider is connected/);
  await app.saveConfig({ apolloApiKey: 'key' });
  expect(await app.read('prospect_enrich_many', { companies: ['harlow', 'Nobody, Inc.'] })).toBe(
    '✓ Filled in 1 of 2 companies: Harlow & Sons. Not on file: Nobody, Inc..',
  );
  expect(enriched).toEqual(['har']);
});
