import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type AnyRecord, type TableName, tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { homesForSale } from '#day/start/server/door.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { sellerPageStatus } from '../../shared/seller-page.ts';
import { type OpenHouse, type Person, type SellerHome, sellerHomes } from '../../shared/start-routes.ts';

const openHouses = tableName('open_house');
const mostHomes = 600;

export function personOf({ store }: App, reference: unknown): Person | undefined {
  const id = text(reference).replace(/^contact:/, '');
  const contact = id && store.get('contact', id);
  return contact ? { id, name: displayName('contact', contact), email: text(contact.email) } : undefined;
}

/** The seller whom a listing links, else the one whom it only names. */
export function sellerOf(app: App, listing: AnyRecord): Person | undefined {
  const name = firstText(listing, 'seller');
  return personOf(app, listing['sellerRef']) ?? (name ? { id: '', name, email: name.includes('@') ? name : '' } : undefined);
}

const dayOf = (house: object): string => firstText(house, 'openHouseDate', 'date').slice(0, 10);

/** What is planned at each listing from today on, the earliest first. */
async function comingOpenHouses({ store, now }: App): Promise<Map<string, OpenHouse[]>> {
  const today = localDay(new Date(now()));
  const fields = ['listingRef', 'listing', 'status', 'openHouseDate', 'date', 'time', 'startTime', 'endTime', 'eventToken'];
  const coming = new Map<string, OpenHouse[]>();
  await eachInSteps(await store.findLiteSoon(openHouses, fields), (house) => {
    const date = dayOf(house);
    const listing = firstText(house, 'listingRef', 'listing').split(':').at(-1);
    if (!listing || date < today || /cancel/i.test(firstText(house, 'status'))) return;
    const time = firstText(house, 'time') || [firstText(house, 'startTime'), firstText(house, 'endTime')].filter(Boolean).join(' – ');
    coming.set(listing, [...(coming.get(listing) ?? []), { id: house.id, date, time, live: firstText(house, 'eventToken') !== '' }]);
  });
  for (const list of coming.values()) list.sort((a, b) => a.date.localeCompare(b.date) || a.time.localeCompare(b.time));
  return coming;
}

/** The homes on the agents' lists: those still on the market first, and among them the user's own. */
async function carriedHomes(app: App): Promise<SellerHome[]> {
  const { store, use } = app;
  const homes = use(homesForSale);
  const [me, coming, zones] = await Promise.all([
    homes.me(),
    comingOpenHouses(app),
    store.find('prospect_room', { entityType: 'seller_zone' }),
  ]);
  const pages = new Map(zones.map((zone) => [zone.entityId, zone]));
  const stillOpen = await app.use(publishing).stillOpen();
  const found: SellerHome[] = [];
  for (const { type, agents } of homes.types())
    await eachInSteps(await store.findLiteSoon(type as TableName, []), ({ id }) => {
      const listing = store.get(type, id) as AnyRecord | null;
      const home = listing && homes.summary(listing, type);
      if (!listing || !home) return;
      const { addr, town, price, status, thumb = '' } = home;
      const page = pages.get(id);
      found.push({
        id,
        type,
        addr,
        town,
        price,
        status,
        thumb,
        mine: me !== undefined && agents.some((key) => text(listing[`${key}Ref`]).includes(`contact:${me.id}`)),
        closed: homes.isClosed(status) || /sold/i.test(status),
        seller: sellerOf(app, listing),
        page: page && { live: isLive(page) || stillOpen.has(page.roomToken), url: text(page.url), publishedAt: text(page.publishedAt) },
        ohs: coming.get(id) ?? [],
      });
    });
  const order = ({ closed, mine }: SellerHome): number => Number(closed) * 2 - Number(mine);
  return found.toSorted((a, b) => order(a) - order(b) || a.addr.localeCompare(b.addr)).slice(0, mostHomes);
}

export const answerSellerHomes: Answered = answer(sellerHomes, {}, async (_, app) => ({
  ok: true,
  homes: await carriedHomes(app),
  canPublish: app.answers(sellerPageStatus),
}));
