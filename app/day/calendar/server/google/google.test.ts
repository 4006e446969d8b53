import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { retries } from '#core/server/retries.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { syncCalendar } from '#day/meetings/shared/prep.ts';
import { startDay } from '#day/start/shared/day.ts';
import { gmailAuthUrl } from '#mail/mailbox/shared/sign-ins.ts';
import { type Google, startGoogle } from '../../../../../services/stand-ins/google.ts';
import { startStandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { createActivity, settleActivity, updateActivity } from '../../shared/activity-routes.ts';
import { addGoogleEvent, changeGoogleGuests, googleGuests } from '../../shared/google.ts';
import { calendarFeeds } from '../../shared/feeds.ts';
import { googleCal } from '../door.ts';
import { type GoogleEvent, rowsFromEvents } from './events.ts';

let app: TestApp;
let google: Google;
beforeAll(async () => {
  [app, google] = await Promise.all([startTestApp(features), startGoogle()]);
  await app.saveConfig({
    ...google.settings,
    googleOAuth: { refreshToken: 'refresh', clientId: 'client', clientSecret: 'secret', email: 'me@gmail.com' },
  });
});
afterAll(async () => {
  await app.close();
  await google.close();
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  google.events.length = google.received.length = 0;
});
afterEach(() => vi.useRealTimers());

const at = (minutes: number): string => new Date(Math.ceil(Date.now() / 60_000) * 60_000 + minutes * 60_000).toISOString();
const later = (minutes: number): unknown => vi.setSystemTime(Date.now() + minutes * 60_000);
const written = (method: string): number =>
  google.received.filter((one) => one.method === method && one.path.startsWith('/calendar/')).length;

/** A meeting of the next hours whose invitation went out through Google. */
async function invited(fields: object = {}): Promise<string> {
  const activity = { subject: 'Review', activityType: 'meeting', status: 'open', meetingStart: at(120), meetingEnd: at(165), ...fields };
  const stored = await app.api(createActivity, { action: 'create', activity });
  if (!stored.ok) throw new Error(stored.error);
  const { meetingStart: start = '', meetingEnd: end = '', subject = '', id } = stored.activity;
  const attendees = [{ email: 'Elin@Marsvik.example', name: 'Elin Moe' }];
  expect(await app.use(googleCal).invite({ subject, start, end, attendees })).toMatchObject({ ok: true, activityId: id });
  return id;
}
const eventOf = (id: string): GoogleEvent =>
  google.events.find((one) => one.id === app.store.get('activity', id)?.gcalEventId) as GoogleEvent;

test('a meeting that is moved here moves in Google; one moved in Google moves here, and nothing is sent back', async () => {
  const id = await invited();
  expect(app.store.get('activity', id)).toMatchObject({
    meetingUrl: expect.stringMatching(/^https:\/\/meet\.google\.com\/\w+$/),
    gcalResponses: [{ email: 'elin@marsvik.example', name: 'Elin Moe', response: 'waiting' }],
  });
  // Waiting moves the clock on.
  const [start, end] = [at(180), at(225)];
  await app.api(updateActivity, { action: 'update', activityId: id, updates: { meetingStart: start, meetingEnd: end } });
  await vi.waitFor(() => expect(eventOf(id)).toMatchObject({ start: { dateTime: start }, end: { dateTime: end } }));
  await app.api(updateActivity, { action: 'update', activityId: id, updates: { notes: 'Bring the prices' } });
  await vi.waitFor(() => expect(written('PATCH')).toBe(1));
  // On a list, and not on the calendar.
  await app.store.patch('activity', id, { subject: 'The prices' });
  await vi.waitFor(() => expect(eventOf(id)).toMatchObject({ summary: 'The prices' }));
  // A colleague's edit comes in: else Google would undo it.
  const edited = new Date().toISOString();
  await app.store.patch('activity', id, { subject: 'Our prices' }, { actor: 'sync' });
  await vi.waitFor(() => expect(eventOf(id)).toMatchObject({ summary: 'Our prices' }));
  // Google has it before that is noted here, and the clock moves on next.
  await vi.waitFor(() => expect((app.store.get('activity', id)?.gcalSyncedAt ?? '') >= edited).toBe(true));

  later(3);
  Object.assign(eventOf(id), { summary: 'Review of prices', start: { dateTime: at(300) }, end: { dateTime: at(330) } });
  expect(await app.use(googleCal).readRows()).toMatchObject({
    ok: true,
    folded: 1,
    rows: [{ subject: 'Review of prices', via: 'google' }],
  });
  expect(app.store.get('activity', id)).toMatchObject({ subject: 'Review of prices', meetingStart: at(300), meetingDurationMin: 30 });
  // What was read is no edit of the user's: the next change in Google counts at once.
  Object.assign(eventOf(id), { summary: 'Prices', start: { dateTime: at(310) } });
  expect(await app.use(googleCal).readRows()).toMatchObject({ folded: 1 });
  expect(app.store.get('activity', id)).toMatchObject({ subject: 'Prices', meetingDurationMin: 20 });
  expect(written('PATCH')).toBe(3);

  Object.assign(eventOf(id), { status: 'cancelled' });
  await app.use(googleCal).readRows();
  expect(app.store.get('activity', id)).toMatchObject({ status: 'cancelled', gcalCancelledAt: expect.any(String) });
  // The user meets them all the same.
  await app.api(settleActivity, { action: 'reopen', activityId: id });
  later(3);
  await app.use(googleCal).readRows();
  expect(app.store.get('activity', id)).toMatchObject({ status: 'open' });
});

test('an edit of the last minutes, or one that Google refused, outlives what Google still shows', async () => {
  const id = await invited();
  Object.assign(eventOf(id), { attendees: [{ email: 'elin@marsvik.example', responseStatus: 'accepted' }] });
  later(1);
  // As a job of the app's own changes it: nobody has told Google of it.
  await app.store.patch('activity', id, { subject: 'Mine' }, { actor: 'system' });
  later(1.5);
  await app.use(googleCal).readRows();
  expect(app.store.get('activity', id)).toMatchObject({ subject: 'Mine', gcalResponses: [{ response: 'accepted' }] });
  await app.store.patch('activity', id, { gcalError: 'refused' });
  later(60);
  await app.use(googleCal).readRows();
  expect(app.store.get('activity', id)).toMatchObject({ subject: 'Mine' });
  await app.store.patch('activity', id, { gcalError: '' });
  later(3);
  await app.use(googleCal).readRows();
  expect(app.store.get('activity', id)).toMatchObject({ subject: 'Review' });
});

test('a meeting that is cancelled or deleted here is cancelled in Google while it is ahead', async () => {
  const [cancelled, deleted, over] = [await invited(), await invited({ subject: 'Two' }), await invited({ subject: 'Three' })];
  await app.api(updateActivity, { action: 'update', activityId: cancelled, updates: { status: 'cancelled' } });
  const events = [cancelled, deleted, over].map(eventOf);
  await app.api(settleActivity, { action: 'delete', activityId: deleted });
  await vi.waitFor(() => expect(events.map(({ status }) => status)).toEqual(['cancelled', 'cancelled', 'confirmed']));
  later(600);
  expect(await app.use(googleCal).activityRemoved(app.store.get('activity', over)!)).toEqual({ ok: true, skipped: 'already over' });
});

test('what changed while Google could not be asked stays here, and its guests hear of it later', async () => {
  const [moved, deleted] = [await invited(), await invited({ subject: 'Two' })];
  const [movedEvent, deletedEvent] = [moved, deleted].map(eventOf);
  google.refusal = 'temporarily_unavailable';
  await app.saveConfig(({ googleOAuth }) => ({ googleOAuth: { ...googleOAuth, accessToken: '' } }));
  const [start, end] = [at(300), at(345)];
  await app.api(updateActivity, { action: 'update', activityId: moved, updates: { meetingStart: start, meetingEnd: end } });
  await app.api(settleActivity, { action: 'delete', activityId: deleted });
  await vi.waitFor(() => expect(app.store.getAll('retry')).toMatchObject([{ attempts: 1 }, { attempts: 1 }]));
  google.refusal = 'invalid_grant';
  expect(await app.api(calendarFeeds, {})).toMatchObject({ feeds: [{ error: expect.stringContaining('Connect Google again') }] });
  google.refusal = '';
  later(5);
  await app.use(googleCal).readRows();
  expect(app.store.get('activity', moved)).toMatchObject({ meetingStart: start, meetingEnd: end });
  await app.use(retries).tryDue();
  expect(movedEvent).toMatchObject({ start: { dateTime: start }, end: { dateTime: end } });
  expect(deletedEvent).toMatchObject({ status: 'cancelled' });
  expect([app.store.count('retry'), app.store.get('activity', moved)?.gcalError]).toEqual([0, '']);
});

test('guests hear of a moved meeting as soon as its user has signed in to Google again', async () => {
  const moved = await invited();
  google.refusal = 'invalid_grant';
  const [start, end] = [at(300), at(345)];
  await app.api(updateActivity, { action: 'update', activityId: moved, updates: { meetingStart: start, meetingEnd: end } });
  await vi.waitFor(() => expect(app.store.getAll('retry')).toMatchObject([{ attempts: 1 }]));
  // Its access token would have been good for an hour, and the settings would have said that all is well.
  expect(app.loadConfig().googleOAuth).toMatchObject({ lost: { at: expect.any(String) } });
  google.refusal = '';
  await app.saveConfig(({ googleOAuth }) => ({ googleOAuth: { ...googleOAuth, lost: undefined, connectedAt: at(0) } }));
  await vi.waitFor(() => expect(eventOf(moved)).toMatchObject({ start: { dateTime: start }, end: { dateTime: end } }));
  await vi.waitFor(() => expect(app.store.count('retry')).toBe(0));
});

test('behind the sign-in page of a hotel’s network, the calendar shows what it held, and no invitation counts as sent', async () => {
  await invited();
  const held = { events: [{ title: 'Review' }] };
  expect(await app.api(calendarFeeds, {})).toMatchObject(held);
  const page = { bytes: Buffer.from('<!DOCTYPE html><title>Hotel</title>'), headers: { 'content-type': 'text/html' } };
  const hotel = await startStandIn([[/./, () => page]]);
  await app.saveConfig({ googleCalendarUrl: hotel.url });
  onTestFinished(async () => void (await Promise.all([hotel.close(), app.saveConfig(google.settings)])));
  later(10);
  expect(await app.api(calendarFeeds, {})).toMatchObject(held);
  const meeting = { subject: 'Demo', start: at(600), end: at(630), attendees: [{ email: 'elin@marsvik.example' }] };
  expect(await app.use(googleCal).invite(meeting)).toMatchObject({ ok: false, error: expect.stringContaining('sign in first') });
});

test('an invitation whose answer was lost on the way is the same one when it is sent again, also with another time', async () => {
  const activity = { subject: 'Demo', meetingStart: at(600), meetingEnd: at(630) };
  const stored = await app.api(createActivity, { action: 'create', activity });
  const activityId = stored.ok ? stored.activity.id : '';
  const meeting = { subject: 'Demo', start: at(600), end: at(630), attendees: [{ email: 'elin@marsvik.example' }], activityId };
  const send = globalThis.fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (...asked) => {
    await send(...asked);
    throw new TypeError('fetch failed');
  });
  expect(await app.use(googleCal).invite(meeting)).toMatchObject({ ok: false });
  vi.restoreAllMocks();
  const start = at(615);
  expect(await app.use(googleCal).invite({ ...meeting, start })).toMatchObject({ ok: true, activityId });
  expect(google.events).toMatchObject([{ start: { dateTime: start } }]);
});

test('an invitation is tied to the meeting that was just stored, not to an older one', async () => {
  const activity = { subject: 'Demo', meetingStart: at(600), meetingEnd: at(630) };
  await app.api(createActivity, { action: 'create', activity });
  later(11);
  const given = {
    subject: 'demo',
    start: activity.meetingStart,
    end: activity.meetingEnd,
    attendees: [{ email: 'a@b.example' }],
    meet: false,
  };
  expect(await app.use(googleCal).invite(given)).toMatchObject({ ok: true, activityId: '', meetUrl: '' });
  expect(app.lines).toContain('[gcal] invite sent for "demo" but no meeting here was found to tie it to');
});

test('only meetings become rows, each once', () => {
  const [start, end] = [{ dateTime: '2026-03-04T10:00:00+01:00' }, { dateTime: '2026-03-04T11:00:00+01:00' }];
  const me = { email: 'me@gmail.com', self: true };
  const room = { email: 'c_1@resource.calendar.google.com', displayName: 'Fjord', resource: true };
  const meeting = { id: '1', summary: 'Review', start, end, attendees: [me, room, { email: 'Elin@Marsvik.example' }] };
  const items: GoogleEvent[] = [
    meeting,
    { ...meeting, id: '2', summary: 'REVIEW' },
    { ...meeting, id: '3', summary: 'Off', start: { date: '2026-03-04' } },
    { ...meeting, id: '4', summary: 'Away', eventType: 'outOfOffice' },
    { ...meeting, id: '5', summary: 'No', attendees: [{ ...me, responseStatus: 'declined' }, {}] },
    { id: '6', summary: 'Alone', start, end },
    { id: '7', summary: 'Open door', start, end, hangoutLink: 'https://meet.google.com/x' },
    { id: '8', summary: 'Focus time', start, end, hangoutLink: 'https://meet.google.com/x' },
    { ...meeting, id: '9', summary: 'Then', start: { dateTime: '2026-03-03T10:00:00Z' } },
  ];
  const found = rowsFromEvents(items, Date.parse('2026-03-04T00:00Z'), Date.parse('2026-03-05T00:00Z'), 'Google');
  expect(found).toMatchObject({ left: 4, rows: [{ subject: 'Review', startsAt: '2026-03-04T09:00:00.000Z' }, { subject: 'Open door' }] });
  expect(found.rows[0]?.attendees).toMatchObject([
    { email: 'me@gmail.com' },
    { email: 'elin@marsvik.example', name: '', response: 'waiting' },
  ]);
});

test('what was formatted in Google is read as text, and its links lead to the meeting itself', () => {
  const wrapped = 'https://www.google.com/url?q=https://us02web.zoom.us/j/812?pwd%3Dabc&amp;sa=D&amp;source=calendar';
  const description = `Fish &amp; chips&nbsp;<br>Join: <a href="${wrapped}">here</a>`;
  const start = { dateTime: '2026-03-04T10:00:00+01:00' };
  const { rows } = rowsFromEvents([{ id: '1', start, description }], 0, Date.parse('2027-01-01'), 'Google');
  expect(rows).toMatchObject([
    { url: 'https://us02web.zoom.us/j/812?pwd=abc', agenda: 'Fish & chips\nJoin: here (https://us02web.zoom.us/j/812?pwd=abc)' },
  ]);
});

test('a meeting that the user declines in Google calls them no more, until they accept it there', async () => {
  const [start, end, uid] = [at(10), at(40), 'cellar@marsvik.example'];
  const me = { email: 'me@gmail.com', self: true, responseStatus: 'declined' };
  google.events.push({
    id: 'g',
    iCalUID: uid,
    summary: 'Cellar visit',
    start: { dateTime: start },
    end: { dateTime: end },
    attendees: [me, {}],
  });
  await app.store.put('meeting', { id: 'meet_cellar', emailId: 'mail', uid, subject: 'Cellar visit', startsAt: start });
  await app.store.put('activity', {
    id: 'put',
    activityType: 'meeting',
    subject: 'Cellar visit',
    meetingStart: start,
    icsUid: `ics:${uid}:${start}`,
  });
  const standing = (): unknown[] => [Boolean(app.store.get('meeting', 'meet_cellar')?.doneAt), app.store.get('activity', 'put')?.status];
  await app.use(googleCal).readRows();
  expect(standing()).toEqual([true, 'cancelled']);
  later(3);
  me.responseStatus = 'accepted';
  await app.use(googleCal).readRows();
  expect(standing()).toEqual([false, 'open']);
});

test('when Google can’t be read, the meetings kept from earlier stand in', async () => {
  const own = { id: 'o', subject: 'Outlook', startsAt: '2026-03-04T09:00:00.000Z' };
  await app.store.put('meeting', { id: 'g', via: 'google', subject: 'Kept', startsAt: '2026-03-04T08:00:00.000Z' });
  await app.saveConfig({ googleCalendarUrl: `${google.url}/nowhere` });
  const merged = await app.use(googleCal).merge({ ok: true, rows: [own], errors: [], others: 2 });
  await app.saveConfig(google.settings);
  expect(merged).toMatchObject({
    ok: true,
    google: -1,
    others: 2,
    errors: [expect.stringMatching(/^Google: /)],
    // A calendar that was just connected is read by itself, too.
    rows: expect.arrayContaining([expect.objectContaining({ id: 'g' }), expect.objectContaining({ id: 'o' })]),
  });
});

test('guests are added and taken off in Google', async () => {
  await app.store.put('contact', { id: 'c1', companyId: 'Comp-1', firstName: 'Jon', lastName: 'Berg', email: 'Jon@Marsvik.example' });
  await app.store.put('contact', { id: 'c2', firstName: 'Elin', email: 'elin@marsvik.example' });
  const activityId = await invited({ companyId: 'Comp-1', contactIds: ['c2'], attendees: [{ email: 'Elin@marsvik.example' }] });
  expect(await app.api(googleGuests, { activityId })).toMatchObject({
    guests: [{ email: 'elin@marsvik.example', response: 'waiting' }],
    people: [{ contactId: 'c1', email: 'jon@marsvik.example', name: 'Jon Berg' }],
  });
  const add = [{ email: 'jon@marsvik.example', name: 'Jon Berg', contactId: 'c1' }];
  expect(await app.api(changeGoogleGuests, { activityId, add, remove: ['ELIN@marsvik.example'] })).toMatchObject({
    guests: [{ name: 'Jon Berg' }],
    added: [{ name: 'Jon Berg' }],
    removed: [{ email: 'elin@marsvik.example' }],
    people: [],
  });
  // Whoever is prepared for, and thanked after it, follows.
  expect(app.store.get('activity', activityId)).toMatchObject({ attendees: [{ email: 'jon@marsvik.example' }], contactIds: ['c1'] });
  expect(await app.api(changeGoogleGuests, { activityId, add })).toMatchObject({ nothing: true });
  // Typed by their address alone, whoever is on file is invited by name and has the meeting on their page.
  await app.store.put('contact', { id: 'c3', companyId: 'Comp-1', firstName: 'Åse', email: 'ase@marsvik.example' });
  expect(await app.api(googleGuests, { activityId })).toMatchObject({ people: [{ contactId: 'c3', email: 'ase@marsvik.example' }] });
  const typed = [{ email: 'ase@marsvik.example', name: '' }];
  expect(await app.api(changeGoogleGuests, { activityId, add: typed })).toMatchObject({ added: [{ name: 'Åse' }] });
  expect(app.store.get('activity', activityId)).toMatchObject({ contactIds: expect.arrayContaining(['c1', 'c3']) });
  expect(await app.api(changeGoogleGuests, { activityId, add: [{ email: 'jon', name: '' }] })).toMatchObject({ ok: false });
  expect(await app.api(googleGuests, { activityId: 'none' })).toEqual({ ok: false, error: 'That meeting is not here any more.' });
});

test.each([
  [
    { start: '2026-07-14T10:00', when: 'Tuesday, July 14, 2026 10:00 AM (UTC-05:00) Eastern Time (US & Canada)' },
    '2026-07-14T14:00:00.000Z',
  ],
  [{ start: '2026-07-14T10:00', timezone: 'Asia/Tokyo' }, '2026-07-14T01:00:00.000Z'],
  [{ start: '', when: '14 July 2026 15:00-15:30 (Europe/Oslo)' }, '2026-07-14T13:00:00.000Z'],
  [{ start: '2026-07-14' }, undefined],
])('an event stands at the time that was written: %j', async (given, start) => {
  const answer = await app.api(addGoogleEvent, { subject: 'Fair', ...given });
  expect(answer).toMatchObject(start ? { ok: true, start } : { ok: false, error: 'This event has no date and time.' });
});

test('the day names whom a meeting is with, and never the user', async () => {
  await app.store.put('contact', { id: 'tove', firstName: 'Tove', lastName: 'Moe', email: 'tove@marsvik.example' });
  const [start, end] = [{ dateTime: at(60) }, { dateTime: at(90) }];
  const me = { email: 'me@gmail.com', self: true };
  google.events.push({ id: 'walk', summary: 'Walk', start, end, organizer: me, attendees: [me, { email: 'tove@marsvik.example' }] });
  await app.api(syncCalendar, {});
  const answer = await app.api(startDay, { date: localDay(new Date(at(60))) });
  expect(answer.ok && answer.items).toContainEqual(expect.objectContaining({ title: 'Walk', sub: 'Tove Moe' }));
});

test('a Gmail client of the user’s own reads the calendar that it was let to, and writes none', async () => {
  const { googleOAuth } = app.loadConfig();
  const gmail = { clientId: 'own', clientSecret: 'secret', redirectUri: 'http://localhost/api/gmail/callback' };
  await app.saveConfig({ googleOAuth: undefined, gmail });
  const [start, end, attendees] = [{ dateTime: at(60) }, { dateTime: at(90) }, [{ email: 'elin@marsvik.example' }]];
  google.events.push({ id: 'tasting', summary: 'Tasting', start, end, attendees });
  expect(await app.api(calendarFeeds, {})).toMatchObject({ feeds: [] });
  const answer = await app.api(gmailAuthUrl, {});
  const state = answer.ok ? new URL(answer.url).searchParams.get('state') : '';
  await fetch(`http://127.0.0.1:${app.port}/api/gmail/callback?code=code&state=${state}`);
  expect(await app.api(calendarFeeds, {})).toMatchObject({ events: [{ title: 'Tasting', start: at(60) }] });
  expect(await app.api(addGoogleEvent, { subject: 'Lunch', start: at(60) })).toMatchObject({ ok: false });

  // It stands on the day as long as the calendar is read.
  const date = localDay(new Date(at(60)));
  const titles = async (): Promise<unknown[]> => {
    const answer = await app.api(startDay, { date });
    return answer.ok ? answer.items.filter(({ of }) => of === 'meetings').map(({ title }) => title) : [];
  };
  await app.api(syncCalendar, {});
  expect(await titles()).toContain('Tasting');
  await app.saveConfig({ gmail: undefined });
  await app.api(syncCalendar, {});
  expect(await titles()).not.toContain('Tasting');
  await app.saveConfig({ googleOAuth });
});
