import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { z } from 'zod';
import { lateHeader } from '#core/shared/late.ts';
import { route, type Route } from '#core/shared/route.ts';
import { callerMode } from '../caller-mark.ts';
import { answer } from '../feature.ts';
import { Reply, storedJson } from '../reply.ts';
import { startTestApp, type TestApp } from '../testing.ts';
import { readBody } from './body.ts';

const keep: Route<{ name: string; words: string }, { ok: true }> = route('POST', '/api/keep/:name');
const unlock: Route<object, { ok: true }> = route('POST', '/api/lock/unlock');
const breaks: Route<object, { ok: true }> = route('GET', '/api/breaks');
const torn: Route<{ after: number }, unknown> = route('GET', '/api/torn');
function* tornRows(after: number): Iterable<string> {
  yield `["${'x'.repeat(after)}"`;
  throw Object.assign(new Error('database disk image is malformed'), { code: 'SQLITE_CORRUPT' });
}
const upload: Route<{ name: string }, { ok: true; text: string }> = route('POST', '/api/upload');
const think: Route<object, { ok: true }> = route('GET', '/api/think');
const ponders: Route<{ fails: boolean }, { ok: true }> = route('POST', '/api/ponder');
const kept: string[] = [];
const pondering = Promise.withResolvers<void>();
const thinking = { begun: Promise.withResolvers<void>(), ends: Promise.withResolvers<void>() };
let app: TestApp;

beforeAll(async () => {
  app = await startTestApp([
    {
      hooks: [{ handle: ({ url, res }) => url.pathname === '/api/hooked' && Boolean(res.writeHead(200).end('{}')) }],
      routes: [
        answer(
          keep,
          { name: z.string(), words: z.string() },
          ({ words }) => {
            kept.push(words);
            return { ok: true };
          },
          { maxBytes: 1000 },
        ),
        answer(unlock, {}, () => ({ ok: true }), { whileLocked: true }),
        answer(
          upload,
          { name: z.string() },
          async ({ name }, _, { req }) => {
            const body = await readBody(req, 1000);
            return body instanceof Reply ? body : { ok: true, text: `${name}: ${body}` };
          },
          { rawBody: true },
        ),
        answer(think, {}, async () => {
          thinking.begun.resolve();
          await thinking.ends.promise;
          kept.push(`thought in ${callerMode()} mode`);
          return { ok: true };
        }),
        answer(ponders, { fails: z.boolean() }, async ({ fails }) => {
          await pondering.promise;
          if (fails) throw new Error('no idea');
          return { ok: true };
        }),
        // The rows of a long list are read while it is sent.
        answer(torn, { after: z.coerce.number() }, ({ after }) => storedJson(tornRows(after))),
        answer(breaks, {}, () => {
          throw new Error('the shelf is empty');
        }),
      ],
    },
  ]);
});
afterAll(() => app.close());

interface Sent {
  head?: string;
  host?: string;
  key?: string;
  origin?: string;
  body?: string | Buffer;
}

/** One request written by hand, since a client would refuse to send most of these. */
async function send({
  head = 'POST /api/keep/a',
  host = `127.0.0.1:${app.port}`,
  key = 'test-launch-key',
  origin,
  body = '{"words":"x"}',
}: Sent) {
  const socket = connect(app.port, '127.0.0.1');
  const lines = [
    `${head} HTTP/1.1`,
    `host: ${host}`,
    `x-zv-key: ${key}`,
    `content-length: ${Buffer.byteLength(body)}`,
    'connection: close',
  ];
  if (origin) lines.push(`origin: ${origin}`);
  socket.write(`${lines.join('\r\n')}\r\n\r\n`);
  socket.write(body);
  const [top = '', said = ''] = (await text(socket)).split('\r\n\r\n');
  return { status: Number(top.split(' ')[1]), said };
}

test('a sound request is answered', async () => {
  expect(await send({})).toEqual({ status: 200, said: '{"ok":true}' });
  expect(await send({ host: `localhost:${app.port}`, origin: `http://localhost:${app.port}` })).toMatchObject({ status: 200 });
  expect(kept.splice(0)).toEqual(['x', 'x']);
});

test.each<[string, number, Sent]>([
  ['broken JSON', 400, { body: '{"words":' }],
  ['a list for an object', 400, { body: '["x"]' }],
  ['a wrong type', 400, { body: '{"words":7}' }],
  ['a missing field', 400, { body: '' }],
  ['text that is not UTF-8', 400, { body: Buffer.from([...Buffer.from('{"words":"'), 0xff, 0x22, 0x7d]) }],
  ['a raw null byte', 400, { body: '{"words":"a\0b"}' }],
  ['a written null byte', 400, { body: '{"words":"a\\\\\\u0000b"}' }],
  ['a null byte in the path', 400, { head: 'POST /api/keep/a%00b' }],
  ['a path that does not decode', 400, { head: 'POST /api/keep/%E0%A4' }],
  ['a whole address for a path', 400, { head: 'POST http://evil.example/api/keep/a' }],
  ['two slashes', 404, { head: 'POST //evil.example/api/keep/a' }],
  ['a path that climbs out', 404, { head: 'POST /api/keep/../../../etc/passwd' }],
  ['an unknown method', 400, { head: 'STEAL /api/keep/a' }],
  ['a method that the route lacks', 404, { head: 'DELETE /api/keep/a' }],
  ['a body beyond the limit', 413, { body: `{"words":"${'x'.repeat(300_000)}"}` }],
  ['a head beyond the limit', 431, { head: `POST /api/keep/${'x'.repeat(50_000)}` }],
  ['a re-bound name', 403, { host: 'evil.example' }],
  ['another port', 403, { host: '127.0.0.1:80' }],
  ['another site', 403, { origin: 'http://evil.example' }],
  ['no key', 403, { key: '' }],
  ['a wrong key', 403, { key: 'test-launch-kez' }],
])('%s is refused in one sentence and does nothing', async (_, status, sent) => {
  const answered = await send(sent);
  expect(answered.status).toBe(status);
  expect(JSON.parse(answered.said)).toEqual({ ok: false, error: expect.stringMatching(/^[^\n]{10,200}$/) });
  expect(kept).toEqual([]);
});

test('a route may take a body that is no JSON', async () => {
  const sent = async (size: number): Promise<Response> => app.request('/api/upload?name=notes', { method: 'POST', body: '{'.repeat(size) });
  expect(await (await sent(2)).json()).toEqual({ ok: true, text: 'notes: {{' });
  expect((await sent(2000)).status).toBe(413);
});

test('a text may speak of a null character', async () => {
  expect(await send({ body: '{"words":"\\\\u0000"}' })).toMatchObject({ status: 200 });
  expect(kept.splice(0)).toEqual(['\\u0000']);
});

test('a failure inside a route tells its message and keeps its stack', async () => {
  const answered = await app.request('/api/breaks');
  expect([answered.status, await answered.json()]).toEqual([500, { ok: false, error: 'the shelf is empty' }]);
  expect(app.lines.some((line) => line.includes('server.test.ts'))).toBe(true);
});

test('a list that can’t be read is refused in words, in its last line where a part of it has gone already', async () => {
  const refusal = { ok: false, error: expect.stringContaining('This could not be read because the file that holds your data is damaged') };
  const answered = await app.request('/api/torn?after=0');
  expect([answered.status, await answered.json()]).toEqual([500, refusal]);
  const begun = await (await app.request('/api/torn?after=100000')).text();
  expect(() => JSON.parse(begun) as unknown).toThrow();
  expect(JSON.parse(begun.split('\n').at(-1)!)).toEqual(refusal);
});

test('while the App Lock is engaged only what is marked for it answers', async () => {
  app.config.isLocked = () => true;
  const statuses = async (...paths: string[]): Promise<number[]> =>
    Promise.all(paths.map(async (path) => (await app.request(path)).status));
  expect(await statuses('/api/version', '/api/hooked', '/api/nothing', '/nothing')).toEqual([423, 423, 423, 404]);
  expect(await (await app.request('/api/version')).json()).toEqual({
    ok: false,
    locked: true,
    error: 'App is locked — unlock to continue',
  });
  expect(await app.api(unlock, {})).toEqual({ ok: true });
  app.config.isLocked = () => false;
  expect(await statuses('/api/version', '/api/hooked')).toEqual([200, 200]);
});

test('what a window asked for goes on in its mode after the window was closed', async () => {
  const closing = new AbortController();
  const headers = { 'x-zv-window': 'one', 'x-zv-mode': 'life' };
  const asked = app.request(think.path, { headers, signal: closing.signal }).catch(() => 'closed');
  await thinking.begun.promise;
  closing.abort();
  expect(await asked).toBe('closed');
  await new Promise((resolve) => setTimeout(resolve, 50));
  thinking.ends.resolve();
  await expect.poll(() => kept.at(-1)).toBe('thought in life mode');
});

test('what takes long gives its connection back, and is fetched once it is there', async () => {
  const ask = (path: string, init: RequestInit = {}): Promise<Response> => app.request(path, { ...init, headers: { [lateHeader]: '1' } });
  const asked = [false, true].map((fails) => ask(ponders.path, { method: 'POST', body: JSON.stringify({ fails }) }));
  const [ticket = '', failing = ''] = (await Promise.all(asked)).map(({ headers }) => headers.get(lateHeader) ?? '');
  const fetchLate = async (which: string): Promise<unknown> => {
    const answered = await app.request(`/api/late/${which}`);
    return answered.headers.has(lateHeader) ? 'not there' : [answered.status, await answered.json()];
  };
  expect(await fetchLate(ticket)).toBe('not there');
  pondering.resolve();
  await expect.poll(() => fetchLate(ticket)).toEqual([200, { ok: true }]);
  expect(await fetchLate(ticket)).toEqual([404, expect.objectContaining({ ok: false })]);
  expect(await fetchLate(failing)).toEqual([500, { ok: false, error: 'no idea' }]);
  expect(await (await ask('/api/keep/a', { method: 'POST', body: '{"words":"quick"}' })).json()).toEqual({ ok: true });
  expect(kept.pop()).toBe('quick');
});
