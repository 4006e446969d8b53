import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, onTestFinished, test } from 'vitest';
import type { Answered } from '../feature.ts';
import { tokenHash } from '../http/secret.ts';
import { Reply, type Asked } from '../reply.ts';
import { startTestApp } from '../testing.ts';
import { _lanIsPrivateHost, makeLanDoor, type LanDoor } from './door.ts';
import { _lanSelfTest, listenOnLan, privateAddresses } from './listen.ts';

const phone = 'phone-token-0123456789';
const device = 'device-token-0123456789';

function ask(
  door: LanDoor,
  line: string,
  headers: Record<string, string> = {},
  entry?: Partial<Answered>,
  remoteAddress = '192.168.1.5',
): string {
  const [method, target] = line.split(' ') as [string, string];
  const asked = {
    req: { method, headers, socket: { remoteAddress } },
    url: new URL(target, 'http://192.168.1.2'),
    fromLan: true,
  } as unknown as Asked;
  const refused = door.guard(asked, entry as Answered);
  return refused instanceof Reply ? JSON.parse(String(refused.body)).error : 'open';
}

test('the door opens a few paths to paired phones, and nothing else to anyone', async () => {
  const app = await startTestApp([]);
  onTestFinished(() => app.close());
  const door = makeLanDoor(app);
  const token = { 'x-zv-lan': phone };
  const lanSync = {
    enabled: true,
    tokens: [
      { id: 'a', hash: tokenHash(phone), expiresAt: '2999-01-01' },
      { id: 'b', hash: tokenHash(`${phone}old`), expiresAt: '2020-01-01' },
    ],
  };
  expect(ask(door, 'GET /api/m/snapshot', token)).toBe('LAN sync is off on the computer.');
  await app.saveConfig({
    lanSync,
    devices: {
      devices: [
        { id: 'd', tokenHash: tokenHash(device) },
        { id: 'e', tokenHash: tokenHash(`${device}lost`), revokedAt: '2026-01-01' },
      ],
    },
  });

  expect(ask(door, 'GET /api/m/snapshot', token)).toBe('open');
  expect(ask(door, 'GET /api/m/snapshot', token, undefined, '::ffff:192.168.1.5')).toBe('open');
  expect(ask(door, `GET /m?lan=${phone}`)).toBe('open');
  expect(ask(door, 'GET /api/device/bundle', { authorization: `Bearer ${device}` })).toBe('open');
  expect(ask(door, 'POST /api/device/pair/claim', {}, { admits: () => true })).toBe('open');
  expect(ask(door, 'OPTIONS /api/mobile/action', {}, { anyOrigin: true })).toBe('open');

  for (const line of [
    'POST /api/config',
    'GET /api/m/../config',
    'GET /api/m/%2e%2e/config',
    'GET /api/m',
    'GET /m/',
    'GET /',
    'OPTIONS /api/config',
  ]) {
    expect(ask(door, line, token, { anyOrigin: true }), line).toBe('not for the LAN door');
  }
  expect(ask(door, 'GET /api/m/snapshot', token, undefined, '203.0.113.9')).toBe('not for the LAN door');
  const unpaired = 'This phone is not paired — scan a fresh code on the computer.';
  const unproved: Record<string, string>[] = [
    {},
    { 'x-zv-lan': 'short' },
    { 'x-zv-lan': `${phone}old` },
    { authorization: `Bearer ${device}lost` },
  ];
  for (const headers of unproved) {
    expect(ask(door, `GET /api/m/snapshot?lan=${headers['x-zv-lan'] ? phone : ''}`, headers)).toBe(unpaired);
  }
});

test('a token’s last use is written, at most once in five minutes', async () => {
  const app = await startTestApp([]);
  onTestFinished(() => app.close());
  const door = makeLanDoor(app);
  let now = Date.parse('2026-05-01T10:00:00.000Z');
  app.now = () => now;
  await app.saveConfig({ lanSync: { enabled: true, tokens: [{ id: 'a', hash: tokenHash(phone), expiresAt: '2999-01-01' }] } });
  const use = async (): Promise<string | undefined> => {
    ask(door, 'GET /api/m/snapshot', { 'x-zv-lan': phone });
    await door._lanFlushSeen();
    return app.loadConfig().lanSync?.tokens?.[0]?.lastSeenAt;
  };
  expect(await use()).toBe('2026-05-01T10:00:00.000Z');
  now += 60_000;
  expect(await use()).toBe('2026-05-01T10:00:00.000Z');
  now += 240_000;
  expect(await use()).toBe('2026-05-01T10:05:00.000Z');
});

test('the server is reached on the network only while LAN sync is on', async () => {
  const app = await startTestApp([]);
  onTestFinished(() => app.close());
  const server = createServer((_, res) => void res.end('reached'));
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const align = listenOnLan({ ...app, port }, makeLanDoor(app), server, () => ['127.0.0.2']);
  onTestFinished(() => void server.close());
  expect(await _lanSelfTest(port, '127.0.0.2')).toEqual({ reachable: false, reason: 'ECONNREFUSED' });
  const former = createServer();
  await new Promise<void>((listening) => former.listen(port, '127.0.0.2', listening));
  await app.saveConfig({ lanSync: { enabled: true } });
  align();
  await expect.poll(() => app.lines.filter((line) => line.includes("can't be reached at 127.0.0.2"))).toHaveLength(1);
  await new Promise((ended) => former.close(ended));
  align();
  await expect.poll(() => _lanSelfTest(port, '127.0.0.2')).toMatchObject({ reachable: true });
  expect(await (await fetch(`http://127.0.0.2:${port}/`)).text()).toBe('reached');
  expect(await _lanSelfTest(port, '127.0.0.2')).toEqual({ reachable: true, reason: '' });
  expect((await _lanSelfTest(port, '')).reachable).toBe(null);
});

test.each([
  ['172.16.0.1', true],
  ['172.15.0.1', false],
  ['172.32.0.1', false],
  ['::ffff:192.168.1.5', true],
  ['fd12:3456::1', true],
  ['fe80::1%eth0', true],
  ['localhost', true],
  ['10.evil.example', false],
  ['', false],
])('%s is a private host: %s', (host, isPrivate) => expect(_lanIsPrivateHost(host)).toBe(isPrivate));

test('a phone is sent to the wifi, and not to the network of a VPN or a virtual machine', () => {
  const at = (address: string): NetworkInterfaceInfo[] => [{ address, family: 'IPv4' } as NetworkInterfaceInfo];
  const networks = { 'vEthernet (WSL)': at('172.20.0.1'), utun3: at('10.8.0.2'), 'Wi-Fi': at('192.168.1.4'), lo: at('127.0.0.1') };
  expect(privateAddresses(networks)[0]).toBe('192.168.1.4');
});
