import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { disposition, safeFileName } from '#core/server/file-names.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { writeZip } from '#core/server/zip-writer.ts';
import { newId } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { siteNameFrom } from '../shared/firebase.ts';
import { leadForm } from '../shared/lead-form.ts';
import {
  checkAddress,
  createWebsite,
  deleteWebsite,
  exportWebsite,
  hostingKey,
  oneWebsite,
  publishWebsite,
  saveHostingKey,
  saveWebsite,
  testHosting,
  turnFormsOn,
  websiteCatalog,
  websiteChanges,
  websiteImage,
  websiteList,
} from '../shared/website-routes.ts';
import type { StarterKind, Website } from '../shared/website.ts';
import { catalog, GROUPS } from './blocks/index.ts';
import { addressCheck } from './check-address.ts';
import { testSite } from './hosting/deploy.ts';
import { parseKey } from './hosting/key.ts';
import { dropPhotos, keepPhoto } from './photos.ts';
import { formTarget } from './site-forms.ts';
import { cleanSite, TABLE } from './site-model.ts';
import { buildSite, changesOf, keyOf, publish, statusOf, takenBy } from './site-work.ts';
import { starterKinds, starterSite } from './starters.ts';

const noSite = (): Reply => refuse(404, 'no such site');
const id = z.string();

/** Publishing writes to the record too, so the time of the last edit is a field of its own. */
async function keep({ store, now }: App, site: Website): Promise<Website> {
  return store.put(TABLE, { ...site, editedAt: new Date(now()).toISOString() });
}
/** The builder knows the last edit as `updatedAt`. */
const shown = (site: Website): Website => ({ ...site, updatedAt: site.editedAt ?? site.updatedAt ?? '' });

const typesOf = (app: App): string[] => [...app.use(customTypes).all().keys()];

export const answerWebsites: Answered[] = [
  answer(websiteCatalog, {}, (_, app) => {
    const types = typesOf(app);
    return { ok: true, blocks: catalog(types), groups: GROUPS, starters: starterKinds(types) };
  }),
  answer(websiteList, {}, async (_, { store }) => ({ ok: true, sites: (await store.find(TABLE)).map(shown) })),
  answer(oneWebsite, { id }, ({ id: wanted }, app) => {
    const site = app.store.get(TABLE, wanted);
    return site ? { ok: true, site: shown(site), status: statusOf(app, site) } : noSite();
  }),
  answer(
    createWebsite,
    { kind: z.enum(['club', 'real_estate', 'creator', 'simple']).catch('simple').optional(), name: z.string().optional() },
    async ({ kind = 'simple' as StarterKind, name = '' }, app) => {
      const started = starterSite(kind, name);
      // People can reach its owner from the first day on, forms or not.
      const contact = { ...started.contact, email: statusOf(app, started).contactEmail };
      const site = await keep(app, { ...started, contact });
      return { ok: true, site: shown(site), status: statusOf(app, site) };
    },
  ),
  answer(saveWebsite, { site: z.unknown() }, async ({ site }, app) => {
    const stored = app.store.get(TABLE, String(Object(site).id ?? ''));
    return stored ? { ok: true, site: shown(await keep(app, cleanSite(site, stored))) } : noSite();
  }),
  answer(deleteWebsite, { id }, async ({ id: wanted }, app) => {
    if (!app.store.get(TABLE, wanted)) return noSite();
    await app.store.remove(TABLE, wanted);
    await app.store.remove('website_published', wanted);
    await dropPhotos(app, wanted);
    return { ok: true };
  }),
  answer(
    websiteImage,
    { siteId: id, dataB64: z.string(), mime: z.string() },
    async ({ siteId, dataB64, mime }, app) => {
      if (!app.store.get(TABLE, siteId)) return noSite();
      const kept = await keepPhoto(app, siteId, dataB64, mime);
      return 'src' in kept ? { ok: true, ...kept } : refuse(400, kept.error);
    },
    { maxBytes: 12 * 1024 ** 2 },
  ),
  answer(exportWebsite, { id }, async ({ id: wanted }, app) => {
    const site = app.store.get(TABLE, wanted);
    if (!site) return noSite();
    const { files } = await buildSite(app, site);
    const folder = join(app.dataDir, 'out', 'exports');
    const path = join(folder, `${newId('website-')}.zip`);
    await mkdir(folder, { recursive: true });
    try {
      await writeZip(
        path,
        Object.entries(files).map(([name, { body }]) => ({
          name: name.slice(1),
          data: typeof body === 'string' ? Buffer.from(body) : body,
        })),
      );
      const headers = {
        'content-type': 'application/zip',
        'content-disposition': disposition('attachment', safeFileName(`${site.name}.zip`)),
      };
      return new Reply(200, headers, await readFile(path));
    } finally {
      await rm(path, { force: true });
    }
  }),

  answer(hostingKey, {}, (_, { loadConfig }) => {
    const key = keyOf(loadConfig());
    return key ? { ok: true, hasKey: true, clientEmail: key.client_email, projectId: key.project_id } : { ok: true, hasKey: false };
  }),
  answer(saveHostingKey, { json: z.unknown().optional(), clear: z.boolean().optional() }, async ({ json, clear }, { saveConfig }) => {
    if (clear) {
      await saveConfig({ siteHostingKey: undefined });
      return { ok: true };
    }
    const read = parseKey(json);
    if (!read.ok) return refuse(400, read.error);
    await saveConfig({ siteHostingKey: { ...read.key } });
    return { ok: true, clientEmail: read.key.client_email, projectId: read.key.project_id };
  }),
  answer(testHosting, { siteId: id, firebaseSite: z.string().optional() }, async ({ siteId, firebaseSite }, app) => {
    const key = keyOf(app.loadConfig());
    if (!key) return refuse(400, 'Add your Firebase key first (Website → Publish).');
    const stored = app.store.get(TABLE, siteId);
    const site = siteNameFrom(firebaseSite ?? '') || stored?.publish.firebaseSite || key.project_id;
    const taken = stored ? await takenBy(app, stored, site) : '';
    return taken ? { ok: false, status: 0, reason: 'site_name', error: taken } : testSite({ app, key, site });
  }),
  answer(publishWebsite, { id }, async ({ id: wanted }, app) => {
    const done = await publish(app, wanted);
    return done.ok ? done : refuse(400, done.error);
  }),
  answer(turnFormsOn, {}, async (_, app) => {
    const isReady = (): boolean => Boolean(formTarget(app.loadConfig()).key);
    if (isReady()) return { ok: true };
    const { installId, appToken } = app.loadConfig();
    if (!installId || !appToken) return refuse(400, 'Forms need your email verified in zovira first (Settings).');
    const made = app.answers(leadForm) ? await app.api(leadForm, { rotate: false }) : undefined;
    return isReady() ? { ok: true } : refuse(502, (made && !made.ok && made.error) || 'The forms could not be turned on. Try again later.');
  }),
  answer(websiteChanges, { id }, async ({ id: wanted }, app) => {
    const site = app.store.get(TABLE, wanted);
    return site ? { ok: true, ...(await changesOf(app, site)) } : noSite();
  }),
  answer(checkAddress, { id, url: z.string() }, ({ id: wanted, url }, app) => {
    const site = app.store.get(TABLE, wanted);
    return site ? addressCheck(app, site, url) : noSite();
  }),
];
