import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { HomesForSale, ListingType } from '#day/start/server/door.ts';
import type { HomeSummary } from '#day/start/shared/records.ts';
import { holdsWords, wordsIn } from '#day/start/shared/holds-words.ts';
import { homeLabel, idOf, isOnMarket, propertyIdOf } from '../shared/listing.ts';
import { thumbAddress } from '../shared/photos.ts';
import { listings } from './door.ts';

/** The homes on offer, as the start page lists them. */
/** A home's street with its town, unless that stands there already. */
export function wholeAddress({ addr, town }: Pick<HomeSummary, 'addr' | 'town'>): string {
  return !town || addr.includes(`, ${town}`) ? addr : `${addr}, ${town}`;
}

export function makeHomesForSale({ store, use }: App): HomesForSale {
  return {
    types() {
      const carried = use(listings)
        ._agentCarriedTypes()
        .filter(({ side }) => side === 'carries');
      return [...Map.groupBy(carried, ({ type }) => type)].map(([type, fields]): ListingType => ({
        type,
        label: fields[0]!.label,
        agents: fields.map(({ key }) => key),
      }));
    },
    summary(listing, type) {
      const home = (store.get('property', propertyIdOf(listing)) ?? {}) as AnyRecord;
      const addr = homeLabel(listing, home);
      if (!addr) return undefined;
      const price = firstText(listing, 'listPrice', 'price');
      const amount = readAmount(price);
      const either = (...fields: string[]): string => firstText(home, ...fields) || firstText(listing, ...fields);
      return {
        addr,
        town: either('city', 'town'),
        zip: either('zip'),
        status: firstText(listing, 'listingStatus', 'status'),
        price: amount === undefined ? price : fullMoney(amount),
        priceRaw: amount ?? price,
        beds: either('beds', 'bedrooms'),
        thumb: thumbAddress(type, listing.id),
      };
    },
    isClosed: (status) => !isOnMarket({ status }),
    async people(role) {
      const roles = await use(listings)._reContactRoles();
      return new Set([...roles].flatMap(([id, has]) => (has.includes(role) ? id : [])));
    },
    async peopleAt(role, place) {
      const found = new Set<string>();
      const note = (person: unknown, ...where: string[]): void => {
        if (holdsWords(where.join(' '), wordsIn(place))) found.add(idOf(person));
      };
      if (role === 'buyer')
        await eachInSteps(await store.findLiteSoon('buyer_need', ['buyerRef', 'areas']), (need) =>
          note(need.buyerRef, firstText(need, 'areas')),
        );
      else
        for (const { type } of use(listings).onOffer())
          await eachInSteps(await store.findLiteSoon(type, ['sellerRef', 'property', 'propertyRef']), (listing) => {
            const home = listing['sellerRef'] ? (store.get('property', propertyIdOf(listing as AnyRecord)) ?? {}) : {};
            note(listing['sellerRef'], homeLabel(listing as AnyRecord, home), firstText(home, 'city', 'town'), firstText(home, 'zip'));
          });
      return found;
    },
    async offered({ id }, type) {
      if (type !== 'property') return undefined;
      for (const one of use(listings).onOffer()) {
        const record = (await store.find(one.type, { propertyRef: `property:${id}` })).find(isOnMarket);
        if (record) return { type: one.type, record: record as AnyRecord };
      }
      return undefined;
    },
    me: async () => (await use(listings)._bzMe()) as AnyRecord | undefined,
  };
}
