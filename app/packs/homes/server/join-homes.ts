import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { AnyRecord, BaseRecord, Table } from '#core/shared/records.ts';
import type { Row } from '#book/imports/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import { lineOf, partsOf } from '../shared/address-key.ts';
import { passedOn } from '../shared/headings.ts';
import type { Property } from '../shared/home-records.ts';
import { propertyIdOf, statusInWords } from '../shared/listing.ts';
import { openAddressBook, type AddressBook } from './address-book.ts';
import { listings } from './door.ts';

/** A sheet of listings or closings says where they are: each is joined to the home at its address. A listing brings a home that is new. */
export async function joinImported(type: Table, ids: readonly string[], app: App): Promise<void> {
  const isClosing = type === 'transaction';
  if (!isClosing && !app.use(listings).isOffered(type)) return;
  const rows = app.store.findLeanIds(type, [...new Set(ids)]).filter((row) => !isClosing || !propertyIdOf(row));
  const book = rows.length ? await openAddressBook(app) : undefined;
  for (const row of rows) {
    if (isClosing) await joinClosing(row, book!, app);
    else await joinListing(type, row, book!, app);
    const due = pause();
    if (due) await due;
  }
}

async function joinClosing(closing: BaseRecord, book: AddressBook, app: App): Promise<void> {
  const said = firstText(closing, 'address', 'property', 'name');
  const { street, city, zip } = partsOf(said);
  const refId = book.find(lineOf(street, closing), { city: firstText(closing, 'city') || city, zip: firstText(closing, 'zip') || zip });
  if (refId) await pointAtHome('transaction', closing.id, refId, app);
  // The home may come with the next sheet, and is known by its address then.
  else if (!firstText(closing, 'property')) await app.store.patch('transaction', closing.id, { property: said });
}

/** What a sheet said of a listing's home goes to the home, whose own record holds it. */
async function joinListing(type: Table, listing: BaseRecord, book: AddressBook, app: App): Promise<void> {
  const told = toldOfHome(type, listing, app);
  const home = app.store.get('property', propertyIdOf(listing)) ?? (await homeAt(listing, told, book));
  if (!home) return;
  if (propertyIdOf(listing)) await book.fill(home, told, broughtBySheet);
  else await pointAtHome(type, listing.id, home.id, app);
  const status = statusInWords(firstText(listing, 'listingStatus'));
  const changes: Fields = {
    ...Object.fromEntries(Object.keys(told).map((field) => [field, undefined])),
    ...(status !== firstText(listing, 'listingStatus') && { listingStatus: status }),
  };
  if (Object.keys(changes).length)
    await app.store.patch(type, listing.id, changes, { actor: 'system', reason: 'A list of listings was read' });
}

/** A list that comes again changes no listing by what its home holds already, nor by the short form of its status. */
export function ownOfListing(type: Table, listing: AnyRecord, row: Row, app: App): Row {
  if (!app.use(listings).isOffered(type)) return row;
  const home = app.store.get('property', propertyIdOf(listing));
  const { listingStatus } = row;
  const isHeld = (field: string): boolean => Boolean(home) && (row[field] === '0' || Boolean(firstText(home!, field)));
  const held = new Set(Object.keys(toldOfHome(type, row, app)).filter(isHeld));
  const own = Object.fromEntries(Object.entries(row).filter(([field]) => !held.has(field)));
  return { ...own, ...(listingStatus && { listingStatus: statusInWords(listingStatus) }) };
}

async function homeAt(listing: BaseRecord, told: Partial<Property>, book: AddressBook): Promise<Property | undefined> {
  const { street, ...town } = partsOf(firstText(listing, 'address', 'property', 'name').replace(/\s+—\s+Listing$/, ''));
  if (!isStreet(street)) return undefined;
  return (await book.home({ address: lineOf(street, listing), ...town, ...told }, broughtBySheet)).property;
}

/** The facts of its home that a listing was given, but for those that its type holds itself. */
function toldOfHome(type: Table, listing: object, { use }: App): Partial<Property> {
  const own = new Set(use(customTypes).all().get(type)?.fields);
  const told = (passedOn[type] ?? []).filter((field) => !own.has(field) && firstText(listing, field));
  return Object.fromEntries(told.map((field) => [field, (listing as Fields)[field]]));
}

const broughtBySheet = 'A list of listings named it';
const isStreet = (street: string): boolean => /^\d+\S*\s+\p{L}/u.test(street);
const pointAtHome = (entityType: Table, entityId: string, refId: string, app: App): Promise<unknown> =>
  app.api(setRef, { entityType, entityId, key: 'property', refType: 'property', refId });

/** A listing that the user types in names its home by the address, and is joined to it; a home that is new comes on file with it. */
export async function joinTyped(type: Table, listing: AnyRecord, app: App): Promise<void> {
  if (!app.use(listings).isOffered(type) || propertyIdOf(listing)) return;
  const { street, ...town } = partsOf(firstText(listing, 'property', 'name').replace(/\s+—\s+Listing$/, ''));
  if (!isStreet(street)) return;
  const book = await openAddressBook(app);
  const { property } = await book.home({ address: lineOf(street, listing), ...town }, 'A listing of it was typed in');
  await pointAtHome(type, listing.id, property.id, app);
}
