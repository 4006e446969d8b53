// A seller's page comes down by the rule that the agent chose for it.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { isKeyElsewhere } from '#zones/links/shared/page-links.ts';
import { BP_ACTIVE_RE, isSoldStatus, listingStatus } from '../../shared/listing.ts';
import { _szRoomFor } from './publish.ts';

interface TakeDownRule {
  when?: 'never' | 'date' | 'sold' | 'sold30';
  date?: string;
}

/** How the agent wants the listing's page to come down; without a rule it stays. */
const _szTakeDownOf = (listing: AnyRecord): TakeDownRule => Object(listing['sellerTakeDown']);
const isDay = (text: string): boolean => /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(Date.parse(text));

function daysAfter(day: string, days: number): string {
  const noon = new Date(`${day}T12:00`);
  noon.setDate(noon.getDate() + days);
  return localDay(noon);
}

/** A listing, in whichever of the user's own types holds it. */
function _sdListingRec(app: App, id: string): { type: TableName; rec: AnyRecord } | null {
  for (const type of app.use(customTypes).all().keys()) {
    const rec = isTableName(type) && app.store.get(type, id);
    if (rec) return { type: type as TableName, rec };
  }
  return null;
}

interface TakenDown {
  ok: true;
  none?: true;
  already?: true;
  unpublishedAt?: string;
  /** The service has not confirmed it yet, so the page may still open. */
  error?: string;
}

export async function _szUnpublishCore(app: App, listingId: string, why = ''): Promise<TakenDown> {
  const pages = app.use(publishing);
  const own = (await app.store.find('prospect_room', { entityId: listingId, entityType: 'seller_zone' })).filter((one) => one.roomToken);
  // Two listings that were merged may each have brought a page.
  const rank = (one: Zone): number => (one.teamZone ? 2 : isLive(one) ? 0 : 1);
  const [zone, ...others] = own.toSorted((a, b) => rank(a) - rank(b));
  if (!zone) return { ok: true, none: true };
  for (const other of others) if (isLive(other) && !other.teamZone) await pages.unpublish(other.id, why);
  if (zone.unpublishedAt) {
    if (!(await pages.stillOpen()).has(zone.roomToken)) return { ok: true, already: true };
    const { error } = await pages.unpublish(zone.id, zone.unpublishReason);
    return { ok: true, already: true, ...(error && { error }) };
  }
  const { unpublishedAt, error } = await pages.unpublish(zone.id, why);
  const text = `Seller page taken down${why && `: ${why}`}.${error ? ' It closes as soon as the service answers.' : ''}`;
  await app
    .use(notes)
    .addNoteToEntity(_sdListingRec(app, listingId)?.type ?? 'on_market', listingId, { text, system: true, kind: 'seller_page' });
  app.log(`[seller-zone] unpublished ${listingId}${why && ` (${why})`}`);
  return { ok: true, unpublishedAt, ...(error && { error }) };
}

/**
 * Wherever a page was taken down or deleted, its listing names it no more: a colleague may publish one then. The page of a lost
 * computer that goes on here is this one's to publish from now on.
 */
export async function followSellerPage(app: App, { action, table, record, previous }: Write): Promise<void> {
  const { entityType, entityId = '', teamZone, ...zone } = record as Zone;
  if (table !== 'prospect_room' || entityType !== 'seller_zone' || teamZone) return;
  const isUp = action !== 'delete' && isLive(zone);
  if (isUp && (!zone.handedFrom || zone.handedFrom === previous?.['handedFrom'])) return;
  const listing = _sdListingRec(app, entityId);
  if (isUp) {
    const page = { sellerPageUrl: zone.url ?? '', pageInstallId: app.loadConfig().installId };
    return void (listing && (await app.store.patch(listing.type, entityId, page as Partial<AnyRecord>, { actor: 'system' })));
  }
  if (!listing?.rec['sellerPageUrl'] || isKeyElsewhere(listing.rec, app.loadConfig())) return;
  const other = await _szRoomFor(app, entityId);
  if (!other || !isLive(other)) await app.store.patch(listing.type, entityId, { sellerPageUrl: '' }, { actor: 'system' });
}

/** The day on which a page is due to come down, and why; nothing while it stays. */
async function dueOf({ store }: App, zone: Zone, listing: AnyRecord, today: string): Promise<{ day: string; why: string } | undefined> {
  const { when, date = '' } = _szTakeDownOf(listing);
  if (when === 'date') return isDay(date) ? { day: date, why: `on ${date}` } : undefined;
  if (when !== 'sold' && when !== 'sold30') return undefined;

  const status = listingStatus(listing);
  const isSold = isSoldStatus(status);
  const isOff = isSold || BP_ACTIVE_RE.test(status);
  const saleDay = isSold ? firstText(listing, 'soldDate', 'closeDate', 'closingDate').slice(0, 10) : '';
  // Without a day of sale, the day on which it was first seen off the market counts; back on the market, it starts over.
  const offMarketSeenAt = isOff ? (zone.offMarketSeenAt ?? (isDay(saleDay) ? undefined : today)) : undefined;
  if (offMarketSeenAt !== zone.offMarketSeenAt) await store.patch('prospect_room', zone.id, { offMarketSeenAt }, { actor: 'system' });
  const day = isDay(saleDay) ? saleDay : offMarketSeenAt;
  if (!day) return undefined;
  const event = isSold ? 'it sold' : 'it came off the market';
  return when === 'sold' ? { day, why: event } : { day: daysAfter(day, 30), why: `30 days after ${event}` };
}

/** Takes down the pages that are due; gives their number. */
export async function _szTakeDownSweep(app: App): Promise<number> {
  const today = localDay(new Date(app.now()));
  let count = 0;
  for (const zone of (await app.store.find('prospect_room', { entityType: 'seller_zone' })).filter(isLive)) {
    try {
      const listing = _sdListingRec(app, zone.entityId ?? '')?.rec;
      const due = listing && (await dueOf(app, zone, listing, today));
      // Whoever published it again after that day wants it up.
      if (!due || due.day > today || due.day === zone.ruleDay) continue;
      await _szUnpublishCore(app, listing.id, `${due.why}, as set when the page was made`);
      await app.store.patch('prospect_room', zone.id, { ruleDay: due.day }, { actor: 'system' });
      count += 1;
    } catch (error) {
      app.log(`[seller-zone] take-down sweep: ${reasonOf(error)}`);
    }
  }
  return count;
}
