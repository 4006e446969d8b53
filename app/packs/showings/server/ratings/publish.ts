import type { App } from '#core/server/app.ts';
import { Refusal, refuse, Reply } from '#core/server/reply.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import type { Write } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import { buyers, forDays, listingAgents, listings, personKeys } from '#packs/homes/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import { isKeyElsewhere, keptElsewhere, pageAddress } from '#zones/links/shared/page-links.ts';
import { turns } from '#zones/hub/server/door.ts';
import { _sdBankFor } from '../../shared/questions.ts';
import { previewKey, type DayOperations, type PublishedDay, type PublishedStop, type RatingPerson } from '../../shared/rating-page.ts';
import type { PublishedLinks, ShowingDay, Stop } from '../../shared/showing-day.ts';
import { askedOnPage, isPageBehind, toldOnPage, usualMins } from '../../shared/stops.ts';
import { _sdOwnDay } from '../day-records.ts';
import { factsOf, priceOn } from '../flow/summary.ts';
import { _lsHostAgentCard } from '../listing/days.ts';

const type = 'showing_day';

async function publishedStop(app: App, stop: Stop, price: string): Promise<PublishedStop> {
  const { id, at = '', mins = usualMins, address = '', town = '', headline = '', blurb = '', sub = '', listingId, listingType } = stop;
  const photo = stop.photo || (listingId ? await app.use(forDays).cover(tableName(listingType || 'on_market'), listingId) : '');
  return { id, at, mins, address, town, headline, blurb, sub, price, facts: factsOf(stop), photo };
}

/** Asks the service; what it refuses is thrown as the sentence to show. */
export function askService<Op extends keyof DayOperations>(
  app: App,
  operation: Op,
  sent: DayOperations[Op][0],
): Promise<DayOperations[Op][1]> {
  return app.use(forDays).askService(`/${operation}`, sent) as Promise<unknown> as Promise<DayOperations[Op][1]>;
}

/** Where the agent is told from the others: by a key of their own, as another computer of theirs makes it too. */
export const agentRef = (email: string): string => `agent|${email.trim().toLowerCase()}`;

/** Where the page is kept, if not here: its key stays with whoever published it, and its buyers hold those links. */
export function pageKept(app: App, day: ShowingDay): string {
  const { knownMembers, ownInstalls } = app.use(teammates);
  const isTheirs = day.zevirLinks && !day.zevirToken && isKeyElsewhere(day, app.loadConfig(), knownMembers());
  return isTheirs ? keptElsewhere(day, 'this day’s page', ownInstalls()) : '';
}

async function publish(app: App, recordId: string): Promise<({ ok: true } & PublishedLinks) | Reply> {
  const { store } = app;
  const day = store.get(type, recordId);
  if (!day) return refuse(404, 'That showing day is gone.');
  const kept = pageKept(app, day);
  if (kept) return refuse(409, kept);
  const people = app.use(buyers)._bzBuyers(recordId);
  if (!day.stops?.length) return refuse(400, 'Add at least one home to the day first.');
  if (!people.length && !day.hosted) return refuse(400, 'Add the people who are coming first.');
  const config = app.loadConfig();
  const own: ShowingDay = { ...day };
  await _sdOwnDay(app, config, own);
  const { agentContactId, agencyId } = own;
  const { _zevirPersonKey } = app.use(personKeys);
  const agent = day.hosted ? _lsHostAgentCard(day) : await app.use(forDays).agentCard();
  const agentKey = day.agentKey || _zevirPersonKey(day.hosted ? `host|${recordId}` : agentRef(config.userEmail ?? ''));
  const listing = day.hosted && app.use(listings)._bzFindListing(text(day.hostedListingId));
  // The answers come under these, whatever the user's list says by then.
  const questions = day.questions?.length
    ? day.questions
    : _sdBankFor(config).flatMap(({ on, ...question }) => (on === false ? [] : [question]));
  const stops: PublishedStop[] = [];
  for (const stop of day.stops) stops.push(await publishedStop(app, stop, priceOn(app, day, stop)));
  const published: PublishedDay = {
    name: text(day.name),
    date: text(day.date).slice(0, 10),
    agent,
    stops,
    people: [
      ...people.map(({ id, name }): RatingPerson => ({ key: _zevirPersonKey(id), name, role: 'buyer' })),
      { key: agentKey, name: agent.name || 'Your agent', role: 'agent' },
    ],
    questions,
    ...(day.hosted && { listingAgent: await app.use(listingAgents)._lsAgentCardFor(config, listing ?? {}) }),
  };
  const { zevir } = await askService(app, 'publish', { zevir: text(day.zevirToken), dayId: recordId, agentKey, day: published });
  const linkOf = (key: string): string => `${pageAddress(config, 'zevir')}?r=${zevir}&p=${key}`;
  const links = Object.fromEntries(people.map(({ id }) => [id, linkOf(_zevirPersonKey(id))]));
  const [agentUrl, preview] = [linkOf(agentKey), linkOf(previewKey)];
  await store.patch(type, recordId, {
    ...(agentContactId && { agentContactId }),
    ...(agencyId && { agencyId }),
    questions,
    zevirToken: zevir,
    zevirShows: toldOnPage(day),
    zevirAsks: askedOnPage({ questions }),
    pageInstallId: config.installId,
    zevirLinks: links,
    zevirAgentUrl: agentUrl,
    zevirPreviewUrl: preview,
    agentKey,
    zevirClosedAt: undefined,
    zevirClearedAt: undefined,
  });
  return { ok: true, stops: stops.length, people: people.length, zevir, links, agentUrl, preview };
}

/** One at a time for a day: two first publishes would make two pages, and one that was under way would open a closed page again. */
const inTurn = <Result>(app: App, dayId: string, work: () => Promise<Result>): Promise<Result> =>
  app.use(turns)(`rating page ${dayId}`, work);

export function publishPage(app: App, recordId: string): Promise<({ ok: true } & PublishedLinks) | Reply> {
  return inTurn(app, recordId, () =>
    publish(app, recordId).catch((error: unknown) => {
      if (error instanceof Refusal) return refuse(502, error.message);
      throw error;
    }),
  );
}

/** A day that was deleted takes its page along: what buyers would still say there could reach nobody. */
export const removing: Retried<{ zevir: string }> = {
  kind: 'rating-page-remove',
  attempt: (page, app) => askService(app, 'remove', page),
};

/** Somebody who was erased is on no day's page either, and what they said there goes. */
export const forgetting: Retried<DayOperations['forget'][0]> = {
  kind: 'rating-page-forget',
  attempt: (person, app) => askService(app, 'forget', person),
};
export async function forgetErased(app: App, { zevirToken: zevir, zevirLinks: left = {} }: ShowingDay, before: ShowingDay): Promise<void> {
  for (const [id, link] of Object.entries(before.zevirLinks ?? {})) {
    const person = URL.parse(link)?.searchParams.get('p');
    if (zevir && person && !Object.hasOwn(left, id)) await app.use(retries).ensure(forgetting, `${zevir}|${person}`, { zevir, person });
  }
}

/** Throws the service's sentence when it refuses. */
export function closeDay(app: App, { id, zevirToken = '' }: ShowingDay): Promise<void> {
  return inTurn(app, id, async () => {
    const { closedAt } = await askService(app, 'close', { zevir: zevirToken });
    await app.store.patch(type, id, { zevirClosedAt: closedAt });
  });
}

/** The page of a day that is called off takes no more answers. */
export const closing: Retried<{ id: string }> = {
  kind: 'rating-page-close',
  async attempt({ id }, app) {
    const day = app.store.get(type, id);
    if (day?.zevirToken && !day.zevirClosedAt && isCalledOff(day)) await closeDay(app, day);
  },
};

/** The page of a day that is still to come tells what its homes cost now; what else changed on the day goes up with the agent's own press. */
export const renewing: Retried<{ id: string }> = {
  kind: 'rating-page-renew',
  attempt: ({ id }, app) =>
    inTurn(app, id, async () => {
      const day = app.store.get(type, id);
      if (!day || !isComing(app, day) || isPageBehind(day, app.use(buyers)._bzBuyers(id))) return;
      if ((await publish(app, id)) instanceof Reply) throw new Error('the page was not renewed');
    }),
};
/** Whether a day has a page and is not behind us. */
const isComing = ({ now }: App, day: { zevirToken?: unknown; zevirClosedAt?: unknown; date?: unknown }): boolean =>
  Boolean(day.zevirToken && !day.zevirClosedAt) && text(day.date) >= localDay(new Date(now()));
const toldOfHome = ['listPrice', 'price', 'listingStatus', 'status'];
export async function followHome(app: App, { table, record, previous }: Write): Promise<void> {
  const isNews = previous && toldOfHome.some((field) => record[field] !== previous[field]);
  if (!isNews || !app.use(listings).isOffered(table)) return;
  for (const day of await app.store.findLiteSoon(type, ['date', 'zevirToken', 'zevirClosedAt', 'listingIds']))
    if (isComing(app, day) && text(day.listingIds).includes(`"${record.id}"`))
      await app.use(retries).ensure(renewing, day.id, { id: day.id });
}

/** What waits for a yes about a day as it was, such as its itinerary, goes when the day moves or is called off. */
export async function followDay(app: App, day: ShowingDay, before: ShowingDay): Promise<void> {
  const isOff = isCalledOff(day) && !isCalledOff(before);
  if (isOff && day.zevirToken && !isKeyElsewhere(day, app.loadConfig())) await app.use(retries).ensure(closing, day.id, { id: day.id });
  if (!isOff && toldOnPage(day) === toldOnPage(before)) return;
  /** What the agent of one home is asked to confirm. */
  const asked = ({ date, stops = [] }: ShowingDay, stopId: unknown): string =>
    toldOnPage({ id: '', ...(date && { date }), stops: stops.filter(({ id }) => id === stopId) });
  for (const { id, kind = '', payload } of await app.store.find('automation_pending', { entityId: day.id, status: 'pending' })) {
    const isStale =
      kind === 'qvl.itinerary' || (kind === 'qvl.confirm' && asked(day, payload?.['topic']) !== asked(before, payload?.['topic']));
    if (isStale || (isOff && kind.startsWith('qvl.'))) await app.use(proposals).end(id, 'the day changed');
  }
}

export async function closePage(app: App, id: string): Promise<{ ok: true } | Reply> {
  const day = app.store.get(type, id);
  if (!day) return refuse(404, 'That showing day is gone.');
  if (!day.zevirToken) return refuse(400, 'This day has no Vozi Zevir to close.');
  try {
    await closeDay(app, day);
    return { ok: true };
  } catch (error) {
    if (error instanceof Refusal) return refuse(502, error.message);
    throw error;
  }
}
