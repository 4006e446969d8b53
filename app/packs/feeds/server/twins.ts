/** Which listing on file a pulled one is. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { TableName } from '#core/shared/records.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { listings } from '#packs/homes/server/door.ts';
import { BN_NUM } from '#packs/homes/shared/criteria.ts';
import { _siteLive, isOnMarket, listingStatus, propertyIdOf } from '#packs/homes/shared/listing.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import type { ListingCard } from '../shared/feeds.ts';

/** One MLS number, however it is written. */
export const _siteMlsKey = (mls: unknown): string =>
  text(mls)
    .replace(/^mls\s*(?:#|no\.?|id)?\s*:?\s*/i, '')
    .replaceAll(/[^\p{L}\p{N}]/gu, '')
    .toLowerCase();
/** One page, however its address is written. */
export function _siteUrlKey(address: unknown): string {
  const url = URL.parse(text(address));
  return url ? (url.host.replace(/^www\./, '') + url.pathname.replace(/\/+$/, '') + url.search).toLowerCase() : '';
}

/** Further numbers and pages of a listing, which are kept beside its first. */
export function alsoKnownAs(listing: Listing, numbers: readonly unknown[], pages: readonly unknown[]): Partial<Listing> {
  const { mlsNumber, mlsAlso = [], siteUrl, siteUrlAlso = [] } = listing;
  const further = (key: (value: unknown) => string, known: readonly unknown[], said: readonly unknown[]): string[] => {
    const has = new Set(['', ...known.map(key)]);
    return said.map(text).filter((one) => !has.has(key(one)) && has.add(key(one)));
  };
  const [mls, urls] = [further(_siteMlsKey, [mlsNumber, ...mlsAlso], numbers), further(_siteUrlKey, [siteUrl, ...siteUrlAlso], pages)];
  const first = { ...(!mlsNumber && mls.length && { mlsNumber: mls.shift() }), ...(!siteUrl && urls.length && { siteUrl: urls.shift() }) };
  return { ...first, ...(mls.length && { mlsAlso: [...mlsAlso, ...mls] }), ...(urls.length && { siteUrlAlso: [...siteUrlAlso, ...urls] }) };
}

/** What a listing on file is known by. */
export interface OnFile {
  id: string;
  type: TableName;
  mls: string[];
  pages: string[];
  propertyId: string;
  price: number;
  live: boolean;
  /** The user has entered it before any service offers it. */
  coming: boolean;
}

const fields = ['mlsNumber', 'mlsAlso', 'siteUrl', 'siteUrlAlso', 'propertyRef', 'listPrice', 'listingStatus', 'status'];

/** Lists come as their text out of a projection. */
function listOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  const said = text(value);
  return said.startsWith('[') ? (JSON.parse(said) as unknown[]) : [];
}

export function onFile(type: TableName, listing: Fields & { id: string }): OnFile {
  const keys = (key: (value: unknown) => string, one: string, also: string): string[] =>
    [listing[one], ...listOf(listing[also])].map(key).filter(Boolean);
  const [mls, pages] = [keys(_siteMlsKey, 'mlsNumber', 'mlsAlso'), keys(_siteUrlKey, 'siteUrl', 'siteUrlAlso')];
  return {
    id: listing.id,
    type,
    mls,
    pages,
    propertyId: propertyIdOf(listing),
    price: BN_NUM(listing['listPrice']),
    live: _siteLive(listingStatus(listing)),
    coming: !mls.length && !pages.length && /coming soon|draft/i.test(listingStatus(listing)),
  };
}

export async function readOnFile(app: App): Promise<OnFile[]> {
  const found: OnFile[] = [];
  for (const { type } of app.use(listings).onOffer())
    await eachInSteps(await app.store.findLiteSoon(type, fields), (row) => void found.push(onFile(type, row)));
  return found;
}

/**
 * By its MLS number, else by its page, else as the same live home at the same price, which is then known under a second
 * number, or as the one that the user has prepared. One page that shows another home by now is no twin.
 */
export function _siteListingTwin(
  card: Pick<ListingCard, 'mls' | 'url' | 'price' | 'status'>,
  propertyId: string | undefined,
  known: readonly OnFile[],
): OnFile | undefined {
  const [mls, page] = [_siteMlsKey(card.mls), _siteUrlKey(card.url)];
  const byNumber = mls && known.find((one) => one.mls.includes(mls));
  if (byNumber) return byNumber;
  const isSameHome = (one: OnFile): boolean => !one.propertyId || !propertyId || one.propertyId === propertyId;
  const byPage = page && known.find((one) => one.pages.includes(page) && isSameHome(one));
  if (byPage) return byPage;
  if (!propertyId || !isOnMarket({ listingStatus: card.status })) return undefined;
  const ofHome = known.filter((one) => one.propertyId === propertyId);
  const isPriced = card.price > 0 && _siteLive(card.status);
  return (isPriced ? ofHome.find((one) => one.live && one.price === card.price) : undefined) ?? ofHome.find(({ coming }) => coming);
}
