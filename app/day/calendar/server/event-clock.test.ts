import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { _ddExtractDateTime } from '../shared/asked-time.ts';
import { _evDateOf, _evGcalLink, _evWindowMs } from '../shared/event-clock.ts';
import { momentOf, zoneIn } from '../shared/written-time.ts';
import {
  _ceEventFieldList,
  _evTimeCompose,
  _evTimeParse,
  eventTimeText,
  shownTime,
  timeFields,
  timeInForm,
  zoneWord,
} from '../shared/event-time.ts';

beforeEach(() => void vi.stubEnv('TZ', 'America/Los_Angeles'));
afterEach(() => void vi.unstubAllEnvs());

test.each([
  ['19:00', 'ET', '7:00 PM ET'],
  ['00:30', 'PT', '12:30 AM PT'],
  ['12:05', '', '12:05 PM ET'],
  ['09:15', null, '9:15 AM'],
  [' ', 'ET', ''],
])('the time %s in %s is written %s', (time, written, words) => expect(_evTimeCompose(time, written)).toBe(words));

test.each([
  ['7:00 PM ET', '19:00', 'ET'],
  ['12:00 AM CT', '00:00', 'CT'],
  ['7:00pm pt', '19:00', 'PT'],
  ['7:00', '07:00', 'ET'],
  ['UTC 17:30', '17:30', 'UTC'],
  ['doors 6:30 pm, dinner 7:00 PM CT', '18:30', 'CT'],
  ['7:00 PM CET', '19:00', 'CET'],
  ['10:00 AM ET / 7:00 AM PT', '10:00', 'ET'],
  ['7 PM Eastern', '19:00', 'ET'],
  ['7:00 PM GMT+2', '19:00', 'GMT+2'],
  ['7:00 PM PST', '19:00', 'PST'],
  ['after lunch', '', 'ET'],
  ['5:30 - 7 PM', '17:30', 'ET'],
  ['7 PM PT', '19:00', 'PT'],
])('%s is read as %s in %s', (written, t, z) => expect(_evTimeParse(written)).toEqual({ t, z }));

test('a form that nobody touched leaves the time as it was written', () => {
  const written = '5:00 PM - 6:30 PM PST';
  const { t, z } = _evTimeParse(written);
  expect([eventTimeText(written, t, z), eventTimeText(written, '18:00', z), eventTimeText(written, '', z)]).toEqual([
    written,
    '6:00 PM – 7:30 PM PST',
    '',
  ]);
});

test('the form of an event begins with what its page shows, under the names that the record has', () => {
  const fields = ['name', 'date', 'time', 'Venue', 'capacity', 'notes', 'notes', 'Date'];
  expect(_ceEventFieldList(fields, { when: '2026-03-10', start_time: '7:00 PM' })).toEqual(
    'name when start_time location locationUrl address description capacity Venue notes Date'.split(' '),
  );
  expect(_ceEventFieldList(null, null).slice(0, 3)).toEqual(['name', 'date', 'time']);
});

test.each([
  [{ date: '2026-03-10' }, 'Tue Mar 10 2026 00:00'],
  [{ date: '2026-03-10T00:00:00.000Z' }, 'Tue Mar 10 2026 00:00'],
  [{ date: '2026-03-10T18:00' }, 'Tue Mar 10 2026 18:00'],
  [{ date: '2019-12-31', when: 'March 5, 2026' }, 'Thu Mar 05 2026 00:00'],
  [{ when: 'Thursday, October 15, 2026 at 6 PM' }, 'Thu Oct 15 2026 00:00'],
  [{ when: 'October 15-16, 2026' }, 'Thu Oct 15 2026 00:00'],
  [{ when: 'Donnerstag, 15. Oktober 2026' }, 'Thu Oct 15 2026 00:00'],
  [{ date: '1.7.2026 19:00' }, 'Wed Jul 01 2026 00:00'],
  [{ when: 'October 15 at the pier' }, undefined],
  [{ when: 'Summer 2026' }, undefined],
  [{ when: 'March 2026, 7 PM' }, undefined],
  [{ date: 'Thu 2pm ET' }, undefined],
  [{ date: '2026-02-31' }, undefined],
])('the day of %o', (event, day) => expect(_evDateOf(event)?.toString().slice(0, 21)).toBe(day));

test('an event runs on its own clock, by its own account, and for its whole day without a time', () => {
  const at = (event: object): unknown[] => {
    const { startsAt, endsAt, meetMins } = _evWindowMs({ date: '2026-03-10', ...event });
    return [new Date(startsAt).toISOString().slice(0, 16), (endsAt - startsAt) / 3_600_000, meetMins];
  };
  expect(at({ time: '7:00 PM ET' })).toEqual(['2026-03-10T23:00', 5, 0]);
  expect(at({ time: '7:00 PM ET', durationHours: 2 })).toEqual(['2026-03-10T23:00', 4, 120]);
  expect(at({ time: '7:00 PM ET', durationHours: 30 })).toEqual(['2026-03-10T23:00', 5, 0]);
  expect(at({ time: '5:00 PM - 6:30 PM' })).toEqual(['2026-03-11T00:00', 5, 90]);
  expect(at({ time: '9:00 AM - 5:00 PM' })).toEqual(['2026-03-10T16:00', 8 + 2, 480]);
  expect(at({ date: '', when: 'March 10, 2026, 5:30 – 7 PM' })).toEqual(['2026-03-11T00:30', 5, 0]);
  expect(at({ date: '', when: '10 mars 2026 à 19h30' })).toEqual(['2026-03-11T02:30', 5, 0]);
  expect(at({}).slice(0, 1)).toEqual(['2026-03-10T07:00']);
  // A day that another program stored as its midnight is a whole one, and one of several days is over after the last.
  expect(at({ date: '2026-03-10T00:00:00.000Z' })).toEqual(at({}));
  expect(at({ time: '7:00 PM ET', endDate: '2026-03-12' })).toEqual(['2026-03-10T23:00', 5 + 48, 0]);
  expect(at({ endDate: '2026-03-09' })).toEqual(at({}));
  expect(_evWindowMs({ date: 'soon' })).toEqual({ startsAt: 0, endsAt: 0, meetMins: 0 });
});

test.each([
  ['6-8pm', '18:00', 120],
  ['8 PM - 1 AM', '20:00', 300],
  ['9 AM - 5', '09:00', 0],
  ['5:30 - 7:00 PM', '17:30', 90],
  ['11am to 1 p.m.', '11:00', 120],
  ['11 – 1 pm', '11:00', 120],
  ['7.30pm', '19:30', 0],
  ['18 – 20 Uhr', '18:00', 120],
  ['18.30 Uhr', '18:30', 0],
  ['19h30', '19:30', 0],
  ['à partir de 18h', '18:00', 0],
  ['18h - 20h', '18:00', 120],
  ['09:30 - 11:00', '09:30', 90],
  ['18.30 – 20.30 Uhr', '18:30', 120],
  ['von 18:00 bis 20:00', '18:00', 120],
  ['de 18h à 20h', '18:00', 120],
  ['19.00', '19:00', 0],
  ['kl. 18-20', '18:00', 120],
  ['10 AM PT - 11 AM PT', '10:00', 60],
  ['doors 6:30 pm, dinner 7:00 PM', '18:30', 0],
])('an event at %s starts at %s and takes %d minutes', (time, start, minutes) => {
  const { startsAt, meetMins } = _evWindowMs({ date: '2026-03-10', time });
  expect([new Date(startsAt).toTimeString().slice(0, 5), meetMins]).toEqual([start, minutes]);
});

test('the calendar link runs to the next day, over the end of a year too', () => {
  const link = _evGcalLink('Gala & more', _evDateOf({ date: '2026-12-31' }), 'Pier 3');
  expect(link).toMatch(/text=Gala%20%26%20more&dates=20261231\/20270101&location=Pier%203$/);
  expect(_evGcalLink('Gala', null)).toBe('');
});

test('an event that names its zone from Greenwich begins by that clock', () => {
  const { startsAt } = _evWindowMs({ date: '2026-03-10', time: '7:00 PM GMT+5:30' });
  expect(new Date(startsAt).toISOString()).toBe('2026-03-10T13:30:00.000Z');
});

test('a form shows the hour of an event that is written as 18h', () => {
  expect(timeInForm('18h').t).toBe('18:00');
  expect(timeInForm('7 PM Eastern')).toEqual({ t: '19:00', z: 'ET' });
  // The hour that its mails and calendars go by.
  expect(timeInForm('Doors 5:30, talk 6:00 PM').t).toBe('18:00');
  // As long as the event has none.
  expect(timeInForm('7:30').t).toBe('');
});

test('a form shows an event in its own zone, and a new hour stays there unless another zone is picked', () => {
  const event = { time: '6:00 PM – 8:00 PM', timeZone: 'America/Los_Angeles' };
  expect(shownTime(event)).toEqual({ t: '18:00', z: 'PT' });
  expect(timeFields(event, undefined, 'PT')).toEqual({ time: '6:00 PM – 8:00 PM' });
  expect(timeFields(event, '19:00', undefined)).toEqual({ time: '7:00 PM – 9:00 PM' });
  expect(timeFields(event, undefined, 'CET')).toEqual({ time: '6:00 PM – 8:00 PM CET', timeZone: '' });
  expect(timeFields({ time: '5:00 - 6:30 PM' }, '22:45', 'ET')).toEqual({ time: '10:45 PM – 12:15 AM ET' });
  // Without a zone it is meant on this computer's clock, and stays there.
  expect([shownTime({ time: '6:00 PM' }), timeFields({ time: '6:00 PM' }, '19:00', undefined)]).toEqual([
    { t: '18:00', z: 'PT' },
    { time: '7:00 PM PT' },
  ]);
  vi.stubEnv('TZ', 'Australia/Sydney');
  expect([shownTime({ time: '6:00 PM' }), timeFields({ time: '6:00 PM' }, '19:00', undefined)]).toEqual([
    { t: '18:00', z: '' },
    { time: '7:00 PM' },
  ]);
  expect(['Europe/Oslo', 'Europe/London', 'America/Phoenix'].map((one) => zoneWord(one))).toEqual(['CET', '', '']);
});

test.each([
  ['Tuesday, January 5 at 10:00 JST', '01:00'],
  ['10:00 AEDT', '23:00'],
  ['at 10:00 (BRT)', '13:00'],
  ['10:00 EET', '08:00'],
  ['UTC', '10:00'],
  ['tzone://Microsoft/Utc', '10:00'],
  ['10:00 (Mitteleuropäische Zeit)', '09:00'],
  ['+05:30', '04:30'],
  ['PT', '18:00'],
])('a customer’s own zone counts: %s', (written, utc) => {
  expect(momentOf('2027-01-05T10:00', zoneIn(written)).slice(11, 16)).toBe(utc);
});

test.each([
  ['Could we talk on 30 March at 3pm ET?', '2027-03-30', '12:00'],
  ['Could we talk on 30 March at 9:00 a.m. Tokyo time?', '2027-03-29', '17:00'],
  ['Können wir am Dienstag, 30. März um 15 Uhr MESZ telefonieren?', '2027-03-30', '06:00'],
  ['Could we talk on 30 March at 10:00? The webinar is at 3pm ET.', '2027-03-30', '10:00'],
  ['Could we talk on 30 March at 10am your time?', '2027-03-30', '10:00'],
])('%s is read on this computer’s clock', (text, date, time) =>
  expect(_ddExtractDateTime(text, '2027-03-24T08:00:00Z')).toEqual({ date, time }),
);
