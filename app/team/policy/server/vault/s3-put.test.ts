import { once } from 'node:events';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Outbound } from '#core/server/outbound.ts';
import { startBucket } from '../../../../../services/stand-ins/bucket.ts';
import { startStandIn, trustedCertificate } from '../../../../../services/stand-ins/stand-in.ts';
import type { Bucket } from '../../shared/vault.ts';
import { okConfig, putFile, putText, target } from './s3-put.ts';

const send: Outbound = (_purpose, url, init) => fetch(url, init);
const options = { fetch: send };
const typed = { bucket: ' quill-backups ', accessKeyId: 'AKIATESTTESTTEST', secretAccessKey: 'sixteen letters!!' };

test.each<[Partial<Bucket>, string]>([
  [{ bucket: 'ab' }, 'The bucket name is not a valid S3 bucket name.'],
  [{ bucket: 'quill.' }, 'The bucket name is not a valid S3 bucket name.'],
  [{ region: 'US-EAST-1' }, 'The region looks wrong (for example us-east-1).'],
  [{ accessKeyId: 'short' }, 'The access key ID looks wrong.'],
  [{ accessKeyId: 'akiatesttesttest' }, 'The access key ID looks wrong.'],
  [{ secretAccessKey: 'short' }, 'The secret access key looks wrong.'],
  [{ endpoint: 'minio' }, 'The endpoint is not an address.'],
  [{ endpoint: 'http://store.example' }, 'The endpoint must be https.'],
])('settings with %o are refused', (change, error) => expect(okConfig({ ...typed, ...change })).toEqual({ error }));

test('an object stands under the bucket’s own host, or in the path of another store', () => {
  const { cfg } = okConfig({ ...typed, prefix: '/our backups/' });
  expect(cfg).toMatchObject({ bucket: 'quill-backups', region: 'us-east-1', prefix: 'our-backups' });
  expect(target(cfg!, '/a b/c*.txt')).toEqual({
    host: 'quill-backups.s3.us-east-1.amazonaws.com',
    path: '/our-backups/a%20b/c%2A.txt',
    key: 'our-backups/a b/c*.txt',
  });
  // The certificate of AWS covers one label before its host.
  const dotted = { host: 's3.us-east-1.amazonaws.com', path: '/backups.quill.example/c.txt' };
  expect(target({ ...cfg!, bucket: 'backups.quill.example', prefix: '' }, 'c.txt')).toMatchObject(dotted);
  const { cfg: own } = okConfig({ ...typed, endpoint: 'https://store.example:9000/ui/', accessKeyId: '005a1b2c3d4e5f60000000001' });
  expect(target(own!, 'c.txt')).toEqual({ host: 'store.example:9000', path: '/quill-backups/c.txt', key: 'c.txt' });
});

test('a store that checks each signature takes files and texts, and its refusal is told', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-s3-'));
  const bucket = await startBucket({ sessionToken: 'for an hour' });
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'large');
  writeFileSync(path, Buffer.alloc(3_000_001, 7));
  const { settings, objects } = bucket;
  expect(await putFile(settings, "a b/it's (1)*.zvvault", path, options)).toEqual({
    ok: true,
    status: 200,
    etag: 'made',
    key: "zovira/a b/it's (1)*.zvvault",
  });
  expect(objects.get("zovira/a b/it's (1)*.zvvault")).toHaveLength(3_000_001);
  expect(await putText(settings, 'check.txt', 'så', options)).toMatchObject({ ok: true });
  expect(objects.get('zovira/check.txt')?.toString()).toBe('så');
  expect(await putText({ ...settings, secretAccessKey: 'another secret key' }, 'check.txt', 'no', options)).toMatchObject({
    ok: false,
    status: 403,
    error: 'S3 said 403 SignatureDoesNotMatch: The signature does not match.',
  });
  // Where the region is not the bucket's, S3 names the address to use with a redirect.
  const elsewhere = Buffer.from('<Error><Code>PermanentRedirect</Code><Message>Use the specified endpoint.</Message></Error>');
  const other = await startStandIn([[/^PUT /, () => ({ status: 301, bytes: elsewhere })]], undefined, { tls: true });
  onTestFinished(() => other.close());
  expect(await putText({ ...settings, endpoint: other.url }, 'check.txt', 'x', options)).toMatchObject({
    status: 301,
    error: 'S3 said 301 PermanentRedirect: Use the specified endpoint.',
  });
  // A file full of holes takes no room on the disk.
  truncateSync(path, 5 * 1024 ** 3 + 1);
  expect(await putFile(settings, 'x', path, options)).toEqual({
    ok: false,
    status: 0,
    error: 'This backup is over 5 GB, more than one S3 upload takes.',
  });
  rmSync(path);
  expect(await putFile(settings, 'x', path, options)).toMatchObject({ ok: false, status: 0, key: 'zovira/x' });
  await bucket.close();
  expect(await putText(settings, 'check.txt', 'x', options)).toMatchObject({
    status: 0,
    error: expect.stringMatching(/^Could not reach the bucket: .*ECONNREFUSED/),
  });
});

test('a large file goes out without being held in memory', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-s3-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'large');
  writeFileSync(path, '');
  truncateSync(path, 300_000_000);
  const store = createServer(trustedCertificate(), (sent, answer) => sent.resume().on('end', () => answer.end())).listen(0, '127.0.0.1');
  onTestFinished(() => void store.close());
  await once(store, 'listening');
  const { cfg } = okConfig({ ...typed, endpoint: `https://localhost:${(store.address() as AddressInfo).port}` });
  const held = (): number => process.memoryUsage().arrayBuffers;
  const [before, seen] = [held(), [] as number[]];
  const look = setInterval(() => seen.push(held() - before), 20);
  expect(await putFile(cfg!, 'x', path, options)).toMatchObject({ ok: true });
  clearInterval(look);
  expect(Math.max(...seen)).toBeLessThan(150_000_000);
});
