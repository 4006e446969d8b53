import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import { followUp } from '../../shared/after.ts';
import { correctMeeting, decideMeeting, meetingOnDay, mergeMeetings, noteOnMeeting, sweepMeetings } from '../../shared/log.ts';
import { rescheduleMail } from './asked-to-move.ts';
import { _txFileTranscriptNote } from './file-note.ts';
import { linkRecent } from './link-notes.ts';
import { matchRecording } from './log.ts';

const hour = 3_600_000;
const ago = (hours: number): string => new Date(Date.now() - hours * hour).toISOString();
let app: TestApp;
const get = (id: string): Activity | null => app.store.get('activity', id);
const sweep = () => app.api(sweepMeetings, {});

beforeEach(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'https://www.harlow.example/about' });
  await app.store.put('company', { id: 'marsvik', companyName: 'Marsvik' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Lee', email: 'dana@harlow.example', companyId: 'harlow' });
  await app.store.put('contact', { id: 'ole', firstName: 'Ole', email: 'ole@gmail.com', companyId: 'marsvik' });
});
afterEach(() => app.close());

/** An hour's meeting that began so many hours ago. */
function meet(id: string, hours: number, more: Partial<Activity> = {}): Promise<Activity> {
  const times = { meetingStart: ago(hours), meetingEnd: ago(hours - 1) };
  return app.store.put('activity', { id, subject: id, activityType: 'meeting', status: 'open', companyId: 'harlow', ...times, ...more });
}
const mail = (id: string, from: string, subject: string, body: string, more: object = {}) =>
  app.store.put('email', { id, messageId: id, addr: from, from, dir: 'in', date: ago(6), subject, body, ...more });

test('a meeting that ended was held, unless its own people asked to move it', async () => {
  const held = { status: 'done', outcome: 'held', heldVia: 'auto' };
  const open = { status: 'open' };
  await meet('plain', 5);
  await meet('moved', 4, { companyId: 'marsvik' });
  await meet('running', 0.5);
  await meet('nobody', 5, { companyId: '' });
  await meet('timed task', 5, { activityType: 'follow_up' });
  await meet('lead', 5, { companyId: '', entityType: 'lead', entityId: 'kim' });
  await meet('partner', 5, { companyId: '', entityType: 'partner', entityId: 'harbor' });
  await mail('m1', 'ole@gmail.com', 'Today', 'Hi,\n\nCan we move our call to Thursday?\n\nOn Monday Ann wrote:\n> let us reschedule');
  await mail('m2', 'stranger@gmail.com', 'Cancelled: plain', 'Sorry');
  await mail('m3', 'dana@harlow.example', 'Next steps', 'Great, can we move forward with the contract? No need to reschedule anything.');
  // Another meeting with the same people was called off.
  const off = 'BEGIN:VCALENDAR\r\nMETHOD:CANCEL\r\nBEGIN:VEVENT\r\nUID:tasting\r\nDTSTART:20300301T100000Z\r\nEND:VEVENT\r\nEND:VCALENDAR';
  const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(off).toString('base64') };
  await mail('m5', 'dana@harlow.example', 'Canceled: Tasting', '', { attachments: [file] });
  expect(await sweep()).toEqual({ ok: true, linked: 0, held: 3, waiting: 1, fromCalendar: 0 });
  expect(get('plain')).toMatchObject({ ...held, completedAt: get('plain')?.meetingEnd });
  expect(get('moved')).toMatchObject({ ...open, rescheduleMail: { emailId: 'm1', from: 'ole@gmail.com', said: 'Can we move our call' } });
  for (const id of ['running', 'nobody', 'timed task']) expect(get(id)).toMatchObject(open);

  // A colleague whom nobody knows, at the account's own domain.
  await meet('colleague', 3);
  await mail('m4', 'new@harlow.example', 'Demo', 'Something came up. Could we push it to next week?');
  const stamp = get('moved')?.updatedAt;
  expect(await sweep()).toMatchObject({ held: 0, waiting: 2 });
  expect(get('moved')?.updatedAt).toBe(stamp);
});

test.each([
  ['Können wir den Termin auf nächste Woche verschieben?', true],
  ['Je dois malheureusement annuler notre réunion de demain.', true],
  ['So sorry, I have to cancel tomorrow.', true],
  ['Something came up and I won’t make our 2pm.', true],
  ['I’m in a conflict then, could we do Friday instead?', true],
  ['Jon is ill, so the meeting on Thursday won’t take place.', true],
  ['Das Meeting morgen muss leider ausfallen.', true],
  ['Thanks for rescheduling! Could we change it to 50 seats?', false],
  ['See you at 3. If you need to reschedule, use this link.', false],
  ['We had to postpone our launch, but I can’t attend the fair either way.', false],
  ['Wir müssen die Lieferung verschieben, der Termin am Donnerstag bleibt.', false],
  ['The parcel won’t make it by Friday, but I will be there.', false],
  ['Unfortunately I have to cancel.', true],
  ['Any chance we could move our call to 3pm?', true],
  ['Would Thursday work instead?', true],
  ['So sorry I missed our call!', true],
  ['Ich muss leider absagen.', true],
  ['Sorry, I’m not going to be able to make it.', true],
  ['Could we make it Thursday?', true],
  ['Der Termin fällt leider aus.', true],
  ['We would love to move to next steps.', false],
  ['Please change it by Friday.', false],
  ['Can we talk on the phone instead?', false],
  ['Could we do 20 seats instead?', false],
  ['Looking forward to it. Need to reschedule? Click here.', false],
  ['Sorry for having to reschedule last week. See you tomorrow!', false],
  ['Could we move our meeting on Thursday to Friday?', true],
  ['Can we move Thursday to Friday?', true],
  ['I’m stuck in traffic and won’t make it.', true],
  ['What about next Tuesday instead?', true],
  ['Our meeting needs to be rescheduled.', true],
  ['Sorry I had to reschedule last time.', false],
  ['Can we change the meeting link to Zoom?', false],
  ['Können wir den Liefertermin verschieben?', false],
])('%j asks to move a meeting: %s', async (words, isAsked) => {
  const received = { id: 'm', from: 'ann@harlow.example', at: 5, subject: 'Re: Thursday', words: () => words };
  const people = { addresses: new Set([received.from]), domains: new Set<string>() };
  expect(Boolean(await rescheduleMail([received], people, 0, 10))).toBe(isAsked);
});

test.each([
  ['Need to reschedule our call', true],
  ['Re: Need to reschedule our call', false],
  ['Canceled: Demo', true],
  ['AW: Canceled: Demo', false],
])('“See you on Thursday.” below %j asks to move a meeting: %s', async (subject, isAsked) => {
  const received = { id: 'm', from: 'ann@harlow.example', at: 5, subject, words: () => 'See you on Thursday.' };
  const people = { addresses: new Set([received.from]), domains: new Set<string>() };
  expect(Boolean(await rescheduleMail([received], people, 0, 10))).toBe(isAsked);
});

test('a meeting for a whole day, or for several, is held once the last is over', async () => {
  const today = localDay(new Date());
  const start = new Date(`${today}T00:00`).toISOString();
  await meet('fair', 0, { allDay: true, dueDate: today, meetingStart: start, meetingEnd: '' });
  await meet('visit', 30, { endDate: today });
  await meet('done', 48, { allDay: true, meetingEnd: '' });
  app.now = () => Date.parse(`${today}T12:00`);
  await sweep();
  expect(['fair', 'visit', 'done'].map((id) => get(id)?.status)).toEqual(['open', 'open', 'done']);
});

test('a meeting that was held while the app was off for weeks is settled by the next start', async () => {
  await meet('long ago', 20 * 24);
  await sweep();
  expect(get('long ago')).toMatchObject({ status: 'done', heldVia: 'auto' });
});

test('what was written before a meeting got its time holds it back no more', async () => {
  await meet('asked', 4, { companyId: 'marsvik' });
  await meet('moved', 30, { rescheduleMail: { said: 'move our call' } as never });
  await meet('booked', 4, { createdAt: ago(5) });
  await mail('m1', 'ole@gmail.com', 'Today', 'Can we move our call?');
  await mail('m2', 'dana@harlow.example', 'Monday', 'Can we move our call to Thursday?');
  await app.store.patch('activity', 'moved', { meetingStart: ago(3), meetingEnd: ago(2) });
  expect(get('moved')).not.toHaveProperty('rescheduleMail');
  // On the calendar, a meeting that was moved is another row.
  const row = { source: 'outlook', subject: 'Review', startsAt: ago(2.5), endsAt: ago(2) };
  await app.store.put('company', { id: 'orlick', companyName: 'Orlick' });
  await app.store.put('contact', { id: 'kim', firstName: 'Kim', email: 'kim@gmail.com', companyId: 'orlick' });
  await mail('m3', 'kim@gmail.com', 'Monday', 'Can we move our call to Thursday?');
  await app.store.put('meeting', { id: 'r1', ...row, rec: { type: 'company', id: 'orlick' }, createdAt: ago(5) });
  expect(await sweep()).toMatchObject({ held: 2, waiting: 1, fromCalendar: 1 });
  expect(app.store.getAll('activity').find(({ source }) => source === 'calendar')).toMatchObject({ companyId: 'orlick', status: 'done' });
});

test('a meeting that was only taken for held is to come again once it is moved ahead', async () => {
  await meet('a', 5);
  await meet('b', 5, { status: 'done', outcome: 'held', heldVia: 'user' });
  await sweep();
  for (const id of ['a', 'b']) await app.store.patch('activity', id, { meetingStart: ago(-24), meetingEnd: ago(-25) });
  expect([get('a'), get('b')]).toMatchObject([{ status: 'open' }, { status: 'done', outcome: 'held' }]);
  for (const field of ['outcome', 'heldVia', 'completedAt']) expect(get('a')).not.toHaveProperty(field);
});

test('a meeting that its only guest declined waits for the user; one of several leaves it to the others', async () => {
  const guests = ['dana@harlow.example', 'lee@harlow.example'].map((email) => ({ email, name: '' }));
  await meet('alone', 5, { attendees: guests.slice(0, 1) });
  await meet('together', 5, { attendees: guests, companyId: 'marsvik' });
  await mail('m1', 'dana@harlow.example', 'Declined: Prices', '');
  // Outlook writes the subject in its user's language.
  await meet('abroad', 5, { attendees: [{ email: 'ole@gmail.com', name: '' }], companyId: 'marsvik' });
  const answered = (id: string, ...lines: string[]): object => {
    const text = ['BEGIN:VCALENDAR', 'BEGIN:VEVENT', `UID:${id}@zovira`, ...lines, 'END:VEVENT', 'END:VCALENDAR'].join('\r\n');
    return { attachments: [{ name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text).toString('base64') }] };
  };
  const no = answered('abroad', 'METHOD:REPLY', 'ATTENDEE;CN=Ole;PARTSTAT=DECL', ' INED:mailto:ole@gmail.com');
  await mail('m2', 'ole@gmail.com', 'Abgelehnt: Preise', '', no);
  // Whoever came after all, or was given the time that they had proposed, was there.
  const meetingStart = ago(5).replace(/\.\d+/, '');
  for (const name of ['kim', 'eva'])
    await meet(name, 5, { meetingStart, attendees: [{ email: `${name}@gmail.com`, name: '' }], companyId: 'marsvik' });
  await mail(
    'm3',
    'kim@gmail.com',
    'Declined: Prices',
    '',
    answered('kim', 'METHOD:REPLY', 'ATTENDEE;PARTSTAT=DECLINED:mailto:kim@gmail.com'),
  );
  const yes = answered('kim', 'METHOD:REPLY', 'ATTENDEE;PARTSTAT=ACCEPTED:mailto:kim@gmail.com');
  await mail('m4', 'kim@gmail.com', 'Accepted: Prices', '', { ...yes, date: ago(5.5) });
  const proposed = `DTSTART:${meetingStart.replace(/[-:]/g, '')}`;
  await mail('m5', 'eva@gmail.com', 'New Time Proposed: Prices', '', answered('eva', 'METHOD:COUNTER', proposed));
  await sweep();
  expect([get('alone'), get('together'), get('abroad')]).toMatchObject([
    { status: 'open', rescheduleMail: { said: 'Declined: Prices' } },
    { status: 'done' },
    { status: 'open', rescheduleMail: { said: 'Abgelehnt: Preise' } },
  ]);
  expect([get('kim'), get('eva')]).toMatchObject([{ status: 'done' }, { status: 'done' }]);
});

test('a colleague’s meeting is settled by their own app, and takes no entry of the user’s', async () => {
  await meet('theirs', 5, { syncedFromInstall: 'inst_colleague' });
  await meet('today', 1, { syncedFromInstall: 'inst_colleague' });
  expect(await sweep()).toMatchObject({ held: 0 });
  const activity = { activityType: 'call', subject: 'Price', status: 'done', companyId: 'harlow' };
  expect(await app.api(createActivity, { action: 'create', activity })).not.toHaveProperty('foldedInto');
  expect([get('theirs')?.status, get('today')?.status]).toEqual(['open', 'open']);
});

test('the user’s word stands, for as long as the meeting keeps its time', async () => {
  await meet('a', 5);
  expect(await app.api(decideMeeting, { activityId: 'a', outcome: 'perhaps' })).toMatchObject({
    error: 'Say held, not held or rescheduled.',
  });
  expect(await app.api(decideMeeting, { activityId: 'x', outcome: 'held' })).toMatchObject({ error: /not on the books/ as never });
  await meet('next week', -7 * 24);
  expect(await app.api(decideMeeting, { activityId: 'next week', outcome: 'held' })).toMatchObject({ error: /still to come/ as never });
  expect(get('next week')).toMatchObject({ status: 'open' });
  await sweep();
  await app.api(decideMeeting, { activityId: 'a', outcome: 'rescheduled' });
  expect(get('a')).toMatchObject({ status: 'open', outcome: 'rescheduled' });
  expect(get('a')).not.toHaveProperty('heldVia');
  expect(await sweep()).toMatchObject({ held: 0 });
  await app.store.patch('activity', 'a', { meetingStart: ago(3), meetingEnd: ago(2) });
  expect(get('a')).not.toHaveProperty('outcome');
  expect(await sweep()).toMatchObject({ held: 1 });
  await app.api(decideMeeting, { activityId: 'a', outcome: 'not_held' });
  expect(get('a')).toMatchObject({ status: 'cancelled', outcome: 'not_held' });
  expect(await app.api(decideMeeting, { activityId: 'a', outcome: 'held' })).toMatchObject({
    activity: { status: 'done', heldVia: 'user' },
  });
});

test('a recording goes to the meeting it was of, with one note, and stays there', async () => {
  await meet('early', 8);
  await meet('right', 5);
  await meet('elsewhere', 5, { companyId: 'marsvik' });
  const call = { status: 'done', createdAt: ago(4), endedAt: ago(4.5), durationMs: hour / 2, text: 'Hello.', summary: 'They want prices.' };
  const transcript = await app.store.put('transcript', { id: 't1', companyId: 'harlow', ...call });
  await _txFileTranscriptNote(transcript, { source: 'recording' }, app);
  await _txFileTranscriptNote(transcript, { source: 'recording' }, app);
  expect(get('right')).toMatchObject({ heldVia: 'recording', transcriptId: 't1', completedAt: call.endedAt });
  expect(app.store.getAll('note')).toMatchObject([
    { activityId: 'right', transcriptId: 't1', entityId: 'harlow', aiEvaluation: call.summary },
  ]);
  expect(await sweep()).toMatchObject({ linked: 0, held: 2 });
  expect(await linkRecent(app.store)).toEqual({ linked: 0, cleared: 0 });
});

test('a recording of a call that is still on waits for that, and is taken for no other meeting', async () => {
  await meet('before', 1.2, { companyId: 'marsvik' });
  const live = { app: 'Zoom', windowTitle: 'Zoom Meeting', title: '', titles: [], startedAt: ago(0.2), seenAt: ago(0), participants: [] };
  await app.store.put('detected_meeting', { id: 'Live-1', ...live, activityId: '', companyId: '', companyName: '', state: 'live' });
  const call = { status: 'done', endedAt: ago(0), durationMs: 0.2 * hour, text: 'Hello.', meetingSessionId: 'Live-1' };
  const transcript = await app.store.put('transcript', { id: 't1', ...call });
  await _txFileTranscriptNote(transcript, { source: 'recording' }, app);
  expect(get('before')).not.toHaveProperty('transcriptId');
  await meet('own', 0.2);
  await app.store.patch('detected_meeting', 'Live-1', { state: 'logged', activityId: 'own' });
  await sweep();
  expect([get('own')?.transcriptId, app.store.getAll('note')]).toMatchObject(['t1', [{ activityId: 'own', companyId: 'harlow' }]]);
});

test('a recording of a short meeting is not taken for the long one right after it', () => {
  const at = (minute: number): string => new Date(Date.UTC(2026, 2, 2, 10, minute)).toISOString();
  const meeting = (id: string, from: number, to: number): Activity => ({
    id,
    activityType: 'meeting',
    meetingStart: at(from),
    meetingEnd: at(to),
  });
  const day = [meeting('long', 60, 120), meeting('short', 50, 60)];
  expect(matchRecording({ endedAt: at(59), durationMs: 7 * 60_000 }, day)?.id).toBe('short');
});

test('a transcript that came as a note is tied to its meeting until it is deleted', async () => {
  await meet('a', 5);
  const note = { entityType: 'company', entityId: 'harlow', companyId: 'harlow', date: ago(3) };
  await app.store.put('note', { id: 'plain', ...note, text: 'They like it.' });
  await app.store.put('note', { id: 'tx', ...note, text: 'Dana: hello', isTranscript: true });
  expect(await linkRecent(app.store)).toEqual({ linked: 1, cleared: 0 });
  expect([get('a')?.transcriptId, app.store.get('note', 'tx')?.activityId]).toEqual(['tx', 'a']);
  await app.store.remove('note', 'tx');
  expect(await linkRecent(app.store)).toEqual({ linked: 0, cleared: 1 });
  expect(get('a')).not.toHaveProperty('transcriptId');

  const withLead = { entityType: 'lead', entityId: 'Lead-1' };
  await app.store.put('activity', { id: 'lead', activityType: 'meeting', meetingStart: ago(5), ...withLead });
  await app.store.put('note', { id: 'ofLead', ...withLead, date: ago(3), text: 'Ida: hello', isTranscript: true });
  await linkRecent(app.store);
  expect(get('lead')?.transcriptId).toBe('ofLead');

  // What was written down is not of the next meeting, however near that is.
  await meet('next', -0.2);
  await app.store.put('note', { id: 'before', ...note, date: ago(0), createdAt: ago(0), text: 'Dana: hello', isTranscript: true });
  await linkRecent(app.store);
  expect([get('a')?.transcriptId, get('next')?.transcriptId]).toEqual(['before', undefined]);

  // One that was planned weeks ago for a day, without an hour.
  await app.store.remove('activity', 'a');
  const planned = ago(30 * 24);
  await app.store.put('activity', {
    id: 'day',
    activityType: 'meeting',
    companyId: 'harlow',
    date: planned,
    createdAt: planned,
    dueDate: localDay(new Date(ago(3))),
  });
  await app.store.put('note', { id: 'tx2', ...note, text: 'Dana: hello', isTranscript: true });
  expect(await linkRecent(app.store)).toEqual({ linked: 1, cleared: 0 });
});

test('what is logged just now goes onto the meeting of today, and two rows of one meeting become one', async () => {
  await meet('a', 3);
  await meet('later', 1, { heldVia: 'auto', status: 'done', outcome: 'held' });
  const logged = {
    activityType: 'call',
    subject: 'They want the quote',
    notes: 'By Friday.',
    status: 'done',
    companyId: 'harlow',
    contactIds: ['dana'],
  };
  const folded = await app.api(createActivity, { action: 'create', activity: logged });
  expect(folded).toMatchObject({ foldedInto: 'later', activity: { heldVia: 'user' } });
  expect(await app.api(createActivity, { action: 'create', activity: { ...logged, dueDate: '2030-01-01' } })).not.toHaveProperty(
    'foldedInto',
  );
  const [note] = app.store.getAll('note');
  expect(note).toMatchObject({
    text: 'They want the quote\n\nBy Friday.',
    kind: 'meeting_note',
    mentions: [{ id: 'dana', label: 'Dana Lee' }],
  });

  expect(await app.api(noteOnMeeting, { activityId: 'a', text: '  ' })).toMatchObject({ error: 'Write the note first.' });
  await app.store.put('note', { id: 'empty', activityId: 'later', text: 'Meeting' });
  await meet('other', 3, { companyId: 'marsvik' });
  expect(await app.api(mergeMeetings, { from: 'later', into: 'other' })).toMatchObject({ error: 'Those are on different accounts.' });
  expect(await app.api(mergeMeetings, { from: 'later', into: 'a' })).toMatchObject({ ok: true, moved: 1 });
  expect([get('later'), app.store.get('note', 'empty'), app.store.get('note', note!.id)?.activityId]).toEqual([null, null, 'a']);
  expect(await app.request('/api/meetings/merge')).toMatchObject({ status: 405 });
});

test('a call that reached nobody, and a note that nobody came, make no held meeting', async () => {
  await meet('a', 1);
  const call = { activityType: 'call', subject: 'No answer, left a voicemail', status: 'done', companyId: 'harlow' };
  expect(await app.api(createActivity, { action: 'create', activity: call })).not.toHaveProperty('foldedInto');
  await app.api(noteOnMeeting, { activityId: 'a', text: 'Dana didn’t show up.' });
  expect(get('a')).toMatchObject({ status: 'open' });
});

test('what was written into a row outlives its merging', async () => {
  await meet('booked', 3);
  await app.store.put('activity', {
    id: 'by hand',
    activityType: 'meeting',
    companyId: 'harlow',
    status: 'done',
    notes: 'She wants 50 seats.',
  });
  expect(await app.api(mergeMeetings, { from: 'by hand', into: 'booked' })).toMatchObject({ moved: 1 });
  expect(app.store.getAll('note')).toMatchObject([{ activityId: 'booked', text: 'She wants 50 seats.' }]);
});

test('a correction takes the notes and the transcript along, and leaves the other account’s people', async () => {
  const meeting = await meet('a', 5, { contactId: 'dana', transcriptId: 't1' });
  await app.store.put('transcript', { id: 't1', companyId: 'harlow', endedAt: ago(4) });
  await app.api(noteOnMeeting, { activityId: 'a', text: 'It went well.' });
  // Done twice, it adds nothing.
  for (const tasks of [1, 2].map(() => [{ subject: 'Send the plan' }])) await app.api(followUp, { activityId: 'a', tasks });
  const day = new Date(meeting.meetingStart ?? '');
  day.setDate(day.getDate() - 2);
  expect(await app.api(correctMeeting, { activityId: 'a', date: '2999-01-01' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('still to come'),
  });
  const answer = await app.api(correctMeeting, { activityId: 'a', date: localDay(day), companyId: 'marsvik' });
  expect(answer).toMatchObject({ subject: 'a', changed: [/^held on /, 'on Marsvik'].map((text) => expect.stringMatching(text)) });
  expect(get('a')).toMatchObject({ meetingStart: day.toISOString(), companyId: 'marsvik', entityId: 'marsvik' });
  expect(get('a')).not.toHaveProperty('contactId');
  expect(app.store.get('transcript', 't1')).toMatchObject({ companyId: 'marsvik' });
  expect(await app.store.find('activity', { subject: 'Send the plan' })).toMatchObject([{ companyId: 'marsvik', entityId: 'marsvik' }]);
  const [note] = app.store.getAll('note');
  expect([note?.companyId, note?.entityId, localDay(new Date(note?.date ?? ''))]).toEqual([
    'marsvik',
    'marsvik',
    localDay(new Date(Date.now() - 48 * hour)),
  ]);
});

test('a meeting for a whole day is corrected to the day that was picked, also west of Greenwich', async () => {
  vi.stubEnv('TZ', 'America/New_York');
  onTestFinished(() => void vi.unstubAllEnvs());
  const days = { dueDate: '2026-03-05', meetingStart: '2026-03-05T00:00:00.000Z', meetingEnd: '2026-03-06T00:00:00.000Z' };
  await meet('a', 0, { allDay: true, status: 'done', ...days });
  expect(await app.api(correctMeeting, { activityId: 'a', date: '2026-03-05' })).toMatchObject({ changed: [] });
  await app.api(correctMeeting, { activityId: 'a', date: '2026-03-04' });
  expect(get('a')).toMatchObject({ dueDate: '2026-03-04', meetingStart: '2026-03-04T00:00:00.000Z' });
});

test('a meeting that moves to a partner keeps the partner’s people, and no plan that names the other account', async () => {
  await app.store.put('partner', { id: 'harbor', name: 'Harbor' });
  await app.store.put('contact', { id: 'pat', firstName: 'Pat', partnerId: 'harbor' });
  await meet('a', 5, { contactId: 'pat', contactIds: ['pat', 'dana'], afterPlan: { plan: null } as never });
  await app.api(correctMeeting, { activityId: 'a', companyId: 'harbor' });
  expect(get('a')).toMatchObject({ entityType: 'partner', contactId: 'pat', contactIds: ['pat'] });
  expect(get('a')).not.toHaveProperty('afterPlan');
  expect(await app.api(correctMeeting, { activityId: 'a', companyId: 'harbor' })).toMatchObject({ changed: [] });

  // Back where its guest works, it is with them again.
  await meet('b', 5, { attendees: [{ email: 'dana@harlow.example', name: 'Dana' }] });
  for (const companyId of ['harbor', 'harlow']) await app.api(correctMeeting, { activityId: 'b', companyId });
  expect(get('b')).toMatchObject({ contactId: 'dana', contactIds: ['dana'] });
});

test('the tasks of a meeting with a person or a lead go along to the account that it belongs to', async () => {
  const places = { ann: { entityType: 'contact', entityId: 'ann', contactId: 'ann' }, kim: { entityType: 'lead', entityId: 'kim' } };
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', email: 'ann@gmail.com' });
  for (const [id, place] of Object.entries(places)) {
    await meet(id, 5, { companyId: '', ...place });
    await app.store.put('activity', { id: `after ${id}`, activityType: 'task', subject: 'Quote', sourceMeetingId: id, ...place });
    await app.api(correctMeeting, { activityId: id, companyId: 'harlow' });
    expect(get(`after ${id}`)).toMatchObject({ entityId: 'harlow', companyId: 'harlow' });
  }
});

test('a customer meeting that stands on the calendar alone is logged once, unless it is private', async () => {
  const row = { source: 'outlook', subject: 'Review', startsAt: ago(5), endsAt: ago(4), rec: { type: 'company', id: 'harlow' } };
  await app.store.put('meeting', { id: 'm1', ...row });
  await app.store.put('meeting', { id: 'm2', ...row, rec: { type: 'company', id: 'marsvik' } });
  // The user logged it before the calendar was looked at: it gets its hour.
  await app.store.put('company', { id: 'orlick', companyName: 'Orlick' });
  await app.store.put('meeting', { id: 'm4', ...row, rec: { type: 'company', id: 'orlick' } });
  const byHand = { activityType: 'meeting', subject: 'Notes', status: 'done', companyId: 'orlick', dueDate: localDay(new Date(ago(5))) };
  await app.store.put('activity', { id: 'hand', ...byHand });
  await app.store.put('meeting', { id: 'm3', ...row, startsAt: ago(9), endsAt: ago(8), isPrivate: true });
  await meet('known', 5, { companyId: 'marsvik' });
  expect(await sweep()).toMatchObject({ held: 1, fromCalendar: 1 });
  const [logged] = app.store.getAll('activity').filter(({ source }) => source === 'calendar');
  expect(logged).toMatchObject({ subject: 'Review', companyId: 'harlow', outcome: 'held' });
  expect([get('hand')?.meetingStart, app.store.get('meeting', 'm4')?.loggedAs]).toEqual([row.startsAt, 'hand']);
  // What the user deletes stays away.
  await app.store.remove('activity', logged!.id);
  // And what is corrected is no second meeting.
  await app.api(correctMeeting, { activityId: 'known', date: localDay(new Date(ago(53))), companyId: 'orlick' });
  expect(await sweep()).toMatchObject({ fromCalendar: 0 });
  expect(get('known')).toMatchObject({ status: 'done', heldVia: 'user' });
});

test('a meeting that was over before anybody looked is logged, and so is one whose people come on file afterwards', async () => {
  const row = { source: 'outlook', startsAt: ago(5), endsAt: ago(4) };
  const guest = (email: string) => ({ attendees: [{ email, name: '' }] });
  await app.store.put('meeting', { id: 'm1', subject: 'Review', ...row, ...guest('dana@harlow.example') });
  await app.store.put('meeting', { id: 'm2', subject: 'First talk', ...row, ...guest('kari@fjord.example') });
  await app.store.put('meeting', { id: 'm3', subject: 'Dentist', ...row });
  expect(await sweep()).toMatchObject({ fromCalendar: 1 });
  await app.store.put('company', { id: 'fjord', companyName: 'Fjord', companyUrl: 'fjord.example' });
  expect(await sweep()).toMatchObject({ fromCalendar: 1 });
  const logged = app.store.getAll('activity').map(({ subject, companyId }) => [subject, companyId]);
  expect(Object.fromEntries(logged)).toEqual({ Review: 'harlow', 'First talk': 'fjord' });
});

test('colleagues who met about a customer have not met the customer', async () => {
  await app.saveConfig({ userEmail: 'me@seller.example' });
  const row = { source: 'outlook', startsAt: ago(5), endsAt: ago(4), organizer: { email: 'me@seller.example', name: 'Me' } };
  const guest = (email: string) => ({ attendees: [{ email, name: '' }] });
  await app.store.put('meeting', { id: 'm1', ...row, ...guest('tom@seller.example'), rec: { type: 'company', id: 'harlow' } });
  await app.store.put('meeting', { id: 'm2', ...row, ...guest('ole@gmail.com'), rec: { type: 'company', id: 'marsvik' } });
  await sweep();
  const types = app.store.getAll('activity').map(({ companyId, activityType }) => [companyId, activityType]);
  expect(Object.fromEntries(types)).toEqual({ harlow: 'internal_meeting', marsvik: 'meeting' });
});

test('the meeting of a day is known where the account had only one', async () => {
  const [start, day] = [ago(2), localDay(new Date(ago(2)))];
  const onDay = async () => (await app.api(meetingOnDay, { companyId: 'harlow', day })) as { meeting?: Partial<Activity> };
  await meet('off', 0, { meetingStart: start, status: 'cancelled' });
  await meet('other account', 0, { meetingStart: start, companyId: 'marsvik' });
  expect(await onDay()).toEqual({ ok: true });
  await meet('demo', 0, { meetingStart: start });
  expect((await onDay()).meeting?.id).toBe('demo');
  await meet('second', 0, { meetingStart: start });
  expect(await onDay()).toEqual({ ok: true });
});
