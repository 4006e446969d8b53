import ICAL from 'ical.js';
import { expect, test, vi } from 'vitest';
import { features } from '#features.server.ts';
import { address } from '#core/shared/addresses.ts';
import { tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { startStandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { startTestApp } from '#core/server/testing.ts';
import { _bookingBusy } from './busy.ts';
import { calendarFeeds } from '../../shared/feeds.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { bookingConfig, publishBooking, saveBooking } from '../../shared/booking.ts';
import { bookingSweep } from './routes.ts';
import { _bkDisplayName, _bkFirstName, _bookingCfg, _bookingSlotsCore, isOffered, type Span } from './slots.ts';

const always = Array.from({ length: 7 }, (_, dow) => ({ dow, start: '09:00', end: '12:00' }));

test('two visitors book one slot: one meeting and its invitation, one apology, and the page loses the slot', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  expect(
    await app.api(saveBooking, { booking: { windows: always, slotMin: 60, leadHours: 0, location: 'https://rooms.example/ann' } }),
  ).toEqual({ ok: true });
  const published = await app.api(publishBooking, {});
  expect(published).toMatchObject({ ok: true, url: expect.stringMatching(/\/[0-9a-f]{32}\/book-ann/) });
  const page = (): Zone => app.store.getAll('prospect_room')[0]!;
  const slots = (): string[] => page().content?.booking?.slots?.map(({ s }) => s) ?? [];
  const [slot = '', second = ''] = slots().slice(4);

  const book = async (name: string, email: string, fields: object = {}): Promise<void> => {
    const form = { slot, end: '2099-01-01T00:00:00.000Z', name, email, tz: 'Europe/Oslo', ...fields };
    const sent = { op: 'roomDelta', room: page().roomToken, kind: 'form', formTitle: 'booking', name, fields: form };
    const answer = await fetch(address(app.loadConfig(), 'transportProxyUrl'), { method: 'POST', body: JSON.stringify(sent) });
    expect(await answer.json()).toMatchObject({ ok: true });
  };
  // Who is in a sequence is asked for no meeting once they have booked one.
  await app.store.put('lead', { id: 'elin', name: 'Elin Moe', email: 'elin@marsvik.example', notes: 'Could we talk?' });
  const dueAt = new Date(Date.now() + 3_600_000).toISOString();
  await app.store.put('scheduled_email', { id: 'step', contactId: 'elin', sequenceId: 's', status: 'pending', dueAt });
  await book('Moe, Elin', 'elin@marsvik.example', { guests: 'jon.berg@marsvik.example, ANN@quill.example, x\r\nBcc: all@evil.example' });
  // Her phone heard no answer: the same time again is the same meeting, and whom she names now is invited too.
  await book('Elin Moe', 'elin@marsvik.example', { note: 'Please ring twice', guests: 'kim@marsvik.example' });
  await book('Ben', 'ben@harlow.example', { ref: 'bens', note: 'About the cold room' });
  await book('Eve', 'eve@evil.example', { slot: new Date(Date.parse(second) + 1_800_000).toISOString() });
  await app.use(bookingSweep).run();
  expect(app.use(bookingSweep).state()).toMatchObject({ ok: true, found: 4, booked: 2, lost: 2 });
  expect(app.store.get('scheduled_email', 'step')).toMatchObject({ status: 'paused', pauseReason: 'call booked' });

  const meetings = app.store.getAll('activity');
  expect(meetings).toMatchObject([{ subject: 'Meeting with Elin Moe', meetingStart: slot, meetingDurationMin: 60, companyId: 'Comp-1' }]);
  expect(meetings[0]?.notes).toContain('Please ring twice');
  expect(meetings[0]?.attendees).toMatchObject(['elin', 'jon.berg', 'kim'].map((name) => ({ email: `${name}@marsvik.example` })));
  // The user joins by the link that visitors were given, who know the meeting by another title.
  expect(meetings[0]).toMatchObject({ meetingUrl: 'https://rooms.example/ann', invitation: { subject: 'Ann and Elin Moe' } });
  expect(app.store.getAll('contact')).toMatchObject([{ email: 'elin@marsvik.example', firstName: 'Elin', companyId: 'Comp-1' }]);
  // She wrote by a form before: the lead has become the contact whom the meeting is with.
  expect(app.store.get('lead', 'elin')).toMatchObject({ converted: true, contactId: meetings[0]?.contactId });
  expect(app.store.getAll('note')[0]).toMatchObject({ text: 'Could we talk?', entityId: meetings[0]?.contactId });
  const mails = world.smtp.deliveries.map(({ to, source }) => ({ to, source: String(source) }));
  expect(mails.map(({ to }) => to)).toEqual([
    ['elin@marsvik.example', 'jon.berg@marsvik.example'],
    ['ann@quill.example'],
    ['elin@marsvik.example', 'kim@marsvik.example'],
    ['ann@quill.example'],
    ['ben@harlow.example'],
    ['ann@quill.example'],
    ['eve@evil.example'],
    ['ann@quill.example'],
  ]);
  // The user hears who came too late, and that visitor's browser no longer calls it booked.
  expect(mails[5]!.source).toMatch(/Subject: Came too late: Ben[^]*About the cold room/);
  expect(page().content?.booking?.lost).toEqual(['bens']);
  const [, coded = ''] = /method=REQUEST\r\nContent-Transfer-Encoding: base64\r\n\r\n([\w+/=\r\n]+)/i.exec(mails[0]!.source) ?? [];
  const event = new ICAL.Event(ICAL.Component.fromString(Buffer.from(coded, 'base64').toString()).getFirstSubcomponent('vevent')!);
  expect([event.startDate.toJSDate().toISOString(), event.organizer, event.attendees.length]).toEqual([
    slot,
    'mailto:ann@quill.example',
    2,
  ]);
  expect(mails[0]!.source).toContain('Hi Elin and Jon,');
  expect([slots().includes(slot), slots().includes(second)]).toEqual([false, true]);

  await app.use(bookingSweep).run();
  expect([app.use(bookingSweep).state()?.skipped, world.smtp.deliveries.length]).toEqual([4, 8]);

  // A backup from before is put back: the meeting returns, and nobody is mailed again.
  await app.store.remove('activity', meetings[0]!.id, { reason: 'restored' });
  await app.store.patch('prospect_room', page().id, { bookingLog: {}, activity: [], pulledUntil: '2020-01-01T00:00:00.000Z' });
  Object.assign(app.store, { restoredAt: Date.now() });
  await app.use(bookingSweep).run();
  expect([app.use(bookingSweep).state()?.booked, app.store.count('activity'), world.smtp.deliveries.length]).toEqual([2, 1, 8]);

  // What the user puts on the calendar leaves the page at the next look.
  await app.store.put('activity', { id: 'own', meetingStart: second });
  await app.use(bookingSweep).run();
  expect(slots()).not.toContain(second);

  // Who comes by a link in a mail gives no name.
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Tor', lastName: 'Haug', email: 'th@harlow.example' });
  await book('th@harlow.example', 'th@harlow.example', { slot: slots()[8] });
  await app.use(bookingSweep).run();
  expect(app.store.getAll('activity').at(-1)).toMatchObject({ subject: 'Meeting with Tor Haug', contactId: 'Cont-2' });

  const [before] = app.store.getAll('prospect_room');
  await app.api(publishBooking, { off: true });
  expect(await app.api(bookingConfig, {})).toMatchObject({ page: { live: false } });
  expect(await app.api(publishBooking, {})).toMatchObject({ url: before?.url });
});

test('who books just before the page goes down has their meeting, and who picked a time that a sleeping computer missed is told so', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.api(saveBooking, { booking: { windows: always, leadHours: 0 } });
  await app.api(publishBooking, {});
  const [page] = app.store.getAll('prospect_room');
  const [slot = '', missed = ''] = page?.content?.booking?.slots?.map(({ s }) => s).slice(4) ?? [];
  async function book(name: string, email: string, start: string): Promise<void> {
    const sent = { op: 'roomDelta', room: page?.roomToken, kind: 'form', formTitle: 'booking', name, fields: { slot: start, email } };
    await fetch(address(app.loadConfig(), 'transportProxyUrl'), { method: 'POST', body: JSON.stringify(sent) });
  }
  await book('Elin', 'elin@marsvik.example', slot);
  await app.api(publishBooking, { off: true });
  expect(app.store.getAll('activity')).toMatchObject([{ subject: 'Meeting with Elin', meetingStart: slot }]);

  await app.api(publishBooking, {});
  await book('Kim', 'kim@harlow.example', missed);
  world.smtp.deliveries.length = 0;
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.parse(missed) + 600_000);
  await app.use(bookingSweep).run();
  clock.mockRestore();
  const [toVisitor, toUser] = world.smtp.deliveries.map(({ source }) => String(source));
  expect(toVisitor).toMatch(/Subject: Your booking reached me too late[^]*I saw[^]*only after that/);
  expect(toUser).toMatch(/Subject: Missed booking: Kim[^]*not on to confirm it/);
});

test('a time that was picked while the user flew is theirs, though it is night where the user landed', async () => {
  vi.stubEnv('TZ', 'Pacific/Auckland');
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.api(saveBooking, { booking: { windows: always, leadHours: 0 } });
  await app.api(publishBooking, {});
  const [page] = app.store.getAll('prospect_room');
  const slot = page?.content?.booking?.slots?.at(-1)?.s;
  const sent = {
    op: 'roomDelta',
    room: page?.roomToken,
    kind: 'form',
    formTitle: 'booking',
    fields: { slot, email: 'kim@harlow.example' },
  };
  await fetch(address(app.loadConfig(), 'transportProxyUrl'), { method: 'POST', body: JSON.stringify(sent) });
  vi.stubEnv('TZ', 'Asia/Singapore');
  await app.use(bookingSweep).run();
  vi.unstubAllEnvs();
  expect(app.store.getAll('activity')).toMatchObject([{ meetingStart: slot }]);
});

test('the third day of a fair can’t be booked', async () => {
  const app = await startTestApp(features);
  const fair = { meetingStart: '2027-03-01T09:00:00.000Z', meetingEnd: '2027-03-03T17:00:00.000Z' };
  await app.store.put('activity', { id: 'fair', ...fair });
  const taken = await _bookingBusy(app, app.loadConfig(), Date.parse('2027-03-03T10:00Z'), Date.parse('2027-03-10'));
  expect(taken).toEqual([Object.values(fair).map((time) => Date.parse(time))]);
  await app.close();
});

test('hours on which buyers are shown homes can’t be booked, and stand on the calendar', async () => {
  const app = await startTestApp(features);
  const day = { date: '2027-03-03', stops: [{ id: 's', at: '10:00', mins: 25, address: '1 Elm' }] };
  for (const [id, status] of Object.entries({ held: 'Planned', off: 'Cancelled' }))
    await app.store.put('showing_day', { id, name: 'The Pikes', status, ...day });
  await app.store.put('showing_day', { id: 'theirs', date: '2027-03-03', hosted: {}, stops: [{ id: 's', at: '15:00', address: '1 Elm' }] });
  const hours = ['10:00', '10:25'].map((time) => Date.parse(`2027-03-03T${time}`));
  const taken = await _bookingBusy(app, app.loadConfig(), Date.parse('2027-03-03T00:00'), Date.parse('2027-03-04T00:00'));
  expect(taken).toEqual([hours]);
  expect(await app.api(calendarFeeds, { from: '2027-03-01', to: '2027-03-31' })).toMatchObject({
    feeds: [{ name: 'Showing days' }],
    events: [{ title: 'The Pikes', start: new Date(hours[0]!).toISOString(), of: { id: 'held' } }, { of: { id: 'theirs' } }],
  });
  await app.close();
});

test('the hours of an event can’t be booked, unless a colleague holds it or it is called off', async () => {
  const app = await startTestApp(features);
  const event = { date: '2027-03-03', time: '1:00 PM - 3:00 PM' };
  const events = tableName('marketing_event');
  await app.store.put(events, { id: 'own', ...event });
  await app.store.put(events, { id: 'off', ...event, time: '5:00 PM - 6:00 PM', status: 'Cancelled' });
  await app.store.put(events, { id: 'theirs', ...event, time: '9:00 AM - 10:00 AM', syncedFromInstall: 'install-ben' });
  const taken = await _bookingBusy(app, app.loadConfig(), Date.parse('2027-03-03T00:00'), Date.parse('2027-03-04T00:00'));
  expect(taken).toEqual([['13:00', '15:00'].map((time) => Date.parse(`2027-03-03T${time}`))]);
  await app.close();
});

test('no date of a weekly series in Outlook can be booked, wherever it was moved', async () => {
  const series = [
    'UID:w',
    'SUMMARY:Forecast',
    'DTSTART:20270301T090000Z',
    'DTEND:20270301T100000Z',
    'RRULE:FREQ=WEEKLY',
    'EXDATE:20270315T090000Z',
  ];
  const moved = ['UID:w', 'RECURRENCE-ID:20270308T090000Z', 'DTSTART:20270309T110000Z', 'DTEND:20270309T120000Z'];
  // Whoever notes that they work at home for the day is there for a call.
  const free = ['UID:f', 'SUMMARY:At home', 'DTSTART:20270302T080000Z', 'DTEND:20270302T170000Z', 'TRANSP:TRANSPARENT'];
  const declined = ['UID:d', 'DTSTART:20270303T090000Z', 'ATTENDEE;PARTSTAT=DECLINED:mailto:Ann@quill.example'];
  const events = [series, moved, free, declined].map((lines) => ['BEGIN:VEVENT', ...lines, 'END:VEVENT'].join('\r\n'));
  const feed = await startStandIn([
    [/^GET \/outlook$/, () => ({ bytes: Buffer.from(`BEGIN:VCALENDAR\r\n${events.join('\r\n')}\r\nEND:VCALENDAR`) })],
  ]);
  const app = await startTestApp(features);
  await app.saveConfig({ calIcsOutlook: `${feed.url}/outlook`, userEmail: 'ann@quill.example' });
  await app.store.put('meeting', { id: 'f', source: 'outlook', startsAt: '2027-03-02T08:00:00.000Z', isFree: true });
  const taken = await _bookingBusy(app, app.loadConfig(), Date.parse('2027-03-01'), Date.parse('2027-03-23'));
  expect(taken.map(([start]) => new Date(start).toISOString().slice(5, 13))).toEqual(['03-01T09', '03-09T11', '03-22T09']);
  await app.close();
  await feed.close();
});

const at = (days: number, hour: number, minute = 0): number => new Date(2026, 2, 4 + days, hour, minute).getTime();
const settings = (booking: object): ReturnType<typeof _bookingCfg> =>
  _bookingCfg({ booking: { leadHours: 0, horizonDays: 1, ...booking } });
const day = new Date(at(0, 0)).getDay();
const window = (start: string, end: string): object => ({ dow: day, start, end });

test.each<[string, object, Span[], string[]]>([
  ['a slot must fit whole', { slotMin: 45, windows: [window('09:00', '10:00')] }, [], ['09:00']],
  ['the notice counts from now', { leadHours: 2, windows: [window('09:00', '10:30')] }, [], ['10:00']],
  [
    'a buffer stands on both sides',
    { bufferMin: 15, windows: [window('09:00', '12:00')] },
    [[at(0, 10), at(0, 10, 30)]],
    ['09:00', '11:00', '11:30'],
  ],
  ['windows keep their order', { slotMin: 60, windows: [window('14:00', '15:00'), window('09:00', '10:00')] }, [], ['14:00', '09:00']],
  ['an unreadable window is none', { windows: [window('17:00', '09:00'), window('9:00', '10:00')] }, [], []],
])('%s', (_, booking, busy, starts) => {
  const slots = _bookingSlotsCore(settings(booking), busy, at(0, 8));
  expect(slots.map(([start]) => new Date(start).toTimeString().slice(0, 5))).toEqual(starts);
  expect(slots.every(([start]) => localDay(new Date(start)) === '2026-03-04')).toBe(true);
});

test.each([
  [{ orgLogo: 'data:image/png;base64,iVBORw0KGgo=' }, 'data:image/png;base64,iVBORw0KGgo='],
  [{ orgLogo: 'data:image/png;base64,iVBORw0KGgo=', orgLogoUrl: 'https://quill.example/logo.png' }, 'https://quill.example/logo.png'],
])('the page bears the logo of the settings: %o', async (settings, logo) => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.saveConfig(settings);
  await app.api(saveBooking, { booking: { windows: always } });
  await app.api(publishBooking, {});
  expect(app.store.getAll('prospect_room')[0]?.content?.sharedBy).toMatchObject({ logo });
});

test('the last slot on a page may be booked, however much is taken before it', () => {
  const quarters = { ..._bookingCfg({}), windows: always, slotMin: 15, horizonDays: 60 };
  const [last = 0] = _bookingSlotsCore(quarters, [[at(0, 0), at(20, 0)]], at(0, 8)).at(-1) ?? [];
  expect([isOffered(quarters, last, at(0, 8)), isOffered(quarters, last + 60_000, at(0, 8))]).toEqual([true, false]);
});

test('settings stay within their bounds', () => {
  const given = {
    slotMin: 25,
    leadHours: -3,
    horizonDays: '0',
    bufferMin: 500,
    windows: Array.from({ length: 30 }, () => window('09:00', '10:00')),
  };
  expect(_bookingCfg({ booking: given as never })).toMatchObject({
    slotMin: 30,
    leadHours: 0,
    horizonDays: 14,
    bufferMin: 120,
    windows: { length: 28 },
  });
  expect(_bookingCfg({})).toMatchObject({ enabled: false, leadHours: 4, windows: [] });
  expect(_bookingSlotsCore({ ..._bookingCfg({}), horizonDays: 60, slotMin: 15, windows: always }, [], at(0, 8))).toHaveLength(240);
});

test.each([
  ['elin.moe@x.example', 'Elin', 'Elin Moe'],
  ['webmaster@x.example', '', 'webmaster@x.example'],
  ['sales2@x.example', '', 'sales2@x.example'],
  ['ann@x.example', 'Ann', 'Ann'],
  ['info@harlow.example', '', 'info@harlow.example'],
])('%s is greeted as "%s"', (email, first, whole) => expect([_bkFirstName(email), _bkDisplayName(email)]).toEqual([first, whole]));
