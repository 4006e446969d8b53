import { readFileSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { activityList, busyTimes } from '../../shared/activity-routes.ts';
import { calendarFeeds, changeFeeds } from '../../shared/feeds.ts';
import { _tzNormalize } from '../../shared/time-zones.ts';
import { windowsZones } from '../../shared/windows-zones.ts';
import { _calIcsDate, _icsToIso } from './dates.ts';

test.each([
  ['pacific standard TIME', '20250310T090000', '2025-03-10T16:00:00.000Z'],
  ['"America/New_York"', '20250309T040000', '2025-03-09T08:00:00.000Z'],
  ['/vendor.example/2005_1/America/New_York', '20250310T090000', '2025-03-10T13:00:00.000Z'],
  ['America/Argentina/Salta', '20250310T090000', '2025-03-10T12:00:00.000Z'],
  ['Asia/Tokyo', '20250310', '2025-03-10T00:00:00.000Z'],
  ['', '20250310T0900', ''],
])('%s %s', (TZID, value, iso) => {
  expect(_icsToIso(value, false, { TZID })).toBe(iso);
});

test('an unknown zone is said, and read as this computer’s', () => {
  const log = vi.fn();
  expect(_calIcsDate('20250310T090000', { TZID: 'Mars/Olympus' }, log)).toEqual({ d: new Date(2025, 2, 10, 9), allDay: false });
  expect(log).toHaveBeenCalledWith(expect.stringMatching(/^\[ics\] unknown TZID "Mars\/Olympus".*as local time$/));
  expect([...windowsZones.values()].filter((zone) => !_tzNormalize(zone))).toEqual([]);
});

const weekly = `BEGIN:VCALENDAR
BEGIN:VEVENT
SUMMARY:Forecast
DESCRIPTION:Numbers
DTSTART:20250303T120000Z
DTEND:20250303T130000Z
RRULE:FREQ=WEEKLY
BEGIN:VALARM
DESCRIPTION:Reminder
END:VALARM
END:VEVENT
END:VCALENDAR`;

test('a calendar is added, shown, counted as busy, marked when it fails, and removed', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { now } = app;
  let later = 0;
  app.now = () => now() + later;
  const fetched = vi.spyOn(app, 'fetch').mockImplementation(async () => new Response('<html>'));
  const add = (url: string): Promise<unknown> => app.api(changeFeeds, { action: 'add', feed: { name: 'Work', url } });
  expect(await add('file:///etc/passwd')).toMatchObject({ ok: false });
  expect(await add('https://cal.example/page')).toMatchObject({ error: expect.stringContaining('Not an iCalendar feed') });

  fetched.mockClear().mockImplementation(async () => new Response(weekly));
  expect(await add('webcal://cal.example/private-key.ics')).toEqual({ ok: true });
  expect(readFileSync(app.config.path, 'utf8')).not.toContain('private-key');
  expect(await app.api(calendarFeeds, {})).toMatchObject({ events: [{ title: 'Forecast', description: 'Numbers', calName: 'Work' }] });
  expect(await app.api(calendarFeeds, { from: '2025-06-01', to: '2025-06-14' })).toMatchObject({
    events: [{ start: '2025-06-02T12:00:00.000Z' }, { start: '2025-06-09T12:00:00.000Z' }],
  });
  expect(await app.api(busyTimes, { from: '2025-06-01', to: '2025-06-07' })).toMatchObject({
    configured: true,
    events: [{ summary: 'Forecast', start: '2025-06-02T12:00:00.000Z', end: '2025-06-02T13:00:00.000Z' }],
  });
  expect(fetched).toHaveBeenCalledOnce();

  const fair = 'BEGIN:VEVENT\nSUMMARY:Fair\nDTSTART;VALUE=DATE:20250703\nDTEND;VALUE=DATE:20250705\nEND:VEVENT\nEND:VCALENDAR';
  fetched.mockImplementation(async () => new Response(weekly.replace('END:VCALENDAR', fair)));
  await app.api(calendarFeeds, { refresh: '1' });
  fetched.mockImplementation(async () => new Response('', { status: 404 }));
  expect(await app.api(calendarFeeds, { refresh: '1' })).toMatchObject({
    feeds: [{ error: expect.stringContaining('HTTP 404') }],
    events: [{ title: 'Forecast' }, { title: 'Fair' }],
  });
  // Days that nobody looked at while it could be read.
  expect(await app.api(calendarFeeds, { refresh: '1', from: '2025-07-01', to: '2025-07-07' })).toMatchObject({
    feeds: [{ error: expect.stringContaining('HTTP 404') }],
    events: [
      { title: 'Forecast', start: '2025-06-30T12:00:00.000Z' },
      { title: 'Forecast', start: '2025-07-07T12:00:00.000Z' },
      { title: 'Fair', start: '2025-07-03T00:00:00.000Z', allDay: true },
    ],
  });
  await app.api(changeFeeds, { action: 'remove', id: app.loadConfig().calendarFeeds?.[0]?.id ?? '' });
  expect(await app.api(busyTimes, { from: '2025-06-01', to: '2025-06-07' })).toMatchObject({ configured: false });

  await app.saveConfig({ calIcsOutlook: 'https://cal.example/published.ics' });
  // Whoever has the address reads the calendar.
  expect(`${readFileSync(app.config.path, 'utf8')} ${JSON.stringify(app.config.forPage())}`).not.toContain('published.ics');
  fetched.mockClear().mockImplementation(async () => new Response('', { status: 503 }));
  // Nobody waits again at once for a calendar that did not answer.
  for (const from of ['2025-06-01', '2025-06-02'])
    expect(await app.api(busyTimes, { from, to: '2025-06-07' })).toMatchObject({ errors: ['Outlook: HTTP 503'] });
  // It could not be read since the app was started: what is on file of it shows.
  const kept = { source: 'outlook', via: 'feed', subject: 'Prices', startsAt: '2025-07-02T12:00:00.000Z' } as const;
  await app.store.put('meeting', { id: 'outlook', calendar: 'Outlook', ...kept });
  await app.store.put('meeting', { id: 'other', calendar: 'Home', ...kept });
  expect(await app.api(calendarFeeds, { from: '2025-07-01', to: '2025-07-07' })).toMatchObject({
    feeds: [{ error: 'HTTP 503' }],
    events: [{ title: 'Prices', calName: 'Outlook', start: kept.startsAt }],
  });
  expect(fetched).toHaveBeenCalledOnce();
  later = 60_000;
  fetched.mockImplementation(async () => new Response(weekly));
  expect(await app.api(calendarFeeds, {})).toMatchObject({ feeds: [{ name: 'Outlook' }], events: [{ calName: 'Outlook' }] });
  await app.api(changeFeeds, { action: 'remove', id: 'calIcsOutlook' });
  expect(await app.api(calendarFeeds, {})).toMatchObject({ feeds: [] });

  await app.store.put('activity', { id: 'before', dueDate: '2025-05-31' });
  await app.store.put('activity', { id: 'running', dueDate: '2025-05-30', endDate: '2025-06-01' });
  await app.store.put('activity', { id: 'timed', meetingStart: '2025-06-03T12:00:00Z' });
  expect(await app.api(activityList, { from: '2025-06-01', to: '2025-06-07' })).toMatchObject({
    activities: [{ id: 'running' }, { id: 'timed' }],
  });
});

test('a calendar that does not answer holds no other back, and is asked once by all who wait for it', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const late = Promise.withResolvers<Response>();
  const fetched = vi
    .spyOn(app, 'fetch')
    .mockImplementation(async (_, url) => (String(url).includes('slow') ? late.promise : new Response(weekly)));
  const [quick, slow] = ['quick', 'slow'].map((name) => ({ id: name, name, url: `https://cal.example/${name}.ics`, enabled: true }));
  await app.saveConfig({ calendarFeeds: [slow!, quick!] });
  expect(await app.api(calendarFeeds, { soon: '1' })).toMatchObject({
    feeds: [{ id: 'slow', isReading: true, error: '' }, { id: 'quick' }],
    events: [{ title: 'Forecast', feedId: 'quick' }],
  });
  const all = app.api(calendarFeeds, {});
  late.resolve(new Response(weekly.replace('Forecast', 'Late')));
  expect(await all).toMatchObject({ events: [{ title: 'Late' }, { title: 'Forecast' }] });
  expect(fetched).toHaveBeenCalledTimes(2);
});
