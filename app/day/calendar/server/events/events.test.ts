import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { importRoute } from '#mail/mailbox/shared/import.ts';
import {
  deleteEvent,
  foundInMail,
  importCalendar,
  listEvents,
  markInserted,
  parseEvents,
  saveEvent,
  takeChange,
} from '../../shared/events.ts';
import { localClock } from '../../shared/activity-days.ts';
import { readWhen } from '../../shared/written-time.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { makeMeetingSweep } from '../reminders.ts';
import { cleanName } from '../../shared/meeting-name.ts';
import { _meetingFromMail, formerStart } from './meeting-in-mail.ts';
import { _eventDetect } from './detect.ts';
import { _eventParse, _eventParseAll } from './parse.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  await app.store.put('contact', { id: 'Cont-1', companyId: 'Comp-1', firstName: 'Elin', email: 'elin@marsvik.example' });
});
afterAll(() => app.close());

const now = new Date(2026, 0, 10, 12);
const onThisClock = (at: string): string => `${localDay(new Date(at))}T${localClock(new Date(at))}`;

test.each<[string, string, object]>([
  [
    'an announcement',
    'Spring Tasting\nThursday, March 5, 2026\n6:00 PM – 9:00 PM\nPier 3, Bergen\nhttps://x.example/r',
    {
      name: 'Spring Tasting',
      startsAt: '2026-03-05T18:00',
      endsAt: '2026-03-05T21:00',
      venue: 'Pier 3, Bergen',
      url: 'https://x.example/r',
    },
  ],
  [
    'a form',
    'Event: Demo day\nWhen: 12 February 2026, 14:00-15:00\nWhere: Room 4',
    { name: 'Demo day', startsAt: '2026-02-12T14:00', venue: 'Room 4' },
  ],
  [
    'a sentence',
    'Join us for the Summit on March 4 at 6pm.\nWe look forward to it.',
    { name: 'Join us for the Summit', startsAt: '2026-03-04T18:00', venue: '' },
  ],
  [
    'an invitation with a day to answer by',
    'Please RSVP by Monday, February 2\nWinter Party\nFebruary 20, 2026 at 7 PM\nSpeaker: Dana Lee\nQuay 9',
    { name: 'Winter Party', startsAt: '2026-02-20T19:00', venue: 'Quay 9' },
  ],
  [
    'what a booking page tells its owner',
    'A new event has been scheduled.\nInvitee:\nDana Lee\ndana@harlow.example\nEvent Date/Time:\n10:00am - Tuesday, 10 February 2026\nReply to confirm',
    { name: 'Dana Lee', startsAt: '2026-02-10T10:00', venue: '' },
  ],
  [
    'a line of a programme',
    'Agenda\nThu, Mar 5, 2:30 PM – Demo with Dana (Harlow)',
    { name: 'Demo with Dana (Harlow)', startsAt: '2026-03-05T14:30' },
  ],
  ['days in words', 'Fachmesse\n12. bis 14. März 2026\nHalle 4', { name: 'Fachmesse', startsAt: '2026-03-12', venue: 'Halle 4' }],
  ['a table', 'Dinner at The Grill\nFriday, March 6 at 7:30 PM\nParty of 4\nQuay 9', { name: 'Dinner at The Grill', venue: 'Quay 9' }],
  ['a line of a diary', '14/03/2026 10:00-11:30 Site visit', { name: 'Site visit', startsAt: '2026-03-14T10:00' }],
  [
    'the copy of a calendar’s invitation',
    'Intro call\nTuesday, February 10 · 2:00 – 3:00pm\nTime zone: America/New_York\nGoogle Meet joining info',
    { name: 'Intro call', startsAt: onThisClock('2026-02-10T19:00Z'), endsAt: onThisClock('2026-02-10T20:00Z'), venue: '' },
  ],
  ['a place behind a bar', 'Partner Summit\nMarch 9-11, 2026 | Quay 4', { name: 'Partner Summit', venue: 'Quay 4' }],
  ['a sentence with a verb', 'The site visit takes place on March 4, 2026 at 9:30 in Bergen.', { name: 'The site visit' }],
  ['a day whose neighbour has a time', '- Contract by Jan 15\n- Workshop Jan 22, 9:00–12:00', { name: 'Contract', startsAt: '2026-01-15' }],
  ['a day without a time', 'Fair\n14.03.2026', { name: 'Fair', startsAt: '2026-03-14', timeStart: '', endsAt: '' }],
])('%s is read as an event', (_, text, event) => expect(_eventParse(text, now)).toMatchObject(event));

test.each([
  ['I will answer by Friday at five.', undefined],
  ['We meet January 14, 2026 at 2 pm', undefined],
  ['Your appointment is scheduled for January 14.', undefined],
  ['Hi Ann,\nYour appointment is scheduled for January 14, 2026 at 2:30 PM.', 'Your reminder'],
  ['Email not displaying correctly? View it in your browser\nBooked: Jan 20 at 10am', 'Your reminder'],
  ['Booked on 10 January 2026 at 09:12\nOutbound\nWed 14 Jan 2026\nOslo 18:05', 'Your reminder'],
  ['Please pay by January 14, 2026 5:00 PM. Register at our portal.', undefined],
  ['Dear Ann,\n\nThe training is scheduled for January 14, 2026, 9:30 AM.', 'Your reminder'],
  ['I’d like to invite you to lunch on January 14 at 12:30 PM.\n\nDana', 'Your reminder'],
  ['Booking invoice 2231, written at 10:14\nDue date: January 24, 2026', undefined],
])('%j announces %s', (text, name) => expect(_eventDetect(text, 'Re: Your reminder', now)?.name).toBe(name));

test.each([
  ['Booking NX7: your e-ticket', 'Date of issue 06JAN26\nFlight Date Departs Arrives\nNA123 14JAN 18:05 07:30', '2026-01-14T18:05'],
  ['Change to your reservation', 'Your departure changed from 6:05 PM to 7:40 PM on Wednesday, January 14, 2026.', '2026-01-14T19:40'],
  ['Reminder: your appointment', 'See you tomorrow at 9:15 AM at Harbor Dental.', '2026-01-11T09:15'],
  ['Ihre Reservierung', 'Hallo Ann,\nMi., 14. Januar um 19:30 Uhr für 2 Personen', '2026-01-14T19:30'],
])('what the user booked is named as its mail is: %s', (subject, text, startsAt) => {
  expect(_eventDetect(text, subject, now)).toMatchObject({ name: subject, startsAt });
});

test.each([
  ['Wir laden Sie am Mittwoch, den 14. Januar 2026, um 14 Uhr ein.\n\nMit freundlichen Grüßen\nJana Abel', 'Invitation', ''],
  ['Wann: Mittwoch, 14. Januar 2026, 14:00 Uhr\nOrt: Hafenstraße 5, Hamburg', 'Invitation', 'Hafenstraße 5, Hamburg'],
  ['Nous vous invitons\nle mercredi 14 janvier 2026 de 14h à 16h\nHôtel Bristol, Paris', 'Invitation', 'Hôtel Bristol, Paris'],
  ['Come to our factory on Wednesday 14 January at 14.00.\n\nMikko', 'Come to our factory', ''],
  ['Ice Day\nWednesday 14 January, 14.00-16.00\nRoom 4', 'Ice Day', 'Room 4'],
  ['Ice Day\nWednesday 14 January, 14.00 - 16.00, at the quay\n\nKind regards,\nSiri Hansen', 'Ice Day', ''],
  ['The Fjord\nWed, Jan 14, 2026 at 2 PM\nTable for 4\nModify or cancel your reservation', 'The Fjord', ''],
  ['Thank you for joining us on January 6 at 10:00!\nNext webinar\nJanuary 14, 2 PM', 'Next webinar', ''],
])('%j invites to %j at %j', (text, name, venue) => {
  expect(_eventDetect(text, 'Invitation', now)).toMatchObject({ name, startsAt: '2026-01-14T14:00', venue });
});

test.each([
  ['Departs 18:40 San Francisco (SFO)\nArrives 07:10 New York (JFK) +1', '2026-01-14T02:40:00.000Z'],
  ['SFO → JFK\nDeparture 6:40 PM – 3:05 AM', '2026-01-14T02:40:00.000Z'],
  ['Flight NA5 to Tokyo\n13:05\nSeattle', '2026-01-13T21:05:00.000Z'],
  ['Dinner at 18:40\nHarbor Grill, San Francisco', new Date(2026, 0, 13, 18, 40).toISOString()],
])('a journey begins on the clock of the place that it leaves from: %j', (text, startsAt) => {
  const found = _eventDetect(`Your booking for January 13, 2026\n${text}`, 'Your booking', now);
  expect(new Date(found?.startsAt ?? 0).toISOString()).toBe(startsAt);
});

test.each([
  'Bahnhofstraße 5, San Francisco',
  'San Francisco\nZugangsdaten: 1234',
  'Airport Hotel, San Francisco',
  'Pier 5, San Francisco\nShuttles depart from the garage',
  'San Francisco Jazz, vol. 3',
])('a meeting is no journey, and keeps its end: %j', (place) => {
  const found = _eventDetect(`You are invited on January 14, 2026, 2:30 PM – 3:30 PM\n${place}`, 'Invitation', now);
  expect(found).toMatchObject({ timeStart: '14:30', timeEnd: '15:30', notes: '' });
});

test('a programme gives six events, each once', () => {
  const talks = Array.from({ length: 10 }, (_, at) => `Talk ${'abcdefghij'[at]}bc, March ${at + 1} 10:00`);
  expect(_eventParseAll(talks.join('\n'), now)).toHaveLength(6);
  expect(_eventParseAll([talks[0], 'Coffee', talks[3], talks[3]].join('\r\n'), now).map(({ name }) => name)).toEqual([
    'Talk abc',
    'Talk dbc',
  ]);
  const webinars = 'Our webinars:\nMar 4 – Selling on ice – 11:00 AM\nMar 11 – Forecasts – 2:00 PM';
  expect(_eventParseAll(webinars, now)).toMatchObject([
    { name: 'Selling on ice', startsAt: '2026-03-04T11:00' },
    { name: 'Forecasts', startsAt: '2026-03-11T14:00' },
  ]);
  const letter = 'Hi Kim,\n\nPlant tour\nJanuary 14, 10 AM\n\nDana';
  expect(_eventParseAll(letter, now).map(({ name }) => name)).toEqual(['Plant tour']);
  const steps = 'Jan 12 – Kickoff (Oslo)\nFeb 2 – Review (remote)';
  expect(_eventParseAll(steps, now)).toMatchObject([
    { name: 'Kickoff (Oslo)', startsAt: '2026-01-12', venue: '' },
    { name: 'Review (remote)', startsAt: '2026-02-02' },
  ]);
  const demos = 'Dates to choose from:\n- Mar 4: First look, 10 AM\n- Mar 11: Deep dive, 2 PM';
  expect(_eventParseAll(demos, now)).toMatchObject([
    { name: 'First look', startsAt: '2026-03-04T10:00' },
    { name: 'Deep dive', startsAt: '2026-03-11T14:00' },
  ]);
});

test.each([
  [
    'Tuesday, July 14, 2026 2:00 PM-3:00 PM (UTC-05:00) Eastern Time (US & Canada).',
    '2026-07-14T14:00',
    '2026-07-14T15:00',
    'America/New_York',
  ],
  ['Wednesday Jul 15, 2026 ⋅ 2pm – 3pm (Central European Time - Oslo)', '2026-07-15T14:00', '2026-07-15T15:00', 'Europe/Oslo'],
  ['onsdag 15. juli 2026 kl. 14.00-15.00', '2026-07-15T14:00', '2026-07-15T15:00', ''],
  ['January 14 10:00 PM to January 15 1:00 AM (GMT+05:30)', '2026-01-14T22:00', '2026-01-15T01:00', '+05:30'],
  ['Jan 12, 2026 9:30 AM Mumbai, Kolkata, New Delhi', '2026-01-12T09:30', '', 'Asia/Kolkata'],
  ['Jan 12, 2026 10:00 AM London', '2026-01-12T10:00', '', 'Europe/London'],
  ['10:00am - Tuesday, 13 January 2026 (Central European Time)', '2026-01-13T10:00', '', 'Europe/Warsaw'],
  ['March 3, 11 - 1pm', '2026-03-03T11:00', '2026-03-03T13:00', ''],
  ['mar. 3 nov. 2026 14:00', '2026-11-03T14:00', '', ''],
  ['Jan 14, 12 noon – 1pm CET', '2026-01-14T12:00', '2026-01-14T13:00', 'Europe/Berlin'],
  ['mercredi 14 janvier de 14h à 15h30', '2026-01-14T14:00', '2026-01-14T15:30', ''],
  ['La réunion du 14 janvier à 14:30 est confirmée', '2026-01-14T14:30', '', ''],
  ['Wed, 14 Jan 2026 14:30:00 +0100', '2026-01-14T14:30', '', '+01:00'],
  ['Wed 1/14, half past two', '2026-01-14T14:30', '', ''],
  ['The kickoff is on 1/14 from 2 to 4pm', '2026-01-14T14:00', '2026-01-14T16:00', ''],
  ['Tue, Jan 13 at 2pm or Wed, Jan 14 at 4pm?', '2026-01-13T14:00', '', ''],
  ['Jan 14 at 2:30pm UK time', '2026-01-14T14:30', '', 'Europe/London'],
  ['Wed 4/2 at 2:30, London time', '2026-02-04T14:30', '', 'Europe/London'],
])('%s', (line, startsAt, endsAt, timezone) => expect(readWhen(line, now)).toEqual({ startsAt, endsAt, timezone }));

const room = 'https://harlow.zoom.us/j/5551234567';
const moment = (here: string): string => new Date(here).toISOString();
const bookingPage = (subject: string, ...lines: string[]): [string, string] => [subject, [...lines, 'Location:', room].join('\n')];
test.each<[string, string, string, string | undefined, string?]>([
  ['a day and a time in lines of their own', 'Demo', `Date: Wed, January 14\nTime: 2 - 3pm GMT\n${room}`, '2026-01-14T14:00:00.000Z'],
  [
    'a booking page’s confirmation',
    ...bookingPage('Confirmed', 'Your call with Dana at 10:00am - Wednesday, January 14, 2026 (Central European Time) is scheduled.'),
    '2026-01-14T09:00:00.000Z',
  ],
  [
    'a booking that was moved',
    ...bookingPage(
      'Updated: Call',
      'Former Date/Time:',
      '10:00 UTC - January 14, 2026',
      'Updated Date/Time:',
      '11:00 UTC - January 15, 2026',
    ),
    '2026-01-15T11:00:00.000Z',
    '2026-01-14T10:00:00.000Z',
  ],
  [
    'a booking that was called off',
    ...bookingPage('Canceled: Call with Dana', 'Event Date/Time:', '10:00 UTC - January 14, 2026'),
    undefined,
    '2026-01-14T10:00:00.000Z',
  ],
  [
    'one who asks for another time',
    'Demo',
    `Can we move our call from Jan 13 2pm UTC to Jan 14 3pm UTC? ${room}`,
    '2026-01-14T15:00:00.000Z',
  ],
  ['one who moves it', 'Demo', `Our call moves from Jan 13 2pm UTC to Jan 14 3pm UTC. ${room}`, '2026-01-14T15:00:00.000Z'],
  ['one who leaves the choice', 'Demo', `These suit me:\n- Tue Jan 13, 10 AM\n- Wed Jan 14, 2 PM\n${room}`, undefined],
  [
    'a German calendar’s copy',
    'WG: Demo',
    `Zeit: Mittwoch, 14. Januar 2026 14:00-15:00 (UTC+01:00) Berlin\n\n${room}`,
    '2026-01-14T13:00:00.000Z',
  ],
  [
    'one whose link stands further below',
    'Demo',
    `Looking forward to our call on January 14 at 2pm UTC.\n\nThe link:\n${room}`,
    '2026-01-14T14:00:00.000Z',
  ],
  ['one of the next days, in German', 'AW: Termin', `Guten Morgen,\ngerne am Dienstag um 14 Uhr: ${room}`, moment('2026-01-13T14:00')],
  ['tomorrow in French', 'Point', `Je vous propose demain à 14h30 : ${room}`, moment('2026-01-11T14:30')],
  ['one of the next days', 'Demo', `Let’s talk on Tuesday at 2:30, London time:\n${room}`, '2026-01-13T14:30:00.000Z'],
  [
    'a mail that was sent on at once',
    'Fwd: Demo',
    `Please join.\n\n---------- Forwarded message ---------\nFrom: Ann <ann@x.example>\nDate: Sat, Jan 10, 2026 at 11:50 AM\nSubject: Demo\nTo: <bo@x.example>\n\nLet’s talk on January 14 at 2pm UTC: ${room}`,
    '2026-01-14T14:00:00.000Z',
  ],
  ['a recording', 'Your recording', `Date: Jan 5, 2026 02:30 PM UTC\n${room}`, undefined],
  ['a webinar to register for', 'Webinar', `When: Jan 21, 2026 11:00 AM UTC\nhttps://harlow.zoom.us/webinar/register/WN_1`, undefined],
  [
    'an answer that quotes its invitation',
    'Re: Demo',
    `I can’t make it.\n\nOn Jan 5, 2026 Ann wrote:\n> When: Jan 14, 2026 2pm UTC\n> ${room}`,
    undefined,
  ],
])('the meeting of %s', (_, subject, text, startsAt, former = '') => {
  const mail = { subject, date: now.toISOString() };
  expect([_meetingFromMail(mail, text, now.getTime())?.startsAt, formerStart(mail, text, now.getTime())]).toEqual([startsAt, former]);
});

test('who asks whether a time suits has no meeting yet; the question mark in its link asks nothing', () => {
  const asked = ['Does January 14 at 2pm UTC suit you?', 'Our call is on January 14 at 2pm UTC:'].map(
    (words) => _meetingFromMail({}, `${words} ${room}?pwd=abc`, now.getTime())?.isAsked,
  );
  expect(asked).toEqual([true, false]);
});

const day = 86_400_000;
const stamp = (days: number): string => new Date(Date.now() + days * day).toISOString().replace(/[-:]|\.\d+/g, '');
const calendar = (start: string, method = 'REQUEST'): string =>
  [
    'BEGIN:VCALENDAR',
    `METHOD:${method}`,
    'BEGIN:VEVENT',
    'UID:u1@marsvik',
    `DTSTART:${start}`,
    'DURATION:PT30M',
    'SUMMARY:Prices',
    'SEQUENCE:1',
    'LOCATION:https://teams.microsoft.com/l/meetup-join/1',
    'ORGANIZER:mailto:Elin@marsvik.example',
    'ATTENDEE:mailto:ann@quill.example',
    'END:VEVENT',
    'END:VCALENDAR',
  ].join('\r\n');
const importWith = (text: string, messageId: string): ReturnType<typeof app.api<object, unknown>> =>
  app.api(importRoute, {
    from: 'Elin <elin@marsvik.example>',
    subject: 'Invitation: Prices',
    body: 'Hello',
    messageId,
    attachments: [{ name: 'invite.ics', mime: 'text/calendar', data: Buffer.from(text).toString('base64') }],
  });

test('an imported invitation is a meeting on its account; imported again it keeps what the user decided', async () => {
  const start = stamp(3);
  await importWith(calendar(start), 'one');
  const [meeting] = app.store.getAll('activity');
  expect(meeting).toMatchObject({
    subject: 'Prices',
    status: 'open',
    companyId: 'Comp-1',
    icsOrganizer: 'elin@marsvik.example',
    icsSequence: 1,
  });
  await app.store.patch('activity', meeting!.id, { status: 'cancelled', notes: 'Too dear', companyId: 'Comp-2' });
  await importWith(calendar(start), 'one');
  expect(app.store.getAll('activity')).toMatchObject([{ status: 'cancelled', notes: 'Too dear', companyId: 'Comp-2' }]);
  await importWith(calendar(stamp(4), 'CANCEL'), 'two');
  await importWith(calendar(stamp(4), 'COUNTER').replace('SEQUENCE:1', 'SEQUENCE:2'), 'proposed');
  expect(app.store.getAll('activity')).toMatchObject([{ meetingStart: meeting!.meetingStart }]);
  await importWith(calendar(stamp(-4)), 'three');
  expect(app.store.getAll('activity')[1]).toMatchObject({ status: 'done', completedAt: expect.any(String) });
});

test('of the mails about a visit that was moved twice, the last alone waits for an answer', async () => {
  const sweep = makeMeetingSweep(app);
  for (const [at, id] of ['visit', 'visit-moved', 'visit-again'].entries()) {
    const text = calendar(stamp(6 + at))
      .replace('u1@', 'visit@')
      .replace('SEQUENCE:1', `SEQUENCE:${at}`)
      .replace(/https:\/\/\S+/g, 'Pier 4');
    const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text).toString('base64') };
    await app.store.put('email', { id, dir: 'in', date: new Date(Date.now() + at).toISOString(), attachments: [file] });
    await sweep();
  }
  expect(['visit', 'visit-moved', 'visit-again'].map((id) => app.store.get('email', id)?.noreply)).toEqual([true, true, undefined]);
});

test('a calendar file that is dropped is on the calendar once', async () => {
  const text = calendar(stamp(5)).replace('u1@', 'dropped@');
  expect(await app.api(importCalendar, { name: 'visit.ics', text })).toEqual({ ok: true, logged: 1, updated: 0 });
  expect(await app.api(importCalendar, { name: 'visit.ics', text })).toEqual({ ok: true, logged: 0, updated: 1 });
  const [first, last] = [stamp(20), stamp(22)].map((time) => time.slice(0, 8));
  const fair = calendar(first!).replace('u1@', 'fair@').replace('DURATION:PT30M', `DTEND;VALUE=DATE:${last}`);
  await app.api(importCalendar, { name: 'fair.ics', text: fair });
  const day = (written = ''): string => written.replace(/^(....)(..)/, '$1-$2-');
  const lastDay = new Date(Date.parse(day(last)) - 86_400_000).toISOString().slice(0, 10);
  expect(app.store.getAll('activity').at(-1)).toMatchObject({ allDay: true, dueDate: day(first), endDate: lastDay });
  expect(await app.api(importCalendar, { name: 'x.pdf', text: '%PDF' })).toEqual({ ok: false, error: '“x.pdf” holds no meeting.' });
});

test('a meeting follows its organizer, who moves it and then calls it off', async () => {
  const sweep = makeMeetingSweep(app);
  const arrive = async (id: string, text: string, minute: number, from = 'Elin <elin@marsvik.example>'): Promise<void> => {
    const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text.replace('u1@', 'follows@')).toString('base64') };
    const date = new Date(Date.now() + minute * 60_000).toISOString();
    await app.store.put('email', { id, dir: 'in', from, date, attachments: [file] });
  };
  const standing = async (): Promise<unknown[]> => {
    const [rows, own] = [await app.store.find('meeting', { uid: 'follows@marsvik' }), await app.store.find('activity', { notes: 'Mine' })];
    return [rows.filter(({ doneAt }) => !doneAt).map(({ emailId }) => emailId), own.map(({ status, dueDate }) => [status, dueDate])];
  };
  const [first, second] = [stamp(6), stamp(8)];
  const dayOf = (written: string): string => localDay(new Date(written.replace(/^(....)(..)(.....)(..)/, '$1-$2-$3:$4:')));
  await arrive('asked', calendar(first), 0);
  await sweep();
  await app.api(importCalendar, { name: 'x.ics', text: calendar(first).replace('u1@', 'follows@') });
  const put = app.store.getAll('activity').find(({ icsUid }) => icsUid?.includes('follows@'));
  await app.store.patch('activity', put?.id ?? '', { notes: 'Mine' });
  expect(await standing()).toEqual([['asked'], [['open', dayOf(first)]]]);
  await arrive('moved', calendar(second).replace('SEQUENCE:1', 'SEQUENCE:2'), 1);
  // Whoever opens that mail at once finds the meeting moved, and puts no other beside it.
  await app.api(foundInMail, { id: 'moved' });
  expect(await standing()).toEqual([[], [['open', dayOf(second)]]]);
  await sweep();
  expect(await standing()).toEqual([['moved'], [['open', dayOf(second)]]]);
  // One meeting waits for one answer.
  expect(['asked', 'moved'].map((id) => app.store.get('email', id)?.noreply)).toEqual([true, undefined]);
  // Every guest has what it takes to write so.
  const off = calendar(second, 'CANCEL').replace('SEQUENCE:1', 'SEQUENCE:2');
  await arrive('forged', off, 2, 'Jon <jon@elsewhere.example>');
  await arrive('forged-move', calendar(first).replace('SEQUENCE:1', 'SEQUENCE:3'), 2, 'Jon <jon@elsewhere.example>');
  await sweep();
  expect(await standing()).toEqual([['moved'], [['open', dayOf(second)]]]);
  expect(app.store.get('email', 'moved')?.noreply).toBeUndefined();
  expect(await app.api(foundInMail, { id: 'forged' })).toMatchObject({ asked: {}, meeting: null });
  expect(await app.api(foundInMail, { id: 'forged-move' })).toMatchObject({ asked: { startsAt: expect.any(String) } });
  // A colleague of the organizer's speaks for them.
  await arrive('off', off, 3, 'The office <office@mail.marsvik.example>');
  await sweep();
  expect(await standing()).toEqual([[], [['cancelled', dayOf(second)]]]);
  expect(await app.api(foundInMail, { id: 'forged' })).not.toHaveProperty('asked');
});

test('a file that names thousands of meetings has only the first of them looked up', async () => {
  const event = (at: number): string => `BEGIN:VEVENT\r\nUID:many${at}\r\nDTSTART:${stamp(5)}\r\nSUMMARY:x\r\nEND:VEVENT\r\n`;
  const text = `BEGIN:VCALENDAR\r\nMETHOD:CANCEL\r\n${Array.from({ length: 3000 }, (_, at) => event(at)).join('')}END:VCALENDAR`;
  const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text).toString('base64') };
  await app.store.put('email', { id: 'many', dir: 'in', from: 'x@elsewhere.example', attachments: [file] });
  const found = vi.spyOn(app.store, 'find');
  await app.api(foundInMail, { id: 'many' });
  expect(found.mock.calls.length).toBeLessThan(500);
  found.mockRestore();
});

test('a mail that is not from the organizer changes a meeting once the user says so', async () => {
  const text = (method?: string): string => calendar(stamp(9), method).replace('u1@', 'assistant@');
  await app.api(importCalendar, { name: 'x.ics', text: text() });
  const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text('CANCEL')).toString('base64') };
  await app.store.put('email', { id: 'by-assistant', dir: 'in', from: 'bot@assistant.example', attachments: [file] });
  const status = (): unknown => app.store.getAll('activity').find(({ icsUid }) => icsUid?.includes('assistant@'))?.status;
  // Nor does the organizer's name help whose domain did not send it.
  await app.store.put('email', { id: 'in-their-name', dir: 'in', from: 'elin@marsvik.example', isForged: true, attachments: [file] });
  for (const id of ['by-assistant', 'in-their-name']) expect(await app.api(foundInMail, { id })).toMatchObject({ asked: {} });
  expect(status()).toBe('open');
  expect(await app.api(takeChange, { id: 'by-assistant' })).toEqual({ ok: true, changed: 1 });
  expect(status()).toBe('cancelled');
});

test('a meeting follows programs that count no versions, and one that calls it off in a file of another kind', async () => {
  const [first, second] = [stamp(6), stamp(8)];
  const read = (start: string, written: number, ...more: string[]): Promise<unknown> => {
    const text = calendar(start, 'PUBLISH').replace('u1@', 'uncounted@');
    return app.api(importCalendar, {
      name: 'x.ics',
      text: text.replace('SEQUENCE:1', [`DTSTAMP:${stamp(written)}`, ...more].join('\r\n')),
    });
  };
  const standing = (): unknown[] =>
    app.store
      .getAll('activity')
      .filter(({ icsUid }) => icsUid?.includes('uncounted@'))
      .map(({ status, meetingStart = '' }) => [status, meetingStart.replace(/[-:]|\.\d+/g, '')]);
  await read(first, -3);
  await read(second, -2);
  expect(standing()).toEqual([['open', second]]);
  await read(second, -1, 'STATUS:CANCELLED');
  expect(standing()).toEqual([['cancelled', second]]);
});

test('what a guest answers by mail stands on the meeting, the last word for good, and nobody answers for another; who comes is asked for no call meanwhile', async () => {
  const guests = ['elin', 'jon'].map((name) => ({ email: `${name}@marsvik.example`, name }));
  const later = '2999-01-04T10:00:00.000Z';
  await app.store.put('activity', { id: 'Act-own', subject: 'Prices', attendees: guests, inviteSequence: 1, meetingStart: later });
  for (const { name: id, email } of guests) {
    await app.store.put('contact', { id, email });
    await app.store.put('scheduled_email', { id: `next-${id}`, contactId: id, sequenceId: 's', status: 'pending', dueAt: later });
  }
  const answers = [
    ['elin', 'elin', 'ACCEPTED', 1],
    ['elin', 'elin', 'DECLINED', 1],
    ['elin', 'elin', 'ACCEPTED', 0],
    ['jon', 'elin', 'ACCEPTED', 1],
  ] as const;
  for (const [minute, [who, sender, said, sequence]] of answers.entries()) {
    const text = `BEGIN:VCALENDAR\r\nMETHOD:REPLY\r\nBEGIN:VEVENT\r\nUID:Act-own@zovira\r\nSEQUENCE:${sequence}\r\nATTENDEE;PARTSTAT=${said}:mailto:${who}@marsvik.example\r\nEND:VEVENT\r\nEND:VCALENDAR`;
    const file = { name: 'reply.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text).toString('base64') };
    const date = new Date(Date.now() + minute * 60_000).toISOString();
    await app.store.put('email', { id: `said-${minute}`, dir: 'in', addr: `${sender}@marsvik.example`, date, attachments: [file] });
  }
  // Whoever opens the answer finds it on the meeting at once.
  await app.api(foundInMail, { id: 'said-0' });
  expect(app.store.get('activity', 'Act-own')?.attendees).toMatchObject([{ response: 'accepted' }, guests[1]]);
  // A restart reads all of it again.
  for (const _again of [1, 2]) await makeMeetingSweep(app)();
  expect(app.store.get('activity', 'Act-own')?.attendees).toMatchObject([{ response: 'declined' }, guests[1]]);
  expect(app.store.get('activity', 'Act-own')?.attendees).not.toMatchObject([{}, { response: 'accepted' }]);
  expect(app.store.get('scheduled_email', 'next-elin')).toMatchObject({ status: 'paused', pauseReason: 'call booked' });
  expect(app.store.get('scheduled_email', 'next-jon')?.status).toBe('pending');
});

test('a date of a series is followed however often it moves, and the series when it moves as a whole', async () => {
  const of = (text: string): string => text.replace('u1@', 'series@');
  const read = (text: string): Promise<unknown> => app.api(importCalendar, { name: 'x.ics', text: of(text) });
  const standing = async (): Promise<unknown[]> => {
    const dates = app.store.getAll('activity').filter(({ icsUid }) => icsUid?.includes('series@'));
    return dates.map(({ status, meetingStart = '' }) => [status, meetingStart.replace(/[-:]|\.\d+/g, '')]);
  };
  const [first, next, moved, afterMoved, again] = [5, 12, 6, 13, 7].map(stamp) as [string, string, string, string, string];
  const change = (start: string, sequence: number, method?: string): string =>
    calendar(start, method).replace('SEQUENCE:1', `SEQUENCE:${sequence}\r\nRECURRENCE-ID:${first}`);
  const weekly = (start: string, sequence: number): string =>
    calendar(start).replace('SEQUENCE:1', `SEQUENCE:${sequence}\r\nRRULE:FREQ=WEEKLY;COUNT=2`);
  await read(weekly(first, 1));
  for (const [at, start] of [moved, again].entries()) {
    await read(change(start, at + 2));
    expect(await standing()).toEqual([
      ['open', start],
      ['open', next],
    ]);
  }
  await read(change(again, 4, 'CANCEL'));
  expect(await standing()).toEqual([
    ['cancelled', again],
    ['open', next],
  ]);
  await read(weekly(moved, 5));
  expect(await standing()).toEqual([
    ['cancelled', again],
    ['open', afterMoved],
    ['open', moved],
  ]);
});

test('a mail shows the meeting or the event that it announces', async () => {
  const weekly = calendar(stamp(2)).replace('SEQUENCE:1', 'SEQUENCE:1\r\nRRULE:FREQ=WEEKLY;COUNT=3');
  const b64 = Buffer.from(weekly).toString('base64');
  await app.store.put('email', {
    id: 'teams',
    dir: 'in',
    subject: 'Prices',
    attachments: [{ name: 'x.ics', mime: 'text/calendar', size: 1, b64 }],
  });
  const atDock = calendar(stamp(3)).replace(/https:\S+/, 'Dock 4');
  const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(atDock).toString('base64') };
  await app.store.put('email', { id: 'visit', dir: 'in', subject: 'Site visit', attachments: [file] });
  await app.store.put('activity', { id: 'Act-own', activityType: 'meeting' });
  const answers = ['CANCEL', 'COUNTER', 'REPLY'].map((method) => calendar(stamp(3), method).replace('u1@marsvik', 'Act-own@zovira'));
  for (const [at, text] of answers.entries()) {
    const b64OfAnswer = Buffer.from(text).toString('base64');
    await app.store.put('email', { id: `answer${at}`, dir: 'in', subject: 'Site visit', attachments: [{ ...file, b64: b64OfAnswer }] });
  }
  const arrived = { dir: 'in', date: '2027-01-05T10:00:00.000Z' } as const;
  const body = 'Join Zoom Meeting\nhttps://acme.zoom.us/j/1\n\nWhen: Jan 14, 2027 2:00 PM Pacific Time (US and Canada)';
  await app.store.put('email', { id: 'zoom', ...arrived, subject: 'Demo', body });
  const wrapped = `https://eur1.safelinks.protection.outlook.com/?url=${encodeURIComponent('https://acme.zoom.us/j/2')}&amp;data=1`;
  const html = `<table><tr><td>When</td><td>Thursday, January 14, 2027, 2pm GMT</td></tr></table><a href="${wrapped}">Join</a>`;
  await app.store.put('email', { id: 'button', ...arrived, subject: 'Demo', body: 'When Thursday, January 14, 2027, 2pm GMT\nJoin', html });
  await app.store.put('email', {
    id: 'fair',
    ...arrived,
    subject: 'Fair',
    body: 'You are invited\nIce Fair\nMarch 4, 2027\n10:00\nPier 3',
  });
  expect(await app.api(foundInMail, { id: 'teams' })).toMatchObject({
    meeting: { kind: 'Teams meeting', invite: { icsOrganizer: 'elin@marsvik.example' }, later: [{ icsSequence: 1 }, { icsSequence: 1 }] },
  });
  expect(await app.api(foundInMail, { id: 'visit' })).toMatchObject({
    meeting: { kind: 'Meeting at Dock 4', url: '', invite: { icsOrganizer: 'elin@marsvik.example' } },
  });
  for (const at of answers.keys())
    expect(await app.api(foundInMail, { id: `answer${at}` })).toMatchObject({ ok: true, meeting: null, events: [] });
  expect(await app.api(foundInMail, { id: 'zoom' })).toMatchObject({
    meeting: { kind: 'Zoom meeting', startsAt: '2027-01-14T14:00', timezone: 'America/Los_Angeles', url: 'https://acme.zoom.us/j/1' },
  });
  expect(await app.api(foundInMail, { id: 'button' })).toMatchObject({
    meeting: { startsAt: '2027-01-14T14:00', timezone: 'UTC', url: 'https://acme.zoom.us/j/2' },
  });
  expect(await app.api(foundInMail, { id: 'fair' })).toMatchObject({
    meeting: null,
    events: [{ name: 'Ice Fair', venue: 'Pier 3', sourceEmailId: 'fair' }],
  });
});

test('a mail tells at which other time a guest would rather meet', async () => {
  const [meetingStart, meetingEnd] = [Date.now() + 86_400_000, Date.now() + 90_000_000].map((at) => new Date(at).toISOString());
  await app.store.put('activity', { id: 'Act-asked', activityType: 'meeting', meetingStart, meetingEnd });
  const text = `BEGIN:VCALENDAR\r\nMETHOD:COUNTER\r\nBEGIN:VEVENT\r\nUID:Act-asked@zovira\r\nDTSTART:20370330T090000Z\r\nEND:VEVENT\r\nEND:VCALENDAR`;
  const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text).toString('base64') };
  await app.store.put('email', { id: 'proposes', dir: 'in', subject: 'New Time Proposed', attachments: [file] });
  const proposed = { activityId: 'Act-asked', startsAt: '2037-03-30T09:00:00.000Z', endsAt: '2037-03-30T10:00:00.000Z' };
  expect(await app.api(foundInMail, { id: 'proposes' })).toMatchObject({ meeting: null, proposed });
  await app.store.patch('activity', 'Act-asked', { meetingStart: proposed.startsAt, meetingEnd: proposed.endsAt });
  expect(await app.api(foundInMail, { id: 'proposes' })).not.toHaveProperty('proposed');
});

test('a saved event is a meeting on the account of its mail, once', async () => {
  await app.store.put('email', { id: 'mail', dir: 'in', contactId: 'Cont-1' });
  const event = { name: 'Accepted: Re: Tasting', startsAt: '2027-05-04T10:00', endsAt: '2027-05-04T11:00', sourceEmailId: 'mail' };
  const saved = await app.api(saveEvent, { action: 'save', event });
  expect(saved).toMatchObject({ ok: true, meeting: { created: true, companyName: 'Marsvik' } });
  const id = saved.ok ? saved.id : '';
  const moved = await app.api(saveEvent, { action: 'save', event: { ...event, id, startsAt: '2027-05-04T12:00', endsAt: '' } });
  expect(moved).toMatchObject({ meeting: { linked: true } });
  // The meeting follows once the event is written.
  await expect.poll(() => app.store.find('activity', { eventId: id })).toMatchObject([{ subject: 'Tasting', meetingTime: '12:00' }]);
  // On the event's own page too.
  expect(app.store.get(tableName('marketing_event'), id)).toMatchObject({ date: '2027-05-04', time: expect.stringMatching(/^12:00 PM/) });
  expect(await app.api(saveEvent, { action: 'save', event: { ...event, name: 'Twin', startsAt: '2027-05-04T12:03' } })).toMatchObject({
    meeting: { linked: true },
  });

  await app.store.put('partner', { id: 'Partner-1', name: 'Brunvoll' });
  await app.store.put('email', { id: 'ofPartner', dir: 'in', companyId: 'Partner-1' });
  const theirs = { name: 'Fair', startsAt: '2027-06-04T10:00', sourceEmailId: 'ofPartner' };
  const fair = await app.api(saveEvent, { action: 'save', event: theirs });
  expect(fair).toMatchObject({ meeting: { created: true, companyName: 'Brunvoll' } });
  await app.api(deleteEvent, { action: 'delete', id: fair.ok ? fair.id : '' });

  await app.api(markInserted, { id });
  await app.api(saveEvent, { action: 'save', event: { name: 'Undated' } });
  expect(await app.api(listEvents, {})).toMatchObject({ events: [{ id, insertCount: 1 }, { name: 'Twin' }, { name: 'Undated' }] });
  await app.api(deleteEvent, { action: 'delete', id });
  expect(await app.api(listEvents, {})).toMatchObject({ events: [{ name: 'Twin' }, {}] });
  expect(await app.api(parseEvents, { text: 'Fair\nMarch 4, 2027' })).toMatchObject({ candidate: { name: 'Fair' }, candidates: [{}] });
  // A Tuesday.
  await app.store.put('email', { id: 'older', dir: 'in', date: new Date(2026, 2, 3, 9).toISOString() });
  const ofMail = (text: string) => app.api(parseEvents, { text, sourceEmailId: 'older' });
  expect(await ofMail('Kickoff call Thursday at 10am')).toMatchObject({
    candidate: { name: 'Kickoff call', startsAt: '2026-03-05T10:00' },
  });
  const asked = { name: '', startsAt: '2026-03-05T10:00', endsAt: '2026-03-05T11:00' };
  expect(await ofMail('Can we do Thursday between 10 and 11am?')).toMatchObject({ candidate: asked, candidates: [] });
  expect(await ofMail('Tomorrow or Thursday at 10am?')).toMatchObject({ candidate: { startsAt: '' } });
  expect(await ofMail('We spoke of it on Thursday')).toMatchObject({ candidate: { startsAt: '' }, candidates: [] });
});

test('a title keeps no answer’s prefix, and never ends empty', () => {
  const invited = 'Updated invitation: Review @ Thu Jan 14, 2027 2pm - 2:45pm (CET) (ann@quill.example)';
  expect(['Tentatively Accepted: FW: Review', 'Canceled:', invited].map(cleanName)).toEqual(['Review', 'Canceled:', 'Review']);
});

test('a saved event that is moved on its own page has its new place and end in the list', async () => {
  const event = { name: 'Quay talk', startsAt: '2030-05-04T18:00', endsAt: '2030-05-04T20:00', venue: 'Hall 4' };
  const saved = await app.api(saveEvent, { action: 'save', event } as never);
  const id = (saved.ok && saved.id) || '';
  await app.store.patch(tableName('marketing_event'), id, { date: '2030-05-11', location: 'Pier 3' } as object);
  await app.api(saveEvent, { action: 'save', event: { id, notes: 'Bring slides' } });
  const listed = await app.api(listEvents, {});
  expect(listed.ok && listed.events.find((one) => one.id === id)).toMatchObject({
    startsAt: '2030-05-11T18:00',
    endsAt: '2030-05-11T20:00',
    venue: 'Pier 3',
  });
});

test('a meeting follows its event, also when that is moved on its own page, and keeps what was changed on the calendar alone', async () => {
  await app.store.put('email', { id: 'mail', dir: 'in', contactId: 'Cont-1' });
  const event = { name: 'Harbor day', startsAt: '2030-06-04T10:00', endsAt: '2030-06-04T11:30', sourceEmailId: 'mail' };
  const saved = await app.api(saveEvent, { action: 'save', event });
  const id = (saved.ok && saved.id) || '';
  const at = (day: number, hour: number, minute = 0): string => new Date(2030, 5, day, hour, minute).toISOString();
  const meeting = async () => (await app.store.find('activity', { eventId: id }))[0]!;
  await app.store.patch(tableName('marketing_event'), id, { date: '2030-06-11' } as object);
  await expect.poll(async () => (await meeting()).meetingStart).toBe(at(11, 10));
  expect((await meeting()).meetingEnd).toBe(at(11, 11, 30));
  await app.store.patch('activity', (await meeting()).id, { meetingStart: at(11, 15), meetingEnd: at(11, 16) });
  await app.api(saveEvent, { action: 'save', event: { id, notes: 'Bring the samples' } });
  expect(await meeting()).toMatchObject({ meetingStart: at(11, 15), meetingEnd: at(11, 16) });
});

test('an event that gets its hour later ends when it did', async () => {
  const [type, id] = [tableName('marketing_event'), 'fair'];
  await app.store.put(type, { id, name: 'Fair', date: '2030-05-04', endsAt: '2030-05-04T17:00' } as never);
  await app.store.patch(type, id, { time: '9:00 AM' } as object);
  expect(app.store.get(type, id)).toMatchObject({ endsAt: '2030-05-04T17:00' });
});

test('an evening that runs past midnight ends on the next day', async () => {
  const event = { name: 'Gala', startsAt: '2031-05-04T20:00', endsAt: '2031-05-04T01:00', sourceEmailId: 'mail' };
  await app.api(saveEvent, { action: 'save', event });
  const gala = app.store.getAll('activity').find(({ subject }) => subject === 'Gala');
  expect(gala?.meetingEnd).toBe(new Date(2031, 4, 5, 1).toISOString());
});
