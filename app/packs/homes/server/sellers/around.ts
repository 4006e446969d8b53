// What one read of the book gives for the pages of all sellers.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { service, type Service } from '#core/server/feature.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type {} from '#packs/showings/shared/showing-day.ts';
import { homeLabel, propertyIdOf } from '../../shared/listing.ts';
import type { NearbyHome } from '../../shared/seller-content.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import { listings } from '../door.ts';

export interface SoldHome extends NearbyHome {
  id: string;
  town: string;
  /** The day of the sale. */
  at: string;
}
export interface Around {
  /** The latest sale first. */
  sold(): Promise<readonly SoldHome[]>;
  /** When each listing was shown or is to be; `at` is `HH:MM`, or empty. */
  days(): Promise<ReadonlyMap<string, readonly { id: string; date: string; at: string }[]>>;
}
export const around: Service<Around> = service('what sellers read beside their home');

const days = 'showing_day';

export function makeAround(app: App): Around {
  const { store } = app;
  const offered = () => app.use(listings).onOffer();
  const saleVersion = (): string =>
    [...offered().map(({ type }) => `${type}.${store.tableVersion(type)}`), store.tableVersion('property')].join(' ');
  return {
    sold: keptBy(app, 'homes that sold', saleVersion, async () => {
      const sold: SoldHome[] = [];
      const fields = ['name', 'property', 'propertyRef', 'listingStatus', 'status', 'soldPrice', 'closeDate', 'soldDate', 'city'];
      for (const { type } of offered())
        await eachInSteps(await store.findLiteSoon(type, fields), (listing) => {
          if (!/sold|closed/i.test(firstText(listing, 'listingStatus', 'status'))) return;
          const property = store.get('property', propertyIdOf(listing));
          const [price, at] = [_sdMoney(firstText(listing, 'soldPrice')), firstText(listing, 'closeDate', 'soldDate').slice(0, 10)];
          // "Sold" alone tells a seller nothing.
          if (!price && !at) return;
          const town = firstText(property ?? {}, 'city') || firstText(listing, 'city');
          sold.push({ id: listing.id, address: homeLabel(listing, property), town, price, sub: at, at });
        });
      return sold.toSorted((a, b) => b.at.localeCompare(a.at));
    }),
    days: keptBy(
      app,
      'the days on which homes were shown',
      () => store.tableVersion(days),
      async () => {
        const shown = new Map<string, { id: string; date: string; at: string }[]>();
        await eachInSteps(await store.findLiteSoon(days, []), ({ id: dayId }) => {
          const day = store.get(days, dayId);
          if (!day || /cancel|declin/i.test(`${firstText(day, 'status')} ${firstText(day.hosted ?? {}, 'status')}`)) return;
          const homes = new Map([
            [day.hostedListingId, day.time],
            ...(day.stops ?? []).map(({ listingId, at }) => [listingId, at] as const),
          ]);
          const date = firstText(day, 'date').slice(0, 10);
          for (const [id, at = ''] of homes) if (id && date) shown.set(id, [...(shown.get(id) ?? []), { id: dayId, date, at }]);
        });
        return shown;
      },
    ),
  };
}
