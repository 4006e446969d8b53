import type { App } from '#core/server/app.ts';
import { type AnyRecord, type Table, tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { RecordStep } from '#day/start/shared/records.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';

const openHouses = tableName('open_house');

/** When a home is held open, for its own page. */
export async function openHouseSteps(type: Table, { id }: AnyRecord, { store }: App): Promise<RecordStep[]> {
  if (type === 'contact') return [];
  return (await store.find(openHouses, { listingRef: `${type}:${id}` })).flatMap((house): RecordStep[] => {
    const [date, time] = [firstText(house, 'openHouseDate', 'date').slice(0, 10), firstText(house, 'startTime')];
    if (!date || isCalledOff(house)) return [];
    const when = /^\d\d:\d\d$/.test(time) ? `${date}T${time}` : date;
    return [{ when, kind: 'Open house', title: firstText(house, 'name') || 'Open house', ref: { type: openHouses, id: house.id } }];
  });
}
