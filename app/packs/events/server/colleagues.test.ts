import { expect, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { _ET_PRESETS } from '#book/records/shared/type-presets.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { queueWorker } from '#outreach/sequences/server/door.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { exchange, startTeam } from '../../../../services/cloud/testing-team.ts';
import { changeProspects, eventProspects } from '../shared/prospects.ts';
import { ensureSequences, expectedEvents, markAttendance, publishEvent, pullRegistrations, tellOfEnd } from '../shared/routes.ts';

const events = tableName('marketing_event');
const dinner = { id: 'dinner', name: 'Harbor dinner', date: '2030-03-12', time: '5:00 PM ET' };

/** An event that Ann has published, and that is on Ben's install too. */
async function start() {
  const world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  const ready = _ET_PRESETS.find(({ type }) => type === 'marketing_event')!;
  await ann.api(saveType, { ...ready, fields: [...ready.fields] });
  await ann.store.put(events, { ...dinner, eventProspects: ['cy', 'dee'] });
  for (const id of ['cy', 'dee']) await ann.store.put('contact', { id, firstName: id, email: `${id}@fir.example` });
  const published = await ann.api(publishEvent, { recordId: 'dinner' });
  const eventToken = published.ok ? published.room.token : '';
  await exchange(ann, ben);
  return {
    world,
    ann,
    ben,
    async register(name: string): Promise<void> {
      await world.post('/events/register', { eventToken, name, email: `${name}@fir.example`, company: '', answers: {}, ref: '' });
      await ann.api(pullRegistrations, {});
    },
    subjectsTo: (name: string) =>
      world.smtp.deliveries.flatMap(({ to, source }) =>
        to.includes(`${name}@fir.example`) ? (/^Subject: (.*)/m.exec(String(source))?.[1] ?? '') : [],
      ),
  };
}
/** What an install has queued in the sequence whose name ends so, by step and status. */
async function queued({ store }: TestApp, word: string): Promise<string[]> {
  const rows = (await store.find('scheduled_email')).filter(({ sequenceName = '' }) => sequenceName.endsWith(word));
  return rows.map(({ contactId, stepNum, status }) => `${contactId} ${stepNum} ${status}`).toSorted();
}

test('a colleague invites to an event with mails of their own: its host’s go on, and nobody is invited by both', async () => {
  const { world, ann, ben, register, subjectsTo } = await start();
  await using _ = world;
  const [own, theirs] = [
    await ann.api(ensureSequences, { type: events, id: 'dinner' }),
    await ben.api(ensureSequences, { type: events, id: 'dinner' }),
  ];
  await exchange(ben, ann);
  expect(ann.store.get(events, 'dinner')).toMatchObject({ inviteSeqId: own.ok && own.inviteSeqId });
  const invite = (app: TestApp, made: typeof own, contactIds: string[]): Promise<object> =>
    app.api(enrollContacts, { contactIds, sequenceId: made.ok ? made.inviteSeqId : '', force: true });
  expect(await invite(ben, theirs, ['cy'])).toMatchObject({ enrolled: 1 });
  expect(await invite(ann, own, ['cy'])).toMatchObject({ enrolled: 1 });
  const later = Date.now() + 3_600_000;
  ann.now = ben.now = () => later;
  await ben.use(queueWorker).processScheduledEmails();
  // What went out follows its contact to colleagues a moment later.
  await expect.poll(() => exchange(ben, ann).then(() => ann.store.count('email_send'))).toBe(1);
  await ann.use(queueWorker).processScheduledEmails();
  expect(subjectsTo('cy')).toHaveLength(1);
  expect(await ann.api(eventProspects, { recordId: 'dinner' })).toMatchObject({ uninvitedIds: ['dee'] });

  await register('cy');
  expect(await queued(ann, 'Registered')).toEqual(['cy 1 cancelled', 'cy 2 pending', 'cy 3 pending', 'cy 4 pending']);
  await exchange(ann, ben);
  // Also when the second note is due before anything has followed from that.
  ben.now = () => later + 6 * 86_400_000;
  await ben.use(queueWorker).processScheduledEmails();
  expect(subjectsTo('cy')).toHaveLength(2);
  expect(await queued(ben, 'Invites')).toEqual(['cy 1 sent', 'cy 2 cancelled']);
});

test('a guest whom a colleague entered by hand, and who registered then, gets no reminders once the seat is given up', async () => {
  const { world, ann, ben, register } = await start();
  await using _ = world;
  await ben.store.put('lead', { id: 'guest', name: 'Cy', email: 'cy@fir.example', eventId: 'dinner', status: 'registered' });
  await exchange(ben, ann);
  const reminders = async (): Promise<number> => (await queued(ann, 'Registered')).filter((row) => row.endsWith('pending')).length;
  const seats = (): unknown => world.cloud.db.prepare('SELECT status FROM event_registrations').pluck().all();
  await register('cy');
  expect(await reminders()).toBe(3);
  await ann.store.patch('lead', 'guest', { status: 'unregistered' });
  await expect.poll(reminders).toBe(0);
  await expect.poll(seats).toEqual(['unregistered']);
  await register('cy');
  expect(await reminders()).toBe(3);
  await ann.store.remove('lead', 'guest');
  await expect.poll(reminders).toBe(0);
});

test('guests whom a colleague marks as come are thanked from the install that has the page, once; whoever deletes the event may tell them', async () => {
  const { world, ann, ben, register, subjectsTo } = await start();
  await using _ = world;
  await ben.api(ensureSequences, { type: events, id: 'dinner' });
  await register('cy');
  await exchange(ann, ben);
  const leadIds = ben.store.getAll('lead').map(({ id }) => id);
  for (const mode of ['attended', 'clear', 'attended'] as const) {
    await ben.api(markAttendance, { recordId: 'dinner', leadIds, mode });
    await exchange(ben, ann);
  }
  const waiting = async (app: TestApp): Promise<string[]> => (await queued(app, 'Follow-up')).filter((row) => row.endsWith('pending'));
  await expect.poll(() => waiting(ann)).toEqual(['cy 1 pending', 'cy 2 pending']);
  expect(await waiting(ben)).toEqual([]);

  expect(await ben.api(expectedEvents, { type: events, ids: ['dinner'] })).toMatchObject({ events: [{ guests: 1 }] });
  await ben.api(tellOfEnd, { recordId: 'dinner' });
  await ben.store.remove(events, 'dinner');
  await ben.use(queueWorker).processScheduledEmails();
  expect(subjectsTo('cy').at(-1)).toBe('Called off: Harbor dinner');
});

test('what two colleagues add to the invitation list at once is all on it, and whom one took off is neither brought back nor invited by the other', async () => {
  const { world, ann, ben, subjectsTo } = await start();
  await using _ = world;
  const recordId = 'dinner';
  for (const id of ['eli', 'flo']) await ann.store.put('contact', { id, firstName: id, email: `${id}@fir.example` });
  await ben.store.put('list', { id: 'friends', name: 'Friends' } as { id: string });
  await exchange(ann, ben);
  for (const id of ['dinner', 'cy']) await ben.store.link('friends', id);
  await exchange(ann, ben);
  await ann.api(changeProspects, { recordId, add: ['eli'] });
  await ben.api(changeProspects, { recordId, add: ['flo'] });
  for (const _again of [1, 2]) await exchange(ann, ben);
  const listed = async (app: TestApp): Promise<string[]> => {
    const answer = await app.api(eventProspects, { recordId });
    return answer.ok ? answer.prospects.map(({ id }) => id) : [];
  };
  expect([await listed(ann), await listed(ben)]).toEqual([
    ['cy', 'dee', 'eli', 'flo'],
    ['cy', 'dee', 'eli', 'flo'],
  ]);
  const invites = await ben.api(ensureSequences, { type: events, id: recordId });
  const sequenceId = invites.ok ? invites.inviteSeqId : '';
  await ben.api(enrollContacts, { contactIds: ['cy', 'dee'], sequenceId, force: true });
  await ann.api(changeProspects, { recordId, remove: ['cy'] });
  await exchange(ann, ben);
  expect([await listed(ben), await listed(ann)]).toEqual([
    ['dee', 'eli', 'flo'],
    ['dee', 'eli', 'flo'],
  ]);
  const later = Date.now() + 3_600_000;
  ben.now = () => later;
  await ben.use(queueWorker).processScheduledEmails();
  expect([subjectsTo('cy'), subjectsTo('dee')]).toEqual([[], [expect.any(String)]]);

  // An invite to them would not leave, so nobody is told that it will.
  await ann.api(changeProspects, { recordId, remove: ['flo'] });
  await exchange(ann, ben);
  expect(await ben.api(enrollContacts, { contactIds: ['flo'], sequenceId, force: true })).toMatchObject({ enrolled: 0 });
});
