import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { companyCore } from '#book/companies/shared/company-core.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { importDefinition } from '#book/imports/shared/import-definition.ts';
import { updateActivity } from '#day/calendar/shared/activity-routes.ts';
import { features } from '#features.server.ts';
import { columnConfig } from '../shared/column-routes.ts';
import { gridRows } from '../shared/grid-rows.ts';
import { pruneLinks, recordDeals, recordLinks } from '../shared/link-routes.ts';
import { bulkUpdate } from '../shared/bulk-routes.ts';
import {
  deleteRecord,
  linkRecords,
  noteList,
  oneRecord,
  recordByQuery,
  recordList,
  removeRecord,
  saveField,
  saveFieldValue,
  saveRecord,
  type Saved,
} from '../shared/record-routes.ts';
import { confirmRecord, preCheck, rejectRecord } from '../shared/review-routes.ts';
import { saveType } from '../shared/type-routes.ts';
import { customTypes } from './door.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}
const boat = tableName('boat');

test('a record of any type is made, changed field by field, and read alone or with its kind', async () => {
  const app = await startApp();
  const { id } = (await app.api(saveRecord, { type: boat, record: { name: 'Marsvik II', crew: ['Ana', 'Ben'] } })) as Saved;
  await app.api(saveRecord, { type: boat, record: { id, crew: ['Cem'] } });
  const stored = { ok: true, record: { id, name: 'Marsvik II', crew: ['Cem'] } };
  expect(await app.api(oneRecord, { type: boat, id })).toMatchObject(stored);
  expect(await app.api(recordByQuery, { type: boat, id })).toMatchObject(stored);
  expect(await app.api(recordList, { type: boat })).toMatchObject({ ok: true, records: [{ id }] });
  expect(await app.api(recordList, { type: tableName('quay') })).toEqual({ ok: true, records: [] });

  expect(await app.api(oneRecord, { type: boat, id: 'none' })).toMatchObject({ ok: false });
  expect((await app.request('/api/entity/Boat;drop')).status).toBe(400);
  expect(await app.api(removeRecord, { type: boat, action: 'delete', id })).toEqual({ ok: true });
  for (const again of [
    await app.api(removeRecord, { type: boat, action: 'delete', id }),
    await app.api(deleteRecord, { entityType: boat, entityId: id }),
  ]) {
    expect(again).toMatchObject({ ok: false, error: expect.stringContaining('not found') });
  }
});

test('a record has its name where all look for it, also where its type writes the field with a capital', async () => {
  const app = await startApp();
  await app.api(saveType, { type: 'boat', label: 'Boats', fields: ['Name', 'Berth'] });
  const { id, record } = (await app.api(saveRecord, { type: boat, record: { Name: 'Alma', Berth: 'A 4' } })) as Saved;
  expect(record).toMatchObject({ name: 'Alma', Berth: 'A 4' });
  const place = { entityType: boat, entityId: id };
  expect(await app.api(saveFieldValue, { ...place, key: 'Name', value: 'Alma II' })).toEqual({ ok: true, value: 'Alma II' });
  expect(await app.api(saveField, { ...place, field: 'Name', value: '' })).toMatchObject({ ok: false });
  await app.api(saveRecord, { type: boat, record: { id, Name: 'Alma III' } });
  const stored = app.store.get(boat, id);
  expect([stored, 'Name' in stored!]).toMatchObject([{ name: 'Alma III' }, false]);
  expect(await app.api(gridRows, { type: boat, fields: '["Name"]' })).toMatchObject({ rows: [[id, 'Alma III']] });
  expect(await app.api(columnConfig, { type: boat })).toMatchObject({
    availableFields: ['Name', 'Berth', 'createdAt', 'updatedAt'],
  });
  const { matchKey, fields } = importDefinition('boat', app.use(customTypes).all().get('boat'));
  expect([matchKey, fields]).toEqual(['name', ['name', 'Berth']]);
});

test('thirty changes of different fields at once, through three routes, all stand', async () => {
  const app = await startApp();
  await app.store.put(boat, { id: 'b1' });
  const fields = Array.from({ length: 30 }, (_, at) => `field${at}`);
  const place = { entityType: boat, entityId: 'b1' };
  const answers = await Promise.all(
    fields.map((field, at) => {
      if (at % 3 === 0) return app.api(saveField, { ...place, field, value: field });
      return at % 3 === 1
        ? app.api(saveFieldValue, { ...place, key: field, value: field })
        : app.api(saveRecord, { type: boat, record: { id: 'b1', [field]: field } });
    }),
  );
  expect(answers.every(({ ok }) => ok)).toBe(true);
  expect(app.store.get(boat, 'b1')).toMatchObject(Object.fromEntries(fields.map((field) => [field, field])));
});

test('a typed text never takes the place of what it can not say', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', accountTeam: [{ name: 'Ana', email: 'ana@x.example' }], tech_stack: ['sql', 'go'] });
  const type = (field: string, value: string): Promise<object> =>
    app.api(saveField, { entityType: 'company', entityId: 'c1', field, value });
  expect(await type('accountTeam', 'Ben')).toMatchObject({ ok: false });
  expect(await type('emailsSent', '7')).toMatchObject({ ok: false });
  expect(await type('id', 'c2')).toMatchObject({ ok: false });
  expect(await type('ID', ' 4711\t')).toEqual({ ok: true, value: '4711' });
  expect(await type('createdAt', '1/2/2020')).toMatchObject({ ok: false });
  expect(await type('tech_stack', 'sql, rust,')).toMatchObject({ ok: true });
  expect(await type('companyRevenue', '$1.5m')).toEqual({ ok: true, value: 1_500_000 });
  expect(await type('renewalDate', '3/4/2027')).toEqual({ ok: true, value: '2027-03-04' });
  expect(app.store.get('company', 'c1')).toMatchObject({ accountTeam: [{ name: 'Ana' }], tech_stack: ['sql', 'rust'] });
});

test('a contract ends no earlier than it starts', async () => {
  const app = await startApp();
  const contract = tableName('contract');
  const save = (record: object): Promise<object> => app.api(saveRecord, { type: contract, record });
  const refused = { ok: false, error: 'End date: Mar 4, 2020 is before it starts, on Jan 5, 2021.' };
  expect(await save({ name: 'Service', startDate: '1/5/2021', endDate: '3/4/2020' })).toMatchObject(refused);
  const { id } = (await save({ name: 'Service', startDate: '2021-01-05', endDate: '2021-12-31' })) as Saved;
  for (const route of [
    () => save({ id, endDate: '2020-03-04' }),
    () => app.api(saveField, { entityType: contract, entityId: id, field: 'endDate', value: '3/4/2020' }),
    () => app.api(saveFieldValue, { entityType: contract, entityId: id, key: 'endDate', value: '2020-03-04' }),
  ])
    expect(await route()).toMatchObject(refused);
  // Whoever moves it by a year may begin with either day.
  expect(await save({ id, startDate: '2022-01-05' })).toMatchObject({ ok: true });
  expect(await save({ id, endDate: '2022-12-31' })).toMatchObject({ ok: true });
});

test('a person without an address is not made twice', async () => {
  const app = await startApp();
  const record = { firstName: 'Ana', lastName: 'Berg', company: 'Harlow' };
  const { id } = (await app.api(saveRecord, { type: 'contact', record })) as Saved;
  expect(await app.api(saveRecord, { type: 'contact', record })).toMatchObject({ ok: false, dupe: { id, name: 'Ana Berg' } });
  expect(await app.api(saveRecord, { type: 'contact', record: { ...record, email: 'ana@harlow.example' } })).toMatchObject({ ok: true });
  // Phones and mail programs write another apostrophe than keyboards do.
  await app.api(saveRecord, { type: 'contact', record: { ...record, lastName: 'O’Brien' } });
  expect(await app.api(saveRecord, { type: 'contact', record: { ...record, lastName: "O'Brien" } })).toMatchObject({ ok: false });
});

test('links are read from both ends; those to records that are gone are counted and pruned', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow' });
  await app.store.put(boat, { id: 'b1', name: 'Marsvik II' });
  await app.store.put(boat, { id: 'b2' });
  const join = (action: 'link' | 'unlink', fromId: string, toId: string): Promise<object> =>
    app.api(linkRecords, { type: 'company', action, fromId, toId });
  for (const [from, to] of [
    ['c1', 'b1'],
    ['b1', 'c1'],
    ['b2', 'c1'],
  ] as const)
    await join('link', from, to);
  expect(await app.api(recordLinks, { id: 'b1' })).toMatchObject({
    links: [{ id: 'c1', entityType: 'company', entityLabel: 'Company', name: 'Harlow' }],
    dangling: 0,
  });
  await app.api(removeRecord, { type: boat, action: 'delete', id: 'b2' });
  expect(await app.api(recordLinks, { id: 'c1' })).toMatchObject({ links: [{ id: 'b1', name: 'Marsvik II' }], dangling: 1 });
  expect([await app.api(pruneLinks, { id: 'c1' }), await app.api(pruneLinks, { id: 'c1' })]).toMatchObject([{ pruned: 1 }, { pruned: 0 }]);
  await join('unlink', 'b1', 'c1');
  expect(await app.api(recordLinks, { id: 'c1' })).toMatchObject({ links: [], dangling: 0 });
});

test('people and deals move to another account with their link', async () => {
  const app = await startApp();
  for (const id of ['c1', 'c2']) await app.store.put('company', { id, companyName: id });
  await app.store.put('partner', { id: 'p1', name: 'Birch' });
  const { id } = (await app.api(saveRecord, { type: 'contact', record: { email: 'ana@x.example', companyId: 'c1' } })) as Saved;
  expect(app.store.getLinked('c1')).toEqual([id]);
  await app.api(saveFieldValue, { entityType: 'contact', entityId: id, key: 'companyId', value: 'c2' });
  expect([app.store.getLinked('c1'), app.store.getLinked(id)]).toEqual([[], ['c2']]);
  const typeCompany = (value: string): Promise<object> =>
    app.api(saveField, { entityType: 'contact', entityId: id, field: 'company', value });
  await typeCompany('C1');
  expect([app.store.get('contact', id)?.companyId, app.store.getLinked(id)]).toEqual(['c1', ['c1']]);
  await typeCompany('Nobody on file');
  expect(app.store.getLinked(id)).toEqual(['c1']);
  await typeCompany('');
  expect(app.store.getLinked(id)).toEqual([]);
  await app.api(bulkUpdate, { type: 'contact', ids: [id], field: 'company', mode: 'set', value: 'c2' });
  expect(app.store.getLinked(id)).toEqual(['c2']);
  await app.store.put('opportunity', { id: 'o1', name: 'Rollout', companyId: 'c2' });
  expect(await app.api(recordDeals, { id: 'c2', type: 'company' })).toMatchObject({
    links: [{ id: 'o1', name: 'Rollout', record: { companyId: 'c2' } }],
  });
  await app.api(saveRecord, { type: 'contact', record: { id, companyId: '', partnerId: 'p1' } });
  expect(app.store.getLinked(id)).toEqual(['p1']);
  await app.api(linkRecords, { type: 'company', action: 'unlink', fromId: 'c2', toId: 'o1' });
  expect([app.store.get('opportunity', 'o1')?.companyId, app.store.getLinked('o1')]).toEqual([undefined, []]);
});

test('whoever is taken off an account is neither its primary contact nor named after it any more', async () => {
  const app = await startApp();
  for (const id of ['c1', 'c2']) await app.store.put('company', { id, companyName: 'Harlow', primaryContactId: 'ana' });
  await app.store.put('contact', { id: 'ana', company: 'Harlow', companyId: 'c1' });
  // Two accounts go by this name, so nobody can tell which one is meant.
  await app.store.put('contact', { id: 'bo', company: 'Harlow' });
  for (const toId of ['ana', 'bo']) await app.api(linkRecords, { type: 'company', action: 'unlink', fromId: 'c1', toId });
  expect(await app.api(companyContacts, { companyId: 'c1' })).toMatchObject({ links: [] });
  expect(['c1', 'c2'].map((id) => app.store.get('company', id)?.primaryContactId)).toEqual(['', 'ana']);
  await app.store.put('partner', { id: 'p1', name: 'Birch' });
  await app.store.put('contact', { id: 'cem', company: 'Birch', partnerId: 'p1', partnerName: 'Birch' });
  await app.api(linkRecords, { type: 'partner', action: 'unlink', fromId: 'p1', toId: 'cem' });
  expect(app.store.get('contact', 'cem')).toMatchObject({ company: '' });
});

test('whoever is put on a deal is its contact where it had none', async () => {
  const app = await startApp();
  for (const id of ['ana', 'bo']) await app.store.put('contact', { id, name: id });
  await app.store.put('opportunity', { id: 'd1', name: 'Rollout' });
  await app.api(linkRecords, { type: 'opportunity', action: 'link', fromId: 'd1', toId: 'ana' });
  await app.api(linkRecords, { type: 'contact', action: 'link', fromId: 'bo', toId: 'd1' });
  expect(app.store.get('opportunity', 'd1')).toMatchObject({ contactId: 'ana', contactName: 'ana', people: ['ana', 'bo'] });
});

test('a deal is sold with the first partner that it is linked to, until the two are parted', async () => {
  const app = await startApp();
  for (const id of ['Birch', 'Corvane']) await app.store.put('partner', { id, name: id });
  await app.store.put('opportunity', { id: 'd1', name: 'Rollout', companyId: 'c1' });
  await app.api(linkRecords, { type: 'partner', action: 'link', fromId: 'Birch', toId: 'd1' });
  await app.api(linkRecords, { type: 'opportunity', action: 'link', fromId: 'd1', toId: 'Corvane' });
  expect(app.store.get('opportunity', 'd1')).toMatchObject({ companyId: 'c1', partnerId: 'Birch', partnerName: 'Birch' });
  await app.api(linkRecords, { type: 'partner', action: 'unlink', fromId: 'Birch', toId: 'd1' });
  expect(app.store.get('opportunity', 'd1')?.partnerId).toBeUndefined();
});

test('whoever is taken off a deal is none of its people any more, and the next one is its main person', async () => {
  const app = await startApp();
  for (const id of ['ana', 'bo', 'cem']) await app.store.put('contact', { id, name: id });
  await app.store.put('opportunity', { id: 'd1', name: 'Rollout', contactId: 'ana', people: ['ana', 'bo', 'cem'] });
  for (const toId of ['cem', 'ana']) await app.api(linkRecords, { type: 'opportunity', action: 'unlink', fromId: 'd1', toId });
  expect(app.store.get('opportunity', 'd1')).toMatchObject({ contactId: 'bo', contactName: 'bo', people: ['bo'] });
  expect(app.store.getLinked('d1')).toEqual(['bo']);
});

test('a record that is taken off another is not named in its fields any more', async () => {
  const app = await startApp();
  await app.api(saveType, { type: 'boat', label: 'Boats', fields: ['name', 'owner'], fieldTypes: { owner: 'ref:company' } });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow' });
  for (const [id, own] of Object.entries({ b1: { ownerRef: 'company:c1' }, b2: {} })) {
    await app.store.put(boat, Object.assign({ id }, { name: id, owner: 'Harlow' }, own));
    await app.api(linkRecords, { type: 'company', action: 'unlink', fromId: 'c1', toId: id });
    expect(app.store.get(boat, id)).toMatchObject({ name: id, owner: '', ownerRef: '' });
  }

  // A deal often has the name of its company.
  await app.store.put('opportunity', { id: 'o1', name: 'Harlow' });
  await app.store.put(boat, Object.assign({ id: 'b3' }, { name: 'b3', owner: 'Harlow' }));
  await app.api(linkRecords, { type: 'opportunity', action: 'unlink', fromId: 'o1', toId: 'b3' });
  expect(app.store.get(boat, 'b3')).toMatchObject({ owner: 'Harlow' });
});

test('notes are found by whom they are about, and keep what the record page wrote', async () => {
  const app = await startApp();
  const write = (record: object): Promise<object> => app.api(saveRecord, { type: 'note', record });
  await write({ id: 'note-1', entityType: 'company', entityId: 'c1', text: 'Follow up in 3 days' });
  await write({ id: 'note-2', text: 'with Ana', mentions: [{ id: 'p1' }] });
  await write({ id: 'note-3', entityId: 'c11', text: 'other' });
  const about = async (id: string): Promise<string[]> =>
    ((await app.api(noteList, { about: id })) as { records: { id: string }[] }).records.map((note) => note.id);
  expect([await about('c1'), await about('p1')]).toEqual([['note-1'], ['note-2']]);
  expect(app.store.get('note', 'note-1')).toMatchObject({ origin: 'entity-note' });
  expect(app.store.getAll('activity')).toMatchObject([{ activityType: 'follow_up' }]);
});

test('whoever opts out gets none of the mails that wait, whichever way the status was written', async () => {
  const app = await startApp();
  const waiting = async (contactId: string): Promise<void> => {
    await app.store.put('contact', { id: contactId, currentSequence: 'seq1' });
    for (const status of ['pending', 'paused', 'handed', 'sent'])
      await app.store.put('scheduled_email', { id: `${contactId}-${status}`, contactId, status });
  };
  const left = (contactId: string): unknown[] =>
    app.store
      .getAll('scheduled_email')
      .filter((send) => send.contactId === contactId)
      .map(({ status }) => status);
  for (const id of ['p1', 'p2', 'p3']) await waiting(id);

  const place = { entityType: 'contact', field: 'status' } as const;
  expect(await app.api(saveField, { ...place, entityId: 'p1', value: 'opt-out' })).toMatchObject({ ok: true, cancelled: 3, held: 0 });
  expect(left('p1')).toEqual(['cancelled', 'cancelled', 'cancelled', 'sent']);
  expect(app.store.get('contact', 'p1')).toMatchObject({ currentSequence: '' });
  expect(await app.api(saveField, { ...place, entityId: 'p2', value: 'replied' })).toMatchObject({ ok: true, cancelled: 0, held: 1 });
  expect(left('p2')).toEqual(['paused', 'paused', 'handed', 'sent']);
  await app.api(saveRecord, { type: 'contact', record: { id: 'p3', status: 'REMOVE' } });
  await expect.poll(() => left('p3')).toEqual(['cancelled', 'cancelled', 'cancelled', 'sent']);
});

test('a record that waits for its review is no duplicate, and is confirmed or goes', async () => {
  const app = await startApp();
  const ana = { firstName: 'Ana', lastName: 'Berg', email: 'ana@x.example' };
  await app.store.put('contact', { id: 'p1', ...ana });
  const staged = { ...ana, _pendingConfirm: true, tags: ['vip', 'new'], accountTeam: [{ name: 'Cem' }] };
  for (const id of ['p2', 'p3']) await app.store.put(tableName('contact'), { id, ...staged });
  expect(await app.api(preCheck, { entityType: 'contact', record: ana })).toMatchObject({
    duplicates: [{ id: 'p1', score: expect.any(Number) }],
  });
  // Its company was merged while it waited; the screen still shows the old one.
  await app.store.patch('contact', 'p2', { company: 'Corvane', companyId: 'c2' });
  Object.assign(staged, { company: 'Corvane Ltd', companyId: 'c1' });
  const edits = { jobTitle: 'Buyer', tags: 'vip', accountTeam: 'Cem', company: 'Corvane Ltd' };
  expect(await app.api(confirmRecord, { entityType: 'contact', entityId: 'p2', record: staged, edits })).toMatchObject({
    ok: true,
    record: { id: 'p2' },
  });
  const confirmed = app.store.get('contact', 'p2');
  expect(confirmed).toMatchObject({
    jobTitle: 'Buyer',
    tags: ['vip'],
    accountTeam: [{ name: 'Cem' }],
    company: 'Corvane',
    companyId: 'c2',
  });
  expect(confirmed).not.toHaveProperty('_pendingConfirm');
  const late = { entityType: 'contact', entityId: 'p2', record: staged, edits: {} } as const;
  expect(await app.api(confirmRecord, late)).toMatchObject({ ok: false });
  const reject = (entityId: string): Promise<object> => app.api(rejectRecord, { entityType: 'contact', entityId });
  expect([await reject('p2'), await reject('p3')]).toMatchObject([{ ok: false }, { ok: true }]);
  expect(app.store.getAll('contact').map(({ id }) => id)).toEqual(['p1', 'p2']);
});

test('a list keeps what others added to it since somebody began to change it', async () => {
  const app = await startApp();
  await app.store.put('opportunity', { id: 'd1', name: 'Roof' });
  const steps = { entityType: 'opportunity', entityId: 'd1', key: 'steps' } as const;
  await app.api(saveFieldValue, { ...steps, value: ['Call', 'Visit'], before: [] });
  await app.api(saveFieldValue, { ...steps, value: ['Ask'], before: [] });
  expect(await app.api(saveFieldValue, { ...steps, value: ['Called'], before: ['Call'] })).toMatchObject({
    value: ['Called', 'Ask', 'Visit'],
  });
});

test('a long text that was changed elsewhere since somebody began to write is not replaced unread', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', name: 'Marsvik', companyDescription: 'Theirs' });
  await app.store.put('activity', { id: 'a1', activityType: 'task', notes: 'Theirs' });
  const ways = {
    field: (text: string, before: string) =>
      app.api(saveFieldValue, { entityType: 'company', entityId: 'c1', key: 'companyDescription', value: text, before }),
    form: (companyDescription: string, before: string) => {
      const record = { id: 'c1', companyDescription };
      return app.api(saveRecord, { type: 'company', record, existing: true, before: { companyDescription: before } });
    },
    account: (companyDescription: string, before: string) =>
      app.api(companyCore, { id: 'c1', fields: { companyDescription }, before: { companyDescription: before } }),
    task: (notes: string, before: string) =>
      app.api(updateActivity, { action: 'update', activityId: 'a1', updates: { notes }, before: { notes: before } }),
  };
  for (const [name, write] of Object.entries(ways)) {
    const theirs = name === 'form' || name === 'account' ? 'Mine' : 'Theirs';
    expect(await write('Unread', 'Old'), name).toMatchObject({ ok: false, now: theirs });
    expect(await write('Mine', theirs), name).toMatchObject({ ok: true });
  }
});

test('every way in reads amounts and days alike, and refuses what it can’t read', async () => {
  const app = await startApp();
  const deal = { entityType: 'opportunity', entityId: 'typed' } as const;
  const ways = [
    (field: string, value: string) => app.api(saveField, { ...deal, field, value }),
    (key: string, value: string) => app.api(saveFieldValue, { ...deal, key, value }),
    (field: string, value: string) => app.api(saveRecord, { type: 'opportunity', record: { id: 'typed', [field]: value } }),
    (field: string, value: string) => app.api(bulkUpdate, { type: 'opportunity', ids: ['typed'], field, mode: 'set', value }),
  ];
  for (const type of ways) {
    await app.store.put('opportunity', { id: 'typed', name: 'Roof', amount: 7 });
    await type('amount', '1.500,00');
    expect(app.store.get('opportunity', 'typed')).toMatchObject({ amount: 1500 });
    await type('amount', '12.500');
    await type('closeDate', '31/01/2027');
    for (const [field, text] of [
      ['amount', '312,00O'],
      ['amount', 'twelve'],
      ['closeDate', 'soon'],
      ['contactEmail', 'dana at x'],
    ] as const)
      expect(await type(field, text)).toMatchObject({ ok: false, error: expect.stringContaining(`“${text}” is no`) });
    expect(app.store.get('opportunity', 'typed')).toMatchObject({ amount: 12_500, closeDate: '2027-01-31' });
  }
});

test('a renamed company or person has the new name on its people, deals and zones', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'renamed', companyName: 'Orme' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', companyId: 'renamed', company: 'Orme' });
  await app.store.put('opportunity', { id: 'roof', companyId: 'renamed', company: 'Orme', contactId: 'ann', contactName: 'Ann Lee' });
  await app.store.put('prospect_room', { id: 'zone', entityType: 'company', entityId: 'renamed', entityName: 'Orme' });
  await app.store.patch('company', 'renamed', { companyName: 'Orme Marine' });
  await app.store.patch('contact', 'ann', { lastName: 'Kay' });
  await expect
    .poll(() => [app.store.get('contact', 'ann'), app.store.get('opportunity', 'roof'), app.store.get('prospect_room', 'zone')])
    .toMatchObject([{ company: 'Orme Marine' }, { company: 'Orme Marine', contactName: 'Ann Kay' }, { entityName: 'Orme Marine' }]);
});
