import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { settleActivity, updateActivity } from '../shared/activity-routes.ts';
import { ackMeeting, type Upcoming, upcomingMeetings } from '../shared/reminders.ts';
import { makeMeetingSweep } from './reminders.ts';

let app: TestApp;
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 2, 4, 10) });
  app = await startTestApp(features);
});
afterAll(async () => {
  vi.useRealTimers();
  await app.close();
});

const later = (minutes: number): unknown => vi.setSystemTime(Date.now() + minutes * 60_000);
const at = (minutes: number): string => new Date(Date.now() + minutes * 60_000).toISOString();
async function due(): Promise<Upcoming[]> {
  const answer = await app.api(upcomingMeetings, { withinMin: 15 });
  return answer.ok ? answer.meetings : [];
}
const reminded = async (): Promise<string[]> => (await due()).filter(({ needRemind }) => needRemind).map(({ id }) => id);

test('a meeting is reminded of once, again after a snooze, and never after it was dismissed', async () => {
  await app.store.put('activity', {
    id: 'own',
    activityType: 'call',
    subject: 'Review',
    meetingStart: at(20),
    meetingUrl: 'https://x.zoom.us/j/1',
  });
  await app.store.put('activity', { id: 'done', meetingStart: at(20), status: 'done' });
  await app.store.put('activity', { id: 'theirs', meetingStart: at(20), syncedFromInstall: 'inst_colleague' });
  await app.store.put('meeting', { id: 'same', subject: 'Invitation', startsAt: at(20), url: 'https://x.zoom.us/j/1' });
  await app.store.put('meeting', { id: 'other', subject: 'Demo', startsAt: at(22) });
  expect(await due()).toEqual([]);
  later(8);
  expect(await due()).toMatchObject([{ id: 'own', kind: 'Call', minutesToStart: 12 }, { id: 'other' }]);
  await app.api(ackMeeting, { id: 'own', action: 'reminded' });
  expect(await reminded()).toEqual(['other']);
  await app.api(ackMeeting, { id: 'own', action: 'snoozed' });
  await app.api(ackMeeting, { id: 'other', action: 'dismissed' });
  expect(await reminded()).toEqual([]);
  later(6);
  expect(await reminded()).toEqual(['own']);
  await app.api(ackMeeting, { id: 'own', action: 'done' });
  expect([await due(), app.store.get('activity', 'own')?.status]).toEqual([[], 'done']);
  await app.store.put('activity', { id: 'over', activityType: 'meeting', meetingStart: at(-60) });
  await app.api(ackMeeting, { id: 'over', action: 'done' });
  expect(app.store.get('activity', 'over')).toMatchObject({ outcome: 'held', heldVia: 'user' });

  await app.store.put('activity', { id: 'moved', meetingStart: at(10) });
  await app.api(ackMeeting, { id: 'moved', action: 'dismissed' });
  await app.api(updateActivity, { action: 'update', activityId: 'moved', updates: { meetingStart: at(180) } });
  later(170);
  expect(await reminded()).toEqual(['moved']);
});

test('a meeting that an invitation and a calendar hold is reminded of once', async () => {
  later(60);
  const [startsAt, url] = [at(10), 'https://x.zoom.us/j/7'];
  const subject = 'Invitation: Tasting @ Thu Mar 4, 2027 2pm - 3pm (CET) (ann@quill.example)';
  await app.store.put('meeting', { id: 'mailed', emailId: 'mail', subject, url, startsAt });
  expect(await due()).toMatchObject([{ id: 'mailed', subject: 'Tasting', needRemind: true }]);
  await app.api(ackMeeting, { id: 'mailed', action: 'reminded' });
  // The calendar is read only now.
  await app.store.put('meeting', { id: 'calendar', source: 'outlook', subject: 'Tasting', url, startsAt });
  expect(await reminded()).toEqual([]);
  await app.api(ackMeeting, { id: 'mailed', action: 'dismissed' });
  expect(await due()).toEqual([]);
  // One that was typed is joined by the link that its calendar knows.
  await app.store.put('activity', { id: 'typed', subject: 'Cellar visit', meetingStart: startsAt });
  await app.store.put('meeting', { id: 'linked', source: 'outlook', subject: 'Cellar visit', url: 'https://x.zoom.us/j/8', startsAt });
  expect(await due()).toMatchObject([{ id: 'typed', url: 'https://x.zoom.us/j/8' }]);
  await app.store.remove('meeting', 'mailed');
});

test('invitations in mail are found while they are ahead, forty at a time, each mail once', async () => {
  const when = (minutes: number): string => `${new Date(Date.now() + minutes * 60_000).toString().slice(4, 21)}`;
  const body = (minutes: number): string =>
    `https://meet.google.com/abc-defg-hij\nWhen: ${when(minutes).replace(/^(\w+ \d+) (\d+)/, '$1, $2')}`;
  const mail = (id: string, minutes: number, more: object = {}): Promise<unknown> =>
    app.store.put('email', { id, dir: 'in', date: at(-60), subject: id, body: body(minutes), ...more });
  await Promise.all([
    mail('begun', -50),
    mail('over', -70),
    mail('hidden', 60, { inboxHidden: true }),
    mail('old', 60, { date: at(-31 * 1440) }),
  ]);
  const sweep = makeMeetingSweep(app);
  const found = (): string[] => app.store.getAll('meeting').flatMap(({ emailId }) => emailId ?? []);
  await sweep();
  expect(found()).toEqual(['begun']);
  await Promise.all(Array.from({ length: 45 }, (_, one) => mail(`m${one}`, 120)));
  await sweep();
  expect(found()).toHaveLength(41);
  await sweep();
  expect(found()).toHaveLength(46);
  expect(app.lines).toContain('[meetings] found 5 upcoming meeting invite(s) in mail');
});

test('each date of a weekly invitation stands once, also when the invitation is sent again', async () => {
  const send = async (id: string, sequence: number): Promise<void> => {
    const lines = ['UID:weekly', `SEQUENCE:${sequence}`, `DTSTART:${at(600).replace(/[-:]|\.\d+/g, '')}`, 'DURATION:PT30M'];
    const text = [
      'BEGIN:VCALENDAR',
      'METHOD:REQUEST',
      'BEGIN:VEVENT',
      ...lines,
      'RRULE:FREQ=WEEKLY;COUNT=3',
      'END:VEVENT',
      'END:VCALENDAR',
    ];
    const file = { name: 'x.ics', mime: 'text/calendar', size: 1, b64: Buffer.from(text.join('\r\n')).toString('base64') };
    await app.store.put('email', { id, dir: 'in', date: at(sequence), body: 'https://meet.google.com/abc-defg-hij', attachments: [file] });
  };
  const sweep = makeMeetingSweep(app);
  for (const [sequence, id] of ['asked', 'again'].entries()) {
    await send(id, sequence);
    await sweep();
    const dates = await app.store.find('meeting', { uid: 'weekly' });
    expect(dates.map(({ startsAt = '' }) => Date.parse(startsAt))).toEqual([0, 7, 14].map((days) => Date.parse(at(600 + days * 1440))));
  }
});

test('the mail that invited to a meeting rings no reminder once the user moved it or took it off the calendar', async () => {
  later(60);
  const startsAt = at(10);
  for (const id of ['gone', 'later']) {
    await app.store.put('meeting', { id: `meet_${id}`, emailId: id, subject: id, startsAt });
    await app.store.put('activity', { id, activityType: 'meeting', subject: id, meetingStart: startsAt });
  }
  await app.api(settleActivity, { action: 'delete', activityId: 'gone' });
  await app.api(updateActivity, { action: 'update', activityId: 'later', updates: { meetingStart: at(300) } });
  await expect.poll(async () => (await due()).map(({ id }) => id)).toEqual([]);
});

test('a booking page that writes without a calendar file moves a meeting, and calls it off', async () => {
  const written = (minutes: number): string => `${at(minutes).slice(0, 16).replace('T', ' ')} UTC`;
  const [first, second] = [written(3000), written(4000)];
  const url = 'https://harlow.zoom.us/j/88';
  const sweep = makeMeetingSweep(app);
  const arrive = async (id: string, subject: string, ...lines: string[]): Promise<unknown> => {
    const body = [...lines, 'Location:', url].join('\n');
    await app.store.put('email', { id, dir: 'in', from: 'bookings@harlow.example', date: at(0), subject, body });
    later(5);
    await sweep();
    return (await app.store.find('meeting', {})).flatMap(({ emailId, url: link, doneAt }) => (link === url && !doneAt ? emailId : []));
  };
  expect(await arrive('booked', 'New Event: Demo', 'Event Date/Time:', first)).toEqual(['booked']);
  const meetingStart = new Date(first).toISOString();
  await app.store.put('activity', { id: 'put', activityType: 'meeting', meetingStart, meetingUrl: url });
  expect(await arrive('moved', 'Updated: Demo', 'Former Date/Time:', first, 'Updated Date/Time:', second)).toEqual(['moved']);
  expect(app.store.get('activity', 'put')).toMatchObject({ status: 'cancelled' });
  expect(await arrive('off', 'Canceled: Demo', 'Event Date/Time:', second)).toEqual([]);
});

test('whoever was given a call by a colleague is reminded of it', async () => {
  later(60);
  await app.saveConfig({ userName: 'Ann Holm' });
  const given = { activityType: 'call', meetingStart: at(10), syncedFromInstall: 'inst_colleague', assignee: 'Ann Holm' };
  await app.store.put('activity', { id: 'given', ...given });
  expect(await reminded()).toEqual(['given']);
});
