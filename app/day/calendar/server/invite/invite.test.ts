import ICAL from 'ical.js';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startSmtp, type TestSmtp } from '../../../../../services/stand-ins/mail.ts';
import { type Google, startGoogle } from '../../../../../services/stand-ins/google.ts';
import { acceptedMeetings, answerInvite, callOffMeeting, guestsAhead, inviteState, makeInvite } from '../../shared/invites.ts';
import { _bookingIcs, replyText } from './calendar-text.ts';

let app: TestApp;
let smtp: TestSmtp;
let google: Google;
beforeAll(async () => {
  [app, smtp, google] = await Promise.all([startTestApp(features), startSmtp(), startGoogle()]);
});
afterAll(async () => {
  await app.close();
  await Promise.all([smtp.close(), google.close()]);
});
beforeEach(async () => {
  google.events.length = smtp.deliveries.length = 0;
  await app.saveConfig({
    ...smtp.settings,
    ...google.settings,
    userName: 'Ann "AQ" Quill',
    fromEmail: 'Ann@quill.example',
    googleOAuth: {},
  });
});

const signIn = { refreshToken: 'refresh', clientId: 'client', clientSecret: 'secret', email: 'me@gmail.com' };
const day = 86_400_000;
const tomorrow = new Date(Math.floor(Date.now() / day) * day + day + 36_000_000).toISOString();
const later = new Date(Date.parse(tomorrow) + 1_800_000).toISOString();
const invitation = {
  subject: 'Prices; and more',
  meetingStart: tomorrow,
  meetingEnd: later,
  icsUid: `ics:abc:1@marsvik.example:${tomorrow}`,
  icsOrganizer: 'Elin@Marsvik.example',
  icsSequence: 2.6,
  attendees: [
    { email: 'ann@quill.example', name: 'Ann' },
    { email: 'jon@marsvik.example', name: 'Jon' },
  ],
};

/** The calendar part of a message, as a calendar program reads it. */
function calendarIn(source: string): ICAL.Component {
  const [, coded = ''] =
    /text\/calendar; charset=UTF-8; method=REPLY\r\nContent-Transfer-Encoding: base64\r\n\r\n([\w+/=\r\n]+)/i.exec(source) ?? [];
  return ICAL.Component.fromString(Buffer.from(coded, 'base64').toString());
}

test('an invitation from mail is accepted without Google: its organizer gets a calendar reply', async () => {
  await app.store.put('activity', { id: 'one', ...invitation });
  for (const uid of ['abc:1@marsvik.example', 'another@marsvik.example']) {
    const text = `BEGIN:VCALENDAR\r\nMETHOD:REQUEST\r\nBEGIN:VEVENT\r\nUID:${uid}\r\nEND:VEVENT\r\nEND:VCALENDAR`;
    const attachments = [{ name: 'invite.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text).toString('base64') }];
    const date = new Date().toISOString();
    await app.store.put('email', {
      id: uid,
      dir: 'in',
      from: 'Elin <elin@marsvik.example>',
      addr: 'elin@marsvik.example',
      date,
      attachments,
    });
  }
  expect(await app.api(inviteState, { activityId: 'one' })).toMatchObject({
    can: true,
    uid: 'abc:1@marsvik.example',
    invitedAs: 'ann@quill.example',
    guests: [{ email: 'jon@marsvik.example' }],
    fromOther: true,
  });
  expect(await app.api(answerInvite, { activityId: 'one', answer: 'accept' })).toMatchObject({ ok: true, via: 'email', fromOther: true });
  // Its mail waits for no other reply.
  expect(app.store.getAll('email').map(({ replied }) => replied)).toEqual([true, undefined]);
  const [sent] = smtp.deliveries;
  expect(sent?.to).toEqual(['elin@marsvik.example']);
  const calendar = calendarIn(String(sent?.source));
  const event = calendar.getFirstSubcomponent('vevent');
  expect(calendar.getFirstPropertyValue('method')).toBe('REPLY');
  expect(['uid', 'sequence', 'summary'].map((name) => event?.getFirstPropertyValue(name))).toEqual([
    'abc:1@marsvik.example',
    3,
    'Prices; and more',
  ]);
  expect(event?.getFirstProperty('attendee')?.toICALString()).toBe('ATTENDEE;PARTSTAT=ACCEPTED;CN=Ann AQ Quill:mailto:ann@quill.example');
  expect(app.store.get('activity', 'one')).toMatchObject({ rsvp: { answer: 'accept', via: 'email', as: 'ann@quill.example', error: '' } });
  expect(await app.api(acceptedMeetings, {})).toMatchObject({ meetings: [{ id: 'one', answer: 'accept' }] });
  expect(await app.api(acceptedMeetings, { activityId: 'one' })).toMatchObject({ meetings: [{ id: 'one', answer: 'accept' }] });
});

test('with Google the answer stands on the invited event; one that Google doesn’t know is answered by mail', async () => {
  await app.saveConfig({ googleOAuth: signIn });
  await app.store.put('activity', { id: 'two', ...invitation });
  expect(await app.api(answerInvite, { activityId: 'two', answer: 'tentative' })).toMatchObject({ ok: true, via: 'email' });
  google.events.push({
    id: 'g1',
    iCalUID: 'abc:1@marsvik.example',
    attendees: [{ email: 'ann@quill.example' }, { email: 'jon@marsvik.example' }],
  });
  // A later date of it, as its mail gave it.
  await app.store.put('meeting', { id: 'later', emailId: 'mail', uid: 'abc:1@marsvik.example', startsAt: '2999-01-01T10:00:00.000Z' });
  expect(await app.api(answerInvite, { activityId: 'two', answer: 'decline' })).toMatchObject({
    ok: true,
    via: 'google',
    fromOther: false,
  });
  expect(google.events[0]).toMatchObject({ attendees: [{ responseStatus: 'declined' }, { email: 'jon@marsvik.example' }] });
  // It takes no time and rings no reminder, until the user thinks better of it.
  expect([app.store.get('activity', 'two')?.status, app.store.get('meeting', 'later')?.doneAt]).toEqual(['cancelled', expect.any(String)]);
  await app.api(answerInvite, { activityId: 'two', answer: 'accept' });
  expect([app.store.get('activity', 'two')?.status, app.store.get('meeting', 'later')?.doneAt]).toEqual(['open', '']);
  expect(smtp.deliveries).toHaveLength(1);
});

test('a series is answered as a whole, and the one date that is deleted by itself', async () => {
  const start = (week: number): string => new Date(Date.parse(tomorrow) + week * 7 * day).toISOString();
  const weeks = [0, 1, 2, 3].map((week) => ({
    id: `week${week}`,
    meetingStart: start(week),
    icsUid: `ics:weekly@marsvik.example:${start(week)}`,
  }));
  for (const week of weeks) await app.store.put('activity', { ...invitation, meetingEnd: '', ...week });
  await app.store.patch('activity', 'week3', { status: 'cancelled' });
  const standing = (): unknown[] =>
    weeks.map(({ id }) => [app.store.get('activity', id)?.status, app.store.get('activity', id)?.rsvp?.answer]);
  const give = (activityId: string, answer: 'accept' | 'decline', onlyDate?: true) =>
    app.api(answerInvite, { activityId, answer, ...(onlyDate && { onlyDate }) });
  const dateTold = (): unknown => {
    const event = calendarIn(String(smtp.deliveries.at(-1)?.source)).getFirstSubcomponent('vevent');
    return (event?.getFirstPropertyValue('recurrence-id') as ICAL.Time | null)?.toJSDate().toISOString();
  };
  expect(await app.api(inviteState, { activityId: 'week0' })).toMatchObject({ dates: 3 });
  await give('week0', 'decline');
  const off = ['cancelled', 'decline'];
  expect([dateTold(), standing()]).toEqual([undefined, [off, off, off, ['cancelled', undefined]]]);
  await give('week1', 'accept');
  const on = ['open', 'accept'];
  expect([dateTold(), standing()]).toEqual([undefined, [on, on, on, ['cancelled', undefined]]]);
  await give('week1', 'decline', true);
  expect([dateTold(), standing()]).toEqual([start(1), [on, off, on, ['cancelled', undefined]]]);
  expect(smtp.deliveries.slice(-2).map(({ source }) => /only for \w+day, \w+ \d+/.test(String(source).replace(/=\r\n/g, '')))).toEqual([
    false,
    true,
  ]);

  await app.saveConfig({ googleOAuth: signIn });
  const attendees = [{ email: 'ann@quill.example' }];
  const id = `g2_${start(2).replace(/[-:]|\.\d+/g, '')}`;
  google.events.push(
    { id: 'g2', iCalUID: 'weekly@marsvik.example', recurrence: ['RRULE:FREQ=WEEKLY'], attendees },
    { id, iCalUID: 'weekly@marsvik.example', recurringEventId: 'g2', attendees },
  );
  expect(await give('week2', 'decline', true)).toMatchObject({ via: 'google' });
  expect(google.events.map((event) => event.attendees)).toEqual([attendees, [{ ...attendees[0], responseStatus: 'declined' }]]);
});

test('without an organizer the user names one; an answer that failed leaves the last', async () => {
  await app.store.put('activity', { id: 'three', ...invitation, icsOrganizer: '', rsvp: { answer: 'accept' } });
  expect(await app.api(answerInvite, { activityId: 'three', answer: 'decline' })).toMatchObject({ needOrganizer: true, answer: 'accept' });
  const organizer = 'nobody@marsvik.example';
  expect(await app.api(answerInvite, { activityId: 'three', answer: 'decline', organizer })).toMatchObject({ ok: false, answer: 'accept' });
  expect(app.store.get('activity', 'three')).toMatchObject({
    icsOrganizer: organizer,
    rsvp: { answer: 'accept', error: expect.stringMatching('No such user') },
  });
});

test.each([
  [{ icsUid: '' }, /^This meeting did not come from an invite/],
  [{ icsOrganizer: 'ANN@quill.example' }, /^You sent this invite/],
])('%j can’t be answered', async (fields, why) => {
  await app.store.put('activity', { id: 'four', ...invitation, ...fields });
  expect(await app.api(inviteState, { activityId: 'four' })).toMatchObject({ can: false, why: expect.stringMatching(why) });
});

test('an all-day invitation is answered by its date, and a missing sequence counts as the first', () => {
  const reply = { partstat: 'DECLINED', uid: 'u', organizer: 'E@x.example', attendee: 'a@x.example', allDay: true };
  const text = replyText({ ...reply, start: '2026-03-04T00:00:00.000Z', end: '2026-03-05T00:00:00.000Z', sequence: -1 });
  expect(text).toMatch(/\r\nDTSTART;VALUE=DATE:20260304\r\nSEQUENCE:0\r\n/);
  expect(replyText({ ...reply, uid: '' })).toBe('');
});

test('an invitation goes through Google, else as a file that calendar programs open', async () => {
  const given = {
    subject: 'Tasting',
    start: tomorrow,
    end: later,
    emails: ['Elin@marsvik.example'],
    description: 'One; two\nthree',
    activityId: 'five',
  };
  await app.store.put('contact', { id: 'elin', firstName: 'Elin', lastName: 'Berg', email: 'elin@marsvik.example' });
  await app.store.put('activity', { id: 'five', subject: 'Tasting', meetingStart: tomorrow, meetingEnd: later });
  const made = await app.api(makeInvite, given);
  const file = await (await app.request((made.ok && made.url) || '')).text();
  const event = new ICAL.Event(ICAL.Component.fromString(file).getFirstSubcomponent('vevent')!);
  expect([event.uid, event.summary, event.description, event.organizer, event.startDate.toJSDate().toISOString()]).toEqual([
    'five@zovira',
    'Tasting',
    'One; two\nthree',
    'mailto:me@quill.example',
    tomorrow,
  ]);
  expect(event.attendees.map((one) => one.getFirstValue())).toEqual(['mailto:elin@marsvik.example']);
  expect(app.store.get('activity', 'five')?.attendees).toEqual([{ email: 'elin@marsvik.example', name: 'Elin Berg' }]);
  // A calendar takes the later of two invitations to one meeting.
  await app.store.patch('activity', 'five', { joinUrl: 'https://teams.example/join' });
  const again = await app.api(makeInvite, given);
  expect(await (await app.request((again.ok && again.url) || '')).text()).toMatch(/LOCATION:https:..teams.example.join[^]*SEQUENCE:1\r\n/);

  await app.saveConfig({ googleOAuth: signIn });
  // Google, connected since, would put a second meeting on their calendars.
  expect(await app.api(makeInvite, given)).toEqual({ ok: true, url: expect.any(String) });
  await app.saveConfig({ googleOAuth: {} });

  // Before it is deleted its guests can be told; the file takes the entry of that invitation off their calendars.
  const about = { activityId: 'five' };
  expect(await app.api(guestsAhead, about)).toEqual({ ok: true, subject: 'Tasting', guests: 1 });
  expect(await app.api(callOffMeeting, about)).toEqual({ ok: true, told: 1 });
  const [mail] = smtp.deliveries;
  expect([mail?.to, mail?.source.toString().includes('Subject: Called off: Tasting')]).toEqual([['elin@marsvik.example'], true]);
  const [, coded = ''] = /method=CANCEL[^]*?base64\r\n\r\n([\w+/=\r\n]+)/i.exec(mail?.source.toString() ?? '') ?? [];
  expect(Buffer.from(coded, 'base64').toString()).toMatch(/METHOD:CANCEL[^]*UID:five@zovira[^]*STATUS:CANCELLED\r\nSEQUENCE:3/);

  await app.saveConfig({ googleOAuth: signIn });
  const sent = { ok: true, gcal: true, meetUrl: expect.stringMatching(/^https:\/\/meet\.google\.com\/\w+$/) };
  await app.store.put('activity', { id: 'six', subject: 'Tasting', meetingStart: tomorrow, meetingEnd: later });
  const another = { ...given, activityId: 'six' };
  expect(await Promise.all([app.api(makeInvite, another), app.api(makeInvite, another)])).toEqual([sent, sent]);
  // Sent again, because its answer was lost, it stays one event.
  expect(await app.api(makeInvite, another)).toEqual(sent);
  expect(google.events).toHaveLength(1);
  expect(await app.api(makeInvite, { ...given, emails: ['elin'] })).toMatchObject({ ok: false });
});

test('what a visitor is called can’t break out of its line', () => {
  const meeting = { uid: 'u', start: 0, end: 1, subject: 'x', organizerName: 'Quill, Ann', organizerEmail: 'a@x.example' };
  const text = _bookingIcs({ ...meeting, attendeeName: 'A:mailto:b@evil.example\r\nMETHOD:CANCEL;X=1', attendeeEmail: 'c@x.example' });
  const event = ICAL.Component.fromString(text).getFirstSubcomponent('vevent');
  expect(event?.getFirstPropertyValue('attendee')).toBe('mailto:c@x.example');
  expect(text).toContain('ORGANIZER;CN="Quill, Ann":mailto:a@x.example\r\n');
  expect(text.match(/METHOD/g)).toHaveLength(2);
  expect(_bookingIcs({ ...meeting, organizerName: '', organizerEmail: '' })).not.toContain('ORGANIZER');
});
