import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import type { MapHome } from '#insight/maps/shared/territory.ts';
import { unitHeads } from '../shared/address-key.ts';
import { homeLabel, isOnMarket, propertyIdOf } from '../shared/listing.ts';
import { listings } from './door.ts';

const propertyFields = ['name', 'address', 'city', 'state', 'zip', 'status', 'lat', 'latitude', 'lon', 'lng', 'longitude', ...unitHeads];
const listingFields = ['name', 'property', 'propertyRef', 'city', 'state', 'listPrice', 'price', 'listingStatus', 'status'];

/** Each home once: by the listing under which it is offered, else by itself. */
export function makeHomesOnMap(app: App): () => Promise<readonly MapHome[]> {
  const { store } = app;
  const types = () => app.use(listings).onOffer();
  const version = (): string =>
    [...types().map(({ type }) => `${type}.${store.tableVersion(type)}`), store.tableVersion('property')].join(' ');

  function homeOf(type: string, record: Fields & { id: string }, property: Fields & { id?: string }): MapHome {
    const [lat, lon] = [Number(firstText(property, 'lat', 'latitude')), Number(firstText(property, 'lon', 'lng', 'longitude'))];
    return {
      type,
      id: record.id,
      address: homeLabel(record, property),
      city: firstText(property, 'city') || firstText(record, 'city'),
      state: firstText(property, 'state') || firstText(record, 'state'),
      zip: firstText(property, 'zip'),
      price: firstText(record, 'listPrice', 'price'),
      status: firstText(record, 'listingStatus', 'status'),
      ...(lat && lon && { lat, lon }),
      ...(property.id && { propertyId: property.id }),
    };
  }

  return keptBy(app, 'homes on the map', version, async () => {
    const properties = new Map<string, Fields & { id: string }>();
    await eachInSteps(await store.findLiteSoon('property', propertyFields), (property) => void properties.set(property.id, property));
    const found = new Map<string, MapHome>();
    for (const { type } of types())
      await eachInSteps(await store.findLiteSoon(type, listingFields), (listing) => {
        const property: Fields & { id?: string } = properties.get(propertyIdOf(listing)) ?? {};
        const key = property.id ?? listing.id;
        if (!found.has(key) || isOnMarket(listing)) found.set(key, homeOf(type, listing, property));
      });
    for (const [id, property] of properties) if (!found.has(id)) found.set(id, homeOf('property', property, property));
    return [...found.values()];
  });
}
