import type { App } from '#core/server/app.ts';
import { imageReply, noImage } from '#core/server/image-reply.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import type { Reply } from '#core/server/reply.ts';

const patienceMs = 6000;
const mostBytes = 300_000;
const week = 7 * 24 * 3600;

async function read(app: App, address: URL): Promise<{ type: string; body: Buffer; url: string } | undefined> {
  try {
    const answer = await app.fetch('picture', address, { outside: true, signal: AbortSignal.timeout(patienceMs) });
    if (!answer.ok) return undefined;
    const type = answer.headers.get('content-type')?.split(';')[0]?.trim() ?? '';
    return { type, body: await bodyUpTo(answer, mostBytes + 1), url: answer.url || address.href };
  } catch {
    return undefined;
  }
}

/** The icons that a page names, the one made for large tiles last. */
export function iconsOf(page: string, address: string): URL[] {
  const links = (page.match(/<link\b[^>]*>/gi) ?? []).filter((link) => /\brel\s*=\s*["']?[^"'>]*\bicon\b/i.test(link));
  const found = links
    .map((link) => /\bhref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i.exec(link))
    .map((at) => at?.[1] ?? at?.[2] ?? at?.[3]);
  return found
    .flatMap((href) => (href && URL.parse(href.replaceAll('&amp;', '&'), address)) || [])
    .filter(({ protocol }) => /^https?:$/.test(protocol));
}

/** A web site's own icon: the one its front page names, else the one at the usual place. */
export async function siteIcon(app: App, address: string): Promise<Reply> {
  const site = URL.parse(address);
  if (!site || !/^https?:$/.test(site.protocol)) return noImage;
  const page = await read(app, new URL('/', site));
  const named = page?.type === 'text/html' ? iconsOf(page.body.toString(), page.url) : [];
  for (const icon of [...named.slice(0, 2), new URL('/favicon.ico', site)]) {
    const image = await read(app, icon);
    if (image && /^image\/[\w.+-]+$/.test(image.type) && image.body.length <= mostBytes) return imageReply(image.type, image.body, week);
  }
  return noImage;
}
