/** Writes pulled listings onto the records: each home once, whichever source names it. */
import type { App } from '#core/server/app.ts';
import { newId, type TableName } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { contactIndex, listings, openAddressBook, ownAgent, sales, surroundings, type HomeFacts } from '#packs/homes/server/door.ts';
import type { Listing, Property } from '#packs/homes/shared/home-records.ts';
import { BP_ACTIVE_RE, isOnMarket, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { uncapitalized } from '#packs/market/shared/title-case.ts';
import type { ListingCard, Pulled } from '../shared/feeds.ts';
import type { PhotoSource } from './photos.ts';
import { plainWords } from './sites/read-listing.ts';
import { wasDeleted } from './deleted.ts';
import { _siteListingTwin, _siteMlsKey, alsoKnownAs, onFile, readOnFile } from './twins.ts';

const dayMs = 86_400_000;
const yearMs = 365 * dayMs;
const lagDays = 45;
const isClosed = (status: string): boolean => /sold|closed/i.test(status);
/** Agents see their own listings in the service before anybody else may. */
const isUnfinished = (status: string): boolean => /\b(?:incomplete|draft)\b/i.test(status);

export interface Landed {
  type: TableName;
  id: string;
  created: boolean;
  changed: boolean;
}
export interface Landing {
  /** Gives nothing for a listing that is over and was never on file, or that names no home. */
  land(card: ListingCard): Promise<Landed | undefined>;
}

/** Under whom pulled listings go; see `ListingSource.agent`. */
type Agent = { name: string; ref: string } | undefined;
async function agentOf(app: App, whose: string, card: ListingCard): Promise<Agent> {
  const known = await app.use(contactIndex)();
  const person = (id: string | undefined): Agent => {
    const contact = id ? app.store.get('contact', id) : null;
    return contact ? { name: displayName('contact', contact), ref: `contact:${contact.id}` } : undefined;
  };
  const named = (name: string): Agent => {
    const [only, ...others] = known.byName(name);
    return name ? ((others.length ? undefined : person(only)) ?? { name, ref: '' }) : undefined;
  };
  if (whose === 'me') return person((await app.use(ownAgent)())?.id);
  if (whose === 'page') return named(card.listedBy);
  if (whose.startsWith('name:')) return named(whose.slice(5).trim());
  return person(whose.replace(/^contact:/, ''));
}

const homeFacts = ({ address, city, state, zip, beds, baths, sqft, lotSize, yearBuilt, propertyType }: ListingCard): HomeFacts => ({
  address,
  city,
  state,
  zip,
  beds,
  baths,
  sqft,
  lotSize,
  yearBuilt,
  propertyType,
});

const whatIsSaid = (said: Pulled): Pulled => onlyFilled(said);
/** What a source may correct of a home. */
const toldOfHome = ({ beds, baths, sqft, lotSize, yearBuilt, propertyType }: ListingCard): Pulled =>
  whatIsSaid({ beds, baths, sqft, lotSize, yearBuilt, propertyType });
/** What a source says of a listing, as far as it says anything. */
function toldBy({ price, status, description, listDate, dom, closePrice, closeDate }: ListingCard): Pulled {
  return whatIsSaid({
    listPrice: price,
    listingStatus: status,
    description,
    listDate,
    daysOnMarket: listDate ? '' : dom,
    soldPrice: closePrice,
    closeDate,
  });
}
const ofSale = new Set(['listingStatus', 'soldPrice', 'closeDate']);

/** What a source says of a listing and didn't say the last time. */
function newsIn(told: Pulled, listing: Fields, before: Pulled = {}): Pulled {
  // A description that came as HTML once, and that the user has tidied up since, says nothing new.
  const isTidied =
    text(listing['description']) !== before['description'] && plainWords(text(before['description'])) === told['description'];
  return Object.fromEntries(Object.entries(told).filter(([key, value]) => value !== before[key] && !(key === 'description' && isTidied)));
}

/**
 * Whether a listing takes over what a source says anew of a field. An empty one is always filled. What the user has changed stays
 * until the source says something else; of a listing that they typed themselves, the source tells the price and the status.
 */
function follows({ pulled, ...listing }: Partial<Listing> & Fields, source: PhotoSource, key: string): boolean {
  if (text(listing[key]) === '') return true;
  // A site may lag behind the listing service.
  if (source === 'site' && pulled?.mls) return false;
  return pulled?.[source] !== undefined || key === 'listPrice' || key === 'listingStatus';
}

/** The numbers under which the listing service offers a home, the newest last. */
function offeredAfter({ offeredAs = [] }: Partial<Listing>, { mls, status }: ListingCard): string[] {
  const number = _siteMlsKey(mls);
  if (!isOnMarket({ listingStatus: status })) return offeredAs.filter((one) => one !== number);
  return offeredAs.includes(number) ? offeredAs : [...offeredAs, number];
}

/** The number under which a home is on offer stands first, before those that it had. */
function ledBy(number: string | undefined, { mlsNumber = '', mlsAlso = [] }: Partial<Listing>): Partial<Listing> {
  const now = mlsAlso.find((one) => _siteMlsKey(one) === number);
  return now ? { mlsNumber: now, mlsAlso: [mlsNumber, ...mlsAlso.filter((one) => one !== now)].filter(Boolean) } : {};
}

/** What its source offers no longer. It may have been deleted since the pull began, which takes a while. */
export async function takeOffMarket({ store }: App, source: PhotoSource, { type, id }: Pick<Landed, 'type' | 'id'>): Promise<boolean> {
  const listing = store.get(type, id) as Listing | null;
  if (!listing) return false;
  const { pulled } = listing;
  const listingStatus = 'Off market';
  const told = { ...pulled, [source]: { ...pulled?.[source], listingStatus } };
  const fields: Partial<Listing> = { listingStatus, pulled: told, ...(source === 'mls' && { offeredAs: [] }) };
  await store.patch(type, id, fields as object, { actor: 'system', reason: `pulled:${source}` });
  return true;
}

/** What the user deleted comes back only with a pull that they ask for, and not by itself. */
export async function openLanding(
  app: App,
  source: PhotoSource,
  { whose = 'me', byItself = false }: { whose?: string; byItself?: boolean } = {},
): Promise<Landing> {
  const { store } = app;
  const offers = app.use(listings).onOffer();
  const [offered] = offers;
  if (!offered) throw new Error('There is no type of record for homes on offer. Add the real estate pack first.');
  const [book, known] = [await openAddressBook(app), await readOnFile(app)];
  const options = { actor: 'system', reason: `pulled:${source}` };

  /** The agent of a listing that names none. */
  function signedBy(type: TableName, agent: Agent, listing: Fields = {}): Fields {
    const key = offers.find((one) => one.type === type)?.key;
    if (!agent || !key || text(listing[key]) || text(listing[`${key}Ref`])) return {};
    return { [key]: agent.name, ...(agent.ref && { [`${key}Ref`]: agent.ref }) };
  }

  /** Fills what a home lacks, and corrects what this source has told otherwise before; gives whether it did. */
  async function followHome(home: Property, card: ListingCard): Promise<boolean> {
    await book.fill(home, homeFacts(card), options.reason);
    const { id, pulled } = home;
    if (source === 'site' && pulled?.mls) return false;
    const [told, before] = [toldOfHome(card), pulled?.[source] ?? {}];
    const corrected = Object.entries(told).filter(([key, value]) => before[key] !== undefined && before[key] !== value);
    const fields = { ...Object.fromEntries(corrected), pulled: { ...pulled, [source]: { ...before, ...told } } };
    await store.patch('property', id, fields, { ...options, onlyChanges: true });
    return corrected.length > 0;
  }

  /** Brings a listing on file in step with its source; gives whether anything changed. */
  async function update(type: TableName, id: string, card: ListingCard, propertyId: string | undefined): Promise<boolean> {
    const agent = await agentOf(app, whose, card);
    const listing = store.get(type, id) as (Listing & Fields) | null;
    if (!listing) return false;
    const closed = isClosed(card.status);
    const offeredAs = source === 'mls' ? offeredAfter(listing, card) : undefined;
    const newest = offeredAs?.at(-1);
    // One that is listed anew is taken off the market under its former number only.
    const isFormer = !closed && newest !== undefined && newest !== _siteMlsKey(card.mls);
    const [told, before] = [isFormer ? {} : toldBy(card), listing.pulled?.[source]];
    const news = Object.entries(newsIn(told, listing, before));
    // A sale is written by the feature that weighs who tells of it.
    const isOfSale = ([key]: [string, unknown]): boolean => closed && ofSale.has(key);
    if (news.some(isOfSale))
      await app.use(sales)._listingSold(type, listing, { source, price: card.closePrice, closeDate: card.closeDate });
    const knownAs = alsoKnownAs(listing, [card.mls], [card.url]);
    const fields: Fields = {
      ...Object.fromEntries(news.filter((one) => !isOfSale(one) && follows(listing, source, one[0]))),
      ...knownAs,
      ...ledBy(newest, { ...listing, ...knownAs }),
      // Its home may have been deleted as a double of the listing.
      ...(propertyId && !store.get('property', propertyIdOf(listing)) && { propertyRef: `property:${propertyId}`, property: card.address }),
      ...signedBy(type, agent, listing),
      ...(offeredAs && String(offeredAs) !== String(listing.offeredAs ?? []) && { offeredAs }),
      ...(news.length && { pulled: { ...listing.pulled, [source]: { ...before, ...told } } }),
    };
    if (Object.keys(fields).length) await store.patch(type, id, fields, options);
    if (fields['propertyRef']) await store.link(id, propertyId!);
    return Object.keys(fields).length > 0;
  }

  async function create(card: ListingCard, propertyId: string): Promise<Landed> {
    const agent = await agentOf(app, whose, card);
    const told = toldBy(card);
    const { type } = offered!;
    const listing = await store.put(
      type,
      {
        id: newId('Listing-'),
        name: `${card.address} — Listing`,
        property: card.address,
        propertyRef: `property:${propertyId}`,
        ...told,
        listingStatus: isClosed(card.status) ? 'Sold' : card.status || 'Active',
        ...(isClosed(card.status) && { saleSource: source }),
        ...(card.price && { originalPrice: card.price }),
        ...(card.mls && { mlsNumber: card.mls }),
        ...(card.url && { siteUrl: card.url }),
        ...signedBy(type, agent),
        ...(source === 'mls' && { offeredAs: offeredAfter({}, card) }),
        pulled: { [source]: told },
      },
      options,
    );
    await store.link(listing.id, propertyId);
    known.push(onFile(type, listing));
    return { type, id: listing.id, created: true, changed: true };
  }

  /** A site may offer a home for weeks after it was sold. */
  async function isJustSold(propertyId: string, { listDate }: ListingCard): Promise<boolean> {
    const since = localDay(new Date(app.now() - lagDays * dayMs));
    const own = (await store.find(offered!.type, { propertyRef: `property:${propertyId}` } as object)) as Listing[];
    return own.some(
      ({ listingStatus, closeDate }) => isClosed(text(listingStatus)) && text(closeDate) >= since && listDate <= text(closeDate),
    );
  }

  /** Whether a home that is not on file as one on offer is worth a listing. */
  function isWorthListing(card: ListingCard): boolean {
    const isLatelySold = isClosed(card.status) && app.now() - Date.parse(card.closeDate) < yearMs;
    const isOver = BP_ACTIVE_RE.test(card.status) && !isLatelySold;
    return card.address !== '' && !isOver && !isUnfinished(card.status) && !(byItself && wasDeleted(app, card));
  }

  /** Notes a sale on the home, and on the user's own listing of it, which may bear another number. */
  async function noteSale({ type }: Landed, propertyId: string, { closePrice, closeDate }: ListingCard): Promise<void> {
    const property = store.get('property', propertyId);
    if (!property) return;
    const sale = { source, price: closePrice, closeDate };
    await app.use(sales).propertySold(property, sale);
    for (const other of (await store.find(type, { propertyRef: `property:${propertyId}` } as object)) as Listing[])
      if (closeDate && isOnMarket(other) && text(other.listDate) <= closeDate) await app.use(sales)._listingSold(type, other, sale);
  }

  return {
    async land(given) {
      const card = { ...given, address: uncapitalized(given.address), city: uncapitalized(given.city) };
      const twin = _siteListingTwin(card, card.address ? book.find(card.address, card) : undefined, known);
      if (!twin && !isWorthListing(card)) return undefined;

      const ownHome = twin?.propertyId ? store.get('property', twin.propertyId) : null;
      const home = ownHome ?? (card.address ? (await book.home(homeFacts(card), options.reason)).property : null);
      const isCorrected = home !== null && (await followHome(home, card));
      if (twin) {
        const changed = await update(twin.type, twin.id, card, home?.id);
        const stored = store.get(twin.type, twin.id);
        if (stored) known[known.indexOf(twin)] = onFile(twin.type, stored);
        return { type: twin.type, id: twin.id, created: false, changed: changed || isCorrected };
      }
      if (!home || (source === 'site' && (await isJustSold(home.id, card)))) return undefined;
      const landed = await create(card, home.id);
      if (isClosed(card.status)) await noteSale(landed, home.id, card);
      else app.use(surroundings)._liEnqueue(home.id, landed.type, landed.id);
      return landed;
    },
  };
}
