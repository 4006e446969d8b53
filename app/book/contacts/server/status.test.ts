import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { contactData, recordNotes, saveContactData } from '#book/notes/shared/contact-data.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { migrateSequences, updateCallBooked, updateStatus } from '../shared/contact-routes.ts';

const ada = { email: 'ada@marsvik.example' };

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', companyUrl: 'marsvik.example' });
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', ...ada, companyId: 'c1' });
  await app.store.put('contact', { id: 'p2', firstName: 'Bo', companyId: 'c1', status: 'replied' });
  return app;
}

test.each(['opt-out', 'REMOVE'])('nothing but its own control lifts the status %s', async (status) => {
  const app = await start();
  await app.api(updateStatus, { ...ada, status });
  for (const other of ['paused', '', 'stopped'])
    expect(await app.api(updateStatus, { ...ada, status: other })).toMatchObject({ staysOptedOut: true });
  for (const callBooked of ['yes', ''] as const) await app.api(updateCallBooked, { ...ada, callBooked });
  expect(app.store.get('contact', 'p1')?.status).toBe(status);
  await app.api(updateStatus, { ...ada, status: '', liftOptOut: true });
  expect(app.store.get('contact', 'p1')?.status).toBe('');
});

test('whose mail came back stays out of reach when taken out of a sequence, or when a call is booked', async () => {
  const app = await start();
  await app.store.patch('contact', 'p1', { status: 'undeliverable', currentSequence: 'Seq-1' });
  await app.store.put('scheduled_email', { id: 's1', contactId: 'p1', sequenceId: 'Seq-1', status: 'pending' });
  expect(await app.api(updateStatus, { ...ada, status: 'stopped' })).toEqual({ ok: true, updated: 1, cancelled: 1 });
  expect(app.store.get('contact', 'p1')).toMatchObject({ status: 'undeliverable', currentSequence: '' });
  await app.api(updateCallBooked, { ...ada, callBooked: 'yes' });
  expect(app.store.get('contact', 'p1')).toMatchObject({ status: 'undeliverable', callBooked: 'yes' });
});

test.each(['company', 'partner'])('a booked call takes the colleagues at the same %s out of their sequences too', async (type) => {
  const app = await start();
  if (type === 'partner') for (const id of ['p1', 'p2']) await app.store.patch('contact', id, { companyId: '', partnerId: 'pa1' });
  await app.store.put('scheduled_email', { id: 's1', contactId: 'p2', sequenceId: 'Seq-1', status: 'pending' });
  expect(await app.api(migrateSequences, {})).toEqual({ ok: true, contacts: 1, updated: 1 });
  await app.api(updateCallBooked, { ...ada, callBooked: 'yes' });
  expect(app.store.getAll('contact')).toMatchObject([
    { status: 'call booked', callBooked: 'yes' },
    { status: 'replied', currentSequence: '' },
  ]);
  expect(app.store.get('scheduled_email', 's1')?.status).toBe('cancelled');
});

test('stamping sequences puts right whom an older version left in one that is gone or has nothing more for them', async () => {
  const app = await start();
  await app.store.put('sequence', { id: 'Seq-1', name: 'Spring' });
  await app.store.put('sequence', { id: 'Seq-2', name: 'Fair' });
  for (const sequenceId of ['Seq-1', 'Seq-2'])
    await app.store.put('scheduled_email', { id: sequenceId, contactId: 'p1', sequenceId, status: 'pending' });
  const current = { p1: 'Seq-1', p2: 'Seq-2', p3: 'Seq-gone', p4: 'Spring, from a list' };
  for (const [id, currentSequence] of Object.entries(current))
    await app.store.put('contact', { ...app.store.get('contact', id), id, currentSequence });
  expect(await app.api(migrateSequences, {})).toEqual({ ok: true, contacts: 1, updated: 2 });
  const stamped = app.store.getAll('contact').map(({ id, currentSequence }) => [id, currentSequence]);
  expect(Object.fromEntries(stamped)).toEqual({ ...current, p2: '', p3: '' });
});

test('a booked call leaves the sequences alone that go on after one, such as the reminders of an event', async () => {
  const app = await start();
  const goesOn = { enrollRules: { stopOnCallBooked: false } };
  await app.store.put('sequence', { id: 'Seq-fair', name: 'Fair reminders', ...goesOn });
  await app.store.put('sequence', { id: 'Seq-1', name: 'Spring' });
  for (const contactId of ['p1', 'p2'])
    for (const sequenceId of ['Seq-fair', 'Seq-1'])
      await app.store.put('scheduled_email', { id: `${contactId} ${sequenceId}`, contactId, sequenceId, status: 'pending' });
  for (const id of ['p1', 'p2']) await app.store.patch('contact', id, { currentSequence: 'Seq-1' });
  await app.store.put('scheduled_email', { id: 'news', contactId: 'p1', kind: 'event_notice', status: 'pending' });
  await app.api(updateCallBooked, { ...ada, callBooked: 'yes' });
  const statuses = app.store.getAll('scheduled_email').map(({ id, status }) => [id, status]);
  expect(Object.fromEntries(statuses)).toEqual({
    news: 'pending',
    'p1 Seq-fair': 'pending',
    'p1 Seq-1': 'cancelled',
    'p2 Seq-fair': 'pending',
    'p2 Seq-1': 'cancelled',
  });
  expect(app.store.getAll('contact')).toMatchObject([{ currentSequence: 'Seq-fair' }, { status: 'replied', currentSequence: 'Seq-fair' }]);
  expect(app.store.get('contact', 'p2')).not.toHaveProperty('callBooked');
  expect((await app.store.find('note', { entityId: 'p2' })).map(({ text }) => text)).toEqual([
    'A call was booked with a colleague — 1 scheduled email cancelled',
  ]);
});

test('notes that two windows add at once both stay, also when an older caller writes its whole list', async () => {
  const app = await start();
  const add = (text: string): Promise<object> =>
    app.api(saveRecord, { type: tableName('note'), record: { entityType: 'contact', entityId: 'p1', text } });
  await Promise.all([add('One'), add('Two')]);
  await app.api(saveContactData, {
    type: 'contact',
    key: 'ADA@marsvik.example',
    fields: { notes: [{ text: 'Three' }], hiddenFields: ['phone'] },
  });
  expect(await app.api(contactData, ada)).toMatchObject({ hiddenFields: ['phone'], notes: [{ text: 'Three' }] });
  const rollup = await app.api(recordNotes, { id: 'c1', people: 1 });
  expect(rollup.ok && rollup.notes.map(({ contactName, text }) => `${contactName}: ${text}`).toSorted()).toEqual([
    'Ada: One',
    'Ada: Three',
    'Ada: Two',
  ]);
  const fields = { firstName: 'Cy', company: 'Marsvik Seafood Ltd' };
  expect(await app.api(saveContactData, { type: 'contact', key: 'cy@new.example', fields })).toMatchObject({
    entityId: expect.any(String),
  });
  expect(await app.api(contactData, { email: 'cy@new.example' })).toMatchObject({ firstName: 'Cy', companyId: 'c1' });
});

test('an account’s deals are also those of its people, and those that only name it or one of their addresses', async () => {
  const app = await start();
  const ties = [
    { contactId: 'p2' },
    { contactEmail: 'ADA@marsvik.example' },
    { company: 'MARSVIK seafood' },
    { links: ['p1'] },
    { company: 'Marsvik' },
  ];
  for (const [at, tie] of ties.entries()) await app.store.put('opportunity', { id: `d${at}`, ...tie });
  // Bo came from another company, whose deals stay there; that of a division counts.
  await app.store.put('company', { id: 'c2', companyName: 'North Quay' });
  await app.store.put('company', { id: 'c3', companyName: 'Marsvik Cannery', parentCompanyId: 'c1' });
  for (const companyId of ['c2', 'c3']) await app.store.put('opportunity', { id: `d-${companyId}`, contactId: 'p2', companyId });
  const answer = await app.api(recordDeals, { id: 'c1', type: 'company' });
  expect(answer.ok && answer.links.map(({ id }) => id).toSorted()).toEqual(['d-c3', 'd0', 'd1', 'd2', 'd3']);
});
