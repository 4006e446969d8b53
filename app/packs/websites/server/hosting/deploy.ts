import { createHash } from 'node:crypto';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Tested } from '../../shared/website-routes.ts';
import { accessToken, forgetToken, HostingError, type HostingKey } from './key.ts';

export interface Host {
  app: Pick<App, 'fetch' | 'loadConfig' | 'now'>;
  key: HostingKey;
  /** The name of the site on Firebase Hosting. */
  site: string;
}
/** By their paths on the site. */
export type SiteFiles = Record<string, { body: string | Uint8Array }>;

export interface Deployed {
  ok: true;
  version: string;
  release: string;
  uploaded: number;
  total: number;
  url: string;
}

const purpose = 'Publishing your website';
const patienceMs = 60_000;
const attempts = 3;
/** Hosting takes no more files in one request; the photos of many homes are more. */
const mostNamed = 1000;

export const freeAddress = (site: string): string => `https://${site}.web.app`;

function checkName(site: string): void {
  if (!/^[a-z0-9][a-z0-9-]{1,61}[a-z0-9]$/.test(site))
    throw new HostingError(
      'Type the Hosting site name in lower-case letters, numbers and dashes: the part of the free address before .web.app.',
      0,
      'site_name',
    );
}

function refusal(status: number, said: string, site: string): HostingError {
  if (status === 401) return new HostingError('Google did not accept the key. Make a new key and try again.', status, 'bad_key');
  if (status === 404)
    return new HostingError(
      `There is no Hosting site named “${site}”. Set up Hosting in the Firebase console, or check the name.`,
      status,
      'no_site',
    );
  if (status === 403 && /has not been used|disabled|not enabled/i.test(said))
    return new HostingError(
      'The Firebase Hosting API is off in your project. Switch it on in the Google Cloud console, wait a minute and try again.',
      status,
      'api_off',
    );
  if (status === 403)
    return new HostingError(
      `The service account may not publish “${site}”. Give it the Firebase Hosting Admin role and try again.`,
      status,
      'no_role',
    );
  return new HostingError(`Firebase Hosting refused${said ? `: ${said}` : ` (${status})`}. Nothing went live; try again.`, status);
}

/** A token can end, or be withdrawn, before its time: the first refusal asks for a new one. */
async function call<Json>({ app, key, site }: Host, method: string, path: string, body?: object, isRenewed = false): Promise<Json> {
  const token = await accessToken(app, key);
  const response = await app.fetch(purpose, `${address(app.loadConfig(), 'firebaseHostingUrl')}/${path}`, {
    method,
    headers: { authorization: `Bearer ${token}`, ...(body && { 'content-type': 'application/json' }) },
    ...(body && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(patienceMs),
  });
  const answer = Object(await response.json().catch(() => ({}))) as Json & { error?: { message?: string } };
  if (response.ok) return answer;
  if (response.status !== 401) throw refusal(response.status, answer.error?.message ?? '', site);
  forgetToken(key);
  if (isRenewed) throw refusal(401, '', site);
  return call({ app, key, site }, method, path, body, true);
}

interface Release {
  name?: string;
  releaseTime?: string;
  message?: string;
  releaseUser?: { email?: string };
}

/** Whether the key can publish to the site. Never fails. */
export async function testSite(at: Host): Promise<Tested> {
  try {
    checkName(at.site);
    const { releases } = await call<{ releases?: Release[] }>(at, 'GET', `sites/${at.site}/releases?pageSize=1`);
    const last = releases?.[0];
    return {
      ok: true,
      site: at.site,
      url: freeAddress(at.site),
      ...(last && { lastRelease: { at: last.releaseTime ?? '', message: last.message ?? '', by: last.releaseUser?.email ?? '' } }),
    };
  } catch (error) {
    const { status = 0, reason } = error instanceof HostingError ? error : {};
    return { ok: false, status, ...(reason && { reason }), error: reasonOf(error) };
  }
}

/** Hosting knows a file by the hash of its compressed bytes, so equal files are sent once. */
async function prepare(files: SiteFiles): Promise<{ hashes: Record<string, string>; packed: Map<string, Buffer> }> {
  const hashes: Record<string, string> = {};
  const packed = new Map<string, Buffer>();
  for (const [path, { body }] of Object.entries(files)) {
    const bytes = await promisify(gzip)(body, { level: 9 });
    const hash = createHash('sha256').update(bytes).digest('hex');
    hashes[path] = hash;
    packed.set(hash, bytes);
  }
  return { hashes, packed };
}

const caching = [
  { glob: '/assets/**', headers: { 'Cache-Control': 'public, max-age=86400' } },
  { glob: '**/*.html', headers: { 'Cache-Control': 'no-cache' } },
];

/**
 * Puts the files in the place of the live site, all or none. Fails with a sentence for the user. `mayRelease` is asked
 * once everything is there, before it goes live.
 */
export async function deploy({
  files,
  message,
  mayRelease = () => true,
  ...at
}: Host & { files: SiteFiles; message?: string; mayRelease?: () => boolean }): Promise<Deployed> {
  checkName(at.site);
  const { hashes, packed } = await prepare(files);
  const { name: version = '' } = await call<{ name?: string }>(at, 'POST', `sites/${at.site}/versions`, { config: { headers: caching } });
  if (!new RegExp(`^sites/${at.site}/versions/[\\w-]+$`).test(version)) throw new HostingError('Firebase did not hand back a version.');

  let uploaded = 0;
  const named = Object.entries(hashes);
  for (let from = 0; from < named.length; from += mostNamed) {
    const { uploadRequiredHashes = [], uploadUrl = '' } = await call<{ uploadRequiredHashes?: string[]; uploadUrl?: string }>(
      at,
      'POST',
      `${version}:populateFiles`,
      { files: Object.fromEntries(named.slice(from, from + mostNamed)) },
    );
    if (uploadRequiredHashes.length && !/^(https:\/\/|http:\/\/127\.0\.0\.1[:/])/.test(uploadUrl))
      throw new HostingError('Firebase did not hand back an upload address.');
    for (const hash of uploadRequiredHashes) {
      const bytes = packed.get(hash);
      if (!bytes) continue;
      await upload(at, `${uploadUrl}/${hash}`, bytes);
      packed.delete(hash);
      uploaded++;
    }
  }

  await call(at, 'PATCH', `${version}?update_mask=status`, { status: 'FINALIZED' });
  if (!mayRelease()) throw new HostingError('The site was published meanwhile.');
  const { name: release = '' } = await call<Release>(at, 'POST', `sites/${at.site}/releases?versionName=${encodeURIComponent(version)}`, {
    message: message?.slice(0, 500) || 'Published from zovira',
  });
  return { ok: true, version, release, uploaded, total: Object.keys(hashes).length, url: freeAddress(at.site) };
}

async function upload({ app, key }: Host, url: string, bytes: Buffer): Promise<void> {
  let status = 0;
  for (let attempt = 0; attempt < attempts; attempt++) {
    const response = await app.fetch(purpose, url, {
      method: 'POST',
      headers: { authorization: `Bearer ${await accessToken(app, key)}`, 'content-type': 'application/octet-stream' },
      body: new Uint8Array(bytes),
      signal: AbortSignal.timeout(patienceMs),
    });
    await response.body?.cancel();
    if (response.ok) return;
    status = response.status;
  }
  throw new HostingError(`A file did not upload (upload ${status}). Nothing went live; try again.`, status);
}
