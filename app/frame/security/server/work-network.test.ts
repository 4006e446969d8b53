import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect, type AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startStandIn, trustedCertificate } from '../../../../services/stand-ins/stand-in.ts';
import { imitatePrograms } from '../../../../services/stand-ins/system-programs.ts';
import { workNetwork } from './door.ts';
import { _httpsPostJson, _signInHint } from './work-network.ts';

async function networkOf(settings: string, platform?: string) {
  const programs = imitatePrograms(
    { scutil: () => `<dictionary> {\n${settings.replaceAll(', ', '\n  ')}\n}`, security: () => trustedCertificate().cert },
    platform,
  );
  const app = await startTestApp([...features, programs.feature]);
  onTestFinished(() => app.close());
  return { app, network: app.use(workNetwork), calls: programs.calls };
}

test.each([
  ['HTTPSEnable : 1, HTTPSProxy : gate.example, HTTPEnable : 1, HTTPProxy : old.example', 'darwin', 'http://gate.example:443', ''],
  ['HTTPSEnable : 0, HTTPSProxy : gate.example, HTTPEnable : 1, HTTPProxy : old.example', 'darwin', 'http://old.example:80', ''],
  ['ProxyAutoConfigEnable : 1, ProxyAutoConfigURLString : http://it.example/a.pac', 'darwin', '', 'http://it.example/a.pac'],
  ['ProxyAutoConfigEnable : 0, ProxyAutoConfigURLString : http://it.example/a.pac', 'darwin', '', ''],
  ['HTTPSEnable : 1, HTTPSProxy : gate.example', 'linux', '', ''],
])('%s on %s', async (settings, platform, url, pac) => {
  expect(await (await networkOf(settings, platform)).network._sysProxy()).toEqual({ url, pac });
});

/** A proxy that leads each caller to one service while it `isOpen`, and the system's settings that name it. */
async function startProxy(service: { url: string }) {
  const proxy = { isOpen: true, settings: '' };
  const server = createServer().on('connect', (_, caller) => {
    if (!proxy.isOpen) return void caller.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    const beyond = connect(Number(new URL(service.url).port), '127.0.0.1', () => caller.write('HTTP/1.1 200 OK\r\n\r\n'));
    for (const end of [caller, beyond]) end.on('error', () => {});
    caller.pipe(beyond).pipe(caller);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  proxy.settings = `HTTPSEnable : 1, HTTPSProxy : 127.0.0.1, HTTPSPort : ${(server.address() as AddressInfo).port}`;
  return proxy;
}

test('what the app asks of services goes through the system’s proxy where nothing else leads there', async () => {
  const service = await startStandIn([[/^GET \/mail$/, () => ({ json: { ok: true } })]]);
  onTestFinished(() => service.close());
  const { settings } = await startProxy(service);
  const ask = async (platform?: string) => (await networkOf(settings, platform)).app.fetch('', 'http://service.invalid/mail');
  expect(await (await ask()).json()).toEqual({ ok: true });
  await expect(ask('linux')).rejects.toThrow('fetch failed');
});

test('a service that only the system’s proxy reaches is reached through it, by the administrator’s roots', async () => {
  const service = await startStandIn([[/^POST \/verify$/, ({ body }) => ({ json: JSON.parse(body) })]], undefined, { tls: true });
  onTestFinished(() => service.close());
  const proxy = await startProxy(service);
  const { network, calls } = await networkOf(proxy.settings);

  const post = () => network.post('Signing in', ['https://localhost:2/verify'], { name: 'Zoë' });
  expect(await post()).toEqual({ ok: true, status: 200, body: '{"name":"Zoë"}' });
  proxy.isOpen = false;
  expect(await post()).toEqual({ ok: false, error: expect.stringMatching(/\(ECONNREFUSED\)\. Usually a firewall.* allow localhost\.$/) });
  // The app's other features ask the system for things of their own.
  const asked = calls.map(({ args }) => args[0]).filter((first) => first === '--proxy' || first === 'find-certificate');
  expect(asked.toSorted()).toEqual(['--proxy', 'find-certificate']);
});

test('where a firewall shows its own page for one address, the other is tried', async () => {
  const blocked = await startStandIn([[/^POST/, () => ({ status: 403, bytes: Buffer.from('<h1>Blocked by your company</h1>') })]]);
  const service = await startStandIn([[/^POST/, () => ({ json: { ok: true } })]]);
  onTestFinished(async () => void (await Promise.all([blocked.close(), service.close()])));
  const { network } = await networkOf('');
  expect(await network.post('Signing in', [blocked.url, service.url], {})).toMatchObject({ ok: true, body: '{"ok":true}' });
  expect(await network.post('Signing in', [blocked.url], {})).toEqual({
    ok: false,
    error: expect.stringMatching(/HTTP 403.*corporate proxy/),
  });
});

test('a direct post fails with a code, and a hint names the host only where that helps', async () => {
  const silent = await startStandIn([[/^POST/, () => new Promise(() => {})]]);
  onTestFinished(() => silent.close());
  await expect(_httpsPostJson('no address', '{}')).rejects.toMatchObject({ code: 'ERR_INVALID_URL' });
  await expect(_httpsPostJson(silent.url, '{}', {}, 20)).rejects.toMatchObject({ code: 'ETIMEDOUT' });
  const hints = ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', 'ENOTFOUND', 'odd'].map((reason) => _signInHint(reason, 'cloud.example'));
  expect(hints).toEqual([expect.stringMatching(/inspecting.*allow cloud\.example\.$/), expect.stringMatching(/redirects DNS\.$/), '']);
});
