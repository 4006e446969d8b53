import type { App } from '#core/server/app.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { fullMoney, shortMoney } from '#book/records/shared/short-money.ts';
import { buyers, forDays, listings } from '#packs/homes/server/door.ts';
import { lineOf } from '#packs/homes/shared/address-key.ts';
import { isFinished } from '#packs/homes/shared/buyer-zone.ts';
import type { BuyerNeed, BuyerZone } from '#packs/homes/shared/home-records.ts';
import { contactIdOf, homeLabel, isOnMarket, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { thumbAddress } from '#packs/homes/shared/photos.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { goesBy, namesTogether, type DayBuyer, type DayHome } from '../../shared/day-flow.ts';

const mostZones = 80;
const mostFound = 60;
const longestPhoto = 600;

const aliases: { readonly [wanted: string]: readonly string[] } = {
  beds: ['beds', 'bedrooms', 'bed'],
  baths: ['baths', 'bathrooms', 'bath'],
  price: ['listprice', 'price', 'askingprice'],
};

/** The first value of a record that stands under a name of this, however an import wrote that name. */
export function _sdReadFieldSrv(record: object, wanted: string): string {
  const names = aliases[wanted] ?? [wanted];
  const found = Object.entries(record).find(
    ([field, value]) => text(value) && names.includes(field.toLowerCase().replaceAll(/[\s_]/g, '')),
  );
  return found ? text(found[1]) : '';
}

/** One listing as a home to see; undefined when there is none of this id. `me` is the user's own contact. */
export function homeOf({ store, use }: App, id: string, me = ''): DayHome | undefined {
  const listing = use(listings)._bzFindListing(id);
  if (!listing) return undefined;
  const home = store.get('property', propertyIdOf(listing)) ?? ({} as AnyRecord);
  const priceRaw = _sdReadFieldSrv(listing, 'price');
  const amount = readAmount(priceRaw);
  const beds = firstText(home, 'beds') || _sdReadFieldSrv(listing, 'beds');
  const baths = firstText(home, 'baths') || _sdReadFieldSrv(listing, 'baths');
  const isKnown = (value: string): boolean => value !== '' && !/n\/a/i.test(value);
  const sqft = readAmount(firstText(home, 'sqft'));
  const place = (...fields: string[]): number | null => Number(firstText(home, ...fields)) || null;
  const type = listing._type || 'on_market';
  const agentContactId = contactIdOf(listing.listingAgentRef);
  const photo = [listing.zoneHero?.url, firstText(listing, 'photo', 'coverPhoto'), firstText(home, 'photo')].find(Boolean) ?? '';
  return {
    id,
    type,
    addr: lineOf(firstText(home, 'address'), home) || firstText(listing, 'address') || homeLabel(listing) || 'A home',
    town: firstText(home, 'city'),
    zip: firstText(home, 'zip'),
    price: amount ? fullMoney(amount) : priceRaw,
    priceRaw,
    beds,
    baths,
    facts: [isKnown(beds) && `${beds} bd`, isKnown(baths) && `${baths} ba`, sqft && `${sqft.toLocaleString('en-US')} sq ft`]
      .filter(Boolean)
      .join(' · '),
    status: firstText(listing, 'listingStatus', 'status'),
    lat: place('lat', 'latitude'),
    lon: place('lon', 'lng', 'longitude'),
    agentContactId,
    asksAgent: agentContactId !== '' && agentContactId !== me,
    thumb: thumbAddress(type, id),
    _photo: /^https:\/\//i.test(photo) ? photo.slice(0, longestPhoto) : '',
  };
}

const good = ({ fit }: { fit: string }): boolean => fit === 'high' || fit === 'mid';
const strongMatches = (need: BuyerNeed | undefined): number => (need?.matches?.rows ?? []).filter(good).length;

/** What the people on a page starred, want or asked to see. */
export function likedHomes({ starredHomes, wantHomes, requestedHomes }: BuyerZone): string[] {
  const all = [starredHomes, wantHomes, requestedHomes].flatMap((lists) => Object.values(lists ?? {}).flat());
  return [...new Set(all.map((one) => (typeof one === 'string' ? one : text(one.id))))].filter(Boolean);
}

/** The search that stands for a household: an open one, the latest changed first. */
async function needOf({ store }: App, contactIds: readonly string[]): Promise<BuyerNeed | undefined> {
  const found = await store.findAny('buyer_need', { buyerRef: contactIds.map((id) => `contact:${id}`) });
  const isOpen = (need: BuyerNeed): boolean => !/closed|lost|bought|paused/i.test(firstText(need, 'searchStatus', 'status'));
  return found.toSorted((a, b) => Number(isOpen(b)) - Number(isOpen(a)) || text(b.updatedAt).localeCompare(text(a.updatedAt)))[0];
}

function aboutNeed(need: BuyerNeed | undefined): string {
  const budget = readAmount(text(need?.priceMax)) ?? readAmount(text(need?.priceMin));
  const [area = ''] = text(need?.areas).split(',');
  return [budget && `${shortMoney(budget)} budget`, area.trim()].filter(Boolean).join(' · ');
}

export async function listBuyers(app: App, query: string): Promise<DayBuyer[]> {
  const { store } = app;
  const rows = (await store.findLiteSoon('buyer_zone', ['status', 'updatedAt']))
    .filter((zone) => zone.id && !isFinished(zone))
    .toSorted((a, b) => text(b.updatedAt).localeCompare(text(a.updatedAt)))
    .slice(0, mostZones);
  const list: DayBuyer[] = [];
  const onZone = new Set<string>();
  for (const { id } of rows) {
    const zone = store.get('buyer_zone', id);
    const people = app.use(buyers)._bzBuyers(id);
    if (!zone || !people.length) continue;
    const contactIds = people.map((one) => one.id);
    for (const one of contactIds) onZone.add(one);
    const need = await needOf(app, contactIds);
    const [liked, strong] = [likedHomes(zone).length, strongMatches(need)];
    const matches = strong > 0 && `${strong} strong match${strong > 1 ? 'es' : ''}`;
    list.push({
      key: `zone:${id}`,
      zoneId: id,
      zoneName: text(zone.name),
      live: isLive(zone),
      contactIds,
      name: namesTogether(people),
      sub: aboutNeed(need),
      zone: [liked > 0 && `${liked} liked`, matches].filter(Boolean).join(' · ') || (zone.roomToken ? 'Live' : 'Not published yet'),
    });
  }
  for (const { buyerRef } of await store.findLiteSoon('buyer_need', ['buyerRef'])) {
    const contactId = text(buyerRef).replace(/^contact:/, '');
    const contact = contactId && !onZone.has(contactId) ? store.get('contact', contactId) : null;
    const name =
      contact && ([firstText(contact, 'firstName'), firstText(contact, 'lastName')].filter(Boolean).join(' ') || text(contact.email));
    if (!name) continue;
    onZone.add(contactId);
    const sub = aboutNeed(await needOf(app, [contactId]));
    const zone = 'Gets a Rudi Zadu with this day';
    list.push({ key: `contact:${contactId}`, zoneId: '', zoneName: '', live: false, contactIds: [contactId], name, sub, zone });
  }
  return list.filter((buyer) => goesBy(buyer, query));
}

export interface Wanted {
  q?: string;
  zoneId?: string;
  contactIds?: string[];
  ids?: string[];
}
export async function listHomes(app: App, { q = '', zoneId = '', contactIds = [], ids = [] }: Wanted): Promise<DayHome[]> {
  const zone = zoneId ? app.store.get('buyer_zone', zoneId) : null;
  const need = q.trim() ? undefined : await needOf(app, contactIds);
  const isOffered = (id: string): boolean => isOnMarket(app.use(listings)._bzFindListing(id) ?? {});
  const wanted = q.trim()
    ? await app.use(forDays).search(q, mostFound)
    : [...ids, ...(zone ? likedHomes(zone).filter(isOffered) : []), ...(need ? await app.use(forDays).fits(need, contactIds) : [])];
  const me = (await app.use(listings)._bzMe())?.id;
  return [...new Set(wanted)].slice(0, mostFound).flatMap((id) => homeOf(app, id, me) ?? []);
}
