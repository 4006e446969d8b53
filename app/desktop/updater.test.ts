import { EventEmitter } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import type { Platform, Question, Updater } from './platform.ts';
import { initAutoUpdate, manualUpdateCheck } from './updater.ts';

afterEach(() => vi.restoreAllMocks());

function makePlatform(
  installed: boolean,
  check: (events: Updater['events']) => Promise<unknown> = async () => {},
): { platform: Platform; asked: Question[]; updater: Updater } {
  const events: Updater['events'] = new EventEmitter();
  const updater: Updater = { events, workAlone: vi.fn(), check: () => check(events), restart: vi.fn() };
  const asked: Question[] = [];
  const ask = async (question: Question): Promise<number> => asked.push(question) && 0;
  return { platform: { version: '1.2.3', ask, ...(installed && { updater }) } as Platform, asked, updater };
}

test('a check tells its first outcome, and only that', async () => {
  const { platform, asked } = makePlatform(true, async (events) => {
    events.emit('none');
    events.emit('error', new Error('late'));
    throw new Error('later');
  });
  await manualUpdateCheck(platform);
  expect(asked).toEqual([{ kind: 'info', message: 'You are up to date.', detail: 'zovira 1.2.3 is the latest version.' }]);
});

test('a check that fails says why, and an app that is not installed says so', async () => {
  const failing = makePlatform(true, () => Promise.reject(new Error('no net')));
  await manualUpdateCheck(failing.platform);
  expect(failing.asked).toMatchObject([{ kind: 'error', message: 'Could not check for updates.', detail: 'no net' }]);
  const offline = makePlatform(true, () => Promise.reject(new Error('net::ERR_INTERNET_DISCONNECTED')));
  await manualUpdateCheck(offline.platform);
  expect(offline.asked).toMatchObject([{ detail: 'There is no connection to the internet right now.' }]);
  const dev = makePlatform(false);
  await manualUpdateCheck(dev.platform);
  expect(dev.asked).toMatchObject([{ detail: 'You are running a dev build.' }]);
});

test('a download is offered with its version where there is one, and a failed check only logged', async () => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const { platform, asked, updater } = makePlatform(true, () => Promise.reject(new Error('no net')));
  const found = vi.fn();
  initAutoUpdate(platform, found);
  updater.events.emit('available', '2.0.0');
  expect(found).toHaveBeenCalledWith('2.0.0');
  updater.events.emit('downloaded', '2.0.0');
  updater.events.emit('downloaded', '2.0.0');
  await vi.waitFor(() => expect(updater.restart).toHaveBeenCalledTimes(1));
  updater.events.emit('downloaded', undefined);
  await vi.waitFor(() => expect(updater.restart).toHaveBeenCalledTimes(2));
  expect(asked.map(({ message }) => message)).toEqual([
    'A new version of zovira (2.0.0) has been downloaded.',
    'A new version of zovira has been downloaded.',
  ]);
  expect(log).toHaveBeenCalledWith('[updater] check failed: no net');
});

test('an update that was put off is not offered again at each check, but when the user asks, and the next version', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { platform, updater } = makePlatform(true, async (events) => void events.emit('none'));
  const offered: string[] = [];
  platform.ask = async ({ title, message }) => (title && offered.push(message), 1);
  initAutoUpdate(platform, () => {});
  const tell = async (version: string): Promise<number> => {
    updater.events.emit('downloaded', version);
    await new Promise(setImmediate);
    return offered.length;
  };
  expect([await tell('2.0.0'), await tell('2.0.0'), await tell('2.1.0')]).toEqual([1, 1, 2]);
  await manualUpdateCheck(platform);
  expect(await tell('2.1.0')).toBe(3);
  expect(updater.restart).not.toHaveBeenCalled();
});
