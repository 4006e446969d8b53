import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import type { SellerContent } from '../../shared/seller-content.ts';
import type { FoundListing } from '../listings.ts';

/** When the home is held open, the latest first; of what has passed, how many people signed in at the door. */
export async function openHousesAt({ store, now }: App, { _type, id }: FoundListing): Promise<NonNullable<SellerContent['openHouses']>> {
  const today = localDay(new Date(now()));
  const held = (await store.find(tableName('open_house'), { listingRef: `${_type}:${id}` })).flatMap((house) => {
    const date = firstText(house, 'openHouseDate', 'date').slice(0, 10);
    const time = firstText(house, 'time') || [firstText(house, 'startTime'), firstText(house, 'endTime')].filter(Boolean).join(' – ');
    return date && !isCalledOff(house) ? [{ id: house.id, date, time }] : [];
  });
  const guests = held.map(async ({ id: eventId, date, time }) => {
    const came = date < today ? (await store.find('lead', { eventId })).filter(({ attended }) => attended === true).length : undefined;
    return { date, time, ...(came !== undefined && { came }) };
  });
  return (await Promise.all(guests)).toSorted((a, b) => b.date.localeCompare(a.date));
}
