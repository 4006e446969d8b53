/** A home's price beside what sold around it: the closings of the listing service, and the sales in the county's records. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { service, type Service } from '#core/server/feature.ts';
import { keptBy, watchFields } from '#core/server/perf/table-watch.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { closingsIn } from '#packs/feeds/server/door.ts';
import { homeKey } from '#packs/homes/shared/address-key.ts';
import { listings } from '#packs/homes/server/door.ts';
import { BN_NUM } from '#packs/homes/shared/criteria.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { isOnMarket, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { fewestPrices, rereadNeighbourhood, smallestPrice, type Hood } from '#packs/market/shared/neighbourhood.ts';
import { askedPrice, type Comparable, type PriceCheck } from '../../shared/home-reads.ts';
import { subjectOf } from './homes.ts';

const dayMs = 86_400_000;
const freshMs = 7 * dayMs;
const fewestSales = 3;
const mostShown = 8;

export const middle = (amounts: readonly number[]): number => {
  const sorted = amounts.toSorted((a, b) => a - b);
  const half = sorted.length >> 1;
  return sorted.length % 2 ? sorted[half]! : Math.round(((sorted[half - 1] ?? 0) + (sorted[half] ?? 0)) / 2);
};
/** How far a price is from what such a home brings, in percent. */
export const offFrom = (price: number, expected: number): number =>
  price && expected ? Math.round((price / expected - 1) * 1000) / 10 : 0;
const perFoot = (price: number, sqft: number): number => (sqft ? Math.round(price / sqft) : 0);

interface KeyedSale {
  /** Of the home's address. */
  key: string;
  sale: Comparable;
}
/** What the homes on file last sold for, by zip; read anew only once a sale has changed. */
export interface RecordedSales {
  byZip(): Promise<ReadonlyMap<string, readonly KeyedSale[]>>;
  noteWrite(write: Write): void;
}
export const recordedSales: Service<RecordedSales> = service('sales of homes on file');

const saleFields = ['address', 'name', 'zip', 'sqft', 'lastSalePrice', 'lastSaleDate', 'saleSource'];
const keyed = (sale: Comparable): KeyedSale => ({ key: homeKey(sale.address), sale });

export function makeRecordedSales(app: App): RecordedSales {
  const { version, noteWrite } = watchFields(app.store, { property: saleFields });
  const byZip = keptBy(app, 'sales of homes on file', version, async () => {
    const sales = new Map<string, KeyedSale[]>();
    await eachInSteps(await app.store.findLiteSoon('property', saleFields), (home) => {
      const [price, sqft, at] = [BN_NUM(home['lastSalePrice']), BN_NUM(home['sqft']), text(home['lastSaleDate']).slice(0, 10)];
      const zip = text(home['zip']).slice(0, 5);
      if (!price || !at || !zip) return;
      const source = home['saleSource'] === 'mls' ? 'mls' : 'county';
      const there = sales.get(zip) ?? [];
      sales.set(zip, there);
      there.push(keyed({ address: firstText(home, 'address', 'name'), at, price, sqft, perSqft: perFoot(price, sqft), source }));
    });
    return sales;
  });
  return { byZip, noteWrite };
}

const isLike = ({ sqft }: Comparable, wanted: number): boolean => !wanted || !sqft || Math.abs(sqft - wanted) <= wanted * 0.35;

async function salesAround(app: App, home: Property, since: string): Promise<Comparable[]> {
  const zip = text(home.zip).slice(0, 5);
  const closed = (await closingsIn(app, zip, since)).map(({ address, closeDate, closePrice, sqft }): Comparable => {
    return { address, at: closeDate, price: closePrice, sqft, perSqft: perFoot(closePrice, sqft), source: 'mls' };
  });
  const own = homeKey(firstText(home, 'address', 'name'));
  const found = new Map<string, Comparable>();
  const recorded = (await app.use(recordedSales).byZip()).get(zip) ?? [];
  for (const { key, sale } of [...closed.map(keyed), ...recorded]) {
    if (sale.price >= smallestPrice && sale.at >= since && key !== own && !found.has(key)) found.set(key, sale);
  }
  return [...found.values()].toSorted((a, b) => b.at.localeCompare(a.at));
}

/** What the county's roll tells of the neighbourhood, where the user watches the county. */
async function hoodOf(app: App, propertyId: string): Promise<Hood | undefined> {
  if (!app.answers(rereadNeighbourhood)) return undefined;
  const answer = await app.api(rereadNeighbourhood, { propertyId }).catch(() => undefined);
  return answer?.ok ? (answer.hood ?? undefined) : undefined;
}

/** A home that is offered for another price than it was compared at is that far off from now on. */
export async function followPrice({ store, use }: App, { action, table, record, previous }: Write): Promise<void> {
  const price = action !== 'delete' && isOnMarket(record) ? askedPrice(record) : 0;
  if (!price || price === askedPrice(previous ?? {}) || !use(listings).isOffered(table)) return;
  const home = store.get('property', propertyIdOf(record));
  const kept = home?.priceCheck;
  if (!kept || kept.price === price) return;
  const priceCheck = { ...kept, price, offBy: offFrom(price, kept.expected) };
  await store.patch('property', home.id, { priceCheck }, { actor: 'system', reason: 'price check' });
}

export type Checked = { check?: PriceCheck; none: string };

export function makePriceCheck(app: App): (type: string, id: string, force: boolean) => Promise<Checked> {
  return async (type, id, force) => {
    const { offer, property } = await subjectOf(app, type, id);
    if (!property) return { none: 'This listing is not attached to a home on file, so there is nothing to compare it with.' };
    const price = (offer && askedPrice(offer.listing)) || BN_NUM(property.lastSalePrice) || BN_NUM(property.purchasePrice);
    const sqft = BN_NUM(property.sqft);
    const kept = property.priceCheck;
    if (kept && !force && kept.price === price && kept.sqft === sqft && app.now() - Date.parse(kept.at) < freshMs)
      return { check: kept, none: '' };

    const yearBefore = (moment: number): string => localDay(new Date(moment - 365 * dayMs));
    const since = yearBefore(app.now());
    const all = await salesAround(app, property, since);
    const alike = all.filter((sale) => isLike(sale, sqft));
    const sales = alike.length >= fewestSales ? alike : all;
    const hood = sales.length < fewestSales ? await hoodOf(app, property.id) : undefined;
    const measured = sales.map(({ perSqft }) => perSqft).filter(Boolean);

    const byHood = hood && (hood.priced >= fewestPrices || hood.perSqftN >= fewestPrices) ? hood : undefined;
    if (sales.length < fewestSales && !byHood) {
      const missing = text(property.zip) ? '' : 'This home has no ZIP code on file. ';
      return { none: `${missing}Too few sales around it are known. Connect your MLS or watch its county, then look again.` };
    }
    const medianPerSqft = measured.length >= fewestSales ? middle(measured) : (byHood?.medianPerSqft ?? 0);
    const median = byHood ? byHood.medianSold : middle(sales.map((sale) => sale.price));
    const expected = Math.round((sqft && medianPerSqft ? sqft * medianPerSqft : median) / 1000) * 1000;
    const check: PriceCheck = {
      at: new Date(app.now()).toISOString(),
      price,
      sqft,
      expected,
      offBy: offFrom(price, expected),
      median,
      medianPerSqft,
      n: byHood ? Math.max(byHood.priced, byHood.perSqftN) : sales.length,
      where: byHood?.label || text(property.zip).slice(0, 5),
      // Where the county is down, its figures are older than today's.
      since: byHood ? yearBefore(Date.parse(byHood.at) || app.now()) : since,
      sales: byHood
        ? byHood.sales.slice(0, mostShown).map((sale) => ({ ...sale, sqft: 0, perSqft: 0, source: 'county' as const }))
        : sales.slice(0, mostShown),
    };
    await app.store.patch('property', property.id, { priceCheck: check }, { actor: 'system', reason: 'price check' });
    return { check, none: '' };
  };
}
