import { createHash, verify } from 'node:crypto';
import { mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { appVersion } from '#core/server/version.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Pack } from '../shared/pack.ts';
import { newerThanApp } from '../shared/version.ts';
import { packs, type LoadedPack, type Packs } from './door.ts';
import { _vertPlan } from './plan.ts';

const largestPack = 20 * 1024 * 1024;
const idPattern = /^[a-z][a-z0-9_]*$/;

interface PackFile {
  id?: unknown;
  version?: unknown;
  builtAt?: unknown;
  data?: Pack;
  catalogs?: LoadedPack['catalogs'];
  cards?: unknown;
  mcpPrompts?: unknown;
}
interface Listed {
  version?: string;
  url?: string;
  sig?: string;
  sha256?: string;
}

export interface Synced {
  ok: boolean;
  error?: string;
  updated?: string[];
  skipped?: string[];
  pending?: { id: string; label: string; adds: number }[];
}

const folderOf = ({ dataDir }: App): string => join(dataDir, 'packs');

/** Whether the maker signed exactly this text; without the maker's key nothing is. */
function isSigned({ loadConfig, log }: App, text: string, signature: string): boolean {
  const key = loadConfig().packSigningKey;
  if (!key) return false;
  try {
    return verify(null, Buffer.from(text), key, Buffer.from(signature.trim(), 'base64'));
  } catch (error) {
    log(`[packs] the signing key can't be used: ${reasonOf(error)}`);
    return false;
  }
}

/** Whether the file now stands in for the pack. */
export function _packApply(app: App, id: string, file: PackFile | undefined): boolean {
  if (!file?.data || typeof file.data !== 'object') return false;
  const { setPackOverride, loaded } = app.use(packs);
  setPackOverride(id, file.data);
  (loaded as Map<string, LoadedPack>).set(id, {
    version: String(file.version ?? ''),
    catalogs: file.catalogs ?? {},
    cards: Array.isArray(file.cards) ? file.cards : [],
    at: String(file.builtAt ?? ''),
    mcpPrompts: Array.isArray(file.mcpPrompts) ? file.mcpPrompts : [],
  });
  return true;
}

/** Takes up the packs that were downloaded before, each checked again. */
export async function _packLoadLocal(app: App): Promise<void> {
  const folder = folderOf(app);
  const files = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.json'));
  let applied = 0;
  for (const name of files) {
    const id = name.slice(0, -'.json'.length);
    try {
      const [text, signature] = await Promise.all([readFile(join(folder, name), 'utf8'), readFile(join(folder, `${id}.sig`), 'utf8')]);
      if (!isSigned(app, text, signature)) {
        app.log(`[packs] ${id}: stored pack failed verification -- ignored`);
        continue;
      }
      const file = JSON.parse(text) as PackFile;
      if (newerThanApp(file.version, appVersion)) applied += Number(_packApply(app, id, file));
      else app.log(`[packs] ${id} v${file.version} on disk is not newer than this app (${appVersion}) -- the built-in pack stays`);
    } catch {
      // A file that can't be used is as none.
    }
  }
  if (!applied) return;
  const names = [...app.use(packs).loaded].map(([id, { version }]) => `${id} v${version}`);
  app.log(`[packs] ${applied} downloaded pack${applied === 1 ? '' : 's'} loaded: ${names.join(', ')}`);
}

async function download(app: App, url: string, seconds: number): Promise<{ status: number; text: string }> {
  const answer = await app.fetch('Look for newer industry packs', url, { signal: AbortSignal.timeout(seconds * 1000), redirect: 'error' });
  return { status: answer.status, text: (await bodyUpTo(answer, largestPack)).toString('utf8') };
}

/** Fetches one pack with its signature; throws the reason why it can't be used. */
async function take(app: App, site: string, id: string, { url = '', sig = '', sha256 }: Listed): Promise<PackFile> {
  const at = (path: string): string => new URL(path.replace(/^\/*/, ''), `${site}/`).href;
  const [file, signature] = await Promise.all([download(app, at(url), 30), download(app, at(sig), 15)]);
  if (file.status >= 300 || signature.status >= 300) throw new Error(`hosting said ${file.status}/${signature.status}`);
  if (sha256 && createHash('sha256').update(file.text).digest('hex') !== sha256) throw new Error('hash mismatch');
  if (!isSigned(app, file.text, signature.text)) throw new Error('signature did not verify');
  const pack = JSON.parse(file.text) as PackFile;
  if (String(pack.id) !== id || !idPattern.test(id)) throw new Error('pack id mismatch');
  // An old file, signed in its time, may be listed as new.
  if (!newerThanApp(pack.version, appVersion)) throw new Error(`the file is v${pack.version}, which is not newer than this app`);
  const folder = folderOf(app);
  await mkdir(folder, { recursive: true });
  for (const [name, text] of [
    [`${id}.json`, file.text],
    [`${id}.sig`, signature.text],
  ] as const) {
    await writeFile(join(folder, `${name}.part`), text);
    await rename(join(folder, `${name}.part`), join(folder, name));
  }
  return pack;
}

/** Fetches the packs that the maker renewed since this app was built. */
export async function _packSync(app: App, why = 'sync'): Promise<Synced> {
  const site = address(app.loadConfig(), 'siteBaseUrl').replace(/\/packs$/, '');
  const manifest = await readManifest(app, site);
  if (!manifest) return { ok: false, error: 'no manifest' };
  const { setPackOverride, loaded } = app.use(packs) as Packs & { loaded: Map<string, LoadedPack> };
  const [updated, skipped]: string[][] = [[], []];
  const renewed = new Map<string, string[]>();
  for (const [id, listed] of Object.entries(manifest)) {
    if (!listed?.version || !listed.url) continue;
    const isNewer = newerThanApp(listed.version, appVersion);
    if (!isNewer || loaded.get(id)?.version === String(listed.version)) {
      skipped!.push(id);
      if (!isNewer && loaded.delete(id)) setPackOverride(id, null);
      continue;
    }
    try {
      const file = await take(app, site, id, listed);
      const before = offersOf(app, id);
      if (!_packApply(app, id, file)) throw new Error('the file holds no pack');
      updated!.push(`${id} v${file.version}`);
      renewed.set(id, before);
      app.log(`[packs] ${id} v${file.version} downloaded and verified (${why})`);
    } catch (error) {
      app.log(`[packs] ${id}: ${reasonOf(error)}`);
    }
  }
  await app.saveConfig({ packSyncAt: new Date(app.now()).toISOString() }).catch(() => {});
  return { ok: true, updated, skipped, ...(renewed.size && { pending: tellOfRenewed(app, renewed) }) };
}

async function readManifest(app: App, site: string): Promise<{ [id: string]: Listed } | undefined> {
  if (!site) return undefined;
  try {
    const { status, text } = await download(app, `${site}/packs/index.json`, 15);
    return status < 300 ? (JSON.parse(text) as { packs?: { [id: string]: Listed } }).packs : undefined;
  } catch {
    return undefined;
  }
}

/** What the pack, as it stands now, would add to this install: a word for each type. */
function offersOf(app: App, id: string): string[] {
  const pack = app.use(packs).getPack(id);
  const { add, extend } = pack ? _vertPlan(app, pack) : { add: [], extend: [] };
  return [...add, ...extend.map((one) => JSON.stringify(one))];
}

/**
 * Tells the windows of packs that this install works in and that have more to offer than they had before. What the user
 * has turned down is no news.
 */
function tellOfRenewed(app: App, renewed: ReadonlyMap<string, string[]>): NonNullable<Synced['pending']> {
  const pending = [...renewed].flatMap(([id, before]) => {
    const pack = app.use(packs).getPack(id)!;
    const news = offersOf(app, id).filter((one) => !before.includes(one));
    return _vertPlan(app, pack).owned && news.length ? [{ id, label: pack.label ?? id, adds: news.length }] : [];
  });
  if (pending.length) app.broadcast({ type: 'packs_renewed', packs: pending });
  return pending;
}
