import { expect, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { sweepMeetings } from '../../shared/log.ts';
import {
  changeRecordPrefs,
  confirmMeeting,
  declineRecording,
  liveMeetings,
  observeMeeting,
  rosterSample,
  type LiveMeetings,
  type Observed,
} from '../../shared/detected.ts';
import type { Screen } from '../../../../desktop/platform.ts';
import type { Shell } from '../../../../desktop/shell.ts';
import type { RosterReader } from '../../../../desktop/meetings/roster-reader.ts';
import { makeMeetingWatch } from '../../../../desktop/meetings/watch.ts';

const picture = { png: new Uint8Array([1]), width: 800, height: 600 };

test('a meeting’s window is followed from its opening to its end, and the page is told', async () => {
  let now = Date.parse('2026-03-02T10:00:00Z');
  const app = await startTestApp(features);
  app.now = () => now;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow Foods' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Robert', lastName: 'Vance', companyId: 'Comp-1' });
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Per', lastName: 'Lund', companyId: 'Comp-2' });
  await app.store.put('activity', {
    id: 'Act-1',
    activityType: 'online_meeting',
    subject: 'Price talk with Ida Moe',
    companyId: 'Comp-1',
    meetingStart: '2026-03-02T10:05:00Z',
    meetingEnd: '2026-03-02T10:35:00Z',
    attendees: ['Robert Vance', 'Ida Moe'],
  });
  const told: [name: string, notice: Record<string, unknown>][] = [];
  let windows: { id: string; title: string }[] = [{ id: 'w1', title: 'Price talk | Microsoft Teams' }];
  let records = '';
  const pageWindow = {
    isOpen: () => true,
    address: () => `http://127.0.0.1:${app.port}/`,
    async run(code: string) {
      const [, name = '', notice = ''] = /^void window\.(\w+)\?\.\((.*)\)$/.exec(code) ?? [];
      if (!name) return records;
      told.push([name, JSON.parse(notice)]);
      return undefined;
    },
  };
  // A second window of the app, which records nothing at first.
  const inSecond: string[] = [];
  const second = { ...pageWindow, run: async (code: string) => (code.startsWith('void') ? void inSecond.push(code) : records) };
  const mainWindow = { ...pageWindow, run: async (code: string) => (code.startsWith('void') ? pageWindow.run(code) : '') };
  const platform = { dataDir: app.dataDir, windows: () => [mainWindow, second] };
  const shell = { address: `http://127.0.0.1:${app.port}`, port: app.port, key: 'test-launch-key', platform, mainWindow };
  const screen: Screen = {
    access: () => 'granted',
    requestAccess: () => {},
    windows: async (size) => windows.map((window) => ({ ...window, ...(size && { picture }) })),
  };
  const lines = [{ t: 'Bob Vance' }, { t: 'Ida Moe' }, { t: 'Per Lund' }, { t: 'Mute' }, { t: 'Ada Lind (You)' }];
  const reader = { state: () => 'ready', _rosterOcr: async () => lines } as unknown as RosterReader;
  const watch = makeMeetingWatch(shell as unknown as Shell, screen, reader, () => now);

  await watch._meetScan();
  const [offered] = told;
  expect(offered).toMatchObject([
    '_zvMeetingOffer',
    { title: 'Price talk with Ida Moe', activityId: 'Act-1', companyName: 'Harlow Foods' },
  ]);
  await watch._rosterTick(false);
  await watch._rosterTick(false);
  expect(told.slice(1)).toMatchObject([
    [
      '_zvMeetingRoster',
      {
        seen: [
          { name: 'Bob Vance', contactId: 'Cont-1', hits: 1 },
          { name: 'Ida Moe', invited: true },
          { name: 'Per Lund', contactId: 'Cont-2' },
        ],
      },
    ],
  ]);

  // The user looks at another window of the app for a while, and comes back.
  windows = [{ id: 'w1', title: 'Chat | Microsoft Teams' }];
  now += 60_000;
  await watch._meetScan();
  windows = [{ id: 'w1', title: 'Price talk, continued | Microsoft Teams' }];
  now += 10_000;
  await watch._meetScan();
  expect(told.at(-1)).toMatchObject(['_zvMeetingRenamed', { title: 'Price talk, continued' }]);

  windows = [{ id: 'w2', title: 'zovira' }];
  records = String(offered?.[1]['sessionId']);
  now += 20 * 60_000;
  await watch._meetScan();
  // The window that records hears of the end, and stops.
  expect(inSecond).toMatchObject([expect.stringMatching(/_zvMeetingEnded.*"logged":true,"pending":false.*"durationMin":1/)]);
  expect(watch._meetLive.size).toBe(0);
  expect(app.store.get('activity', 'Act-1')).toMatchObject({
    status: 'done',
    outcome: 'held',
    startedAt: '2026-03-02T10:00:00.000Z',
    completedAt: '2026-03-02T10:01:10.000Z',
    // The one on file of that name is another customer's.
    attendees: ['Robert Vance', 'Ida Moe', { id: 'Cont-1', name: 'Bob Vance' }, { name: 'Per Lund', attended: true }],
    contactIds: ['Cont-1'],
  });
  await app.close();
});

test('a call that the lid was closed on ended then, and not when its window was last there the next morning', async () => {
  let now = Date.parse('2026-03-02T16:30:00Z');
  const app = await startTestApp(features);
  app.now = () => now;
  const times = { meetingStart: '2026-03-02T16:30:00Z', meetingEnd: '2026-03-02T17:00:00Z' };
  await app.store.put('activity', { id: 'Act-1', activityType: 'meeting', subject: 'Prices', companyId: 'Comp-1', ...times });
  let windows = [{ id: 'w1', title: 'Zoom Meeting' }];
  const platform = { dataDir: app.dataDir, windows: () => [] };
  const shell = { address: `http://127.0.0.1:${app.port}`, key: 'test-launch-key', platform } as unknown as Shell;
  const screen: Screen = { access: () => 'granted', requestAccess: () => {}, windows: async () => windows };
  const watch = makeMeetingWatch(shell, screen, { state: () => 'unavailable' } as RosterReader, () => now);
  for (const wait of [0, 20 * 1000, 16 * 3_600_000, 10_000]) {
    now += wait;
    await watch._meetScan();
  }
  windows = [{ id: 'w2', title: 'zovira' }];
  now += 30_000;
  await watch._meetScan();
  expect(app.store.get('activity', 'Act-1')).toMatchObject({ outcome: 'held', completedAt: '2026-03-02T16:30:20.000Z' });
  expect(app.store.count('detected_meeting')).toBe(1);
  await app.close();
});

test('a customer meeting of the calendar is logged without a question; a call that stands nowhere waits for the user’s word', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow Foods' });
  const startsAt = new Date(app.now()).toISOString();
  const rec = { type: 'company', id: 'Comp-1', name: 'Harlow Foods' };
  await app.store.put('meeting', { id: 'cal_1', source: 'outlook', subject: 'Prices', startsAt, uid: 'u1', rec });
  const last = async (title: string): Promise<object> => {
    const { sessionId = '', offer } = (await app.api(observeMeeting, { state: 'open', app: 'Zoom', title })) as Observed;
    const heard = await app.api(observeMeeting, { state: 'end', sessionId, at: new Date(app.now() + 60_000).toISOString() });
    return { offer, ended: heard.ok && heard.ended };
  };
  expect(await last('Zoom Meeting')).toMatchObject({
    offer: { title: 'Prices', onCalendar: true },
    ended: { logged: true, pending: false },
  });
  expect(await app.store.find('activity')).toMatchObject([{ subject: 'Prices', companyId: 'Comp-1', outcome: 'held', icsUid: 'u1' }]);

  // Somebody who buys a home works at no account.
  await app.store.remove('activity', app.store.getAll('activity')[0]?.id ?? '');
  await app.store.put('contact', { id: 'ida', name: 'Ida Moe' });
  const alone = { type: 'contact', id: 'ida', name: 'Ida Moe' };
  await app.store.put('meeting', { id: 'cal_1', source: 'outlook', subject: 'Viewing', startsAt, uid: 'u1', rec: alone });
  expect(await last('Zoom Meeting, Viewing')).toMatchObject({ ended: { logged: true } });
  expect(await app.store.find('activity')).toMatchObject([{ subject: 'Viewing', contactId: 'ida', outcome: 'held' }]);

  await app.store.remove('meeting', 'cal_1');
  await app.store.remove('activity', app.store.getAll('activity')[0]?.id ?? '');
  expect(await last('Zoom Webinar')).toMatchObject({ ended: { logged: false, pending: true } });
  const { pending: [asked] = [] } = (await app.api(liveMeetings, {})) as LiveMeetings;
  const answers = [1, 2].map(() => app.api(confirmMeeting, { sessionId: asked?.id ?? '', log: true }));
  expect(await Promise.all(answers)).toEqual([1, 2].map(() => ({ ok: true, logged: true })));
  expect(await app.store.find('activity')).toMatchObject([{ subject: 'Zoom call', outcome: 'held', heldVia: 'user' }]);

  // A call during a meeting is that meeting where its title names the subject, the people or the account.
  await app.store.remove('activity', app.store.getAll('activity')[0]?.id ?? '');
  await app.store.put('meeting', { id: 'cal_2', source: 'outlook', subject: 'Prices', startsAt, uid: 'u2', rec });
  expect(await last('Quick chat | Microsoft Teams')).toMatchObject({ offer: { title: 'Quick chat', onCalendar: false } });
  expect(await last('Harlow, weekly | Microsoft Teams')).toMatchObject({ offer: { title: 'Prices' }, ended: { logged: true } });
  await app.close();
});

test('a recorded meeting of the calendar is logged, also when nobody there is on file yet', async () => {
  const app = await startTestApp(features);
  const [startsAt, endsAt] = [app.now(), app.now() + 60_000].map((at) => new Date(at).toISOString()) as [string, string];
  const attendees = [{ email: 'kari@fjord.example', name: 'Kari Moe' }];
  await app.store.put('meeting', { id: 'cal_1', source: 'outlook', subject: 'First talk', startsAt, endsAt, attendees });
  const { sessionId = '' } = (await app.api(observeMeeting, { state: 'open', app: 'Zoom', title: 'Zoom Meeting' })) as Observed;
  await app.api(observeMeeting, { state: 'end', sessionId, at: endsAt });
  expect(app.store.count('activity')).toBe(0);
  // The recording is sent once it has stopped.
  const path = `/api/transcribe/start?ext=wav&meetingSessionId=${sessionId}`;
  await app.request(path, { method: 'POST', headers: { 'content-type': 'audio/wav' }, body: 'sound' });
  const [logged] = app.store.getAll('activity');
  expect(logged).toMatchObject({ subject: 'First talk', outcome: 'held', heldVia: 'recording', attendees });
  const [call] = app.store.getAll('transcript');
  expect(call).toMatchObject({ title: 'First talk', activityId: logged?.id });

  // She is put on file afterwards: the meeting, and what was said, are found with her account.
  await app.store.put('company', { id: 'fjord', companyName: 'Fjord' });
  await app.store.patch('transcript', call!.id, { status: 'done', text: 'Can we lease them?' });
  await app.api(saveRecord, {
    type: 'contact',
    record: { id: 'kari', firstName: 'Kari', email: 'kari@fjord.example', companyId: 'fjord' },
  });
  await vi.waitFor(() => expect(app.store.get('activity', logged!.id)).toMatchObject({ companyId: 'fjord', contactIds: ['kari'] }));
  await app.api(sweepMeetings, {});
  expect(await app.store.find('note', { companyId: 'fjord' })).toMatchObject([{ activityId: logged!.id, transcriptId: call!.id }]);
  await app.close();
});

test('guests are known as Outlook names them, or by their address alone, and stand on the meeting once', async () => {
  const app = await startTestApp(features);
  await app.store.put('contact', { id: 'Anna', firstName: 'Anna', lastName: 'Müller', email: 'anna@harlow.example' });
  const attendees = [{ email: 'anna@harlow.example' }, { name: 'Neu, Peter', email: 'peter@harlow.example' }];
  const [meetingStart, meetingEnd] = [app.now(), app.now() + 1_800_000].map((at) => new Date(at).toISOString()) as [string, string];
  await app.store.put('activity', { id: 'Act-1', activityType: 'meeting', subject: 'Prices', meetingStart, meetingEnd, attendees });
  const { sessionId = '', offer } = (await app.api(observeMeeting, { state: 'open', app: 'Zoom', title: 'Zoom Meeting' })) as Observed;
  expect(offer?.participants).toEqual([{ name: 'Anna Müller' }, { name: 'Peter Neu' }]);
  const sample = { sessionId, app: 'Zoom', title: 'Zoom Meeting', at: meetingStart, width: 1, height: 1 };
  const seen = await app.api(rosterSample, { ...sample, lines: [{ t: 'Anna Müller' }, { t: 'Peter Neu' }] });
  expect(seen).toMatchObject({ seen: [{ contactId: 'Anna', invited: true }, { invited: true }] });
  await app.api(observeMeeting, { state: 'end', sessionId, at: meetingEnd });
  expect(app.store.get('activity', 'Act-1')).toMatchObject({ status: 'done', attendees });
  await app.close();
});

test('a declined meeting is never offered again, and the second no in a row ends all offers', async () => {
  const app = await startTestApp(features);
  const open = async (title: string): Promise<Observed> =>
    (await app.api(observeMeeting, { state: 'open', app: 'Microsoft Teams', title })) as Observed;
  const no = async ({ sessionId = '' }: Observed): Promise<unknown> => app.api(declineRecording, { sessionId, app: '', title: '' });
  const first = await open('Prices | Microsoft Teams');
  await app.api(observeMeeting, { state: 'title', sessionId: first.sessionId ?? '', title: 'Prices, part two | Microsoft Teams' });
  expect(await no(first)).toEqual({ ok: true, offer: true });
  expect(await no(first)).toEqual({ ok: true, offer: true });
  await app.api(observeMeeting, { state: 'end', sessionId: first.sessionId ?? '', at: new Date(app.now() - 3_600_000).toISOString() });
  expect((await open('Prices, part two | Microsoft Teams')).offer).toBeUndefined();
  expect(await no(await open('Review | Microsoft Teams'))).toEqual({ ok: true, offer: false });
  expect((await open('Other | Microsoft Teams')).offer).toBeUndefined();
  await app.api(changeRecordPrefs, { offer: true, clear: true });
  expect((await open('Other | Microsoft Teams')).offer).toBeDefined();
  await app.close();
});

test('of calls that follow one another in windows of one title, a no to one is none to the next on the calendar', async () => {
  const app = await startTestApp(features);
  let now = Date.parse('2026-03-02T09:30:00Z');
  app.now = () => now;
  const open = async (): Promise<Observed> => app.api(observeMeeting, { state: 'open', app: 'Zoom', title: 'Zoom Meeting' }) as never;
  const times = { meetingStart: '2026-03-02T10:30:00Z', meetingEnd: '2026-03-02T11:00:00Z' };
  await app.store.put('activity', { id: 'Harlow', activityType: 'meeting', subject: 'Prices', ...times });
  const { sessionId = '' } = await open();
  await app.api(declineRecording, { sessionId, app: 'Zoom', title: 'Zoom Meeting' });
  now += 55 * 60_000;
  await app.api(observeMeeting, { state: 'end', sessionId, at: new Date(now).toISOString() });
  now += 4 * 60_000;
  const next = await open();
  expect(next.offer?.activityId).toBe('Harlow');
  expect(next.sessionId).not.toBe(sessionId);
  await app.close();
});

test('without the permission no window is looked at, and the server hears why', async () => {
  const app = await startTestApp(features);
  const shell = { address: `http://127.0.0.1:${app.port}`, key: 'test-launch-key', platform: { dataDir: app.dataDir } };
  const screen: Screen = { access: () => 'denied', requestAccess: () => {}, windows: () => Promise.reject(new Error('looked')) };
  expect(await makeMeetingWatch(shell as unknown as Shell, screen)._meetScan()).toBe(false);
  await expect
    .poll(async () => (await app.request('/api/meeting/recent')).json())
    .toMatchObject({ status: { screen: 'denied', titled: 0 } });
  await app.close();
});

test('a window names its meeting by its link, two windows of one are one, and a call after the end is another', async () => {
  const app = await startTestApp(features);
  let now = Date.parse('2026-03-02T10:00:00Z');
  app.now = () => now;
  const times = { meetingStart: '2026-03-02T10:00:00Z', meetingEnd: '2026-03-02T11:00:00Z' };
  const meet = (id: string, meetingUrl = '') =>
    app.store.put('activity', { id, activityType: 'meeting', subject: id, companyId: id, meetingUrl, ...times });
  await meet('Harlow', 'https://meet.google.com/abc-defg-hij');
  await meet('Marsvik', 'https://meet.google.com/xyz-defg-hij');
  const open = async (program: string, title: string): Promise<Observed> =>
    (await app.api(observeMeeting, { state: 'open', app: program, title })) as Observed;
  expect((await open('Google Meet', 'Meet – xyz-defg-hij')).offer?.activityId).toBe('Marsvik');
  expect((await open('Google Meet', 'Meet – qqq-defg-hij')).offer?.activityId).toBe('');

  // One that stands on the calendar alone is no less the one that its link names.
  const attendees = [{ email: 'kari@fjord.example', name: 'Kari Moe' }];
  const row = { source: 'outlook', subject: 'First talk', startsAt: times.meetingStart, url: 'https://meet.google.com/fjo-defg-hij' };
  await app.store.put('meeting', { id: 'cal_1', ...row, attendees });
  await meet('Orlick');
  expect((await open('Google Meet', 'Meet – fjo-defg-hij')).offer).toMatchObject({ title: 'First talk', activityId: '', onCalendar: true });
  await app.store.remove('activity', 'Orlick');

  const { sessionId = '' } = await open('Microsoft Teams', 'Harlow | Microsoft Teams');
  expect((await open('Microsoft Teams', 'Meeting compact view | Harlow | Microsoft Teams')).sessionId).toBe(sessionId);
  now += 20 * 60_000;
  await app.api(observeMeeting, { state: 'end', sessionId, at: new Date(now).toISOString() });
  now += 20 * 60_000;
  expect((await open('Zoom', 'Zoom Meeting')).offer?.activityId).toBe('');
  await app.close();
});
