// A link without a picture of its own gets the one that its page offers for previews.
import type { App } from '#core/server/app.ts';
import { pageUpTo } from '#core/server/outbound/body-up-to.ts';
import { embedUrl, fileVideoUrl } from '#zones/reader-page/shared/links.ts';
import type { Block, BlockRow } from '../../shared/blocks.ts';
import { _isHomepage } from '../../shared/links.ts';

const mostPages = 12;
const patienceMs = 4000;
const headBytes = 128 * 1024;

/** The links that the page shows as cards, and not as a player. */
export function _collect(list: readonly Block[]): BlockRow[] {
  return list
    .filter(({ kind, raw }) => kind === 'links' || raw?.kind === 'links')
    .flatMap(({ items, raw, rows }) => (items ?? raw?.items ?? rows ?? []) as BlockRow[])
    .filter((item) => item?.url && !item.image && !embedUrl(item.url) && !fileVideoUrl(item.url));
}

/** What a page offers for previews of it, by the head of its document. */
export async function previewIn(head: string, url: string): Promise<{ image?: string | undefined; blurb?: string | undefined }> {
  const { Parser } = await import('htmlparser2');
  const said = new Map<string | undefined, string>();
  new Parser({
    onopentag(tag, { property, name, content }) {
      // Of several pictures the first is the page's own.
      if (tag === 'meta' && content && !said.has(property ?? name)) said.set(property ?? name, content);
    },
  }).end(head);
  const image = said.get('og:image') && URL.parse(said.get('og:image')!, url);
  // What a front door says of itself is a slogan.
  const blurb = _isHomepage(url) ? undefined : (said.get('og:description') ?? said.get('description'))?.slice(0, 240);
  return { image: image && image.protocol === 'https:' ? image.href : undefined, blurb };
}

async function previewOf(app: App, url: string): ReturnType<typeof previewIn> {
  const page = await app.fetch('Reads the preview picture of a link on your zone', url, {
    outside: true,
    signal: AbortSignal.timeout(patienceMs),
  });
  const head = await pageUpTo(page, headBytes);
  return page.ok ? previewIn(head, url) : {};
}

/** Changes the items in place; a page that can't be read leaves its card as it is. */
export async function fillLinkCards(app: App, list: readonly Block[]): Promise<void> {
  const pages = [...Map.groupBy(_collect(list), ({ url = '' }) => url)].slice(0, mostPages);
  await Promise.allSettled(
    pages.map(async ([url, items]) => {
      const { image, blurb } = await previewOf(app, url);
      for (const item of items) Object.assign(item, image && { image }, blurb && !item.blurb && { blurb });
    }),
  );
}
