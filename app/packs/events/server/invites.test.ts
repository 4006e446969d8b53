import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { customTypes, type CustomTypes } from '#book/records/server/door.ts';
import { saveField } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import { invitableEvents } from '#outreach/sequences/shared/invitable-events.ts';
import { changeProspects, eventProspects } from '../shared/prospects.ts';
import type { EventRecord } from '../shared/event.ts';
import { ensureSequences, eventAttendees, linkAttendee, markAttendance } from '../shared/routes.ts';
import { events } from './index.ts';
import { _evReanchor } from './queued-mails.ts';

test('people are put on the list of any event that is still ahead', async () => {
  const types = new Map([['open_house', { type: 'open_house', capabilities: ['event'] }]]);
  const app = await startTestApp([{ services: [provide(customTypes, () => ({ all: () => types }) as unknown as CustomTypes)] }, events]);
  const [event, house] = [tableName('marketing_event'), tableName('open_house')];
  const day = (days: number): string => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10);
  await app.store.put(event, { id: 'past', name: 'Past', date: day(-2) });
  await app.store.put(event, { id: 'long ago', name: 'Long ago', date: '15. Oktober 2025, 19 Uhr' });
  await app.store.put(event, {
    id: 'runs',
    name: 'Runs',
    date: day(-2),
    endDate: day(2),
    inviteSeqId: 's1',
    eventUrl: 'https://x.example',
  });
  await app.store.put('sequence', { id: 's1', name: 'Runs Invites' });
  await app.store.put(house, { id: 'planned', name: 'Planned', location: 'Pier 3' });
  expect(await app.api(invitableEvents, {})).toMatchObject({
    events: [
      { id: 'runs', published: true, inviteSeqId: 's1' },
      { id: 'planned', published: false, inviteSeqId: '', date: '', location: 'Pier 3' },
    ],
  });
  await app.store.remove('sequence', 's1');
  expect(await app.api(invitableEvents, {})).toMatchObject({ events: [{ id: 'runs', inviteSeqId: '' }, {}] });
  for (const id of ['a', 'b']) await app.store.put('contact', { id });
  await app.api(changeProspects, { recordId: 'planned', add: ['a', 'gone'] });
  await app.api(changeProspects, { recordId: 'planned', add: ['a', 'b'] });
  expect(app.store.get(house, 'planned')).toMatchObject({ eventProspects: ['a', 'b'] });
  expect(await app.api(changeProspects, { recordId: 'none', add: ['a'] })).toMatchObject({ ok: false });
  await app.store.put('lead', { id: 'guest', eventId: 'runs', contactId: 'c', status: 'registered' });
  await app.store.put(house, { id: 'open', name: 'Open', date: day(3), _invited: ['d'] } as EventRecord);
  const offered = async (contactId: string): Promise<string[]> => {
    const answer = await app.api(invitableEvents, { contactId });
    return answer.ok ? answer.events.map(({ id }) => id) : [];
  };
  // Who is on the list, registered or was written to has been asked.
  expect(await Promise.all(['a', 'c', 'd'].map(offered))).toEqual([
    ['runs', 'open'],
    ['open', 'planned'],
    ['runs', 'planned'],
  ]);
  await app.close();
});

test('a guest who is marked as not coming in a list gets no more of the event’s mails, and one who is entered there no invite', async () => {
  const app = await startTestApp(features);
  await app.store.put(tableName('marketing_event'), {
    id: 'e1',
    name: 'Tasting',
    date: '2999-05-01',
    inviteSeqId: 's0',
    registeredSeqId: 's1',
  });
  await app.store.put('lead', { id: 'g1', email: 'guest@marsvik.example', eventId: 'e1', status: 'registered' });
  await app.store.put('scheduled_email', { id: 'r1', contactId: 'g1', sequenceId: 's1', status: 'pending', dueAt: '2999-04-30T09:00:00Z' });
  await app.store.put('contact', { id: 'c2', email: 'new@marsvik.example' });
  await app.store.put('scheduled_email', { id: 'i2', contactId: 'c2', sequenceId: 's0', status: 'pending', dueAt: '2999-04-30T09:00:00Z' });
  // Entered by hand, after the invite was queued.
  await app.store.put('lead', { id: 'g2', email: 'New@Marsvik.example', eventId: 'e1', status: 'registered' });
  await app.api(saveField, { entityType: 'lead', entityId: 'g1', field: 'status', value: 'unregistered' });
  const statuses = () => ['r1', 'i2'].map((id) => app.store.get('scheduled_email', id)?.status);
  await expect.poll(statuses).toEqual(['cancelled', 'cancelled']);

  // The same person by two addresses: one registration that goes leaves the mails of the other.
  for (const id of ['g3', 'g4'])
    await app.store.put('lead', { id, contactId: 'c2', email: `${id}@home.example`, eventId: 'e1', status: 'registered' });
  await app.store.put('scheduled_email', { id: 'r3', contactId: 'c2', sequenceId: 's1', status: 'pending', dueAt: '2999-04-30T09:00:00Z' });
  const waits = () => app.store.get('scheduled_email', 'r3')?.status;
  await app.store.remove('lead', 'g2');
  await app.store.remove('lead', 'g3');
  await expect.poll(() => app.store.count('lead')).toBe(2);
  expect(waits()).toBe('pending');
  await app.store.remove('lead', 'g4');
  await expect.poll(waits).toBe('cancelled');
  await app.close();
});

test('a guest whose contact is deleted is reminded all the same, once', async () => {
  const app = await startTestApp(features);
  const event = { id: 'e1', name: 'Tasting', date: '2999-05-01', inviteSeqId: 's0', registeredSeqId: 's1' };
  await app.store.put(tableName('marketing_event'), event);
  await app.store.put('contact', { id: 'twice', email: 'cy@fir.example' });
  await app.store.put('lead', { id: 'g1', contactId: 'twice', email: 'cy@fir.example', eventId: 'e1', status: 'registered' });
  const waiting = { contactId: 'twice', status: 'pending', dueAt: '2999-04-30T09:00:00Z' };
  await app.store.put('scheduled_email', { id: 'r1', sequenceId: 's1', ...waiting });
  await app.store.put('scheduled_email', { id: 'other', sequenceId: 'news', ...waiting });
  await app.store.remove('contact', 'twice');
  await expect.poll(() => app.store.find('scheduled_email', { status: 'pending' })).toMatchObject([{ contactId: 'g1', sequenceId: 's1' }]);
  await app.close();
});

test('nobody is invited who has answered, by whichever address, nor to an event that takes no guests', async () => {
  const app = await startTestApp(features);
  const type = tableName('marketing_event');
  const people = ['seated', 'waiting', 'left', 'invited', 'fresh'];
  for (const id of people)
    await app.store.put('contact', { id, firstName: id, email: `${id}@fir.example`, altEmail: `${id}@home.example` });
  await app.store.put(type, { id: 'tasting', name: 'Tasting', date: '2999-05-01', eventProspects: people });
  const made = await app.api(ensureSequences, { type, id: 'tasting' });
  const sequenceId = made.ok ? made.inviteSeqId : '';
  for (const [id, status] of Object.entries({ seated: 'registered', waiting: 'waitlist', left: 'unregistered' }))
    await app.store.put('lead', { id: `g-${id}`, email: `${id}@HOME.example`, eventId: 'tasting', status });
  await app.store.put('scheduled_email', { id: 'old', contactId: 'invited', sequenceId, status: 'sent', stepNum: 1 });

  expect(await app.api(eventProspects, { recordId: 'tasting' })).toMatchObject({ uninvitedIds: ['fresh'] });
  const invite = () => app.use(enrolment).enroll(people, sequenceId, { force: true });
  expect(await invite()).toEqual({
    enrolled: 1,
    blocked: 4,
    reasons: {
      seated: 'has a seat already',
      waiting: 'is on the waiting list',
      left: 'has cancelled their registration',
      invited: 'was invited already',
    },
  });
  await app.store.patch(type, 'tasting', { status: 'Cancelled' } as object);
  await expect(invite()).rejects.toThrow('called off');
  await app.close();
});

test('who is marked days after an event still gets its mails, once, and at their distance', async () => {
  const app = await startTestApp(features);
  const type = tableName('marketing_event');
  await app.store.put(type, { id: 'tasting', name: 'Tasting', date: '2030-03-12', time: '5:00 PM' });
  await app.api(ensureSequences, { type, id: 'tasting' });
  for (const id of ['cy', 'dee', 'eli'])
    await app.store.put('lead', { id, name: id, email: `${id}@fir.example`, eventId: 'tasting', status: 'registered' });
  const mark = (id: string, mode: 'attended' | 'noshow' | 'clear'): Promise<unknown> =>
    app.api(markAttendance, { recordId: 'tasting', leadIds: [id], mode });
  const waiting = async (contactId: string): Promise<number[]> =>
    (await app.store.find('scheduled_email', { contactId, status: 'pending' }))
      .map(({ dueAt = '' }) => Math.floor((Date.parse(dueAt) - app.now()) / 86_400_000))
      .toSorted();
  app.now = () => new Date(2030, 2, 14, 15).getTime();
  expect(await mark('cy', 'attended')).toMatchObject({ enrolled: 1 });
  expect(await mark('dee', 'noshow')).toMatchObject({ enrolled: 1 });
  expect([await waiting('cy'), await waiting('dee')]).toEqual([[0, 2], [0]]);

  const [thanks] = await app.store.find('scheduled_email', { contactId: 'cy', stepNum: 1 });
  await app.store.patch('scheduled_email', thanks!.id, { status: 'sent' });
  await mark('cy', 'clear');
  await mark('cy', 'attended');
  expect(await waiting('cy')).toHaveLength(1);
  const held = app.store.get(type, 'tasting') as EventRecord;
  expect(await _evReanchor(app, { ...held, date: '2031-03-11' } as EventRecord, held)).toBe(0);
  app.now = () => new Date(2030, 4, 14).getTime();
  expect(await mark('eli', 'attended')).toMatchObject({ enrolled: 0 });
  await app.close();
});

test('a reminder that was taken out of an event’s sequence stays out when the event is published again', async () => {
  const app = await startTestApp(features);
  const [type, id] = ['marketing_event', 'e1'];
  await app.store.put(tableName(type), { id, name: 'Tasting', date: '2999-05-01' });
  const made = await app.api(ensureSequences, { type, id });
  const sequenceId = made.ok ? made.registeredSeqId : '';
  const anchors = () => app.store.get('sequence', sequenceId)?.steps?.map(({ anchor }) => anchor);
  expect(anchors()).toContain('event_week_before');
  const left = app.store.get('sequence', sequenceId)?.steps?.filter(({ anchor }) => anchor !== 'event_week_before') ?? [];
  await app.store.patch('sequence', sequenceId, { steps: left });
  await app.api(ensureSequences, { type, id });
  expect(anchors()).not.toContain('event_week_before');
  // One from before there was such a reminder gets it.
  await app.store.patch(tableName(type), id, { remindWeekFuId: '' } as object);
  await app.api(ensureSequences, { type, id });
  expect(anchors()?.[1]).toBe('event_week_before');
  await app.close();
});

test('a guest who is linked to the event stands on its team, and others whose contact is linked don’t', async () => {
  const app = await startTestApp(features);
  await app.store.put(tableName('marketing_event'), { id: 'e1', name: 'Tasting', date: '2999-05-01' });
  for (const id of ['ann', 'bo']) {
    await app.store.put('contact', { id, firstName: id, email: `${id}@fir.example` });
    await app.store.put('lead', { id: `guest-${id}`, email: `${id}@fir.example`, eventId: 'e1', status: 'registered' });
  }
  await app.store.link('e1', 'bo');
  expect(await app.api(linkAttendee, { recordId: 'e1', id: 'ann', kind: 'contact', name: 'ann' })).toEqual({ ok: true });
  expect(await app.api(eventAttendees, { recordId: 'e1' })).toMatchObject({ attendees: [{ id: 'ann', role: 'support' }] });
  await app.close();
});
