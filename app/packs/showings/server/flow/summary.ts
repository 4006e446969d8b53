import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { buyers, listings, type FoundListing } from '#packs/homes/server/door.ts';
import { isFinished } from '#packs/homes/shared/buyer-zone.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { minutesOf } from '../../shared/clock.ts';
import type { ComingDay } from '../../shared/coming-day.ts';
import type { DayLabel, DayProof, DaySummary } from '../../shared/day-flow.ts';
import { dayRows, driveMins, type Place } from '../../shared/plan.ts';
import type { ShowingDay, Stop } from '../../shared/showing-day.ts';
import { isPageBehind, usualMins } from '../../shared/stops.ts';
import type { ComingShowings } from '../door.ts';
import { homeOf } from './homes.ts';

const type = 'showing_day';
const mostComing = 6;

/** Whether it is over, by the day and the end of the last home that has a time. One without a day is still to come. */
function phaseOf({ date = '', stops = [], status }: ShowingDay, now: Date): DaySummary['phase'] {
  const today = localDay(now);
  if ((date && date < today) || /complete|cancel/i.test(text(status))) return 'after';
  if (date !== today) return 'before';
  const clock = now.getHours() * 60 + now.getMinutes();
  const ends = stops.flatMap(({ at, mins = usualMins }) => (minutesOf(at) === undefined ? [] : minutesOf(at)! + mins));
  return ends.length && clock > Math.max(...ends) ? 'after' : 'during';
}

export const priceOf = ({ price }: Pick<Stop, 'price'>): string => {
  const amount = readAmount(text(price));
  return amount ? fullMoney(amount) : text(price);
};
/** The listing of a home that is still to be seen. */
function offerOf(app: App, day: ShowingDay, stop: Stop): FoundListing | undefined {
  const isOver = phaseOf(day, new Date(app.now())) === 'after';
  return isOver ? undefined : app.use(listings)._bzFindListing(stop.listingId ?? '');
}
/** Under which status a home has left the market before anybody saw it. */
function goneAs(app: App, day: ShowingDay, stop: Stop): string {
  const listing = offerOf(app, day, stop);
  return listing && !isOnMarket(listing) ? firstText(listing, 'listingStatus', 'status') : '';
}
/** What a home that is still to be seen costs by now, or that it is gone; one that was seen keeps the price of its day. */
export function priceOn(app: App, day: ShowingDay, stop: Stop): string {
  const listing = offerOf(app, day, stop);
  return goneAs(app, day, stop) || priceOf({ price: firstText(listing ?? {}, 'listPrice', 'price') }) || priceOf(stop);
}
export const factsOf = ({ beds, baths }: Pick<Stop, 'beds' | 'baths'>): string =>
  [beds && !/n\/a/i.test(beds) && `${beds} bd`, baths && !/n\/a/i.test(baths) && `${baths} ba`].filter(Boolean).join(' · ');

/** The one page of a day's people, if they have one: of several the one that most are on, and the latest changed. */
export function zoneOfPeople({ store }: App, people: readonly { id: string }[]): DayProof['zone'] {
  const shared = people.map(({ id }) => new Set(store.getLinked(id)));
  const [first = new Set<string>()] = shared;
  const [zone] = store
    .findLeanIds('buyer_zone', [...first])
    .filter((one) => !isFinished(one))
    .toSorted((a, b) => text(b.updatedAt).localeCompare(text(a.updatedAt)))
    .toSorted((a, b) => shared.filter((of) => of.has(b.id)).length - shared.filter((of) => of.has(a.id)).length);
  return zone ? { id: zone.id, name: text(zone.name), live: isLive(zone) } : null;
}

/** `me` is the user's own contact. */
export function summarize(app: App, id: string, me = ''): DaySummary | undefined {
  const day = app.store.get(type, id);
  if (!day) return undefined;
  const { stops = [], breaks, confirm = {}, stopNotes = {}, zevirLinks = {} } = day;
  const { rows, range } = dayRows(stops, breaks);
  const phase = phaseOf(day, new Date(app.now()));
  const people = app.use(buyers)._bzBuyers(id);
  const places = stops.map((stop): Place => (stop.listingId && homeOf(app, stop.listingId)) || { id: stop.id, lat: null, lon: null });
  const route = rows.map((row): DaySummary['route'][number] => {
    if (row.kind === 'break') return row;
    const n = stops.findIndex((stop) => stop.id === row.id) + 1;
    const stop = stops[n - 1]!;
    const agent = stop.agentContactId ? app.store.get('contact', stop.agentContactId) : null;
    return {
      ...row,
      n,
      addr: stop.address || stop.headline || 'A home',
      town: stop.town ?? '',
      price: priceOn(app, day, stop),
      isGone: goneAs(app, day, stop) !== '',
      facts: factsOf(stop),
      listingId: stop.listingId ?? '',
      listingType: stop.listingType || 'on_market',
      agent: agent ? displayName('contact', agent) : '',
      isOwn: me !== '' && stop.agentContactId === me,
      note: text(stopNotes[stop.id]),
      confirm: confirm[stop.id]?.status ?? '',
    };
  });
  return {
    id,
    name: text(day.name),
    date: text(day.date).slice(0, 10),
    range,
    phase,
    status: text(day.status),
    people: people.map((one) => ({ id: one.id, name: one.name, link: text(zevirLinks[one.id]) })),
    route,
    zevir: {
      live: Boolean(day.zevirToken) && !day.zevirClosedAt,
      preview: text(day.zevirPreviewUrl),
      closed: Boolean(day.zevirClosedAt),
      behind: isPageBehind(day, people),
    },
    zone: zoneOfPeople(app, people),
    drive: places.slice(1).reduce((sum, to, at) => sum + driveMins(places[at]!, to), 0),
  };
}

const weekday = localFormat('en-US', { weekday: 'short' });

/** The days that are still to come, the earliest first. */
export async function coming(app: App): Promise<{ count: number; days: DayLabel[]; next: DayLabel | null }> {
  const today = localDay(new Date(app.now()));
  const found: { id: string; name: string; date: string; time: string }[] = [];
  const rows = await app.store.findLiteSoon(type, ['name', 'date', 'time', 'status', 'hosted']);
  await eachInSteps(rows, ({ id, name, date, time, status, hosted }) => {
    const [day = ''] = /^\d{4}-\d\d-\d\d/.exec(text(date)) ?? [];
    if (day >= today && day && !hosted && !/complete|cancel/i.test(text(status)))
      found.push({ id, name: text(name), date: text(date), time: text(time) });
  });
  const days = found
    .toSorted((a, b) => `${a.date}${a.time}`.localeCompare(`${b.date}${b.time}`))
    .slice(0, mostComing)
    .map(({ id, name, date }): DayLabel => {
      const [buyer] = app.use(buyers)._bzBuyers(id);
      const noon = new Date(`${date.slice(0, 10)}T12:00`);
      const who = buyer?.lastName || buyer?.name || name.split(' — ')[0];
      return { id, label: [`${weekday.format(noon)} ${noon.getDate()}`, who].filter(Boolean).join(' · ') };
    });
  return { count: found.length, days, next: days[0] ?? null };
}

const mostShown = 3;

/** The next days on which the people of a page are shown homes, without what is for the agent alone. */
export function createZoneUpcoming(app: App): ComingShowings {
  return { upcoming: (people) => upcoming(app, people) };
}
function upcoming(app: App, people: readonly { id: string }[]): ComingDay[] {
  const today = localDay(new Date(app.now()));
  const ids = [...new Set(people.flatMap(({ id }) => (id ? app.store.getLinked(id) : [])))];
  const days = app.store
    .findLeanIds(type, ids)
    .filter(
      ({ date = '', status, hosted }) =>
        /^\d{4}-\d\d-\d\d$/.test(date) && date >= today && !hosted && !/cancel/i.test(firstText({ status }, 'status')),
    )
    .toSorted((a, b) => text(a.date).localeCompare(text(b.date)));
  const shown: ComingDay[] = [];
  for (const { id } of days) {
    const summary = shown.length < mostShown ? summarize(app, id) : undefined;
    if (!summary?.route.some(({ kind }) => kind === 'stop')) continue;
    const rows = summary.route.map((row): ComingDay['rows'][number] => {
      if (row.kind === 'break') {
        const { kind, time, label, mins, breakKind } = row;
        return { kind, time, label, mins, breakKind };
      }
      const { kind, n, time, addr, town, price, facts, listingId } = row;
      return { kind, n, time, addr, town, price, facts, listingId };
    });
    shown.push({ id, date: summary.date, range: summary.range, rows });
  }
  return shown;
}
