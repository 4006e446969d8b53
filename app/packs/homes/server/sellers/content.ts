import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { townKey } from '../../shared/address-key.ts';
import { BN_NUM } from '../../shared/criteria.ts';
import { _bzFeedbackPublic, homeLabel, isSoldStatus, propertyIdOf, spokenFor } from '../../shared/listing.ts';
import type { HomeQuestion } from '../../shared/home-records.ts';
import type { NearbyHome, SellerContent } from '../../shared/seller-content.ts';
import type { SellerPart } from '../../shared/seller-page.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import type { FoundListing } from '../listings.ts';
import { _sdAgentCard } from '../zones/zone-records.ts';
import { around } from './around.ts';
import { _szDocsPayload } from './documents.ts';
import { openHousesAt } from './open-houses.ts';
import { _szTimelineFor, saleSteps } from './sale.ts';
import { _szThreadOf } from './thread.ts';
import { market, type Home } from '../door.ts';

const mostHomes = 8;
const mostShowings = 60;

/** Every showing once: the days that were planned, and answers that belong to none. */
async function showingsOf(app: App, listingId: string): Promise<Pick<SellerContent, 'showings' | 'coming'>> {
  const today = localDay(new Date(app.now()));
  const planned = (await app.use(around).days()).get(listingId) ?? [];
  const shown = new Map(planned.map(({ id, date, at }) => [id, { date, at, answers: 0 }]));
  for (const said of await app.store.find('showing', { listingId })) {
    const booked = firstText(said, 'showingStatus');
    if (/declin|cancel|request/i.test(booked)) continue;
    const date = _cfDayOf(firstText(said, 'showingDate', 'createdAt'));
    // The booking service mails about a showing that is planned here as well.
    const isPlanned = planned.some((one) => one.date === date && one.at !== '' && one.at === said.showingTime);
    if (!said.showingDayId && isPlanned) continue;
    const day = shown.get(said.showingDayId || said.id) ?? { date, at: said.showingTime ?? '', answers: 0 };
    if (said.role !== 'agent' && (!booked || said.answers || said.feedback)) day.answers += 1;
    shown.set(said.showingDayId || said.id, day);
  }
  const days = [...shown.values()].filter(({ date }) => date).toSorted((a, b) => b.date.localeCompare(a.date) || b.at.localeCompare(a.at));
  return {
    showings: days
      .filter(({ date }) => date <= today)
      .slice(0, mostShowings)
      .map(({ date, answers }) => ({ date, answers })),
    coming: days
      .filter(({ date }) => date > today)
      .map(({ date, at }) => ({ date, at }))
      .toReversed(),
  };
}

/** What a buyer of this home would look at, too: of a large town the homes that ask about as much. */
async function asking(app: App, listing: FoundListing, town: string): Promise<NearbyHome[]> {
  const { homes } = await app.use(market)();
  const own = BN_NUM(firstText(listing, 'listPrice', 'price'));
  const propertyId = propertyIdOf(listing);
  // A listing service may have the seller's own home as well.
  const isOwn = (home: Home): boolean => home.id === listing.id || (propertyId !== '' && propertyIdOf(home.listing) === propertyId);
  const isInTown = ({ property, listing: home }: Home): boolean =>
    townKey(firstText(property ?? {}, 'city') || firstText(home, 'city')) === townKey(town);
  return homes
    .filter((home) => !isOwn(home) && isInTown(home))
    .toSorted((a, b) => Math.abs(a.price - own) - Math.abs(b.price - own))
    .slice(0, mostHomes)
    .toSorted((a, b) => a.price - b.price)
    .map(({ address, price, listing: home, property }) => {
      const beds = firstText(property ?? {}, 'beds') || firstText(home, 'beds');
      return { address, price: _sdMoney(price), sub: beds && `${beds} bd` };
    });
}

/** What an agent tells a buyer alone is not for the seller, who reads what is public and what they said themselves. */
function answerFor({ a = '', public: isPublic, sellerSaid }: HomeQuestion): string {
  return !a || isPublic || (sellerSaid && a.startsWith(sellerSaid)) ? a : 'Answered by your agent.';
}

/** What sold in the town, but for this home. */
async function soldAround(app: App, { id }: FoundListing, town: string): Promise<NearbyHome[]> {
  const sold = town ? await app.use(around).sold() : [];
  return sold
    .filter((one) => townKey(one.town) === townKey(town) && one.id !== id)
    .slice(0, mostHomes)
    .map(({ address, price, sub }) => ({ address, price, sub }));
}

function dealOf(timeline: Awaited<ReturnType<typeof _szTimelineFor>>): NonNullable<SellerContent['deal']> {
  const { salePrice = 0, closingDate = '', milestones = [] } = timeline ?? {};
  const closing = milestones.find(({ key }) => key === 'closing');
  return { salePrice, closingDate, ...(closing?.date && { closesIn: closing.days }) };
}

/** Everything that the page and the week's mail say; with `afresh` its files are handed to the service again. */
export async function _szPayload(app: App, config: Config, listing: FoundListing, afresh: boolean = false): Promise<SellerContent> {
  const property = app.store.get('property', propertyIdOf(listing));
  const shows = (part: SellerPart): boolean => listing.sellerShow?.[part] !== false;
  const { name: agent } = await _sdAgentCard(app, config);
  const status = firstText(listing, 'listingStatus', 'status');
  const town = firstText(property ?? {}, 'city') || firstText(listing, 'city');
  const isSold = isSoldStatus(status);
  const timeline = isSold ? undefined : await _szTimelineFor(app, listing, property);
  const isUnderContract = !isSold && (timeline !== undefined || spokenFor.test(status));
  const note = text(listing.sellerUpdate);
  const questions = (listing.faq ?? []).filter((one) => one.q && (one.source === 'buyer' || one.public));
  const feedback = shows('feedback') && _bzFeedbackPublic(listing.sdFeedback);

  return {
    at: new Date(app.now()).toISOString(),
    home: {
      address: homeLabel(listing, property) || 'Your home',
      town: [town, firstText(property ?? {}, 'state')].filter(Boolean).join(', '),
      price: _sdMoney((isSold && firstText(listing, 'soldPrice')) || firstText(listing, 'listPrice', 'price')),
      status,
    },
    agent,
    steps: saleSteps(timeline?.milestones ?? [], isUnderContract, agent, isSold),
    ...(isUnderContract && { deal: dealOf(timeline) }),
    ...(note && { note: { text: note, at: text(listing.sellerUpdateAt) } }),
    ...(shows('showings') && { ...(await showingsOf(app, listing.id)), openHouses: await openHousesAt(app, listing) }),
    ...(feedback && { feedback }),
    ...(shows('questions') && {
      questions: questions.map((one) => ({ key: one.key ?? '', q: one.q ?? '', a: answerFor(one), at: one.at ?? '' })),
      canAnswer: listing.sellerCanAnswer === true,
    }),
    ...(shows('nearby') && town && { nearby: await asking(app, listing, town) }),
    ...(shows('sold') && { sold: await soldAround(app, listing, town) }),
    ...(shows('docs') && { docs: await _szDocsPayload(app, listing, afresh) }),
    ...(shows('thread') && { thread: _szThreadOf(listing) }),
  };
}
