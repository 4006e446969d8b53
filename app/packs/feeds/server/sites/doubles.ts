/** What looks like the same home twice: reported, and merged only at a press. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type TableName } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { plainField } from '#book/records/shared/field-key.ts';
import { merges } from '#book/records/server/door.ts';
import { homeKey, mayBeSameTown, townKey, type Town } from '#packs/homes/shared/address-key.ts';
import { _siteLive, listingStatus, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { _sdMoney } from '#packs/homes/shared/zone-content.ts';
import type { Doubles } from '../../shared/sites.ts';

const mostRows = 6;
const defaultType = tableName('on_market');

interface Groups {
  listings: { propertyRef: string; ids: string[] }[];
  properties: { key: string; ids: string[] }[];
}
interface Home extends Town {
  id: string;
}

/** Homes of one address by their town; one whose town nobody says belongs to the others only where these agree. */
function byTown(homes: readonly Home[]): Home[][] {
  const towns = new Map<string, Home[]>();
  const unsaid: Home[] = [];
  for (const home of homes) {
    const key = home.city ? townKey(home.city) : home.zip.slice(0, 5);
    if (key) towns.set(key, [...(towns.get(key) ?? []), home]);
    else unsaid.push(home);
  }
  const groups = [...towns.values()];
  const [first, second] = groups;
  if (first && second && groups.length === 2 && mayBeSameTown(first[0]!, second[0]!)) return [[...first, ...second, ...unsaid]];
  return groups.length > 1 ? [...groups, unsaid] : [[...(first ?? []), ...unsaid]];
}

const unitField = /^(?:unit|apt|apartment|suite)(?:no|num|number)?$/;
/** Flats of one house are as many homes, also where their numbers stand in a field of their own, however their list called it. */
function byUnit({ store }: Pick<App, 'store'>, ids: readonly string[]): string[][] {
  const unitOf = (home: object): string => {
    const [, unit] = Object.entries(home).find(([field, value]) => unitField.test(plainField(field)) && text(value)) ?? [];
    return homeKey(text(unit));
  };
  return [...Map.groupBy(store.findLeanIds('property', ids), unitOf).values()].map((homes) => homes.map(({ id }) => id));
}

const isDoubled = (group: readonly unknown[]): boolean => group.length > 1;
const idOf = ({ id }: Home): string => id;

async function findGroups({ store }: App, type: TableName): Promise<Groups> {
  const found: Groups = { listings: [], properties: [] };
  try {
    const byKey = new Map<string, Home[]>();
    await eachInSteps(await store.findLiteSoon('property', ['address', 'name', 'city', 'zip']), (row) => {
      const key = homeKey(firstText(row, 'address', 'name'));
      if (key) byKey.set(key, [...(byKey.get(key) ?? []), { id: row.id, city: text(row.city), zip: text(row.zip) }]);
    });
    for (const [key, homes] of byKey)
      for (const group of isDoubled(homes) ? byTown(homes).filter(isDoubled) : [])
        found.properties.push(
          ...byUnit({ store }, group.map(idOf))
            .filter(isDoubled)
            .map((ids) => ({ key, ids })),
        );

    // The listings of a home that is on file twice are doubles, too.
    const refs = found.properties.map(({ ids }) => ids.map((id) => `property:${id}`));
    const oneHome = new Map(refs.flatMap((group) => group.map((ref) => [ref, group[0]!] as const)));
    const offered = new Map<string, string[]>();
    await eachInSteps(await store.findLiteSoon(type, ['propertyRef', 'listingStatus', 'status']), (listing) => {
      const ref = text(listing['propertyRef']);
      const home = oneHome.get(ref) ?? ref;
      if (home && _siteLive(listingStatus(listing))) offered.set(home, [...(offered.get(home) ?? []), listing.id]);
    });
    found.listings = [...offered].flatMap(([propertyRef, ids]) => (ids.length > 1 ? [{ propertyRef, ids }] : []));
  } catch {
    // What was gathered so far is told.
  }
  return found;
}

export async function _siteDupeScan(app: App, type: TableName = defaultType): Promise<Doubles> {
  const { store } = app;
  const groups = await findGroups(app, type);
  return {
    listings: groups.listings.map(({ propertyRef, ids }) => {
      const property = store.get('property', propertyIdOf({ propertyRef }));
      const rows = store.findLeanIds(type, ids.slice(0, mostRows)).map((listing) => ({
        id: listing.id,
        name: firstText(listing, 'name'),
        price: _sdMoney(listing['listPrice']),
        mls: firstText(listing, 'mlsNumber'),
        url: firstText(listing, 'siteUrl'),
      }));
      return { property: firstText(property ?? {}, 'address', 'name') || propertyRef, propertyId: property?.id ?? '', rows };
    }),
    properties: groups.properties.map(({ key, ids }) => ({
      key,
      rows: store
        .findLeanIds('property', ids.slice(0, mostRows))
        .map((property) => ({ id: property.id, address: firstText(property, 'address', 'name'), city: text(property.city) })),
    })),
  };
}

/** Merges each group onto its oldest record, and gives how many groups that worked for. */
export async function mergeDoubled(app: App, type: TableName = defaultType): Promise<{ listings: number; properties: number }> {
  const { store } = app;
  const groups = await findGroups(app, type);
  const merge = async (table: TableName | 'property', ids: readonly string[]): Promise<boolean> => {
    const [oldest, ...others] = store.findLeanIds(table, ids).toSorted((a, b) => text(a.createdAt).localeCompare(text(b.createdAt)));
    if (!oldest || !others.length) return false;
    const mergeIds = others.map(({ id }) => id);
    const { errors } = await app.use(merges).merge({ type: table, keepId: oldest.id, mergeIds, reason: 'address' });
    return !errors.length;
  };
  const done = { listings: 0, properties: 0 };
  for (const { ids } of groups.properties) done.properties += Number(await merge('property', ids));
  for (const { ids } of groups.listings) done.listings += Number(await merge(type, ids));
  return done;
}
