import type { App } from '#core/server/app.ts';
import { type AnyRecord, type Table, tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { RecordStep } from '#day/start/shared/records.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import { isOpen, milestonesOf, type Transaction } from '../../shared/transaction.ts';

const openHouses = tableName('open_house');

/** When a home is held open, and the days of its contract, which are also those of its buyer and seller. */
export async function homeSteps(type: Table, record: AnyRecord, { store, now }: App): Promise<RecordStep[]> {
  const ref = `${type}:${record.id}`;
  const houses = type === 'contact' ? [] : await store.find(openHouses, { listingRef: ref });
  const held = houses.flatMap((house): RecordStep[] => {
    const [date, time] = [firstText(house, 'openHouseDate', 'date').slice(0, 10), firstText(house, 'startTime')];
    if (!date || isCalledOff(house)) return [];
    const when = /^\d\d:\d\d$/.test(time) ? `${date}T${time}` : date;
    return [{ when, kind: 'Open house', title: firstText(house, 'name') || 'Open house', ref: { type: openHouses, id: house.id } }];
  });
  const named = type === 'contact' ? [{ buyerRef: ref }, { sellerRef: ref }] : [{ listingRef: ref }];
  const found =
    type === 'transaction' ? [record as Transaction] : await Promise.all(named.map((query) => store.find('transaction', query)));
  const sales = found.flat().filter(isOpen);
  const today = localDay(new Date(now()));
  const dates = sales.flatMap((sale) =>
    milestonesOf(sale, today).flatMap(({ key, label, date, status }): RecordStep[] => {
      // A day that has passed unticked was not kept for certain.
      const isKnown = key === 'acceptance' || status === 'done' || status === 'cleared' ? date < today : !status && date >= today;
      const title = [label, firstText(sale, 'name', 'property')].filter(Boolean).join(' · ');
      return date && isKnown ? [{ when: date, kind: 'Contract', title, ref: { type: 'transaction', id: sale.id } }] : [];
    }),
  );
  return [...held, ...dates];
}
