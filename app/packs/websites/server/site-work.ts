import type { App } from '#core/server/app.ts';
import { behindTheScenes } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { BaseRecord, Table } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { listingAgents } from '#packs/homes/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import { consoleLinks } from '../shared/firebase.ts';
import type { Published, SiteChanges, SiteStatus } from '../shared/website-routes.ts';
import type { Website } from '../shared/website.ts';
import { changes, fingerprints, siteHash, titles } from './hosting/changes.ts';
import { deploy } from './hosting/deploy.ts';
import { parseKey, type HostingKey } from './hosting/key.ts';
import { readDoc, readPhoto } from './photos.ts';
import { formTarget } from './site-forms.ts';
import { TABLE } from './site-model.ts';
import { build, type Built } from './site-render.ts';

/** The site as it was last published from the builder, which is what the live site is kept current from. */
interface PublishedSite extends BaseRecord {
  site: Website;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    website_published: PublishedSite;
  }
}

export function keyOf({ siteHostingKey }: ReturnType<App['loadConfig']>): HostingKey | undefined {
  const read = parseKey(siteHostingKey);
  return read.ok ? read.key : undefined;
}

interface How {
  preview?: boolean;
  base?: string;
  /** Reads no photo: a page is the same without. */
  lite?: boolean;
  store?: Store;
}
export function buildSite(
  app: App,
  site: Website,
  { preview = false, base = '', lite = false, store = app.store }: How = {},
): Promise<Built> {
  const { key, submitUrl } = formTarget(app.loadConfig());
  return build(site, {
    store,
    isOwnHome: async (listing) => {
      const { mine, why } = await app.use(listingAgents)._lsMine(app.loadConfig(), listing);
      const from = listing.syncedFromInstall;
      return mine && !(why === 'unassigned' && from && !app.use(teammates).ownInstalls().has(from));
    },
    preview,
    base,
    submitUrl,
    formKey: key,
    readImage: async (ref) => (lite ? undefined : readPhoto(app, site.id, ref)),
    readDoc: async (id) => (lite ? undefined : readDoc(app, id)),
    now: app.now(),
  });
}

export function statusOf(app: App, site: Website): SiteStatus {
  const config = app.loadConfig();
  const key = keyOf(config);
  const project = key?.project_id || site.publish.project || '';
  return {
    forms: { on: Boolean(formTarget(config).key), canMint: Boolean(config.installId && config.appToken) },
    firebase: key ? { hasKey: true, clientEmail: key.client_email, projectId: key.project_id } : { hasKey: false },
    suggestSite: site.publish.firebaseSite || project,
    project,
    links: consoleLinks(project),
    contactEmail: site.contact.email || config.companyEmail?.address || config.userEmail || '',
  };
}

/** What publishing now would change. */
export async function changesOf(app: App, site: Website): Promise<SiteChanges> {
  const { lastAt, lastUrl: live = '', lastPages, autoPublish = false } = site.publish;
  if (!lastAt) return { published: false };
  if (!lastPages) return { published: true, known: false, lastAt, live };
  const { files, pages } = await buildSite(app, site, { lite: true });
  return { published: true, known: true, lastAt, live, autoPublish, ...changes(site.publish, await fingerprints(files), pages) };
}

/** The publishing that the user asked for last, of each site: an automatic one gives way to it. */
const byHand = new Map<string, Promise<unknown>>();

/**
 * Why a site can't be published to a place of the user's hosting: another one is online there, which it would replace. Of
 * two that were, the one published last has it. Empty when the place is free.
 */
export async function takenBy({ store }: App, { id, publish: { lastAt = '' } }: Website, firebaseSite: string): Promise<string> {
  const other = (await store.find(TABLE)).find(
    ({ id: otherId, publish: its }) => otherId !== id && its.firebaseSite === firebaseSite && (its.lastAt ?? '') > lastAt,
  );
  return other
    ? `Your site “${other.name}” is online at ${firebaseSite}.web.app, and this one would take its place. Add another site under Hosting in Firebase and type its name as the Hosting site name, or delete “${other.name}” here first.`
    : '';
}

type Result = Published | { ok: false; error: string };
/** The version to publish, with the place that it goes to: its pages name their own address. */
const placedAt = (version: Website, firebaseSite: string | undefined): Website => ({
  ...version,
  publish: { ...version.publish, ...(firebaseSite && { firebaseSite }) },
});

interface Automatic {
  source: Website;
  mayRelease(): boolean;
}

/** Publishes the builder's version of a site, and keeps a copy of it. */
export function publish(app: App, id: string): Promise<Result> {
  const work = release(app, id, '');
  byHand.set(id, work);
  return work;
}

async function release(app: App, id: string, why: string, automatic?: Automatic): Promise<Result> {
  const { store, log, now } = app;
  const site = store.get(TABLE, id);
  if (!site) return { ok: false, error: 'no such site' };
  const key = keyOf(app.loadConfig());
  if (!key) return { ok: false, error: 'Add your Firebase key first (Website → Publish).' };
  const firebaseSite = site.publish.firebaseSite || key.project_id;
  if (!firebaseSite) return { ok: false, error: 'Type your Firebase Hosting site name first.' };
  const taken = await takenBy(app, site, firebaseSite);
  if (taken) return { ok: false, error: taken };

  const source = placedAt(automatic?.source ?? site, firebaseSite);
  const remember = (news: Partial<Website['publish']>): void => {
    // The site may have been edited while it was sent.
    const fresh = store.get(TABLE, id);
    if (fresh) void store.patch(TABLE, id, { publish: { ...fresh.publish, ...news } }, { actor: 'system' });
  };
  try {
    const { files, pages, missing } = await buildSite(app, source);
    const prints = await fingerprints(files);
    const message = `Published from zovira${why && ` (${why})`}`;
    const mayRelease = automatic?.mayRelease ?? (() => true);
    const deployed = await deploy({ app, key, site: firebaseSite, files, message, mayRelease });
    const live = site.domain || deployed.url;
    remember({
      firebaseSite: store.get(TABLE, id)?.publish.firebaseSite || firebaseSite,
      lastAt: new Date(now()).toISOString(),
      lastUrl: live,
      lastVersion: deployed.version,
      lastFiles: deployed.total,
      lastHash: siteHash(prints),
      lastError: '',
      lastBy: why || 'you',
      lastPages: prints,
      lastTitles: titles(pages),
    });
    if (!automatic) await keepCopy(app, site);
    log(
      `[website] published ${site.name} -> ${deployed.url} (${deployed.uploaded} of ${deployed.total} files uploaded${why && `, ${why}`})`,
    );
    return { ...deployed, missing, pages: pages.length, live };
  } catch (error) {
    const reason = reasonOf(error);
    if (!automatic || automatic.mayRelease()) remember({ lastError: reason.slice(0, 400), lastErrorAt: new Date(now()).toISOString() });
    return { ok: false, error: reason };
  }
}

/** An older copy would bring older pages back, so one that can't be renewed goes. */
async function keepCopy({ store, log }: App, site: Website): Promise<void> {
  try {
    await store.put('website_published', { id: site.id, site });
  } catch (error) {
    log(`[website] could not keep the published version: ${reasonOf(error)}`);
    await store.remove('website_published', site.id).catch(() => {});
  }
}

/** What the pages were made of when a site was last found current: as long as it stands, nothing is built. */
interface Seen {
  day: string;
  lastHash: string | undefined;
  /** Where the forms sent, and with which key. */
  forms: string;
  versions: Versions;
}
/** The versions of the tables that a build has read. */
export type Versions = Map<Table, number>;
export const isAsRead = (store: Store, versions: Versions): boolean =>
  [...versions].every(([table, version]) => store.tableVersion(table) === version);
const current = new WeakMap<App, Map<string, Seen>>();

/** The store, noting the tables that are read through it with their versions. */
export function noting(store: Store, versions: Versions): Store {
  return new Proxy(store, {
    get(target, name) {
      const member = Reflect.get(target, name) as unknown;
      if (typeof member !== 'function') return member;
      return (table: Table, ...rest: unknown[]) => {
        if (!versions.has(table)) versions.set(table, target.tableVersion(table));
        return (member as (...given: unknown[]) => unknown).call(target, table, ...rest);
      };
    },
  });
}

export interface Kept {
  id: string;
  changed: boolean;
  waiting?: string;
  ok?: boolean;
  error?: string;
}
const passes = new WeakSet<App>();

/** Brings each live site in step with today's records. Never fails. */
export async function autoTick(app: App): Promise<{ ok: true; skipped?: string; sites?: Kept[] }> {
  if (passes.has(app)) return { ok: true, skipped: 'busy' };
  if (!keyOf(app.loadConfig())) return { ok: true, skipped: 'no key' };
  passes.add(app);
  const sites: Kept[] = [];
  try {
    const live = (await app.store.find(TABLE)).filter(({ publish: { autoPublish, lastAt } }) => autoPublish && lastAt);
    for (const { id } of live) {
      await byHand.get(id);
      const site = app.store.get(TABLE, id);
      if (site) sites.push(await behindTheScenes(() => keepCurrent(app, site)));
    }
  } catch (error) {
    app.log(`[website] auto-publish: ${reasonOf(error)}`);
  } finally {
    passes.delete(app);
  }
  return { ok: true, sites };
}

async function keepCurrent(app: App, site: Website): Promise<Kept> {
  const { store } = app;
  const { id, editedAt = '' } = site;
  const { lastAt = '', lastHash } = site.publish;
  const copy = store.get('website_published', id)?.site;
  if (!copy && editedAt > lastAt) return { id, changed: false, waiting: 'edits not published yet' };

  const seen = current.get(app) ?? new Map<string, Seen>();
  current.set(app, seen);
  const day = localDay(new Date(app.now()));
  const before = seen.get(id);
  const forms = Object.values(formTarget(app.loadConfig())).join(' ');
  const stands = before?.day === day && before.lastHash === lastHash && before.forms === forms;
  if (stands && isAsRead(store, before.versions)) return { id, changed: false };

  const latest = byHand.get(id);
  const versions: Versions = new Map([['document', store.tableVersion('document')]]);
  const source = placedAt({ ...(copy ?? site), id }, site.publish.firebaseSite);
  const { files } = await buildSite(app, source, { store: noting(store, versions) });
  if (siteHash(await fingerprints(files)) === lastHash) {
    seen.set(id, { day, lastHash, forms, versions });
    return { id, changed: false };
  }
  const done = await release(app, id, 'kept up to date', { source, mayRelease: () => byHand.get(id) === latest });
  return { id, changed: true, ok: done.ok, error: done.ok ? '' : done.error };
}
