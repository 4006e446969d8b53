/** What sold in the agent's patch: kept for comparing prices, and noted on the homes that are on file. */
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import { openAddressBook, sales } from '#packs/homes/server/door.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import type {} from '#packs/market/shared/county.ts';
import { uncapitalized } from '#packs/market/shared/title-case.ts';
import type { Closing, ListingCard } from '../shared/feeds.ts';
import { _siteListingTwin, _siteMlsKey, readOnFile, type OnFile } from './twins.ts';

const dayMs = 86_400_000;
/** For how long a sale says something of today's prices. */
const keptDays = 2 * 365;

/** The zips in which the agent works, from the counties that they watch. */
export const patchOf = ({ countySources }: Config): string[] => [...new Set((countySources ?? []).flatMap(({ zips }) => zips ?? []))];

/** Notes a sale on the listing that it ended, or on the home where no listing of it is open. */
async function noteSale(app: App, card: ListingCard, home: string | undefined, known: readonly OnFile[]): Promise<void> {
  const { closePrice, closeDate } = card;
  const sale = { source: 'mls', price: closePrice, closeDate };
  const ofHome = known.filter((one) => one.live && one.propertyId === home);
  const twin = _siteListingTwin(card, home, known) ?? (home ? ofHome.find(({ mls }) => !mls.length) : undefined);
  const listing = twin && (app.store.get(twin.type, twin.id) as Listing | null);
  const isOlder = listing && (text(listing.listDate) || text(listing.createdAt)).slice(0, 10) <= closeDate;
  if (twin && listing && isOlder) {
    const isNoted = text(listing.soldPrice) === String(closePrice) && listing.closeDate === closeDate;
    if (!isNoted) await app.use(sales)._listingSold(twin.type, listing, sale);
  } else if (home && !ofHome.length) {
    const property = app.store.get('property', home);
    if (property) await app.use(sales).propertySold(property, sale);
  }
}

async function dropOldClosings({ store, now }: App): Promise<void> {
  const oldest = localDay(new Date(now() - keptDays * dayMs));
  const stale: string[] = [];
  await eachInSteps(
    await store.findLiteSoon('mls_closing', ['closeDate']),
    ({ id, closeDate }) => void (text(closeDate) < oldest && stale.push(id)),
  );
  for (const id of stale) {
    await pause();
    await store.remove('mls_closing', id);
  }
}

export async function landClosings(app: App, cards: readonly ListingCard[]): Promise<void> {
  if (!cards.length) return;
  const [book, known] = [await openAddressBook(app), await readOnFile(app)];
  for (const card of cards) {
    // Writing waits for nothing, so others must be given their turn.
    await pause();
    const { address, city, state, zip, closePrice, closeDate, sqft, beds, baths, yearBuilt, propertyType, mls } = card;
    if (!address || !_siteMlsKey(mls) || card.status === 'Leased') continue;
    const id = `Closing-${_siteMlsKey(mls)}`;
    const before = app.store.get('mls_closing', id);
    if (before && before.closePrice === closePrice && before.closeDate === closeDate) continue;
    await noteSale(app, card, book.find(address, card), known);
    // Kept last: what stopped half-way comes again.
    const sold = {
      address: uncapitalized(address),
      city: uncapitalized(city),
      state,
      zip,
      closePrice,
      closeDate,
      sqft,
      beds,
      baths,
      yearBuilt,
      propertyType,
      mls,
    };
    await app.store.put('mls_closing', { id, ...sold });
  }
  await dropOldClosings(app);
}

/** The closings in a zip since a day. */
export async function closingsIn({ store }: App, zip: string, since: string): Promise<Closing[]> {
  return (await store.find('mls_closing', { zip })).filter(({ closeDate }) => closeDate >= since);
}
