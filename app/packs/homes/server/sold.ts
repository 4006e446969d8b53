import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { homeReads } from '#packs/values/server/door.ts';
import { BN_NUM } from '../shared/criteria.ts';
import type { Listing, Property } from '../shared/home-records.ts';
import { BP_ACTIVE_RE, isOnMarket, isSoldStatus, propertyIdOf } from '../shared/listing.ts';
import { buyerPages, listings, sales, type Sale, type Sales } from './door.ts';

/** Whose word on a sale holds against whose: the user's own before any service's. */
export const _SALE_RANK: { readonly [source: string]: number } = { site: 1, county: 2, mls: 3, agent: 4 };
const rankOf = (source: string): number => (Object.hasOwn(_SALE_RANK, source) ? _SALE_RANK[source]! : 0);
/** What nobody is known to have said yields to any source. */
const storedRank = (source: unknown): number => rankOf(text(source)) || -1;

const dealReadAfterMs = 4000;
const dayOf = (value: unknown): string => /^\d{4}-\d{2}-\d{2}/.exec(text(value))?.[0] ?? '';

const isSold = (listing: object | undefined): boolean => isSoldStatus(firstText(listing ?? {}, 'listingStatus'));

/** A home that was sold once may be for sale again. */
async function backOnMarket({ store }: App, listing: Listing): Promise<void> {
  const property = store.get('property', propertyIdOf(listing));
  if (property && BP_ACTIVE_RE.test(text(property.status)))
    await store.patch('property', property.id, { status: 'On market' }, { actor: 'system', reason: 'listed' });
}

/** What a listing says of its home's sale is noted on the home too; one that the user enters as theirs, so that no service writes over it. */
export async function noteOnHome(app: App, { action, table, record, previous, actor }: Write): Promise<void> {
  const offered = app
    .use(listings)
    .onOffer()
    .find(({ type }) => type === table);
  if (!offered || action === 'delete') return;
  const [listing, before] = [record as Listing, previous as Listing | undefined];
  // A form names the home once the listing is written.
  const isListed = !before || !isOnMarket(before) || listing.propertyRef !== before.propertyRef;
  if (isOnMarket(listing) && isListed) return backOnMarket(app, listing);
  if (actor !== 'user' || !isSold(listing)) return;
  const isNew = (key: 'soldPrice' | 'closeDate'): boolean => !isSold(before) || text(before?.[key]) !== text(listing[key]);
  if (!isNew('soldPrice') && !isNew('closeDate')) return;
  if (text(listing.soldPrice) || text(listing.closeDate))
    await app.store.patch(offered.type, listing.id, { saleSource: 'agent' } as object, { actor: 'system', onlyChanges: true });
  const sale = { ...(isNew('soldPrice') && { price: listing.soldPrice }), closeDate: listing.closeDate };
  const property = app.store.get('property', propertyIdOf(listing));
  if (before) await app.use(sales)._listingSold(offered.type, listing, sale);
  // An import brings many at once, and none of them is news.
  else if (property) await app.use(sales).propertySold(property, sale);
}

export function makeSales(app: App): Sales {
  const { store } = app;
  const changes = (record: object, fields: object): boolean =>
    Object.entries(fields).some(([key, value]) => text((record as Fields)[key]) !== text(value));

  async function propertySold(property: Property, { source = 'agent', price, closeDate }: Sale): Promise<boolean> {
    const [amount, day, outranks] = [BN_NUM(price), dayOf(closeDate), rankOf(source) >= storedRank(property.saleSource)];
    const fields: Partial<Property> = {
      status: 'Off market',
      ...(amount && (outranks || !text(property.lastSalePrice)) ? { lastSalePrice: String(amount) } : {}),
      ...(day && (outranks || !text(property.lastSaleDate)) ? { lastSaleDate: day } : {}),
      ...((amount || day) && outranks ? { saleSource: source } : {}),
    };
    if (!changes(property, fields)) return false;
    await store.patch('property', property.id, fields, { actor: 'system', reason: `sale:${source}` });
    return true;
  }

  return {
    propertySold,
    async _listingSold(type, listing, sale) {
      const { source = 'agent' } = sale;
      const [amount, day, outranks] = [BN_NUM(sale.price), dayOf(sale.closeDate), rankOf(source) >= storedRank(listing.saleSource)];
      const mayTell = outranks || !text(listing.soldPrice);
      const told: Partial<Listing> = {
        ...(/sold|closed/i.test(text(listing.listingStatus)) ? {} : { listingStatus: 'Sold' }),
        ...(mayTell && amount ? { soldPrice: String(amount) } : {}),
        ...(mayTell && day && (outranks || !text(listing.closeDate)) ? { closeDate: day } : {}),
      };
      const changed = changes(listing, told);
      const fields = { ...told, ...(mayTell && (amount || day) ? { saleSource: source } : {}) };
      if (changed) await store.patch(type, listing.id, fields as object, { actor: 'system', reason: `sale:${source}` });
      const property = store.get('property', propertyIdOf(listing));
      if (!property) return { listing: changed, property: false };
      const homeChanged = await propertySold(property, sale);

      app.use(buyerPages)._bzSoon(`sold: ${firstText(listing, 'name', 'id')}`);
      if (amount)
        app.after('the deal read of a sale', dealReadAfterMs, () =>
          app
            .use(homeReads)
            ._dealEval(type, listing.id, 'sold', true)
            .catch((error: unknown) => app.log(`[deal-read] sold ${listing.id}: ${reasonOf(error)}`)),
        );
      return { listing: changed, property: homeChanged };
    },
  };
}
