// The home that a card is about: its price as sold, and its picture.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { forDays, listings, type FoundListing } from '#packs/homes/server/door.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { idOf, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { isClosed, isOpen } from '#packs/homes/shared/transaction.ts';
import { _bzNum } from '#packs/homes/shared/zone-content.ts';

/** In bytes. */
const MLR_PHOTO_MAX = 6 * 1024 * 1024;
/** Across nine inches, some 260 dots to the inch. */
const longestSide = 2400;

export interface ListedHome {
  lst: FoundListing;
  prop: Property | null;
}
export function _lsHomeFor(app: App, listingId: string): ListedHome | undefined {
  const lst = app.use(listings)._bzFindListing(listingId);
  return lst && { lst, prop: app.store.get('property', propertyIdOf(lst)) };
}

const plain = (text: string): string => text.trim().toLowerCase();

/** What a listing sold for; 0 where nobody knows. What was asked for it never counts. */
export async function _mlrSoldPrice({ store }: App, listing: FoundListing, property: Property | null): Promise<number> {
  const [name, street] = [firstText(listing, 'name'), plain(firstText(property ?? {}, 'address') || firstText(listing, 'property'))];
  const propertyId = property?.id ?? propertyIdOf(listing);
  const named = ['listing', 'listingRef', 'property', 'propertyRef'];
  const fields = [...named, 'transactionStatus', 'status', 'closingDate', 'salePrice', 'amount', 'price'];
  const listed = _cfDayOf(firstText(listing, 'listDate'));
  const dayOf = (sale: Fields): string => _cfDayOf(firstText(sale, 'closingDate'));
  const own = (await store.findLiteSoon('transaction', fields)).filter((sale) => {
    // What fell through was never paid.
    if (!isOpen(sale) && !isClosed(sale)) return false;
    // The seller may have bought the home with the same agent.
    if (dayOf(sale) && dayOf(sale) < listed) return false;
    const [ofListing, ofHome] = [idOf(firstText(sale, 'listingRef')), idOf(firstText(sale, 'propertyRef'))];
    if (ofListing || ofHome) return ofListing ? ofListing === listing.id : ofHome === propertyId;
    return (name && firstText(sale, 'listing') === name) || (street && plain(firstText(sale, 'property')) === street);
  });
  const closedFirst = own.toSorted((a, b) => Number(isClosed(b)) - Number(isClosed(a)) || dayOf(b).localeCompare(dayOf(a)));
  const prices = closedFirst.map((sale) => _bzNum(firstText(sale, 'salePrice', 'amount', 'price')));
  return prices.find((price) => price > 0) ?? (_bzNum(firstText(listing, 'soldPrice')) || _bzNum(firstText(listing, 'closePrice')));
}

/** The first photo that can be read, large enough to print, as a data address; empty when none of the first three can. */
export async function _mlrCoverFile(app: App, { _type, id }: FoundListing): Promise<string> {
  for (const photo of (await app.use(forDays).photos(_type, id)).slice(0, 3))
    try {
      const path = await app.use(documentFiling).pathOf(photo.id);
      if (!path) continue;
      const { default: sharp } = await import('sharp');
      const picture = sharp(path).rotate().resize(longestSide, longestSide, { fit: 'inside', withoutEnlargement: true });
      const jpeg = await picture.flatten({ background: '#fff' }).jpeg({ quality: 82 }).timeout({ seconds: 30 }).toBuffer();
      if (jpeg.length <= MLR_PHOTO_MAX) return `data:image/jpeg;base64,${jpeg.toString('base64')}`;
    } catch (error) {
      app.log(`[postcards] the photo ${photo.id} can't be printed: ${reasonOf(error)}`);
    }
  return '';
}
