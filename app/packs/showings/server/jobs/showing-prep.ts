/** Gets a showing day of today or tomorrow ready: its page, its offer reads, the buyers' itineraries and the confirmations. */
import { createHash } from 'node:crypto';
import { counted } from '#core/shared/counted.ts';
import { ownName } from '#core/shared/self.ts';
import type { Executor, Job, JobContext } from '#ai/agents/server/door.ts';
import { DAY, dayFrom } from '#ai/agents/shared/days.ts';
import type { Wish } from '#ai/agents/shared/proposal.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { buyers, listings } from '#packs/homes/server/door.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';
import { askedPrice, offerRead, offerReadHtml, standingOffer } from '#packs/values/shared/home-reads.ts';
import { confirmText, dayLabel, itineraryText } from '../../shared/day-mails.ts';
import { publishDay, type ShowingDay, type Stop } from '../../shared/showing-day.ts';
import { endOfDay } from '../../shared/stops.ts';
import { priceOf, priceOn } from '../flow/summary.ts';
import { nameOfDay, showingDays } from './days.ts';

const OFFER_STALE_DAYS = 7;

/** Changes with any stop's time or place, so that changed stops earn fresh mails. */
export function stopsVersion(stops: readonly Stop[]): string {
  const text = stops.map(({ id, at, address, listingId }) => [id, at, address, listingId].join('|')).join(';');
  return `${createHash('sha256').update(text).digest('hex').slice(0, 12)}:${stops.length}`;
}

type Work = (ctx: JobContext, day: ShowingDay & { stops: Stop[] }) => AsyncIterable<Omit<Wish, 'kind'>>;
const onDay = ({ id }: ShowingDay) => ({ entityType: 'showing_day', entityId: id });

const publishing: Work = async function* ({ app, queue }, day) {
  const stamp = `showing_prep:publish:${day.id}:${day.date}`;
  if ((day.zevirToken && !day.zevirClosedAt) || !app.answers(publishDay) || (await queue.seen(stamp))) return;
  yield {
    stamp,
    title: `Publish the Vozi Zevir for ${nameOfDay(day)}`,
    why: [`The day is ${dayLabel(day.date)}, and its Vozi Zevir is not up`],
    preview: { kind: 'text', text: 'Publishes the page on which your buyers rate each home. Nothing is sent.' },
    action: { type: 'publish_day', dayId: day.id },
  };
};

const offerReads: Work = async function* ({ app, queue, attempt, now }, day) {
  // Another agent brings buyers of their own to the user's listing.
  if (day.hosted) return;
  for (const { listingId: id, listingType, address = 'a stop' } of app.answers(offerReadHtml) ? day.stops : []) {
    const [type, stamp] = [listingType || 'on_market', `showing_prep:offer:${day.id}:${id}`];
    if (!id || (await queue.seen(stamp))) continue;
    const listing = app.use(listings)._bzFindListing(id);
    // There is nothing to offer on a home that is off the market or names no price.
    if (listing && !(isOnMarket(listing) && askedPrice(listing))) continue;
    const kept = await attempt(`offer read ${id}`, () => queue.self(offerReadHtml, { type, id, theme: 'app' }));
    const isOther = Boolean(kept?.read && listing && !standingOffer(listing));
    if (!kept || (!isOther && now - Date.parse(kept.read?.at ?? '') <= OFFER_STALE_DAYS * DAY)) continue;
    const old = isOther ? 'Its price has changed since its read' : `Its read is over ${OFFER_STALE_DAYS} days old`;
    yield {
      stamp,
      title: `Refresh the offer read on ${address}`,
      why: [`You show it on ${dayLabel(day.date)}`, kept.read ? old : 'It has no read yet'],
      preview: { kind: 'text', text: 'Works out anew what to offer on this home. Nothing is sent.' },
      action: { type: 'offer_read', listingType: type, listingId: id },
    };
  }
};

/** Nobody goes to a home whose agent said no, or that was sold meanwhile. */
const isShown = ({ app }: JobContext, { confirm }: ShowingDay, { id, listingId = '' }: Stop): boolean =>
  confirm?.[id]?.status !== 'declined' && isOnMarket(app.use(listings)._bzFindListing(listingId) ?? {});

const itineraries: Work = async function* (ctx, { stops: all, ...plan }) {
  const planned = all.filter((stop) => isShown(ctx, plan, stop));
  if (!planned.length) return;
  const day = { ...plan, stops: planned.map((stop) => ({ ...stop, price: priceOn(ctx.app, { ...plan, stops: planned }, stop) })) };
  const news = day.stops.flatMap(({ price }, at) => (price === priceOf(planned[at]!) ? [] : `:${at}=${price}`)).join('');
  const people = ctx.app.use(buyers)._bzBuyers(day.id);
  for (const buyer of ctx.people(people.map(({ id }) => ({ contactId: id })))) {
    const stamp = `showing_prep:itinerary:${day.id}:${buyer.contactId}:${day.date}:${stopsVersion(day.stops)}${news}`;
    if (await ctx.queue.seen(stamp)) continue;
    const body = itineraryText(day, buyer.firstName, ownName(ctx.app.loadConfig()));
    yield {
      stamp,
      replaces: true,
      title: `Send ${buyer.name || buyer.email} the itinerary for ${dayLabel(day.date)}`,
      why: [`${counted(day.stops.length, 'stop')}, as they stand now`],
      ...(await ctx.file({ ...onDay(day), recipients: [buyer], subject: `Our showings on ${dayLabel(day.date)}`, body })),
    };
  }
};

const confirmations: Work = async function* (ctx, day) {
  const own = _ownMailIdentity(ctx.app.loadConfig()).emails;
  const open = day.stops.filter((stop) => stop.agentContactId && isShown(ctx, day, stop));
  for (const stop of open) {
    const [agent] = ctx.people([{ contactId: stop.agentContactId ?? '' }]);
    const stamp = `showing_prep:confirm:${day.id}:${day.date}:${stopsVersion([stop])}`;
    // Nobody asks themselves about a listing of their own.
    if (!agent || own.includes(agent.email) || day.confirm?.[stop.id]?.status === 'confirmed' || (await ctx.queue.seen(stamp))) continue;
    const [place, body] = [stop.address || 'your listing', confirmText(day, stop, agent.firstName, ownName(ctx.app.loadConfig()))];
    yield {
      stamp,
      replaces: true,
      payload: { topic: stop.id },
      title: `Confirm ${place} with ${agent.name || agent.email}`,
      why: [`You show it on ${dayLabel(day.date)}, and the listing’s agent has not confirmed`],
      ...(await ctx.file({ ...onDay(day), recipients: [agent], subject: `Confirming our showing at ${place}`, body })),
    };
  }
};

const sorts: { readonly [kind: string]: Work } = {
  'qvl.publish': publishing,
  'qvl.offer_read': offerReads,
  'qvl.itinerary': itineraries,
  'qvl.confirm': confirmations,
};

/** Its mails are of no use once the last home has been seen; its page and its offer reads serve until the day ends. */
function isPast(kind: string, day: ShowingDay, now: number): boolean {
  const isMail = kind === 'qvl.itinerary' || kind === 'qvl.confirm';
  return (day.date ?? '') < dayFrom(now) || (isMail && endOfDay(day) < now);
}

export const showingPrep: Job = {
  name: 'showing_prep',
  // The day itself tells of its other changes.
  isOver({ kind, entityId }, { app }) {
    const day = app.store.get('showing_day', entityId);
    return !day || isPast(kind, day, app.now());
  },
  async *propose(ctx) {
    const days = await showingDays(ctx, 0, 1);
    if (days) ctx.looked(days.length, `${counted(days.length, 'showing day')} today or tomorrow`);
    for (const { stops = [], ...day } of days ?? [])
      for (const [kind, work] of Object.entries(sorts))
        if (stops.length && !ctx.off(kind) && !isPast(kind, { ...day, stops }, ctx.now))
          for await (const wish of work(ctx, { ...day, stops })) yield { kind, ...onDay(day), who: nameOfDay(day), ...wish };
  },
};

export const prepActions: { readonly [type: string]: Executor } = {
  async publish_day(action, _, { self }) {
    await self(publishDay, { recordId: firstText(action, 'dayId') });
    return { ok: true, note: 'the Vozi Zevir is up' };
  },
  async offer_read(action, _, { self }) {
    await self(offerRead, { type: firstText(action, 'listingType'), id: firstText(action, 'listingId'), force: true });
    return { ok: true, note: 'the offer read is fresh' };
  },
};
