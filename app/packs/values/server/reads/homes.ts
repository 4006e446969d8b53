import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { isTableName, type TableName } from '#core/shared/records.ts';
import { listings } from '#packs/homes/server/door.ts';
import type { Listing, Property } from '#packs/homes/shared/home-records.ts';
import { isOnMarket, propertyIdOf } from '#packs/homes/shared/listing.ts';

/** What a card is about: a home, and the offer of it that stands. */
export interface Subject {
  property?: Property;
  offer?: { type: TableName; listing: Listing };
}

export async function subjectOf({ store, use }: App, type: string, id: string): Promise<Subject> {
  const record = isTableName(type) ? store.get(type, id) : null;
  if (!isTableName(type) || !record) throw new Refusal('This record is not on file any more.');
  if (type !== 'property') {
    const property = store.get('property', propertyIdOf(record));
    return { offer: { type, listing: record as Listing }, ...(property && { property }) };
  }
  for (const offered of use(listings).onOffer()) {
    const found = await store.findAny(offered.type, { propertyRef: [`property:${id}`] });
    const listing = found.find(isOnMarket);
    if (listing) return { property: record as Property, offer: { type: offered.type, listing: listing as Listing } };
  }
  return { property: record as Property };
}
