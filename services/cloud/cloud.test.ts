import { once } from 'node:events';
import { copyFileSync } from 'node:fs';
import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { forAnyone, forInstalls, operation, type CloudService } from './cloud.ts';
import { startWorld } from './testing.ts';

afterEach(() => void vi.restoreAllMocks());

const notes: CloudService = {
  tables: 'CREATE TABLE IF NOT EXISTS notes (email TEXT, text TEXT)',
  endpoints: [
    forInstalls(operation('/notes', 'put', { maxBytes: 300 }), { text: z.string() }, async ({ text }, cloud, { email }) => {
      cloud.db.prepare('INSERT INTO notes VALUES (?, ?)').run(email, text);
      await cloud.sendMail({ to: email, subject: 'Noted', text });
      return { ok: true };
    }),
    forAnyone(operation('/notes', 'all'), {}, (_, { db }) => ({ notes: db.prepare('SELECT * FROM notes').all() })),
  ],
};

test('the cloud answers only an address with its own token, checks what is sent, and keeps its state over a restart', async () => {
  await using world = await startWorld([], ['ann@quill.example', 'ben@quill.example'], { services: [notes] });
  const [ann, ben] = world.installs.map((app) => app.loadConfig());
  const put = (sent: object): Promise<unknown> =>
    world.post('/notes', { op: 'put', email: 'Ann@quill.example', token: ann?.appToken, text: 'Hello', ...sent });
  for (const wrong of [{ token: ben?.appToken }, { token: undefined }, { text: 7 }, { text: 'x'.repeat(300) }, { op: 'drop' }]) {
    expect(await put(wrong)).toMatchObject({ ok: false });
  }
  await world.restartCloud();
  expect(await put({})).toEqual({ ok: true });
  world.cloud.callers.revoke('ann@quill.example');
  expect(await put({})).toMatchObject({ ok: false });
  expect(await world.post('/notes', { op: 'all' })).toEqual({ notes: [{ email: 'ann@quill.example', text: 'Hello' }] });
  expect(world.smtp.deliveries.map(({ to }) => to)).toEqual([['ann@quill.example']]);
});

test('what was asked before the cloud ends is answered and kept', async () => {
  const [asked, go] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const slow = forAnyone(operation('/notes', 'slow'), {}, async (_, { db }) => {
    asked.resolve();
    await go.promise;
    return { ok: db.prepare("INSERT INTO notes VALUES ('', 'Late')").run().changes === 1 };
  });
  await using world = await startWorld([], [], { services: [{ ...notes, endpoints: [...notes.endpoints, slow] }] });
  const answer = world.post('/notes', { op: 'slow' });
  await asked.promise;
  const restarted = world.restartCloud();
  go.resolve();
  expect(await answer).toEqual({ ok: true });
  await restarted;
  expect(await world.post('/notes', { op: 'all' })).toEqual({ notes: [{ email: '', text: 'Late' }] });
});

test('whoever breaks off what they send is no failure to wake the host for', async () => {
  await using world = await startWorld([], [], { services: [notes] });
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const phone = connect(Number(new URL(world.cloud.address).port), '127.0.0.1');
  phone.write('POST /notes HTTP/1.1\r\nhost: cloud\r\ncontent-length: 20\r\n\r\n{');
  await sleep(100);
  phone.destroy();
  await once(phone, 'close');
  await sleep(100);
  expect(log.mock.calls).toEqual([]);
});

test('a page goes out packed, and not again to a browser that has it', async () => {
  const pages = ['Hello', 'Good-bye'].map((word) => new Reply(200, { 'content-type': 'text/html' }, `<p>${word}</p>`.repeat(1000)));
  const page: CloudService = { endpoints: [forAnyone({ method: 'GET', path: '/page' }, {}, () => pages[0])] };
  await using world = await startWorld([], [], { services: [page] });
  const open = (headers = {}): Promise<Response> => fetch(`${world.cloud.address}/page`, { headers });
  const first = await open({ 'accept-encoding': 'gzip, br' });
  expect(Number(first.headers.get('content-length'))).toBeLessThan(1000);
  expect(await first.text()).toBe(pages[0]?.body);
  const known = { 'if-none-match': first.headers.get('etag') };
  expect((await open(known)).status).toBe(304);
  pages.shift();
  expect(await (await open(known)).text()).toContain('Good-bye');
  expect((await open({ 'accept-encoding': 'identity' })).headers.get('content-encoding')).toBeNull();
});

test('once a backup was put back, installs hear of all that comes in from then on', async () => {
  await using world = await startWorld([], ['ann@quill.example']);
  const { userEmail: email, appToken: token } = world.installs[0].loadConfig();
  const key = `lf_${'a'.repeat(24)}`;
  const ask = (op: string, sent: object): Promise<Record<string, unknown>> => world.post(`/leads/${op}`, { email, token, ...sent });
  const send = (name: string): Promise<Response> =>
    fetch(`${world.cloud.address}/leads/submit`, {
      method: 'POST',
      body: new URLSearchParams({ key, name, email: `${name}@fir.example` }),
    });
  await ask('register', { key, kind: 'form' });
  const backup = `${world.cloud.db.name}.copy`;
  await world.cloud.db.backup(backup);
  for (const name of ['cy', 'dot']) await send(name);
  const { leads, cursor } = await ask('pull', { since: 0 });
  expect(leads).toHaveLength(2);
  const file = world.cloud.db.name;
  await world.restartCloud(() => copyFileSync(backup, file));
  await send('eve');
  expect(await ask('pull', { since: cursor })).toMatchObject({ leads: [{ name: 'eve' }] });
});

test('one place can’t have codes mailed to the whole world', async () => {
  await using world = await startWorld([], []);
  const enroll = (at: number) => world.post(cloudPaths.transportProxyUrl, { op: 'enroll', email: `${at}@harlow.example` });
  const answers = await Promise.all(Array.from({ length: 110 }, (_, at) => enroll(at)));
  expect(answers.filter(({ ok }) => ok)).toHaveLength(100);
  expect(world.smtp.deliveries).toHaveLength(100);
});

test('the log tells why a mail was refused, and not whom it was for', async () => {
  await using world = await startWorld([], [], { services: [notes] });
  const written = vi.spyOn(console, 'log').mockImplementation(() => {});
  world.cloud.log('[rooms] a mail was not sent: 550 5.1.1 <Ann.O’Lee+zones@quill.example>: unknown; node_modules/@scope/one.js:2');
  expect(written.mock.lastCall).toEqual([
    '[rooms] a mail was not sent: 550 5.1.1 <…@quill.example>: unknown; node_modules/@scope/one.js:2',
  ]);
});
