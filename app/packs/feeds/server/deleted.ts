/** Listings that were deleted or merged: the next pull doesn't make them anew. */
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import { listings } from '#packs/homes/server/door.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import type { ListingCard } from '../shared/feeds.ts';
import { _siteMlsKey, _siteUrlKey, alsoKnownAs, onFile } from './twins.ts';

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    /** A number, or a page without one, whose listing was deleted. */
    listing_dropped: BaseRecord;
  }
}
const droppedId = (key: string): string => `Dropped-${key}`;

export async function followDeleted({ store, use }: App, { table, action, record, into }: Write): Promise<void> {
  if (action !== 'delete' || !use(listings).isOffered(table)) return;
  const [type, gone] = [tableName(table), record as Listing];
  const keeper = into ? (store.get(type, into) as Listing | null) : null;
  const { mlsNumber, mlsAlso = [], siteUrl, siteUrlAlso = [], pulled, offeredAs = [] } = gone;
  if (keeper) {
    const known = alsoKnownAs(keeper, [mlsNumber, ...mlsAlso], [siteUrl, ...siteUrlAlso]);
    // What is said of the one that stays holds.
    const offered = [...new Set([...offeredAs, ...(keeper.offeredAs ?? [])])];
    await store.patch(type, keeper.id, { ...known, ...(offeredAs.length && { offeredAs: offered }) } as object, {
      actor: 'system',
      reason: 'merge',
      onlyChanges: true,
    });
  } else if (pulled) {
    const { mls, pages } = onFile(type, record);
    for (const key of mls.length ? mls : pages) await store.put('listing_dropped', { id: droppedId(key) });
  }
}

export const wasDeleted = ({ store }: App, { mls, url }: ListingCard): boolean =>
  store.get('listing_dropped', droppedId(_siteMlsKey(mls) || _siteUrlKey(url))) !== null;
