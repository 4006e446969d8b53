import type { Hood, Scope } from '#packs/market/shared/neighbourhood.ts';
import type { CountySource } from '#packs/market/shared/county.ts';
import { _nbhKey, hoodId } from '#packs/market/server/areas/hoods.ts';
import type { Entry } from './book.ts';

/** The county of the town in which the homes of the real-estate example stand. */
export const county: CountySource = {
  id: 'County-sample',
  county: 'County-sample',
  name: 'Clatsop County',
  state: 'OR',
  url: 'https://gis.clatsop.example/arcgis/rest/services/Land/Taxlots/FeatureServer/0',
  nameOrder: 'last-first',
  map: { owner: 'OWNER_LINE', address: 'SITUS_ADDR', city: 'SITUS_CITY', zip: 'SITUS_ZIP', deedDate: 'DEED_DATE', salePrice: 'SALE_PRICE' },
  zips: ['97103'],
  cities: ['Gearhart'],
  auto: false,
};

const streets = ['Juniper Lane', 'River Road', 'Alder Street', 'Orchard Way', 'Harbor View'];

/** What sold in each area of the agent's patch, as if the county had been asked this morning. */
export function* makePatch(now: Date): Generator<Entry> {
  const areas: Scope[] = [
    { kind: 'zip', value: '97103', zip: '97103', city: '' },
    { kind: 'town', value: 'Gearhart', zip: '', city: 'Gearhart' },
  ];
  for (const [at, scope] of areas.entries()) {
    const sales = streets.map((street, n) => ({
      address: `${(n + 1) * 12 + at * 200} ${street}`,
      at: new Date(now.getTime() - (n * 11 + at * 4 + 5) * 86_400_000).toISOString().slice(0, 10),
      price: 389_000 + ((n * 37 + at * 61) % 90) * 2000,
    }));
    const hood: Hood = {
      at: now.toISOString(),
      county: 'Clatsop County',
      label: scope.kind === 'zip' ? `zip ${scope.value}` : scope.value,
      scope,
      soldYear: 214 - at * 166,
      soldQuarter: 41 - at * 33,
      medianSold: 436_000 + at * 78_500,
      priced: 197 - at * 155,
      medianPerSqft: 268 + at * 44,
      perSqftN: 188 - at * 148,
      medianPerSqft90: 274 + at * 40,
      sales,
      acs: { none: 'nokey' },
    };
    const key = _nbhKey({ id: county.id }, scope);
    yield { table: 'neighbourhood', record: { id: hoodId(key), key, hood } };
  }
}
