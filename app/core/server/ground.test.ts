import { expect, onTestFinished, test } from 'vitest';
import { route, type Route } from '#core/shared/route.ts';
import { callerMark } from './caller-mark.ts';
import { answer, type ServerFeature } from './feature.ts';
import { makeSystemPrograms } from './platform/system-programs.ts';
import { retries, type Retried } from './retries.ts';
import type { Settings } from './start.ts';
import type { LinkChange } from './store.ts';
import { startTestApp, type TestApp } from './testing.ts';

async function started(feature: ServerFeature, settings: Partial<Settings> = {}): Promise<TestApp> {
  const app = await startTestApp([feature], settings);
  onTestFinished(() => app.close());
  return app;
}

test('a caller’s mark travels through the routes that its request asks, and reaches no other request', async () => {
  const inner: Route<object, { mark: string }> = route('POST', '/api/inner');
  const outer: Route<object, object> = route('POST', '/api/outer');
  const app = await started({
    routes: [answer(inner, {}, () => ({ mark: callerMark() })), answer(outer, {}, (_, { api }) => api(inner, {}))],
  });
  const ask = async (headers: Record<string, string>): Promise<unknown> =>
    (await app.request(outer.path, { method: 'POST', headers, body: '{}' })).json();
  expect(await ask({ 'x-zv-via': 'mcp' })).toEqual({ mark: 'mcp' });
  expect(await ask({})).toEqual({ mark: '' });
  expect(await app.api(inner, {})).toEqual({ mark: '' });
});

test('features hear of links that came or went', async () => {
  const heard: LinkChange[] = [];
  const app = await started({ onLink: (change) => heard.push(change) });
  for (const action of ['link', 'link', 'unlink', 'unlink'] as const) await app.store[action]('a', 'b');
  expect(heard.map(({ action }) => action)).toEqual(['link', 'unlink']);
});

test('a cloud gives its addresses to the services that have none', async () => {
  const app = await started({}, { cloud: 'https://cloud.example/' });
  const config = await app.saveConfig({ aiProxyUrl: 'https://own.example' });
  expect(config).toMatchObject({ aiProxyUrl: 'https://own.example', transportProxyUrl: 'https://cloud.example/transport' });
});

test('work is tried again, ever more seldom, until its service confirms it', async () => {
  const tried: string[] = [];
  let isAway = true;
  const takeDown: Retried<{ room: string }> = {
    kind: 'take-down',
    async attempt({ room }) {
      tried.push(room);
      if (isAway) throw new Error('away');
    },
  };
  const app = await started({ retried: [takeDown] });
  let now = app.now();
  app.now = () => now;
  const queue = app.use(retries);
  const later = (minutes: number): Promise<void> => ((now += minutes * 60_000), queue.tryDue());
  expect(await queue.ensure(takeDown, 'r1', { room: 'r1' })).toEqual({ ok: false, error: 'away' });
  await queue.ensure(takeDown, 'r2', { room: 'r2' });
  await queue.cancel(takeDown, 'r2');
  await later(1);
  await later(1);
  expect(await queue.waiting(takeDown)).toMatchObject([{ key: 'r1', attempts: 2, lastError: 'away' }]);
  isAway = false;
  await later(1);
  await later(60);
  expect([tried, await queue.waiting(takeDown)]).toEqual([['r1', 'r2', 'r1', 'r1'], []]);

  // What was put off by a clock a year ahead doesn't wait for that year once it is right.
  const yearInMinutes = 365 * 24 * 60;
  isAway = true;
  await later(yearInMinutes);
  await queue.ensure(takeDown, 'r3', { room: 'r3' });
  isAway = false;
  await later(-yearInMinutes);
  expect(await queue.waiting(takeDown)).toEqual([]);
});

test('what was left while the computer was offline for hours goes as soon as it is back, in its order', async () => {
  let isOffline = true;
  const sent: string[] = [];
  const message: Retried<{ text: string }> = {
    kind: 'message',
    async attempt({ text }) {
      if (isOffline) throw new Error('The service did not answer (No connection).');
      sent.push(text);
    },
  };
  const app = await started({ retried: [message] });
  let now = app.now();
  app.now = () => now;
  const round = (): Promise<void> => ((now += 60_000), app.use(retries).tryDue());
  const texts = ['So', 'at', 'one'];
  for (const text of texts) {
    await app.use(retries).ensure(message, text, { text });
    for (let minutes = 0; minutes < 40; minutes++) await round();
  }
  isOffline = false;
  await round();
  expect(sent).toEqual(texts);
});

test('a program gets its words as they are, and one that is missing or hangs says so', async () => {
  const { run } = makeSystemPrograms();
  const words = '"; rm -rf $HOME `x`';
  expect(await run(process.execPath, ['-p', 'process.argv[1]', words])).toEqual({ ok: true, stdout: `${words}\n` });
  expect(await run('no-such-program', [])).toMatchObject({ why: 'missing' });
  expect(await run(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { patienceMs: 50 })).toMatchObject({ why: 'timeout' });
});
