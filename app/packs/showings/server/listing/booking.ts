// Showings that other agents book on the user's listings: each has its page, and a mail with the way in.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId } from '#core/shared/records.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import { listingAgents, listings } from '#packs/homes/server/door.ts';
import { turns } from '#zones/hub/server/door.ts';
import { _lsAt } from '../../shared/clock.ts';
import { dayLabel, hm } from '../../shared/day-mails.ts';
import { bookShowing, type Booking } from '../../shared/listing-showings.ts';
import { publishDay, type Hosted, type ShowingDay } from '../../shared/showing-day.ts';
import { toldOnPage, usualMins, wasShown } from '../../shared/stops.ts';
import { homeOf } from '../flow/homes.ts';
import { pullAnswers } from '../ratings/answers.ts';
import { askService } from '../ratings/publish.ts';

const type = 'showing_day';
type Booked = Extract<NonNullable<typeof bookShowing.answer>, { ok: true }>;

/** Mails the visiting agent when and where, how to get in, and the link to their page; once the home was shown, only the link. */
async function mailHost(app: App, dayId: string): Promise<Booked['mail']> {
  const day = app.store.get(type, dayId);
  const to = text(day?.hosted?.agentEmail);
  if (!day || !isFullAddress(to)) return { ok: false, error: to ? `${to} is no email address.` : '' };
  const config = app.loadConfig();
  const listing = app.use(listings)._bzFindListing(text(day.hostedListingId));
  const card = await app.use(listingAgents)._lsAgentCardFor(config, listing ?? {});
  const [stop] = day.stops ?? [];
  const where = [stop?.address, stop?.town].filter(Boolean).join(', ');
  const when = `${dayLabel(text(day.date))}${phrase(' at ', text(day.hosted?.time) || hm(day.time))}`;
  const link = text(day.zevirAgentUrl);
  const isOver = wasShown(text(day.date), stop?.at || day.hosted?.time, new Date(app.now()));
  const access = isOver
    ? []
    : [
        phrase('Getting in: ', text(listing?.showingInstructions)),
        phrase('Lockbox: ', text(listing?.lockboxCode)),
        phrase('Note: ', text(day.hosted?.notes)),
      ].filter(Boolean);
  const hello = `Hi ${firstNameOf(text(day.hosted?.agentName)) || 'there'},`;
  const opening = isOver ? `Thank you for showing ${where} on ${when}.` : `Your showing of ${where} is booked for ${when}.`;
  const about = link && 'Your page has a link for your buyers, on which they tell us what they think of the home:';
  const from = [card.name, card.firm, card.phone, card.email].filter(Boolean);
  const lines = (parts: readonly string[]): string => xmlText(parts.join('\n')).replaceAll('\n', '<br>');
  const answer = await app.use(sending)._sendEmailDirect(config, {
    purpose: 'service',
    to: [to],
    subject: `Showing of ${where} · ${when}`.slice(0, 200),
    text: [hello, opening, access.join('\n'), about && `${about}\n${link}`, from.join('\n')].filter(Boolean).join('\n\n'),
    html: [
      `<p>${xmlText(hello)}</p><p>${xmlText(opening)}</p>`,
      access.length > 0 && `<p>${lines(access)}</p>`,
      link && `<p>${xmlText(about)}<br><a href="${xmlText(link)}">${xmlText(link)}</a></p>`,
      `<p>${lines(from)}</p>`,
    ]
      .filter(Boolean)
      .join(''),
  });
  return answer.ok ? { ok: true } : { ok: false, error: answer.error };
}

async function publishFor(app: App, dayId: string): Promise<Pick<Booked, 'published' | 'publishError'>> {
  const answer = await app.api(publishDay, { recordId: dayId });
  return answer.ok ? { published: true } : { published: false, publishError: answer.error };
}

const isSameAgent = (hosted: Hosted, { agentEmail, agentName }: Booking): boolean =>
  agentEmail ? text(hosted.agentEmail).toLowerCase() === agentEmail.toLowerCase() : nameKey(text(hosted.agentName)) === nameKey(agentName);

async function book(app: App, booking: Booking): Promise<Booked> {
  const { store } = app;
  const { listingId, date, time, agentName, agentEmail, agentPhone, brokerage, notes, source } = booking;
  const listing = app.use(listings)._bzFindListing(listingId);
  const home = homeOf(app, listingId);
  if (!listing || !home) throw new Refusal('That listing is not on file any more.');
  const { mine, agent } = await app.use(listingAgents)._lsMine(app.loadConfig(), listing);
  if (!mine)
    throw new Refusal(
      `This is ${agent.name ? `${agent.name}’s` : 'another agent’s'} listing. It books here once you manage their listings.`,
    );

  const at = _lsAt(time);
  const same = (await store.find(type, { hostedListingId: listingId })).find(
    (day) => day.hosted && !isCalledOff(day) && day.date === date && text(day.stops?.[0]?.at) === at && isSameAgent(day.hosted, booking),
  );
  if (same) return { ok: true, id: same.id, duplicate: true, mail: { ok: false }, published: Boolean(same.zevirToken) };
  const said = /^\d\d:\d\d$/.test(time) ? hm(time) : time;
  const id = newId('Sdy-', 5);
  const { type: listingType, addr: address, town, priceRaw: price, beds, baths } = home;
  await store.put(type, {
    id,
    name: `${agentName || agentEmail} — ${address}`,
    date,
    status: 'Booked',
    hostedListingId: listingId,
    hosted: { status: 'booked', agentName, agentEmail, agentPhone, brokerage, notes, source, time: said },
    stops: [{ id: newId('stop-'), at, mins: usualMins, listingId, listingType, address, town, price, beds, baths }],
  } as Partial<ShowingDay> & { id: string });
  const published = await publishFor(app, id);
  const mail = agentEmail ? await mailHost(app, id) : { ok: false };
  return { ok: true, id, mail, ...published };
}

/** One booking at a time for a listing: two presses are one showing. */
export const bookOnce = (app: App, booking: Booking): Promise<Booked> =>
  app.use(turns)(`showings of ${booking.listingId}`, () => book(app, booking));

export async function resend(app: App, id: string): Promise<void> {
  const day = app.store.get(type, id);
  if (!day?.hosted) throw new Refusal('That showing is gone.');
  if (isCalledOff(day)) throw new Refusal('This showing is called off. Set it to booked again first.');
  if (!text(day.hosted.agentEmail)) throw new Refusal('This agent has no email address on the booking.');
  // The page that the mail leads to tells the same hour.
  if (!day.zevirToken || day.zevirClosedAt || day.zevirShows !== toldOnPage(day)) await publishFor(app, id);
  const { ok, error } = await mailHost(app, id);
  if (!ok) throw new Refusal(error || 'The email did not go out.');
}

/** Takes a showing off, with its page: what was said there is fetched first and stays on the listing. */
export async function removeShowing(app: App, id: string): Promise<void> {
  const day = app.store.get(type, id);
  if (!day?.hosted) throw new Refusal('That showing is gone.');
  if (day.zevirToken) {
    await pullAnswers(app);
    await askService(app, 'remove', { zevir: day.zevirToken });
  }
  await app.store.remove(type, id);
}
