// What buyers said on a day's page comes back: one record a person and home, and pooled on the home's listing.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { isTableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { heirs } from '#book/records/server/door.ts';
import { text } from '#book/records/shared/first-text.ts';
import { buyers, contactIndex, personKeys } from '#packs/homes/server/door.ts';
import { propertyIdOf } from '#packs/homes/shared/listing.ts';
import { turns } from '#zones/hub/server/door.ts';
import { _sdBankFor } from '../../shared/questions.ts';
import type { FiledRating } from '../../shared/rating-page.ts';
import type { Question, ShowingDay, Stop } from '../../shared/showing-day.ts';
import { _sdLogShown, linkShowing } from '../day-records.ts';
import { pooled, type RatedShowing } from './pool.ts';
import { agentRef, askService } from './publish.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Up to where the answers of showing days were fetched, and from which service. */
    zevirMark: { from: string; mark: number };
  }
}

const days = 'showing_day';
const showings = 'showing';

/** The words of the first answer to a question whose words match. */
function answered(questions: readonly Question[], answers: FiledRating['answers'], about: RegExp): string {
  const question = questions.find(({ key, label }) => about.test(key) || about.test(label));
  const said = question ? text(answers[question.key]) : '';
  return question?.options?.find(({ v }) => v === said)?.l ?? said;
}

/** The same for every install of the user, so that an answer that two of them fetch is one record. */
function showingId(dayId: string, stopId: string, person: string): string {
  return `Shw-${createHash('sha256').update([dayId, stopId, person].join('|')).digest('hex').slice(0, 16)}`;
}

/** Who rated a home: the day's agent, or one of its buyers by the key that their page knows them by. */
interface Rater {
  name: string;
  isAgent: boolean;
  contactId: string;
}
function raterOf(app: App, day: ShowingDay, person: string, named: string): Rater {
  const { _zevirPersonKey } = app.use(personKeys);
  const { userEmail = '', userName } = app.loadConfig();
  if (person === day.agentKey || person === _zevirPersonKey(agentRef(userEmail))) {
    const { hosted } = day;
    const name = text(hosted ? hosted.agentName || hosted.agentEmail : userName);
    return { name: name || 'Agent', isAgent: true, contactId: '' };
  }
  const buyer = app
    .use(buyers)
    ._bzBuyers(day.id)
    .find(({ id }) => _zevirPersonKey(id) === person);
  return { name: buyer?.name ?? named, isAgent: false, contactId: buyer?.id ?? '' };
}

/** The record of the home, and the property that it is about. */
function homeAt({ store }: App, { listingId = '', listingType = 'on_market' }: Stop): object {
  if (!listingId) return { listingId };
  const listing = isTableName(listingType) ? store.get(listingType, listingId) : null;
  const propertyId = listing ? propertyIdOf(listing) : '';
  return { listingId, listingRef: `${listingType}:${listingId}`, ...(propertyId && { propertyRef: `property:${propertyId}` }) };
}

/** The other side's agent, on a day that the user holds for them. */
async function broughtBy({ use }: App, { agentName, agentEmail }: NonNullable<ShowingDay['hosted']>): Promise<object> {
  const contactId = agentEmail && (await use(contactIndex)()).byEmail(agentEmail);
  return { buyerAgent: text(agentName || agentEmail) || 'Agent', ...(contactId && { buyerAgentRef: `contact:${contactId}` }) };
}

async function fileOne(app: App, day: ShowingDay, stop: Stop, { person: given, answers, note, at, name }: FiledRating): Promise<void> {
  const { store } = app;
  // The page may have been published before its buyer was merged with another contact.
  const person = app.use(heirs)(given);
  // Who rated the home as another contact, merged since, changes that rating.
  const said = (await store.find(showings, { showingDayId: day.id })) as RatedShowing[];
  const id = said.find(({ stopId, buyerKey }) => stopId === stop.id && buyerKey === person)?.id ?? showingId(day.id, stop.id, given);
  const before = store.get(showings, id);
  const rater = raterOf(app, day, person, text(name) || text(before?.buyer));
  const questions = day.questions?.length ? day.questions : _sdBankFor(app.loadConfig());
  const { address: label = '' } = stop;
  const showing: Omit<RatedShowing, 'createdAt' | 'updatedAt'> = {
    ...before,
    id,
    name: `${label || 'A home'} — ${rater.name || 'A buyer'}`,
    listing: label,
    property: label,
    ...homeAt(app, stop),
    showingDayId: day.id,
    stopId: stop.id,
    showingDate: text(day.date).slice(0, 10),
    buyer: rater.name,
    ...(rater.contactId && { buyerRef: `contact:${rater.contactId}` }),
    buyerKey: rater.isAgent && day.hosted ? 'host' : person,
    ...(day.hosted && (await broughtBy(app, day.hosted))),
    role: rater.isAgent ? 'agent' : 'buyer',
    interestLevel: answered(questions, answers, /interest/i),
    priceReaction: answered(questions, answers, /price/i),
    feedback: note,
    answers,
    questions: questions.filter(({ key }) => Object.hasOwn(answers, key)),
    status: 'Rated',
    ratedAt: at,
    // What is said of a day that is kept to oneself stays with it.
    ...(day.teamSyncOff && { teamSyncOff: true }),
  } as RatedShowing;
  await store.put(showings, showing as RatedShowing, { actor: 'system' });
  await linkShowing(app, showing);
}

/** What everybody said of a home, on all days, as its listing shows it. */
async function poolListing({ store }: App, { listingId = '', listingType = 'on_market' }: Stop): Promise<void> {
  if (!listingId || !isTableName(listingType) || !store.get(listingType, listingId)) return;
  const sdFeedback = pooled((await store.find(showings, { listingId })) as RatedShowing[]);
  await store.patch(listingType, listingId, { sdFeedback } as object, { actor: 'system', onlyChanges: true });
}

/** Files what was said on one day, and notes on each of these homes that it was shown. */
export async function fileRatings(app: App, day: ShowingDay, ratings: readonly FiledRating[]): Promise<void> {
  // A home may have been taken off the day while its page still showed it.
  const stops = [...(day.stops ?? []), ...(day.leftStops ?? [])];
  const rated = new Set<Stop>();
  for (const [stopId, said] of Map.groupBy(ratings, ({ stop }) => stop)) {
    const stop = stops.find(({ id }) => id === stopId);
    if (!stop) continue;
    for (const rating of said) await fileOne(app, day, stop, rating);
    await poolListing(app, stop);
    rated.add(stop);
  }
  // Whoever tries the page out before the day has seen no home yet; what they said then counts once the day is there.
  const date = text(day.date).slice(0, 10);
  if (!rated.size || date > localDay(new Date(app.now()))) return;
  const said = (await app.store.find(showings, { showingDayId: day.id })).filter(({ ratedAt }) => text(ratedAt) < date);
  for (const stop of day.stops ?? []) if (said.some(({ stopId }) => stopId === stop.id)) rated.add(stop);
  const names = app
    .use(buyers)
    ._bzBuyers(day.id)
    .map(({ name }) => name);
  for (const stop of rated) await _sdLogShown(app, day, stop, names);
}

async function fileAll(app: App, ratings: readonly FiledRating[]): Promise<void> {
  const byToken = Map.groupBy(ratings, ({ zevir }) => zevir);
  for (const day of await app.store.findAny(days, { zevirToken: [...byToken.keys()] }))
    await fileRatings(app, day, byToken.get(text(day.zevirToken)) ?? []);
}

/** Fetches what was said since the last time. The mark moves once the answers are filed, and filing them again changes nothing. */
export function pullAnswers(app: App): Promise<void> {
  return app.use(turns)('answers of showing days', async () => {
    const from = address(app.loadConfig(), 'zevirFnUrl');
    const isAsked = from && (await app.store.findLiteSoon(days, ['zevirToken'])).some(({ zevirToken }) => zevirToken);
    if (!isAsked) return;
    for (let more = true; more;) {
      const { zevirMark } = app.loadConfig();
      const since = zevirMark?.from === from ? zevirMark.mark : 0;
      const found = await askService(app, 'answers', { since });
      await fileAll(app, found.answers);
      if (found.mark !== since) await app.saveConfig({ zevirMark: { from, mark: found.mark } });
      ({ more } = found);
    }
  });
}

/** The same for a timer, which has nobody to tell. */
export async function pullQuietly(app: App): Promise<void> {
  await pullAnswers(app).catch((error: unknown) => app.log(`[showing-day] answers not fetched: ${reasonOf(error)}`));
}
