import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { nameOf, orgShelf, type Document } from '../../shared/document.ts';
import { addPages, listPages, lookAtPage, PER_DOC, refreshPages } from '../../shared/web-resources.ts';
import type { Looked, Refreshed, Unread, WebMode, WebResource, WebSource } from '../../shared/web-resources.ts';
import { writeText } from '../documents/edit-document.ts';
import { fileBytes } from '../documents/filing.ts';
import { ownFile } from '../documents/moving.ts';
import { extractionQueue } from '../extraction/extraction.ts';
import { compose, fileName, type Head } from './as-document.ts';
import { addressKey, isInScope, scopeOf } from './read-page.ts';
import { normUrl, webReader, type Page } from './web-reader.ts';

const [MAX_LINKS, MAX_PAGES] = [80, 25];

type Resource = Document & { web: WebSource };
const isUnread = (page: Page | Unread): page is Unread => 'error' in page;
const isPage = (page: Page | Unread): page is Page => !isUnread(page);
const noAddress = (): Reply => refuse(400, 'That is not a web address.');

async function resources({ store }: App): Promise<Resource[]> {
  return (await store.find('document', orgShelf)).filter((document): document is Resource => Boolean(document.web?.url));
}
const holds = ({ web }: Resource, url: string, isMulti = web.pages.length > 1): boolean =>
  addressKey(web.url) === addressKey(url) && web.pages.length > 1 === isMulti;

const stampOf = (pages: readonly Page[]): string =>
  createHash('sha256')
    .update(JSON.stringify(pages.map(({ text }) => text)))
    .digest('hex');

async function rewrite(app: App, id: string, text: string, web: WebSource): Promise<void> {
  const file = await ownFile(app, id);
  if (file instanceof Reply) throw new Error('This resource has no file on disk to rewrite.');
  const written = await writeText(app, file, text);
  if (written instanceof Reply || !written.reextracted) throw new Error('The new text could not be read back.');
  await app.store.patch('document', id, { web });
}

/** Files the text of pages as a new resource. */
function fileNew(app: App, head: Head, text: string, web: WebSource): Promise<Document> {
  return fileBytes(app, { ...orgShelf, filename: fileName(head), mimeType: 'text/markdown' }, Buffer.from(text), { web });
}

/** Files pages as one resource; the one that is `known` keeps its id and its name. */
async function keep(
  app: App,
  head: Head,
  pages: readonly Page[],
  mode: WebMode,
  known?: Document,
): Promise<WebResource & { isNew: boolean }> {
  const readAt = new Date(app.now()).toISOString();
  const text = compose(head, pages, readAt);
  const web = { url: head.url, title: head.title, pages: pages.map(({ url }) => ({ url })), mode, stamp: stampOf(pages), readAt };
  if (known) await rewrite(app, known.id, text, web);
  const document = known ?? (await fileNew(app, head, text, web));
  await app.use(extractionQueue).done(document.id);
  return { id: document.id, filename: nameOf(document), url: head.url, pages: pages.length, chars: text.length, isNew: !known };
}

/** One after another, as a polite visitor does. */
async function readAll(app: App, urls: readonly string[]): Promise<(Page | Unread)[]> {
  const pages: (Page | Unread)[] = [];
  for (const url of urls) pages.push(await app.use(webReader).page(url));
  return pages;
}

async function look(app: App, url: string, withLinks = false): Promise<Looked | Reply> {
  const page = await app.use(webReader).page(url);
  if (isUnread(page)) return refuse(400, page.error);
  const shelf = await resources(app);
  const all = withLinks ? page.links : [];
  const offered = all.slice(0, MAX_LINKS).map(async (link) => ({
    ...link,
    blocked: !(await app.use(webReader).allows(link.url)),
    have: shelf.some((one) => holds(one, link.url, false)),
  }));
  const found = { url: page.url, title: page.title, chars: page.text.length, have: shelf.some((one) => holds(one, page.url)) };
  return {
    ok: true,
    page: found,
    ...scopeOf(page.url),
    links: await Promise.all(offered),
    more: all.length - offered.length,
    maxPages: MAX_PAGES - 1,
    perDoc: PER_DOC,
  };
}

async function add(
  app: App,
  url: string,
  links: readonly string[],
  mode: WebMode,
): Promise<NonNullable<(typeof addPages)['answer']> | Reply> {
  const first = await app.use(webReader).page(url);
  if (isUnread(first)) return refuse(400, first.error, { failed: [first] });
  const extras = new Map(
    links
      .map(normUrl)
      .filter((link) => link && isInScope(link, scopeOf(url)))
      .map((link) => [addressKey(link), link]),
  );
  extras.delete(addressKey(url));
  const read = [first, ...(await readAll(app, [...extras.values()].slice(0, MAX_PAGES - 1)))];
  const [pages, failed] = [read.filter(isPage), read.filter(isUnread)];
  const added: (WebResource & { isNew: boolean })[] = [];
  for (const together of mode === 'one' ? [pages] : pages.map((page) => [page])) {
    const [head, isMulti] = [together[0]!, together.length > 1];
    const known = (await resources(app)).find((one) => holds(one, head.url, isMulti));
    await keep(app, head, together, isMulti ? 'one' : 'each', known).then(
      (kept) => added.push(kept),
      (error: unknown) => failed.push({ url: head.url, error: reasonOf(error) }),
    );
  }
  return added.length
    ? { ok: true, added, failed, perDoc: PER_DOC }
    : refuse(400, failed[0]?.error ?? 'Nothing could be filed.', { failed });
}

async function refresh(app: App, resource: Resource): Promise<Refreshed | Reply> {
  const { id, web } = resource;
  const filed = web.pages.map(({ url }) => normUrl(url)).filter(Boolean);
  const urls = filed.length ? filed : [web.url];
  const read = await readAll(app, urls);
  const failed = read.filter(isUnread);
  if (failed[0]) {
    const several = `${failed.length} of ${urls.length} pages could not be read, so the resource was left as it was.`;
    return refuse(400, urls.length > 1 ? several : failed[0].error, { failed });
  }
  // Each keeps the address that it was filed under, wherever that leads now.
  const pages = read.filter(isPage).map((page, at) => ({ ...page, url: urls[at]! }));
  const named = { ok: true as const, id, filename: nameOf(resource) };
  if (stampOf(pages) === web.stamp) {
    const checkedAt = new Date(app.now()).toISOString();
    await app.store.patch('document', id, { web: { ...(app.store.get('document', id)?.web ?? web), checkedAt } });
    return { ...named, changed: false, checkedAt };
  }
  const was = resource.extractedText?.length ?? 0;
  const head = pages.length > 1 ? { url: web.url, title: web.title.slice(0, 140) || pages[0]!.title } : pages[0]!;
  return keep(app, head, pages, web.mode, resource).then(
    ({ chars }) => ({ ...named, changed: true as const, chars, was }),
    (error: unknown) => refuse(400, reasonOf(error)),
  );
}

export const answerWeb: Answered[] = [
  answer(lookAtPage, { url: z.string(), links: z.boolean().optional() }, ({ url, links }, app) =>
    normUrl(url) ? look(app, normUrl(url), links) : noAddress(),
  ),
  answer(
    addPages,
    { url: z.string(), pages: z.array(z.string()).max(1000).optional(), mode: z.enum(['one', 'each']).optional() },
    ({ url, pages = [], mode = 'each' }, app) => (normUrl(url) ? add(app, normUrl(url), pages, mode) : noAddress()),
  ),
  answer(listPages, {}, async (_, app) => ({
    ok: true,
    docs: (await resources(app)).map((one) => {
      const { url, pages, readAt, checkedAt = '' } = one.web;
      return { id: one.id, filename: nameOf(one), url, pages: pages.length, chars: one.textLength ?? 0, readAt, checkedAt };
    }),
  })),
  answer(refreshPages, { id: z.string().optional(), all: z.boolean().optional() }, async ({ id, all }, app) => {
    const shelf = await resources(app);
    if (!all) {
      const resource = shelf.find((one) => one.id === id);
      return resource ? refresh(app, resource) : refuse(400, 'That resource did not come from a web page.');
    }
    const counts = { changed: 0, same: 0, failed: 0 };
    for (const resource of shelf) {
      const outcome = await refresh(app, resource);
      counts[outcome instanceof Reply ? 'failed' : outcome.changed ? 'changed' : 'same'] += 1;
    }
    return { ok: true, ...counts };
  }),
];
