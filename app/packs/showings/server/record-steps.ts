/** When somebody is shown homes, and when a home is shown, for the page of that record. */
import type { App } from '#core/server/app.ts';
import { type AnyRecord, type Table, tableName } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { RecordStep } from '#day/start/shared/records.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { isNoticed, isOff } from '../shared/notice.ts';
import type { ShowingDay } from '../shared/showing-day.ts';

const [days, showings] = [tableName('showing_day'), tableName('showing')];

function stepOf(type: string, { id, name }: { id: string; name?: string }, date: string, time: unknown): RecordStep {
  const clock = /^\d\d:\d\d$/.test(text(time)) ? `T${text(time)}` : '';
  return { when: date.slice(0, 10) + clock, kind: 'Showings', title: name || 'Showing day', ref: { type, id } };
}

export async function recordSteps(type: Table, { id }: AnyRecord, { store }: App): Promise<RecordStep[]> {
  const isPerson = type === 'contact';
  if (!isPerson && type !== 'on_market') return [];
  const ids = isPerson
    ? store.getLinked(id)
    : (await store.findLiteSoon(days, ['listingIds'])).flatMap((day) => (text(day.listingIds).includes(`"${id}"`) ? day.id : []));
  const planned = (store.findLeanIds(days, ids) as unknown[] as ShowingDay[]).flatMap((day) => {
    const isHeld = day.date && !day.hosted && !/cancel/i.test(text(day.status));
    const at = day.stops?.find((stop) => stop.listingId === id)?.at ?? (day.time || day.stops?.[0]?.at);
    return isHeld ? stepOf(days, day, day.date!, at) : [];
  });
  if (isPerson) return planned;
  // What other agents booked.
  const booked = ((await store.find(showings, { listingId: id })) as Showing[]).filter((one) => isNoticed(one) && !isOff(one));
  return [
    ...planned,
    ...booked.flatMap((one) => (one.showingDate ? stepOf(showings, one, one.showingDate, firstText(one, 'showingTime')) : [])),
  ];
}
