import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import { lineOf, partsOf } from '../shared/address-key.ts';
import { propertyIdOf } from '../shared/listing.ts';
import { openAddressBook } from './address-book.ts';
import { listings } from './door.ts';

/** A sheet of listings or closings says where they are and no more: each is joined to the home at its address, where that is on file. */
export async function joinImported(type: Table, ids: readonly string[], app: App): Promise<void> {
  const { store, use } = app;
  const isClosing = type === 'transaction';
  if (!isClosing && !use(listings).isOffered(type)) return;
  const alone = store.findLeanIds(type, [...new Set(ids)]).filter((listing) => !propertyIdOf(listing));
  const book = alone.length ? await openAddressBook(app) : undefined;
  for (const listing of alone) {
    const said = firstText(listing, 'address', 'property', 'name');
    const { street, city, zip } = partsOf(said);
    const refId = book?.find(lineOf(street, listing), { city: firstText(listing, 'city') || city, zip: firstText(listing, 'zip') || zip });
    if (refId) await app.api(setRef, { entityType: type, entityId: listing.id, key: 'property', refType: 'property', refId });
    // The home may come with the next sheet, and is known by its address then.
    else if (isClosing && !firstText(listing, 'property')) await store.patch(type, listing.id, { property: said });
    const due = pause();
    if (due) await due;
  }
}

/** A listing that the user types in names its home by the address, and is joined to it; a home that is new comes on file with it. */
export async function joinTyped(type: Table, listing: AnyRecord, app: App): Promise<void> {
  if (!app.use(listings).isOffered(type) || propertyIdOf(listing)) return;
  const { street, ...town } = partsOf(firstText(listing, 'property', 'name').replace(/\s+—\s+Listing$/, ''));
  if (!/^\d+\S*\s+\p{L}/u.test(street)) return;
  const book = await openAddressBook(app);
  const { property } = await book.home({ address: lineOf(street, listing), ...town }, 'A listing of it was typed in');
  await app.api(setRef, { entityType: type, entityId: listing.id, key: 'property', refType: 'property', refId: property.id });
}
