import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Config } from '#core/shared/config.ts';
import { startHosting, type Hosting } from '../../../../../services/stand-ins/hosting.ts';
import { consoleLinks, projectFrom } from '../../shared/firebase.ts';
import { changes, fingerprints, siteHash, titles } from './changes.ts';
import { deploy, testSite, type Host, type SiteFiles } from './deploy.ts';
import { parseKey, type HostingKey } from './key.ts';

const site = 'hill-riders';
let hosting: Hosting;
let at: Host;
let clock: number;

beforeEach(async () => {
  hosting = await startHosting(site);
  clock = Date.parse('2026-05-01T09:00:00Z');
  const read = parseKey(hosting.keyFile);
  const app = {
    fetch: (_purpose: string, url: string | URL, init?: RequestInit) => fetch(url, init),
    loadConfig: (): Config => ({ firebaseHostingUrl: hosting.url }),
    now: () => clock,
  };
  at = { app, site, key: (read as { key: HostingKey }).key };
});
afterEach(() => hosting.close());

const live = async (path: string): Promise<string> => (await fetch(`${hosting.url}/live${path}`)).text();
const filesOf = (files: Record<string, string>): SiteFiles =>
  Object.fromEntries(Object.entries(files).map(([path, body]) => [path, { body }]));

test('a site goes live whole, and only what changed is sent again', async () => {
  const files = { '/index.html': '<h1>Ride with us</h1>', '/join/index.html': '<h1>Join</h1>', '/again.html': '<h1>Join</h1>' };
  expect(await deploy({ ...at, files: filesOf(files), message: 'x'.repeat(600) })).toMatchObject({
    uploaded: 2,
    total: 3,
    url: 'https://hill-riders.web.app',
  });
  expect(await live('/join/')).toBe('<h1>Join</h1>');
  expect(await testSite(at)).toMatchObject({ ok: true, lastRelease: { message: 'x'.repeat(500), by: at.key.client_email } });

  expect(await deploy({ ...at, files: filesOf({ ...files, '/index.html': '<h1>Season over</h1>' }) })).toMatchObject({ uploaded: 1 });
  expect(await live('/')).toBe('<h1>Season over</h1>');
  expect(await deploy({ ...at, files: filesOf(files) })).toMatchObject({ uploaded: 0 });
  expect(await live('/')).toBe('<h1>Ride with us</h1>');
});

test('a site with more files than one request may name goes live whole', async () => {
  const many = Array.from({ length: 1001 }, (_, at) => [`/${at}.txt`, at < 1000 ? 'same' : 'last'] as const);
  expect(await deploy({ ...at, files: filesOf(Object.fromEntries(many)) })).toMatchObject({ uploaded: 2, total: 1001 });
  expect([await live('/0.txt'), await live('/1000.txt')]).toEqual(['same', 'last']);
});

test('a file that does not upload leaves the live site as it was; two failures are made good', async () => {
  await deploy({ ...at, files: filesOf({ '/index.html': '<h1>Before</h1>' }) });
  const files = { '/index.html': '<h1>After</h1>' };
  let failures = 0;
  hosting.refuse = (request) => (request.startsWith('POST /upload') && failures-- > 0 ? { status: 503 } : undefined);

  failures = 3;
  await expect(deploy({ ...at, files: filesOf(files) })).rejects.toThrow(
    'A file did not upload (upload 503). Nothing went live; try again.',
  );
  expect(await live('/')).toBe('<h1>Before</h1>');
  failures = 2;
  expect(await deploy({ ...at, files: filesOf(files) })).toMatchObject({ uploaded: 1 });
  expect(await live('/')).toBe('<h1>After</h1>');
});

test('a token serves until a minute before its end, and a withdrawn one is asked for anew', async () => {
  await testSite(at);
  clock += 58 * 60_000;
  await testSite(at);
  expect(hosting.tokens).toHaveLength(1);
  clock += 90_000;
  await testSite(at);
  expect(hosting.tokens).toHaveLength(2);

  hosting.tokens.push('withdrawn');
  expect(await testSite(at)).toMatchObject({ ok: true });
  hosting.refuse = () => ({ status: 401 });
  expect(await testSite(at)).toMatchObject({ ok: false, status: 401, reason: 'bad_key' });
});

test('each refusal says what the user can do', async () => {
  const refusals: [status: number, message: string, reason: string | undefined][] = [
    [404, 'Requested entity was not found.', 'no_site'],
    [403, 'The caller does not have permission', 'no_role'],
    [403, 'Firebase Hosting API has not been used in project 12 before or it is disabled.', 'api_off'],
    [500, 'Internal error', undefined],
  ];
  for (const [status, message, reason] of refusals) {
    hosting.refuse = () => ({ status, json: { error: { message } } });
    expect(await testSite(at)).toEqual({ ok: false, status, ...(reason && { reason }), error: expect.stringMatching(/^[A-Z].*\.$/) });
  }
  hosting.received.length = 0;
  expect(await testSite({ ...at, site: 'Hill Riders' })).toMatchObject({ ok: false, status: 0, reason: 'site_name' });
  expect(hosting.received).toEqual([]);

  const other = await startHosting(site);
  const stranger = {
    ...(JSON.parse(other.keyFile) as HostingKey),
    client_email: 'x@other.iam.gserviceaccount.com',
    token_uri: at.key.token_uri,
  };
  await other.close();
  expect(await testSite({ ...at, key: stranger })).toMatchObject({
    reason: 'bad_key',
    error: expect.stringMatching(/^Google did not accept the key: .+\. Make a new key and try again\.$/),
  });
});

test('only a service account’s key file is taken', () => {
  const file = JSON.parse(hosting.keyFile) as Record<string, string>;
  const refused: [unknown, RegExp][] = [
    ['{"type":', /not a key file/],
    [{ ...file, type: 'authorized_user' }, /"type" is not service_account/],
    [{ ...file, client_email: 'me@example.com' }, /missing its private key/],
    [{ ...file, private_key: '-----BEGIN RSA PRIVATE KEY-----' }, /missing its private key/],
    ['null', /"type" is not/],
  ];
  for (const [given, error] of refused) expect(parseKey(given)).toEqual({ ok: false, error: expect.stringMatching(error) });
  expect(parseKey({ ...file, universe_domain: 'x', token_uri: undefined })).toMatchObject({ ok: true, key: { token_uri: '' } });
});

test('what a publish would change is told page by page', async () => {
  const pages = (paths: string[]) => paths.map((path) => ({ path, title: `Page ${path}` }));
  const built = (files: object) => Object.keys(files).map((file) => ({ file, title: `Page ${file}` }));
  const last = { '/index.html': 'a', '/join/index.html': 'b', '/old/index.html': 'c', '/assets/img/1.jpg': 'd' };
  const next = { '/join/index.html': 'b2', '/index.html': 'a2', '/new/index.html': 'e', '/assets/img/1.jpg': 'd2' };
  const [before, now] = [await fingerprints(filesOf(last)), await fingerprints(filesOf(next))];
  expect(changes({ lastPages: before, lastTitles: titles(built(last)) }, now, built(next))).toEqual({
    changed: pages(['/index.html', '/join/index.html']),
    added: pages(['/new/index.html']),
    removed: pages(['/old/index.html']),
    files: 1,
    total: 4,
    count: 4,
  });
  expect(siteHash(Object.fromEntries(Object.entries(before).toReversed()))).toBe(siteHash(before));
  expect(siteHash(now)).not.toBe(siteHash(before));
});

test('a project is found in whatever is pasted', () => {
  const pasted: [string, string][] = [
    ['https://console.firebase.google.com/u/0/project/Hill-Riders/hosting/sites', site],
    ['https://console.cloud.google.com/iam-admin/iam?authuser=1&project=hill-riders', site],
    ['hill-riders.web.app/join', site],
    [' hill-riders ', site],
    ['hill riders!', ''],
    ['', ''],
  ];
  for (const [text, project] of pasted) expect(projectFrom(text), text).toBe(project);
  expect(consoleLinks(site).roles).toBe('https://console.cloud.google.com/iam-admin/iam?project=hill-riders');
  expect(consoleLinks('?').hosting).toBe('https://console.firebase.google.com/');
});
