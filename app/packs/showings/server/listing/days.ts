// The days on which a home was shown, or which an agent or an agency brought.
import type { App } from '#core/server/app.ts';
import type { Lite } from '#core/server/store.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import { listings } from '#packs/homes/server/door.ts';
import { initialsOf, type AgentCard } from '#packs/homes/shared/buyer-zone.ts';
import { homeLabel, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { _lsAt } from '../../shared/clock.ts';
import { hm } from '../../shared/day-mails.ts';
import { isNoticed, isOff } from '../../shared/notice.ts';
import type { DayRow, ShowingsOf } from '../../shared/listing-showings.ts';
import type { Hosted, ShowingDay } from '../../shared/showing-day.ts';

const mostDays = 100;
const longestNote = 300;
/** What tells whose a day is, without its pictures. */
const known = ['date', 'hosted', 'hostedListingId', 'agentContactId', 'agencyId', 'listingIds'] as const;

/** `Sat, Oct 4 · 11:00 AM`; a day in another form stays as it was written. */
export function _lsWhen(date: string, time: string): string {
  const noon = /^\d{4}-\d\d-\d\d$/.test(date) ? new Date(`${date}T12:00`) : undefined;
  const isDay = noon && !Number.isNaN(noon.getTime());
  const day = isDay ? noon.toLocaleDateString('en-US', { weekday: 'short', month: 'short', day: 'numeric' }) : date;
  return [day, time.trim()].filter(Boolean).join(' · ');
}

/** The agent who brings buyers to a home of the user's, as those buyers see them: from the booking, for they are no contact here. */
export function _lsHostAgentCard({ hosted = {} }: Pick<ShowingDay, 'hosted'>): AgentCard {
  const { agentName, agentEmail, agentPhone, brokerage } = hosted;
  const name = (text(agentName) || text(agentEmail) || 'Your agent').slice(0, 90);
  return {
    name,
    initials: initialsOf(name) || '·',
    title: 'Agent',
    firm: text(brokerage).slice(0, 80),
    phone: text(agentPhone).slice(0, 40),
    email: text(agentEmail).slice(0, 120),
    photo: '',
  };
}

/** `label` names the home of a hosted day. */
export function dayRow(day: ShowingDay, said: readonly Showing[], isOfListing: boolean, label: string): DayRow {
  const { id, hosted, hostedListingId = '', stops = [] } = day;
  const [date, time] = [text(day.date).slice(0, 10), hosted?.time || hm(text(day.time))];
  const first = stops.slice(0, 3).map(({ address, headline }) => address || headline || 'A home');
  const driven = `${first.join(', ')}${stops.length > 3 ? ` +${stops.length - 3}` : ''}`;
  return {
    id,
    date,
    time,
    when: _lsWhen(date, time),
    ...(hosted
      ? { hosted, listingId: hostedListingId, agentUrl: firstText(day, 'zevirAgentUrl') }
      : { hosted: { status: 'booked', agentName: text(day.name) || 'Your showing day', driven: true }, listingId: '', driven: true }),
    ...(isCalledOff(day) && { off: true }),
    listingType: stops[0]?.listingType || 'on_market',
    listing: isOfListing ? '' : hosted ? label : driven,
    zevirToken: text(day.zevirToken),
    answers: said.length,
    buyers: said.filter(({ buyerKey, role }) => buyerKey !== 'host' && role !== 'agent').length,
    feedback: said.map(({ buyer, interestLevel, priceReaction, feedback }) => ({
      who: text(buyer),
      interest: text(interestLevel),
      price: text(priceReaction),
      note: text(feedback).slice(0, longestNote),
    })),
  };
}

/** Showings that the booking service told of, save those that were booked here as well. */
async function noticed(
  { store }: App,
  listingId: string | undefined,
  agents: readonly Contact[],
  booked: readonly DayRow[],
): Promise<DayRow[]> {
  const found = listingId ? await store.find('showing', { listingId }) : [];
  for (const { id } of agents) found.push(...(await store.find('showing', { buyerAgentRef: `contact:${id}` })));
  const isBooked = (date: string, at: string): boolean => booked.some((day) => day.date === date && _lsAt(day.time) === at);
  return found.filter(isNoticed).flatMap((one) => {
    const [date, at] = [text(one.showingDate), text(one.showingTime)];
    if (!date || isBooked(date, at)) return [];
    const status = text(one.showingStatus) || 'Booked';
    const said = [one.interestLevel, one.priceReaction, one.feedback].some((words) => text(words)) ? [one] : [];
    const hosted = { status, agentName: text(one.buyerAgent), agentPhone: text(one.buyerAgentPhone), time: hm(at) };
    const day = { id: one.id, date, hosted, hostedListingId: text(one.listingId) };
    return { ...dayRow(day, said, Boolean(listingId), text(one.property)), notice: status, ...(isOff(one) && { off: true }) };
  });
}

/** Tells whether a booking is one of these people's. It may hold no more than a name, and so may a contact. */
function bookedBy(agents: readonly Contact[]): (hosted: Hosted) => boolean {
  const addresses = new Set(agents.flatMap(addressesHeld));
  const namesOf = (people: readonly Contact[]): Set<string> => new Set(people.map((one) => nameKey(displayName('contact', one))));
  const [names, unreached] = [namesOf(agents), namesOf(agents.filter((one) => !addressesHeld(one).length))];
  return ({ agentEmail, agentName }) => {
    const [address, name] = [text(agentEmail).toLowerCase(), nameKey(text(agentName))];
    return addresses.has(address) || (name !== '' && (address ? unreached : names).has(name));
  };
}

export async function showingsOf(app: App, { listingId, agentContactId, companyId }: ShowingsOf): Promise<DayRow[]> {
  const { store } = app;
  const agent = agentContactId ? store.get('contact', agentContactId) : null;
  const agency = companyId ? store.get('company', companyId) : null;
  const agents = agent ? [agent] : agency ? await store.find('contact', { companyId: agency.id }) : [];
  const isBrought = bookedBy(agents);
  const firm = _coNameCanon(firstText(agency ?? {}, 'companyName', 'name'));
  const isOfFirm = (hosted: Hosted): boolean => {
    const named = _coNameCanon(text(hosted.brokerage));
    // A name alone may be that of somebody at another firm.
    const isKnown = named === '' || text(hosted.agentEmail) !== '';
    return (named !== '' && named === firm) || (isKnown && isBrought(hosted));
  };
  const isAsked = (day: Lite<(typeof known)[number]>): boolean => {
    if (listingId) return day.hostedListingId === listingId || text(day.listingIds).includes(`"${listingId}"`);
    // An object comes as JSON.
    const hosted = day.hosted ? (JSON.parse(text(day.hosted)) as Hosted) : undefined;
    if (agentContactId) return hosted ? isBrought(hosted) : day.agentContactId === agentContactId;
    return companyId ? (hosted ? isOfFirm(hosted) : day.agencyId === companyId) : false;
  };
  const found: { id: string; date: string }[] = [];
  await eachInSteps(await store.findLiteSoon('showing_day', known), (day) => {
    if (isAsked(day)) found.push({ id: day.id, date: text(day.date) });
  });
  const rows: DayRow[] = [];
  for (const { id } of found.toSorted((a, b) => b.date.localeCompare(a.date)).slice(0, mostDays)) {
    const day = store.get('showing_day', id);
    if (!day) continue;
    const home = day.hostedListingId ? app.use(listings)._bzFindListing(day.hostedListingId) : undefined;
    const label = home ? homeLabel(home, store.get('property', propertyIdOf(home))) : '';
    const said = await store.find('showing', { showingDayId: id });
    if (!listingId) rows.push(dayRow(day, said, false, label));
    else {
      // On a day with several homes, this one has its own time, and its own words.
      const time = day.stops?.find((stop) => stop.listingId === listingId)?.at ?? day.time;
      const own = said.filter((one) => !one.listingId || one.listingId === listingId);
      rows.push(dayRow({ ...day, ...(time && { time }) }, own, true, label));
    }
  }
  const when = ({ date, time }: DayRow): string => `${date} ${_lsAt(time)}`;
  rows.push(...(await noticed(app, listingId, agents, rows)));
  return rows.toSorted((a, b) => when(b).localeCompare(when(a)));
}
