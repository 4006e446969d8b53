import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import { showingFeedback, type RecapRun } from '#packs/showings/server/door.ts';
import type { Question } from '#packs/showings/shared/showing-day.ts';
import type { Showing } from '../../shared/home-records.ts';
import type { PastDay, SeenHome } from '../../shared/past-day.ts';
import type { Buyer } from '../buyers.ts';
import { listings, personKeys } from '../door.ts';
import { _bzListingCard } from './home-cards.ts';

export const BZ_HISTORY_DAYS_MAX = 20;

type Rated = Showing & { questions?: Question[] };

function saidBy({ answers = {}, questions = [], feedback }: Rated, who: string): PastDay['stops'][number]['said'][number] {
  const given = questions.flatMap(({ key, label, options }): [string, string][] => {
    const answer = text(answers[key]);
    return answer ? [[label, options?.find(({ v }) => v === answer)?.l ?? answer]] : [];
  });
  return { who, answers: given, note: text(feedback) };
}

async function seenHome(app: App, listingId: string): Promise<SeenHome | undefined> {
  const listing = app.use(listings)._bzFindListing(listingId);
  if (!listing) return undefined;
  const card = await _bzListingCard(app, listing);
  const { id, town, sub, price, priceNum, annualTax, taxRate, taxSource, state, hoaMonthly, status, faq } = card;
  return { id, town, sub, price, priceNum, annualTax, taxRate, taxSource, state, hoaMonthly, status, faq };
}

interface DayOnFile {
  day: PastDay;
  said: Showing[];
  /** By the key of the stop. */
  listingIds: Map<string, string>;
}

async function showingsOf({ store, use }: App, buyerId: string): Promise<Rated[]> {
  const found = [
    ...(await store.find('showing', { buyerRef: `contact:${buyerId}` })),
    ...(await store.find('showing', { buyerKey: use(personKeys)._zevirPersonKey(buyerId) })),
  ];
  return [...new Map(found.map((one) => [one.id, one as Rated])).values()];
}

/** Puts what somebody said of a home under its stop, and the stop under its day. */
function addShowing({ store }: App, days: Map<string, DayOnFile>, showing: Rated, who: string): void {
  const said = saidBy(showing, who);
  // A showing may be booked and still to come, or called off.
  if (!said.answers.length && !said.note) return;
  const { showingDayId = '', stopId = '', listingId = '' } = showing;
  const record = showingDayId ? store.get('showing_day', showingDayId) : null;
  // Showings that belong to no day stand under their own dates.
  const dayKey = showingDayId || text(showing.showingDate).slice(0, 10);
  let known = days.get(dayKey);
  if (!known) {
    const date = text(record?.date || showing.showingDate).slice(0, 10);
    known = { day: { id: showingDayId, date, name: text(record?.name), summary: '', stops: [] }, said: [], listingIds: new Map() };
    days.set(dayKey, known);
  }
  known.said.push(showing);
  const planned = record?.stops?.find((one) => (stopId ? one.id === stopId : one.listingId === listingId));
  const key = stopId || listingId || showing.id;
  let stop = known.day.stops.find((one) => one.key === key);
  if (!stop) {
    const label = planned?.address || planned?.headline || text(showing.property) || text(showing.listing) || 'A home';
    stop = { key, at: text(planned?.at), label, sub: text(planned?.sub), said: [] };
    known.day.stops.push(stop);
    known.listingIds.set(key, planned?.listingId || listingId);
  }
  stop.said.push(said);
}

/** The days behind the people on a page, the latest first; what others said of the same homes stays out. */
export async function _bzHistory(app: App, buyers: readonly Pick<Buyer, 'id' | 'name'>[], run: RecapRun = {}): Promise<PastDay[]> {
  const days = new Map<string, DayOnFile>();
  for (const { id, name } of buyers)
    for (const showing of await showingsOf(app, id)) addShowing(app, days, showing, firstNameOf(name) || name);

  const latest = [...days.values()].toSorted((a, b) => b.day.date.localeCompare(a.day.date)).slice(0, BZ_HISTORY_DAYS_MAX);
  for (const { day, said, listingIds } of latest) {
    day.stops.sort((a, b) => a.at.localeCompare(b.at));
    for (const stop of day.stops) {
      const home = await seenHome(app, listingIds.get(stop.key) ?? '');
      if (home) Object.assign(stop, { home, sub: home.sub || stop.sub });
    }
    try {
      const recap = await app.use(showingFeedback)._bzDaySummary(day.id, said, run);
      day.summary = recap?.summary ?? '';
      if (recap?.summaryPending) day.isOld = true;
    } catch (error) {
      app.log(`[buyer-zone] day recap: ${reasonOf(error)}`);
    }
  }
  return latest.map(({ day }) => day);
}
