import dns from 'node:dns';
import { appendFileSync } from 'node:fs';
import { createServer, type RequestListener, type ServerResponse } from 'node:http';
import { connect, type AddressInfo, type Socket } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { Agent, ProxyAgent } from 'undici';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { outboundLog } from '#core/shared/outbound.ts';
import { startTestApp } from '../testing.ts';
import { isUnreached } from '../trouble.ts';
import { _feedUrlOk } from './address.ts';
import { openLedger } from './ledger.ts';
import { _egressPurpose } from './purpose.ts';

afterEach(() => void vi.restoreAllMocks());

async function listen(listener: RequestListener): Promise<number> {
  const server = createServer(listener);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

test('what leaves the machine is noted with its reason and without its secrets', async () => {
  const app = await startTestApp([]);
  onTestFinished(() => app.close());
  const sent = vi
    .spyOn(globalThis, 'fetch')
    .mockResolvedValueOnce(new Response('', { status: 201 }))
    .mockRejectedValueOnce(new TypeError('fetch failed', { cause: new Error('connect ECONNREFUSED') }));
  await app.fetch('Posting the deal to your chat', 'https://chat.example/hook/a8f3kd93jf02kd93kf?x=1', { method: 'post', body: 'né' });
  await expect(app.fetch('', 'https://chat.example/')).rejects.toThrow('fetch failed');
  expect(new Headers(sent.mock.calls[0]![1]?.headers).get('user-agent')).toMatch(/zovira/);
  vi.restoreAllMocks();

  const port = await listen((req, res) => void res.end(String(req.headers['x-zv-key'])));
  expect(await (await app.fetch('', `http://127.0.0.1:${port}/local`)).text()).toBe('undefined');

  const noted = await app.api(outboundLog, {});
  const shared = { at: expect.any(String), ms: expect.any(Number), host: 'chat.example' };
  expect(noted).toEqual({
    ok: true,
    entries: [
      {
        ...shared,
        method: 'GET',
        bytes: 0,
        status: 0,
        error: 'No connection',
        why: 'Reading a public web page (nothing sent)',
        cat: 'research',
      },
      { ...shared, method: 'POST', bytes: 3, status: 201, path: '/hook/…', why: 'Posting the deal to your chat', cat: 'other' },
    ],
  });
});

test('what can’t be reached directly goes by the detour; nothing that was heard is sent twice', async () => {
  const heard: string[] = [];
  const port = await listen(async (req, res) => {
    heard.push(`${req.headers.host} ${await text(req)}`);
    if (req.url === '/broken') res.destroy();
    else res.end('found');
  });
  let tunnels = 0;
  const proxy = createServer().on('connect', (_, caller: Socket) => {
    tunnels += 1;
    const beyond = connect(port, '127.0.0.1', () => caller.write('HTTP/1.1 200 OK\r\n\r\n'));
    for (const end of [caller, beyond]) end.on('error', () => {});
    caller.pipe(beyond).pipe(caller);
  });
  await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening));
  const dispatcher = new ProxyAgent(`http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  const app = await startTestApp([{ detour: async () => dispatcher }]);
  onTestFinished(() => app.close());
  const post = (path: string): Promise<Response> => app.fetch('', `http://service.invalid${path}`, { method: 'POST', body: 'né' });

  expect(await (await post('/')).text()).toBe('found');
  await expect(post('/broken')).rejects.toThrow('fetch failed');
  expect([heard, tunnels > 0]).toEqual([['service.invalid né', 'service.invalid né'], true]);
  proxy.closeAllConnections();
  proxy.close();
});

test('the way that worked last is tried first, also where the other let a request run out of time', async () => {
  const app = await startTestApp([{ detour: async () => new Agent() }]);
  onTestFinished(() => app.close());
  let open = 'detour';
  const tried: string[] = [];
  let failure: Error = new TypeError('fetch failed', { cause: { code: 'ECONNREFUSED' } });
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init = {}) => {
    const way = 'dispatcher' in init ? 'detour' : 'direct';
    tried.push(way);
    if (way !== open) throw failure;
    return new Response('');
  });
  const ways = async (): Promise<string[]> => {
    tried.length = 0;
    await app.fetch('', 'https://service.example/').catch(() => tried.push('failed'));
    return [...tried];
  };
  expect([await ways(), await ways()]).toEqual([['direct', 'detour'], ['detour']]);
  open = 'direct';
  expect([await ways(), await ways()]).toEqual([['detour', 'direct'], ['direct']]);
  open = 'detour';
  failure = new DOMException('', 'TimeoutError');
  expect([await ways(), await ways()]).toEqual([['direct', 'failed'], ['detour']]);
});

test('a web server that answers for a service of our own while it restarts counts as no answer; a refusal and others’ answers stay', async () => {
  const app = await startTestApp([]);
  onTestFinished(() => app.close());
  const port = await listen(({ url }, res) => {
    if (url === '/own/says') res.setHeader('content-type', 'application/json');
    res.writeHead(url === '/own/late' ? 504 : 502).end('{}');
  });
  const base = `http://127.0.0.1:${port}`;
  await app.saveConfig({ organizationUrl: `${base}/own` });
  const ask = (path: string): Promise<unknown> => app.fetch('', base + path, { method: 'POST' }).then(({ status }) => status, isUnreached);
  expect(await Promise.all(['/own', '/own/late', '/own/says', '/owner'].map(ask))).toEqual([true, false, 502, 502]);
});

test('an address from outside reaches only where it may, at every redirect', async () => {
  const port = await listen((req, res) => {
    const aims: Record<string, string> = {
      '/moved': '/page',
      '/inside': `http://127.0.0.2:${port}/page`,
      '/mapped': `http://[::ffff:127.0.0.2]:${port}/page`,
      '/named': `http://localhost:${port}/page`,
      '/round': '/round',
    };
    const location = aims[req.url ?? ''];
    if (location) res.writeHead(302, { location }).end();
    else res.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync(`${req.method} ${req.url}`));
  });
  const app = await startTestApp([], { mayReach: (address) => address === '127.0.0.1' });
  onTestFinished(() => app.close());
  const fetched = (path: string): Promise<Response> =>
    app.fetch('', `http://127.0.0.1:${port}${path}`, { outside: true, method: 'POST', body: 'x' });
  const moved = await fetched('/moved');
  expect([await moved.text(), moved.url, moved.redirected]).toEqual(['GET /page', `http://127.0.0.1:${port}/page`, true]);
  for (const path of ['/inside', '/mapped', '/named']) await expect(fetched(path)).rejects.toThrow('is not a public web address');
  // The rest of an address may be secret, and an error ends up in the log.
  await expect(fetched('/round')).rejects.toThrow(`127.0.0.1:${port} redirects too often`);
});

test('a page that is empty or breaks off ends, and so does one with a status of its own or a redirect in letters of its own', async () => {
  const answers: Record<string, (res: ServerResponse) => void> = {
    '/empty': (res) => res.writeHead(200, { 'content-encoding': 'gzip' }).end(),
    '/cut': (res) => res.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync('Cold rooms').subarray(0, -8)),
    '/denied': (res) => res.writeHead(999).end('Denied'),
    '/umlaut': (res) => res.writeHead(302, { location: Buffer.from('/über-uns').toString('latin1') }).end(),
    '/%C3%BCber-uns': (res) => res.end('Über uns'),
  };
  const port = await listen(({ url = '' }, res) => answers[url]?.(res));
  const app = await startTestApp([], { mayReach: () => true });
  onTestFinished(() => app.close());
  const read = async (path: string): Promise<unknown> => {
    const answer = await app.fetch('', `http://127.0.0.1:${port}${path}`, { outside: true });
    return [answer.status, answer.ok, await answer.text()];
  };
  expect(await Promise.all(['/empty', '/cut', '/denied', '/umlaut'].map(read))).toEqual([
    [200, true, ''],
    [200, true, 'Cold rooms'],
    [999, false, 'Denied'],
    [200, true, 'Über uns'],
  ]);
});

test('a name is reached at the very address that was checked', async () => {
  const port = await listen((_, res) => void res.end('here'));
  const app = await startTestApp([], { mayReach: (address) => address === '127.0.0.1' });
  onTestFinished(() => app.close());
  const addresses: Record<string, string[]> = { 'mixed.example': ['10.0.0.5', '127.0.0.1'], 'inside.example': ['10.0.0.5'] };
  const resolve = (name: string, _: object, done: (error: null, found: object[]) => void): void =>
    done(
      null,
      addresses[name]!.map((address) => ({ address, family: 4 })),
    );
  vi.spyOn(dns, 'lookup').mockImplementation(resolve as typeof dns.lookup);
  expect(await (await app.fetch('', `http://mixed.example:${port}/`, { outside: true })).text()).toBe('here');
  await expect(app.fetch('', `http://inside.example:${port}/`, { outside: true })).rejects.toThrow(
    'inside.example is not a public web address',
  );
});

test.each([
  ['https://news.example/feed', true],
  ['http://172.32.0.1/', true],
  ['http://10.example.com/', true],
  ['http://10.0.0.5/', false],
  ['http://172.20.1.1/', false],
  ['http://0x7f.1/', false],
  ['http://169.254.169.254/latest', false],
  ['http://[fd12:3456::1]/', false],
  ['http://[::ffff:192.168.1.5]/', false],
  ['http://printer.local/', false],
  ['http://localhost./', false],
  ['file:///etc/passwd', false],
  ['feed', false],
])('%s may be read by the feed reader: %s', (address, open) => expect(_feedUrlOk(address)).toBe(open));

test.each([
  ['https://ai.mine.example/v1/chat', 'GET', 0, '', 'AI — your own server'],
  ['https://generativelanguage.googleapis.com/v1/models/x:generateContent', 'POST', 9, '', 'AI — Google'],
  ['https://www.googleapis.com/pagespeed', 'GET', 0, '', 'Google (PageSpeed / Gmail)'],
  ['https://notgoogleapis.com/generate', 'POST', 9, '', 'Other'],
  [`https://site.example/?${'q'.repeat(120)}`, 'GET', 0, '', 'Other'],
  ['https://site.example/', 'GET', 0, 'website', 'Reading a company’s own website'],
  ['https://site.example/', 'GET', 0, 'constructor', 'constructor'],
])('%s %s is told as what it is', (url, method, bytes, purpose, why) => {
  expect(_egressPurpose({ url: new URL(url), method, bytes, purpose, privateHost: 'ai.mine.example' }).why).toBe(why);
});

test('the ledger keeps the newest entries within its bounds', async () => {
  const app = await startTestApp([]);
  onTestFinished(() => app.close());
  const ledger = openLedger(app.dataDir, 1000);
  const entry = { at: '', host: 'a.example', method: 'GET', bytes: 0, ms: 1, why: '', cat: 'other' } as const;
  for (let status = 0; status < 50; status += 1) ledger._egressNote({ ...entry, status });
  const kept = (await ledger.newest(100)).map(({ status }) => status);
  expect(kept.slice(0, 12)).toEqual([49, 48, 47, 46, 45, 44, 43, 42, 41, 40, 39, 38]);
  expect(kept.length).toBeLessThan(30);

  // The power went while a line was written.
  appendFileSync(join(app.dataDir, 'out', 'logs', 'outbound.jsonl'), '{"at":"2026-');
  ledger._egressNote({ ...entry, status: 50 });
  expect((await ledger.newest(2)).map(({ status }) => status)).toEqual([50, 49]);
});
