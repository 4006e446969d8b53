import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Table } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { entitySignals } from '#book/record-page/shared/layout-routes.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import { slotData } from '#insight/dashboards/shared/slots.ts';
import { importRoute } from '#mail/mailbox/shared/import.ts';
import { contactRelationship } from '#outreach/engagement/shared/contact-relationship.ts';
import { features } from '#features.server.ts';
import { _notesDetectTasks } from '../shared/detect-tasks.ts';
import { deleteNote, editNote, undoNoteEdit } from '../shared/note-routes.ts';
import { healStatuses } from './place.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Dana', companyId: 'Comp-1' });
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Loggers', companyId: 'Comp-1', contactId: 'Cont-1' });
});
afterAll(() => app.close());

const calls = async (): Promise<unknown> => {
  const answer = await app.api(slotData, { q: 'calls_week' });
  return answer.ok && answer.value;
};
const note = (id: string, more: object): object => ({
  type: 'note' as Table,
  record: { id, entityType: 'contact', entityId: 'Cont-1', date: new Date(app.now()).toISOString(), ...more },
});

test('a call counts whether it was noted or logged, on the person and in the week', async () => {
  await app.api(saveRecord, note('note-1', { noteType: 'call', text: 'The price is fine, the cold room is not.' }) as never);
  expect(await calls()).toBe(1);
  const signals = await app.api(entitySignals, { type: 'contact', id: 'Cont-1' });
  expect(signals).toMatchObject({ lastContactedAt: app.store.get('activity', 'Log-note-1')?.completedAt });
  // The note and what it logged are one touch.
  expect(await app.api(contactRelationship, { contactId: 'Cont-1' })).toMatchObject({ touches: [{ type: 'activity', actType: 'call' }] });
});

test('a day of calls counts each one, beside the try that reached nobody', async () => {
  const texts = ['No answer, left a voicemail', 'She called back: the price is fine', 'She rang again about the delivery'];
  for (const [at, text] of texts.entries())
    await app.api(saveRecord, note(`day-${at}`, { entityId: 'Cont-day', noteType: 'call', text }) as never);
  const logged = await app.store.find('activity', { contactId: 'Cont-day' });
  expect(logged.map(({ notes, outcome }) => [notes, outcome]).toSorted()).toEqual([
    [texts[0], 'No answer'],
    [texts[1], undefined],
    [texts[2], undefined],
  ]);
});

test('a talk that somebody asked for, or that never was, is not logged', async () => {
  const texts = ['We haven’t met with them yet', 'She asked for a demo with her team', 'They never spoke to our rival', 'We met with them'];
  texts.push('If no response by Friday, call again', 'Emailed the quote, no response yet', 'We should have a meeting with them');
  for (const [at, text] of texts.entries()) await app.api(saveRecord, note(`not-${at}`, { entityId: 'Cont-not', text }) as never);
  expect((await app.store.find('activity', { contactId: 'Cont-not' })).map(({ notes }) => notes)).toEqual([texts[3]]);
});

test('what somebody promised in a mail that was pasted is no task of the user', async () => {
  const mail = 'From: Dana <dana@x.example>\nSent: Monday, March 2, 2026 9:00\nTo: Elin\nSubject: Loggers\n\n';
  const texts = [
    `${mail}I had a call with our CFO and follow up next week`,
    `They hesitate. Follow up in 3 days\n\n${mail}We met with a rival`,
  ];
  for (const [at, text] of texts.entries()) await app.api(saveRecord, note(`mail-${at}`, { entityId: 'Cont-mail', text }) as never);
  const made = await app.store.find('activity', { contactId: 'Cont-mail' });
  expect(made.map(({ id }) => id)).toEqual(['Act-mail-1']);
});

test('a call with one of an account’s people is another than the meeting with somebody else that day', async () => {
  const meeting = { activityType: 'meeting', subject: 'The hall', status: 'done', companyId: 'Comp-2', contactIds: ['Cont-a'] };
  await app.store.put('activity', { id: 'met', date: new Date(app.now()).toISOString(), ...meeting });
  const place = { entityType: 'company', entityId: 'Comp-2', noteType: 'call', text: 'The hall is ready' };
  for (const id of ['Cont-a', 'Cont-b'])
    await app.api(saveRecord, note(`with-${id}`, { ...place, mentions: [{ type: 'contact', id, label: id }] }) as never);
  const told = (id: string): boolean => app.store.get('activity', `Log-with-${id}`) !== null;
  expect([told('Cont-a'), told('Cont-b')]).toEqual([false, true]);
});

test('what is logged from a note follows its correction, and goes with it', async () => {
  await app.api(saveRecord, note('slip', { entityId: 'Cont-slip', noteType: 'call', text: 'No answer' }) as never);
  const logged = (): unknown => app.store.get('activity', 'Log-slip');
  expect(logged()).toMatchObject({ outcome: 'No answer' });
  await app.api(editNote, { id: 'slip', text: 'She takes two', date: '2026-03-09' });
  expect(logged()).toMatchObject({ subject: 'Call', notes: 'She takes two', date: expect.stringMatching(/^2026-03-/) });
  expect(logged()).not.toHaveProperty('outcome');
  await app.api(undoNoteEdit, { id: 'slip' });
  expect(logged()).toMatchObject({ outcome: 'No answer' });
  // What the user wrote on the call itself stays.
  await app.store.patch('activity', 'Log-slip', { outcome: 'Interested', notes: 'Wants two by May' });
  await app.api(editNote, { id: 'slip', text: 'She takes three' });
  expect(logged()).toMatchObject({ outcome: 'Interested', notes: 'Wants two by May' });
  await app.api(deleteNote, { noteId: 'slip' });
  expect(logged()).toBeNull();
});

test('the task that a note promised is due when the corrected note says, unless the user moved it', async () => {
  const entityId = 'Cont-promise';
  await app.api(saveRecord, note('promise', { entityId, text: 'Follow up on 2031-03-04', date: '2031-03-01T10:00:00Z' }) as never);
  const task = (): unknown => app.store.get('activity', 'Act-promise');
  await app.api(editNote, { id: 'promise', text: 'Follow up on 2031-03-07' });
  expect(task()).toMatchObject({ dueDate: '2031-03-07', notes: 'Follow up on 2031-03-07' });
  await app.store.patch('activity', 'Act-promise', { dueDate: '2031-03-10' });
  for (const text of ['Follow up on 2031-03-08', 'They call us']) await app.api(editNote, { id: 'promise', text });
  expect(task()).toMatchObject({ dueDate: '2031-03-10', status: 'open' });
});

test('what a pasted mail quotes is neither promised nor told by the note', async () => {
  const text = 'Dana is fine with the price\n> Had a call with Tomas. I will follow up in 2 weeks\n>> Follow up on Friday';
  await app.api(saveRecord, note('pasted', { entityId: 'Cont-pasted', text }) as never);
  for (const id of ['Act-pasted', 'Log-pasted']) expect(app.store.get('activity', id)).toBeNull();
  expect(_notesDetectTasks(`${text}\nSend the quote`).map(({ subject }) => subject)).toEqual(['Send the quote']);
});

test('a call that is only planned, or was called off, is no call', async () => {
  const texts = [
    'Schedule a call with Dana next week',
    'I’ll call on Monday',
    'Call with Dana on Friday, bring the samples',
    'Call with Dr. Weber of Holt & Co. on Friday',
    'The meeting with Dana was cancelled',
    'They postponed our meeting with the board',
  ];
  const held = [
    'Had a call with Dana, want to meet',
    'Call with Dana: she wants a demo next week',
    'Meeting with Dana on Friday went well',
  ];
  for (const [at, text] of [...texts, ...held].entries())
    await app.api(saveRecord, note(`plan-${at}`, { entityId: `Cont-plan-${at}`, text }) as never);
  const logged = app.store.getAll('activity').filter(({ id }) => id.startsWith('Log-plan'));
  expect(logged.map(({ notes, subject }) => [notes, subject])).toEqual(held.map((text, at) => [text, ['Call', 'Call', 'Meeting'][at]]));
});

test('what is logged on a deal is the account’s too', async () => {
  const activity = { activityType: 'demo', subject: 'The loggers', entityType: 'opportunity', entityId: 'Opp-1', status: 'Completed' };
  const made = await app.api(createActivity, { action: 'create', activity });
  expect(made).toMatchObject({ activity: { status: 'done', companyId: 'Comp-1', opportunityId: 'Opp-1' } });
  expect(await healStatuses(app.store)).toBe(0);
});

test('a meeting that came as an invitation is a touch with each guest who is on file', async () => {
  await app.saveConfig({ userEmail: 'elin@quill.example' });
  await app.store.put('contact', { id: 'me', email: 'elin@quill.example' });
  for (const id of ['ann', 'bo'])
    await app.store.put('contact', { id, companyId: 'Comp-1', altEmail: `${id.toUpperCase()}@marsvik.example` });
  const start = new Date(app.now() - 86_400_000).toISOString().replace(/[-:]|\.\d+/g, '');
  const guests = ['elin@quill.example', 'ann@marsvik.example', 'bo@marsvik.example', 'new@marsvik.example'];
  const lines = ['METHOD:REQUEST', 'BEGIN:VEVENT', 'UID:u1', `DTSTART:${start}`, 'DURATION:PT30M', 'SUMMARY:Prices'];
  const event = [...lines, ...guests.map((guest) => `ATTENDEE:mailto:${guest}`), 'END:VEVENT'];
  const data = Buffer.from(['BEGIN:VCALENDAR', ...event, 'END:VCALENDAR'].join('\r\n')).toString('base64');
  const mail = { from: 'ann@marsvik.example', subject: 'Prices', body: 'Hello', messageId: '<u1>' };
  await app.api(importRoute, { ...mail, companyId: 'Comp-1', attachments: [{ name: 'invite.ics', mime: 'text/calendar', data }] });
  const [meeting] = app.store.getAll('activity').filter(({ subject }) => subject === 'Prices');
  expect(meeting).toMatchObject({ contactId: 'ann', contactIds: ['ann', 'bo'] });
  for (const contactId of ['ann', 'bo'])
    expect(await app.api(contactRelationship, { contactId })).toMatchObject({
      touches: expect.arrayContaining([expect.objectContaining({ type: 'meeting' })]),
    });
  // Whoever is taken off the guests was not there.
  await app.store.patch('activity', meeting!.id, { attendees: [{ email: 'bo@marsvik.example' }] });
  expect(app.store.get('activity', meeting!.id)).toMatchObject({ contactId: 'bo', contactIds: ['bo'] });
  // An invitation names its guests once the meeting is stored.
  await app.store.put('activity', { id: 'own', activityType: 'meeting' });
  await app.store.patch('activity', 'own', { attendees: [{ email: 'ann@marsvik.example' }] });
  expect(app.store.get('activity', 'own')).toMatchObject({ contactId: 'ann', companyId: 'Comp-1' });
});
