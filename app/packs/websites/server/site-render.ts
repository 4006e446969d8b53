import { createHash } from 'node:crypto';
import { setImmediate as turn } from 'node:timers/promises';
import type { Store } from '#core/server/store.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { linkTyped } from '../shared/link.ts';
import { siteScript } from '../shared/site-script.ts';
import { networks, type Network, type Page, type Website } from '../shared/website.ts';
import { postCard, shownPosts } from './blocks/general.ts';
import { BLOCKS } from './blocks/index.ts';
import type { ExtraPage, LoadContext, Render } from './blocks/kind.ts';
import { freeAddress } from './hosting/deploy.ts';
import { accentOf, FONTS, stylesheet } from './look.ts';
import { esc, fileOf, fmtDate, html, isSitePath, Markup, md, money, safeUrl, scriptJson, type Piece } from './text.ts';

export { esc, fmtDate, FONTS, md, money, safeUrl };

export interface BuildContext extends Pick<LoadContext, 'store' | 'isOwnHome'> {
  preview: boolean;
  /** What every address in the pages begins with; empty for the published site. */
  base: string;
  /** Where the forms post, and with which key; the key is empty while forms are off. */
  submitUrl: string;
  formKey: string;
  readImage(ref: string): Promise<Uint8Array | undefined>;
  readDoc(id: string): Promise<Uint8Array | undefined>;
  now?: number;
}
export interface SiteFile {
  body: string | Uint8Array;
  type: string;
}
export interface BuiltPage {
  id: string;
  slug: string;
  title: string;
  description: string;
  /** The path of its file. */
  file: string;
}
export interface Built {
  /** By their path on the site. */
  files: Record<string, SiteFile>;
  pages: BuiltPage[];
  /** Where the photos come from, by the path that each has on the site. */
  photos: ReadonlyMap<string, string>;
  /** The photos whose bytes were not to be had. */
  missing: string[];
}

const types: { readonly [extension: string]: string } = {
  html: 'text/html; charset=utf-8',
  css: 'text/css; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  xml: 'application/xml; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  avif: 'image/avif',
};
export const typeOf = (path: string): string => types[path.slice(path.lastIndexOf('.') + 1).toLowerCase()] ?? 'application/octet-stream';
const digest = (text: string, algorithm = 'sha256'): string => createHash(algorithm).update(text).digest('hex');

export const pageHref = (href: (path: string) => string, { slug }: { slug: string }): string => href(slug ? `/${slug}/` : '/');

/** Where the site lives: its own address, else the free one of its hosting; empty while it has none. */
export const addressOf = ({ domain, publish: { firebaseSite } }: Website): string =>
  safeUrl(domain).replace(/\/+$/, '') || (firebaseSite ? safeUrl(freeAddress(firebaseSite)) : '');

/** The photos that the pages show, by the path that each gets, with its source. */
type Photos = Map<string, string>;

function imageAddress(photos: Photos, site: Website, base: string, source: unknown, isAbsolute: boolean): string {
  const src = String(source ?? '').trim();
  const [, uploaded] = /^img\/([\w.-]{4,80})$/i.exec(src) ?? [];
  const isDocument = /^doc:./.test(src);
  if (!uploaded && !isDocument) return /^https:/i.test(src) ? safeUrl(src) : '';
  const path = `/assets/img/${uploaded ?? `doc-${digest(src, 'sha1').slice(0, 16)}.jpg`}`;
  const domain = safeUrl(site.domain).replace(/\/+$/, '');
  if (isAbsolute && !domain) return '';
  photos.set(path, src);
  return (isAbsolute ? domain : base) + path;
}

/** What stands around the content of every page. */
interface Sheet {
  slug: string;
  title: string;
  description: string;
  image?: string | undefined;
  content: Markup;
  structured: readonly object[];
  /** For the not-found page, which no search engine should list. */
  isHidden?: boolean;
}

class SiteBuild {
  readonly files: Built['files'] = {};
  readonly pages: BuiltPage[] = [];
  readonly photos: Photos = new Map();
  readonly extraPages: ExtraPage[] = [];
  /** Structured data of the page that is being written. */
  private structured: object[] = [];
  private readonly R: Render;
  private readonly styles: string;
  private readonly script: string;
  readonly site: Website;
  readonly context: BuildContext;

  constructor(site: Website, context: BuildContext) {
    this.site = site;
    this.context = context;
    const href = (path: string): string => context.base + path;
    this.styles = this.addAsset('site', 'css', stylesheet(site));
    this.script = this.addAsset('site', 'js', siteScript);
    this.R = {
      site,
      preview: context.preview,
      // A form that leads nowhere would lose what people write.
      formKey: context.submitUrl || context.preview ? context.formKey : '',
      esc,
      md: (text) => md(text, href),
      img: (src, isAbsolute = false) => imageAddress(this.photos, site, context.base, src, isAbsolute),
      link: (value) => this.linkTo(String(value ?? '').trim(), href),
      href,
      pageHref: (page) => pageHref(href, page),
      fmtDate,
      money,
      structured: (data) => this.structured.push(data),
    };
  }

  /** The name changes with the content, for browsers keep these files. */
  private addAsset(name: string, extension: string, body: string): string {
    const path = `/assets/${name}-${digest(body).slice(0, 10)}.${extension}`;
    this.addFile(path, body);
    return path;
  }

  addFile(path: string, body: SiteFile['body']): void {
    this.files[path] = { body, type: typeOf(path) };
  }

  private linkTo(value: string, href: (path: string) => string): string {
    const [, id] = /^page:(.+)/.exec(value) ?? [];
    const page = id && this.site.pages.find((one) => one.id === id);
    if (page) return pageHref(href, page);
    return isSitePath(value) ? href(value) : safeUrl(linkTyped(value));
  }

  async writePage(page: Page, load: Omit<LoadContext, 'page' | 'extraPages'>): Promise<void> {
    const parts: Markup[] = [];
    this.structured = [];
    for (const block of page.blocks) {
      const kind = BLOCKS.get(block.kind);
      const data = await kind?.load?.({ ...load, page, extraPages: this.extraPages }, block);
      const drawn = kind?.render(block, data, this.R);
      if (drawn) parts.push(drawn);
    }
    this.addPage(page.id, { ...page, content: html`${parts}`, structured: this.structured });
  }

  writeExtraPage(page: ExtraPage): void {
    this.structured = page.structured ? [page.structured] : [];
    const content = page.render(this.R);
    this.addPage(page.id, { ...page, content, structured: this.structured });
  }

  async writeNews(): Promise<void> {
    const { site, R } = this;
    const posts = shownPosts(site.posts);
    if (!posts.length) return;
    if (!site.pages.some(({ slug }) => slug === 'news')) {
      const content = html`<section class="band"><div class="wrap"><h1>News</h1><div class="cards">${posts.map((post) => postCard(post, R))}</div></div></section>`;
      this.addPage('news', { slug: 'news', title: 'News', description: `News from ${site.name}`, content, structured: [] });
    }
    for (const { id, slug, title, date, image, summary, body } of posts) {
      const photo = R.img(image);
      const written = R.fmtDate(date, { month: 'long', day: 'numeric', year: 'numeric' });
      const content = html`<article class="band"><div class="wrap"><p class="muted">${written}</p><h1>${title}</h1>${
        summary && html`<p class="lead">${summary}</p>`
      }${photo && html`<img class="wide" src="${photo}" alt="">`}<div class="prose">${R.md(body)}</div><p><a href="${R.href('/news/')}">← All news</a></p></div></article>`;
      this.addPage(id, { slug: `news/${slug}`, title, description: summary, image, content, structured: [] });
      await turn();
    }
  }

  /** Links and bookmarks outlive an address: it leads on to where its page is now, unless another page has taken it. */
  writeFormerAddresses(): void {
    for (const page of this.site.pages)
      for (const file of (page.formerSlugs ?? []).map(fileOf)) {
        const now = pageHref(this.R.href, page);
        const moved = html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="refresh" content="0; url=${now}">
<link rel="canonical" href="${addressOf(this.site)}${now}">
<title>${page.title}</title>
</head>
<body><p>This page has moved. <a href="${now}">Go to ${page.title}</a></p></body>
</html>
`;
        if (!this.files[file]) this.addFile(file, moved.text);
      }
  }

  writeNotFound(): void {
    const content = html`<section class="band"><div class="wrap"><h1>This page is not here</h1><p>It may have moved. <a href="${this.R.href('/')}">Go to the home page</a></p></div></section>`;
    const sheet = { slug: '404', title: 'Not found', description: '', content, structured: [], isHidden: true };
    this.addFile('/404.html', this.document(sheet).text);
  }

  private addPage(id: string, sheet: Sheet): void {
    const { slug, title, description } = sheet;
    const file = fileOf(slug);
    this.addFile(file, this.document(sheet).text);
    this.pages.push({ id, slug, title, description, file });
  }

  private document({ slug, title, description, image, content, structured, isHidden = false }: Sheet): Markup {
    const { site, R, context } = this;
    const { web } = FONTS[site.theme.font] ?? FONTS.modern;
    const full = slug ? `${title} · ${site.name}` : [site.name, site.tagline].filter(Boolean).join(' · ');
    const about = description || site.tagline;
    const [address, shared] = [addressOf(site), R.img(image, true)];
    const meta = (name: string, value: string): Piece => value && html`<meta property="${name}" content="${value}">\n`;
    // The site's script lets it in once it has come; a page and its script would wait for it.
    const font = web && html`<link rel="stylesheet" media="print" href="https://fonts.googleapis.com/css2?family=${web}&display=swap">\n`;
    const data = structured.map((one) => html`<script type="application/ld+json">${scriptJson(one)}</script>\n`);
    const forms = R.formKey && !context.preview && html` data-submit="${context.submitUrl}" data-key="${R.formKey}"`;
    // A page has one heading of the first level, for those who hear it read.
    const heading = !content.text.includes('<h1') && html`<h1 class="sr">${title}</h1>`;
    return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${full}</title>
${about && html`<meta name="description" content="${about}">\n`}${(isHidden || context.preview) && html`<meta name="robots" content="noindex">\n`}<meta name="theme-color" content="${accentOf(site)}">
${meta('og:title', slug ? title : site.name)}${meta('og:description', about)}${meta('og:site_name', site.name)}${meta('og:image', shared)}${
      address && !isHidden && html`<link rel="canonical" href="${address}${slug ? `/${slug}/` : '/'}">\n`
    }${font}<link rel="stylesheet" href="${R.href(this.styles)}">
<script src="${R.href(this.script)}" defer></script>
${data}</head>
<body${forms}>
<a class="skip" href="#content">Skip to the content</a>
${this.header(slug)}
<main id="content">${heading}${content}</main>
${this.footer()}
</body>
</html>
`;
  }

  private header(current: string): Markup {
    const { site, R } = this;
    const listed = site.pages.filter(({ nav }) => nav);
    const links = listed.map(
      (page) => html`<a href="${R.pageHref(page)}"${page.slug === current && html` aria-current="page"`}>${page.title}</a>`,
    );
    // The site's name leads home already.
    const menu =
      listed.some(({ slug }) => slug) &&
      html`<button type="button" class="menu" aria-expanded="false">Menu</button><nav aria-label="Pages">${links}</nav>`;
    return html`<header class="site-head"><div class="wrap"><a class="brand" href="${R.href('/')}">${site.name}</a>${menu}</div></header>`;
  }

  /** Posts that no page of the site leads to would be found by nobody. */
  private newsLink(): Markup | false {
    const { pages, posts } = this.site;
    const isLinked = pages.some(({ slug, blocks }) => slug === 'news' || blocks.some(({ kind }) => kind === 'news'));
    return !isLinked && shownPosts(posts).length > 0 && html`<li><a href="${this.R.href('/news/')}">News</a></li>`;
  }

  private footer(): Markup {
    const { name, social } = this.site;
    const news = this.newsLink();
    const links = Object.entries(networks).flatMap(([network, label]) => {
      const address = safeUrl(social[network as Network]);
      return address ? html`<li><a href="${address}" target="_blank" rel="noopener">${label}</a></li>` : [];
    });
    return html`<footer class="site-foot"><div class="wrap"><b>${name}</b>${(news || links.length > 0) && html`<ul>${news}${links}</ul>`}</div></footer>`;
  }

  writeForRobots(): void {
    const address = addressOf(this.site);
    // A site map holds whole addresses; a site that has none yet gets its map with the first publish.
    const entries = address ? this.pages.map(({ slug }) => html`<url><loc>${address}${slug ? `/${slug}/` : '/'}</loc></url>\n`) : [];
    const map = html`<?xml version="1.0" encoding="UTF-8"?>
<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">
${entries}</urlset>
`;
    if (address) this.addFile('/sitemap.xml', map.text);
    this.addFile('/robots.txt', `User-agent: *\nAllow: /\n${address && `Sitemap: ${address}/sitemap.xml\n`}`);
  }

  /** A photo that can't be read is left out; its page stays as it is, and the site's script hides the gap. */
  async addPhotos(): Promise<string[]> {
    const missing: string[] = [];
    for (const [path, source] of this.photos) {
      const reading = source.startsWith('doc:') ? this.context.readDoc(source.slice(4)) : this.context.readImage(source);
      const bytes = await reading.catch(() => undefined);
      if (bytes) this.addFile(path, bytes);
      else missing.push(source);
    }
    return missing;
  }
}

/** The book as a site may tell of it: without what an AI put up for review. */
function confirmedOnly(store: Store): Store {
  const find = async (...asked: Parameters<Store['find']>): Promise<object[]> =>
    (await store.find(...asked)).filter((record) => !isUnderReview(record));
  return Object.assign(Object.create(store) as Store, { find });
}

/** Writes one site as the files that any static host can serve. */
export async function build(stored: Website, context: BuildContext): Promise<Built> {
  const site = structuredClone(stored);
  const writing = new SiteBuild(site, context);
  const { store, isOwnHome, now = Date.now() } = context;
  const load = { store: confirmedOnly(store), isOwnHome, today: localDay(new Date(now)), cache: new Map<string, unknown>() };
  for (const page of site.pages) {
    await writing.writePage(page, load);
    await turn();
  }
  for (const page of writing.extraPages) {
    writing.writeExtraPage(page);
    await turn();
  }
  await writing.writeNews();
  writing.writeFormerAddresses();
  writing.writeNotFound();
  writing.writeForRobots();
  const missing = await writing.addPhotos();
  return { files: writing.files, pages: writing.pages, photos: writing.photos, missing };
}
