/** The links to single listings on a page, whichever program made the site. */

export interface ListingLink {
  url: string;
  /** Under which the listing's service is known: its own key, `lp`, or `path` where the link says nothing. */
  mlsKey: string;
  /** Empty where only the listing's page tells it. */
  mls: string;
}

const idxLink = /href="([^"]*\/listing\/([a-z\d]+)\/([a-z\d-]+)\/[^"]*)"/gi;
const anyLink = /href=(?:"([^"'#?]*)"|'([^"'#?]*)')/gi;
const ofListings = /\/(?:properties|property|listings?|homes?|home-details|real-estate|idx|mls)\/([^/]+)$/i;
const noListing = /^(?:search|map|sold|for-sale|for-rent|rentals?|page|all|featured)$/i;
const template = /[{}$]/;

const bare = ({ pathname }: URL): string => pathname.replace(/\/+$/, '');
const whole = (value: string, pageUrl: string): URL | null => URL.parse(value.replaceAll('&amp;', '&'), pageUrl);

export function _siteListingLinks(html: string, pageUrl: string): ListingLink[] {
  const idx = new Map<string, ListingLink>();
  for (const [, href = '', mlsKey = '', mls = ''] of html.matchAll(idxLink)) {
    const url = whole(href, pageUrl);
    if (url && !idx.has(`${mlsKey}/${mls}`)) idx.set(`${mlsKey}/${mls}`, { url: url.href, mlsKey, mls });
  }
  const page = URL.parse(pageUrl);
  if (idx.size || !page) return [...idx.values()];

  const found = new Map<string, ListingLink>();
  for (const [, double, single] of html.matchAll(anyLink)) {
    const href = double ?? single ?? '';
    const url = whole(href, pageUrl);
    if (!url || url.host !== page.host || template.test(href) || !bare(url) || bare(url) === bare(page)) continue;
    const slug = ofListings.exec(bare(url))?.[1] ?? '';
    if (!slug || noListing.test(slug) || found.has(slug) || /[{}$%\s&=]/.test(slug)) continue;
    const [, first, second] = /-v(\d+)-(\d+)$/i.exec(slug) ?? [];
    found.set(slug, { url: url.origin + url.pathname, mlsKey: first ? 'lp' : 'path', mls: first ? `V${first}-${second}` : '' });
  }
  return [...found.values()];
}

const listsHomes = /(?:^|[-_])(?:listings?|properties|homes|for-sale|featured)(?:[-_]|$)/i;
/** Pages of the same site that seem to list homes, for a site's front page that shows none itself. */
export function indexLinks(html: string, pageUrl: string): string[] {
  const page = URL.parse(pageUrl);
  const links = [...html.matchAll(anyLink)].flatMap(([, double, single]) => whole(double ?? single ?? '', pageUrl) ?? []);
  const lists = links.filter((url) => url.host === page?.host && bare(url) !== bare(page) && listsHomes.test(bare(url).split('/').at(-1)!));
  return [...new Set(lists.map((url) => url.origin + url.pathname))].slice(0, 3);
}

/** Whether a site sent on from a listing's page, which it took down, to its front page or to a list of homes. */
export function isSentToList(asked: string, landed: string): boolean {
  const [from, to] = [bare(new URL(asked)), bare(new URL(landed))];
  const last = to.split('/').at(-1)!;
  return from !== to && (!last || (!/\d/.test(last) && (noListing.test(last) || listsHomes.test(last))));
}
