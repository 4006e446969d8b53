import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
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
  await app.store.put('activity', {
    id: 'Act-1',
    activityType: 'online_meeting',
    subject: 'Price talk',
    companyId: 'Comp-1',
    meetingStart: '2026-03-02T10:05:00Z',
    meetingEnd: '2026-03-02T10:35:00Z',
    attendees: ['Robert Vance'],
  });
  const told: [name: string, notice: Record<string, unknown>][] = [];
  let windows: { id: string; title: string }[] = [{ id: 'w1', title: 'Price talk | Microsoft Teams' }];
  let records = '';
  const mainWindow = {
    isOpen: () => true,
    async run(code: string) {
      const [, name = '', notice = ''] = /^void window\.(\w+)\?\.\((.*)\)$/.exec(code) ?? [];
      if (!name) return records;
      told.push([name, JSON.parse(notice)]);
      return undefined;
    },
  };
  const shell = { address: `http://127.0.0.1:${app.port}`, key: 'test-launch-key', platform: { dataDir: app.dataDir }, mainWindow };
  const screen: Screen = {
    access: () => 'granted',
    requestAccess: () => {},
    windows: async (size) => windows.map((window) => ({ ...window, ...(size && { picture }) })),
  };
  const lines = [{ t: 'Bob Vance' }, { t: 'Mute' }, { t: 'Ada Lind (You)' }];
  const reader = { state: () => 'ready', _rosterOcr: async () => lines } as unknown as RosterReader;
  const watch = makeMeetingWatch(shell as unknown as Shell, screen, reader, () => now);

  await watch._meetScan();
  const [offered] = told;
  expect(offered).toMatchObject(['_zvMeetingOffer', { title: 'Price talk', activityId: 'Act-1', companyName: 'Harlow Foods' }]);
  await watch._rosterTick(false);
  await watch._rosterTick(false);
  expect(told.slice(1)).toMatchObject([['_zvMeetingRoster', { seen: [{ name: 'Bob Vance', contactId: 'Cont-1', hits: 1 }] }]]);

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
  expect(told.at(-1)).toMatchObject(['_zvMeetingEnded', { logged: true, pending: false, durationMin: 1 }]);
  expect(watch._meetLive.size).toBe(0);
  expect(app.store.get('activity', 'Act-1')).toMatchObject({
    status: 'done',
    outcome: 'held',
    startedAt: '2026-03-02T10:00:00.000Z',
    completedAt: '2026-03-02T10:01:10.000Z',
  });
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
