import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import type { TableName } from '#core/shared/records.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { unitHeads } from '../../shared/address-key.ts';
import { areaCloseness } from '../../shared/area-pick.ts';
import { BN_NUM } from '../../shared/criteria.ts';
import { homeLabel, isOnMarket, propertyIdOf } from '../../shared/listing.ts';
import { listings, type Home, type Market } from '../door.ts';

/** What a search reads of a listing and of its home. */
const listingFields = [
  'name',
  'property',
  'propertyRef',
  'listingStatus',
  'status',
  'listPrice',
  'price',
  'mlsNumber',
  'sellerRef',
  'description',
  'propertyType',
  'beds',
  'baths',
  'sqft',
  'city',
  'address',
] as const;
const propertyFields = [
  ...unitHeads,
  'name',
  'address',
  'city',
  'state',
  'zip',
  'county',
  'subdivision',
  'schoolDistrict',
  'beds',
  'baths',
  'sqft',
  'propertyType',
  'garage',
  'lotSize',
  'yearBuilt',
  'hoaFee',
  'features',
  'description',
  'neighborhood',
  'ownerRef',
] as const;

const same = (a: Fields | null, b: Fields | null): boolean =>
  a === b ||
  (a !== null && b !== null && Object.keys(a).length === Object.keys(b).length && Object.keys(a).every((key) => a[key] === b[key]));

/** Gives a home the names of the agent's areas that it lies in, by which buyers ask for it. */
function namingAreas({ store }: App): (property: Fields & { id: string }) => Fields {
  const areas = store.getAll('area').filter(({ name }) => text(name));
  const linked = new Map<string, string[]>();
  for (const { id, name = '' } of areas) for (const home of store.getLinked(id)) linked.set(home, [...(linked.get(home) ?? []), name]);
  const ofPlace = new Map<string, string[]>();
  const around = ({ zip, city, state, county }: Fields): string[] => {
    const key = [zip, city, state, county].map(text).join('|');
    const known = ofPlace.get(key);
    if (known) return known;
    const closeness = areaCloseness({ zip, city, state, county });
    // A home tells its town by itself.
    const named = areas.flatMap((area) => (closeness(area) > 0 && area.name !== city ? (area.name ?? '') : []));
    ofPlace.set(key, named);
    return named;
  };
  return (property) => {
    const names = areas.length ? [...(linked.get(property.id) ?? []), ...around(property)] : [];
    return names.length ? { ...property, areas: names.join(', ') } : property;
  };
}

export function makeMarket(app: App): () => Promise<Market> {
  const { store } = app;
  let last: Market = { homes: [], byId: new Map(), reading: 0, slots: 0 };
  const types = (): { type: TableName; key: string }[] => app.use(listings).onOffer();
  const version = (): string =>
    [
      ...types().map(({ type, key }) => `${type}.${key}.${store.tableVersion(type)}`),
      store.tableVersion('property'),
      store.tableVersion('area'),
    ].join(' ');

  async function read(): Promise<Market> {
    const reading = last.reading + 1;
    const properties = new Map<string, Fields>();
    const withAreas = namingAreas(app);
    await eachInSteps(
      await store.findLiteSoon('property', propertyFields),
      (property) => void properties.set(property.id, withAreas(property)),
    );
    const byId = new Map<string, Home>();
    let { slots } = last;
    for (const { type, key } of types()) {
      const agent = `${key}Ref`;
      await eachInSteps(await store.findLiteSoon(type, [...listingFields, agent, '_pendingConfirm']), (row) => {
        const listing: Fields & { id: string } = row;
        if (!isOnMarket(listing) || byId.has(listing.id)) return;
        const property = properties.get(propertyIdOf(listing)) ?? null;
        const known = last.byId.get(listing.id);
        if (known && known.type === type && same(known.listing, listing) && same(known.property, property)) {
          byId.set(known.id, known);
          return;
        }
        byId.set(listing.id, {
          id: listing.id,
          type,
          listing,
          property,
          address: homeLabel(listing, property),
          town: [firstText(property ?? {}, 'city'), firstText(property ?? {}, 'state')].filter(Boolean).join(', '),
          price: BN_NUM(firstText(listing, 'listPrice', 'price')),
          agentRef: firstText(listing, agent),
          since: reading,
          slot: known?.slot ?? slots++,
        });
      });
    }
    last = { homes: [...byId.values()], byId, reading, slots };
    return last;
  }
  return keptBy(app, 'homes on the market', version, read);
}
