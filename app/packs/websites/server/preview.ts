import type { App } from '#core/server/app.ts';
import type { Hook } from '#core/server/feature.ts';
import { write } from '#core/server/http/write.ts';
import { refuse, Reply, type Asked } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Website } from '../shared/website.ts';
import { photoFrom } from './photos.ts';
import { formTarget } from './site-forms.ts';
import { TABLE } from './site-model.ts';
import { typeOf, type Built, type SiteFile } from './site-render.ts';
import { buildSite, isAsRead, noting, type Versions } from './site-work.ts';

const root = '/api/website/preview/';
const freshMs = 15_000;

interface Preview {
  built: Promise<Built>;
  /** The site as it was edited last, and whether its forms were on. */
  of: string;
  builtAt: number;
  versions: Versions;
}
const previews = new WeakMap<App, Map<string, Preview>>();

/**
 * The site's pages as the builder shows them. The many requests of one look at a page cost one build, and each edit of the
 * site or of the records that it shows makes a new one, so it reads no photo.
 */
function builtFor(app: App, site: Website, path: string): Promise<Built> {
  const kept = previews.get(app) ?? new Map<string, Preview>();
  previews.set(app, kept);
  const known = kept.get(site.id);
  const of = `${site.editedAt} ${formTarget(app.loadConfig()).key}`;
  // What a page brings along belongs to the page as it was built, also while a feed goes on writing.
  const isCurrent = (made: Preview): boolean => path.startsWith('/assets/') || isAsRead(app.store, made.versions);
  if (known?.of === of && app.now() - known.builtAt < freshMs && isCurrent(known)) return known.built;
  const versions: Versions = new Map();
  const built = buildSite(app, site, { preview: true, base: root + site.id, lite: true, store: noting(app.store, versions) });
  const made = { built, of, builtAt: app.now(), versions };
  kept.set(site.id, made);
  built.catch(() => kept.get(site.id) === made && kept.delete(site.id));
  return built;
}

/** A file of the preview; a photo is read when it is looked at. */
async function previewFile(app: App, site: Website, path: string): Promise<SiteFile | undefined> {
  const { files, photos } = await builtFor(app, site, path);
  const source = photos.get(path);
  const body = source && (await photoFrom(app, site.id, source).catch(() => undefined));
  return body ? { body, type: typeOf(path) } : files[path];
}

/** The pages stand at the app's own address, so no script runs there but the site's, and nothing is sent from them. */
const policy = (scripts: string): string =>
  [
    "default-src 'none'",
    `script-src ${scripts}`,
    "style-src 'self' 'unsafe-inline' https://fonts.googleapis.com",
    'font-src https://fonts.gstatic.com',
    "img-src 'self' https: data:",
    'media-src https:',
    'frame-src https:',
    "form-action 'none'",
    "base-uri 'none'",
    "frame-ancestors 'self'",
  ].join('; ');

async function answerPreview(app: App, path: string, host: string): Promise<Reply> {
  const [, id = '', rest = ''] = /^([^/]+)(\/.*)?$/.exec(path) ?? [];
  const site = app.store.get(TABLE, id);
  if (!site) return refuse(404, 'no such site');
  const wanted = !rest || rest.endsWith('/') ? `${rest || '/'}index.html` : rest;
  const found = await previewFile(app, site, wanted);
  const file = found ?? (await previewFile(app, site, '/404.html'));
  if (!file) return refuse(404, 'The site has no such page.');
  const headers = { 'content-type': file.type, 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' };
  const guarded = { ...headers, 'content-security-policy': policy(`http://${host}${root}${id}/assets/`) };
  return new Reply(found ? 200 : 404, guarded, file.body);
}

async function show(app: App, { req, res, url }: Asked): Promise<true> {
  const path = decodeURIComponent(url.pathname.slice(root.length));
  const reply = await answerPreview(app, path, req.headers.host ?? '').catch((error: unknown) => refuse(500, reasonOf(error)));
  await write(res, reply);
  return true;
}

export const preview: Hook = {
  // At once for all others: every request of the app passes here.
  handle: (asked, app) => asked.req.method === 'GET' && asked.url.pathname.startsWith(root) && show(app, asked),
};
