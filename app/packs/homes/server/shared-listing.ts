// What goes along when a home or its listing is shared.
import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { SharedPart } from '#team/sharing/server/door.ts';
import { propertyIdOf } from '../shared/listing.ts';
import { listings } from './door.ts';
import { photosOf } from './zones/photos.ts';

const mostPhotos = 12;
/** Of its owner nothing goes along: they are their agent's own client. */
const ofHome = `name address city state zip county subdivision lat lon latitude longitude propertyType beds baths sqft lotSize yearBuilt
  garage hoaFee annualTax schoolDistrict`.split(/\s+/);

/** A listing says little without its home, which holds the town, the rooms and mostly the photos. */
export async function homeOfListing(type: string, record: AnyRecord, app: App): Promise<SharedPart[]> {
  const isListing = app.use(listings).isOffered(type);
  if (!isListing && type !== 'property') return [];
  const home = isListing && (app.store.get('property', propertyIdOf(record)) as AnyRecord | null);
  const facts = Object.fromEntries(Object.entries(home || {}).filter(([field]) => ofHome.includes(field)));
  const photos = await photosOf(app, tableName(type), record.id, record);
  return [
    ...(home ? [{ type: 'property', record: { ...facts, id: home.id } }] : []),
    // There the latest to arrive stands first.
    ...photos
      .slice(0, mostPhotos)
      .toReversed()
      .map((photo) => ({ type: 'document', record: photo as AnyRecord })),
  ];
}
