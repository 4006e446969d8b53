// What a contract on a home means for its listing, and for the search of those who buy it.
import type { App } from '#core/server/app.ts';
import type { Incoming, Write } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { homesForSale } from '#day/start/server/door.ts';
import { type EventRecord, isCalledOff } from '#packs/events/shared/event.ts';
import { BN_NUM } from '../shared/criteria.ts';
import type { BuyerZone, Listing, Property } from '../shared/home-records.ts';
import { _siteLive, contactIdOf, idOf, isOnMarket, listingStatus, propertyIdOf } from '../shared/listing.ts';
import { _bzProcessFor } from '../shared/zone-content.ts';
import { isClosed, isOpen, type Transaction } from '../shared/transaction.ts';
import { _bzBuyers } from './buyers.ts';
import { listings, sales } from './door.ts';
import { wholeAddress } from './for-sale.ts';
import { holdHomesMails } from './mails/homes-mail.ts';
import { searches } from './matching/searches.ts';

const openHouses = tableName('open_house');

type State = 'open' | 'closed' | 'off';
function stateOf(sale: Transaction): State {
  if (isOpen(sale)) return 'open';
  return isClosed(sale) ? 'closed' : 'off';
}

interface Turn {
  state: State;
  /** How the contract stood before. */
  was: State | undefined;
  closedOn: string;
  wasClosedOn: string;
}

/** What the listing says of its sale is what the closed contract had told it; it may have been sold or put up for sale again since. */
function isToldBy(before: Transaction | undefined, { soldPrice, ...listing }: Listing): boolean {
  if (!before || !isClosed(before) || !/sold|closed/i.test(listingStatus(listing))) return false;
  return !BN_NUM(before.salePrice) || BN_NUM(before.salePrice) === BN_NUM(soldPrice);
}

/** Whether another contract under way has the same home on offer, or the same buyer. */
async function isHeldByOther({ store }: App, { id, ...contract }: Transaction, field: 'listingRef' | 'buyerRef'): Promise<boolean> {
  const reference = text(contract[field]);
  return reference !== '' && (await store.find('transaction', { [field]: reference })).some((one) => one.id !== id && isOpen(one));
}

async function followOnListing(app: App, sale: Transaction, before: Transaction | undefined, turn: Turn): Promise<void> {
  const { state, closedOn } = turn;
  const listing = app.use(listings)._bzFindListing(idOf(sale.listingRef));
  if (!listing) return;
  // Past clients, sold prices and cards go by the home.
  const home = app.store.get('property', propertyIdOf(listing));
  if (home && !text(sale.propertyRef) && !text(sale.property)) {
    const named = { property: firstText(home, 'address', 'name'), propertyRef: `property:${home.id}` };
    await app.store.patch('transaction', sale.id, named, { actor: 'system', reason: 'contract' });
    await app.store.link(sale.id, home.id);
  }
  const mark = (status: string): Promise<unknown> =>
    app.store.patch(listing._type, listing.id, { listingStatus: status } as object, { actor: 'system', reason: 'contract' });
  const status = listingStatus(listing);
  const isTold = sale.listingRef === before?.listingRef && isToldBy(before, listing);
  // It was closed by a slip, or the closing was put off.
  const unsold = { listingStatus: state === 'open' ? 'Pending' : 'Active', soldPrice: '', closeDate: '', saleSource: '' };
  if (state !== 'closed' && isTold)
    return void (await app.store.patch(listing._type, listing.id, unsold as object, { actor: 'system', reason: 'contract' }));
  if (state === 'open' && _siteLive(status)) await mark('Pending');
  if (state === 'off' && /^pending$/i.test(status) && !(await isHeldByOther(app, sale, 'listingRef'))) await mark('Active');
  // Corrected later, without a day, it closed when it did.
  const closeDate = isTold ? text(sale.closingDate).slice(0, 10) : closedOn;
  const isNews = turn.was !== 'closed' || sale.listingRef !== before?.listingRef;
  // It may be for sale again since.
  if (state === 'closed' && (isNews || isTold) && text(listing.listDate) <= closedOn)
    await app.use(sales)._listingSold(listing._type, listing, { price: sale.salePrice, closeDate });
}

/** The home is among the records of whoever owns it, as when the user names them. */
async function moveHome({ store }: App, home: Property, ownerRef: unknown): Promise<void> {
  const [earlier, owner] = [contactIdOf(home.ownerRef), contactIdOf(text(ownerRef))];
  if (owner) await store.link(home.id, owner);
  if (earlier && earlier !== owner) await store.unlink(home.id, earlier);
}

/** The home is its buyer's from the closing on, unless it has changed hands again since. */
async function followOnHome(app: App, sale: Transaction, before: Transaction | undefined, closedOn: string): Promise<void> {
  const { store } = app;
  const { propertyRef, buyer, buyerRef, salePrice = '' } = sale;
  const home = store.get('property', idOf(propertyRef));
  if (!home || !contactIdOf(buyerRef)) return;
  const why = { actor: 'system', reason: 'contract' } as const;
  if (home.ownerRef === buyerRef) {
    const isToldHere = before && isClosed(before) && BN_NUM(home.purchasePrice) === BN_NUM(before.salePrice);
    const corrected = { purchasePrice: salePrice, purchaseDate: text(sale.closingDate).slice(0, 10) || text(home.purchaseDate) };
    if (isToldHere) await store.patch('property', home.id, corrected, { ...why, onlyChanges: true });
  } else if (text(home.purchaseDate) <= closedOn) {
    const bought = { owner: text(buyer), ownerRef: text(buyerRef), purchasePrice: salePrice, purchaseDate: closedOn };
    await store.patch('property', home.id, bought, why);
    await moveHome(app, home, buyerRef);
  }
}

/** What the home says of a closing that did not take place is taken back; the sale before it stands again, as far as it is on file. */
async function takeBackHome(app: App, sale: Transaction, before: Transaction): Promise<void> {
  const { store } = app;
  const home = store.get('property', idOf(before.propertyRef));
  if (!home) return;
  const isToldHere = (price: unknown): boolean => BN_NUM(price) === BN_NUM(before.salePrice);
  const isBuyers = contactIdOf(before.buyerRef) !== '' && home.ownerRef === before.buyerRef && isToldHere(home.purchasePrice);
  const sold = (await store.find('transaction', { propertyRef: before.propertyRef! })).filter((one) => one.id !== sale.id && isClosed(one));
  const earlier = sold.toSorted((one, other) => text(one.closingDate).localeCompare(text(other.closingDate))).at(-1);
  const bought = { salePrice: home.purchasePrice, closingDate: home.purchaseDate };
  const { salePrice = '', closingDate = '' } = earlier ?? (isBuyers ? {} : bought);
  const isSellers = earlier?.buyerRef === sale.sellerRef;
  const unsold = {
    ...(isToldHere(home.lastSalePrice) && { lastSalePrice: salePrice, lastSaleDate: closingDate, saleSource: salePrice ? 'agent' : '' }),
    ...(isBuyers && { owner: text(sale.seller), ownerRef: text(sale.sellerRef) }),
    ...(isBuyers && { purchasePrice: isSellers ? salePrice : '', purchaseDate: isSellers ? closingDate : '' }),
  };
  await store.patch('property', home.id, unsold, { actor: 'system', reason: 'contract', onlyChanges: true });
  if (isBuyers) await moveHome(app, home, sale.sellerRef);
}

/** The offer that led to a contract falls with it. */
async function followOnOffer({ store }: App, { listingRef, buyerRef, buyer }: Transaction): Promise<void> {
  if (!text(listingRef) || !(text(buyerRef) || text(buyer))) return;
  for (const offer of await store.find('offer', { listingRef: listingRef! })) {
    // Not every buyer is on file.
    const isTheirs = text(buyerRef) ? offer.buyerRef === buyerRef : !text(offer.buyerRef) && text(offer.buyer) === text(buyer);
    if (isTheirs && /accept/i.test(text(offer.offerStatus)))
      await store.patch('offer', offer.id, { offerStatus: 'Fell through' }, { actor: 'system', reason: 'contract' });
  }
}

/** Nobody comes to see a home that is no longer for sale. Once it is again, what was called off for that alone takes place. */
export async function followOpenHouses({ store, use, now, broadcast }: App, { action, table, record, previous }: Write): Promise<void> {
  const isFor = isOnMarket(record);
  if (action !== 'update' || isFor === isOnMarket(previous ?? {}) || !use(listings).isOffered(table)) return;
  const ids: string[] = [];
  for (const house of (await store.find(openHouses, { listingRef: `${table}:${record.id}` })) as EventRecord[]) {
    const { startsAt } = _evWindowMs({ ...house, date: firstText(house, 'openHouseDate', 'date') });
    const { _stoodAs } = house;
    if (startsAt <= now() || isCalledOff(house) !== isFor || (isFor && _stoodAs === undefined)) continue;
    const next = isFor ? { status: _stoodAs, _stoodAs: undefined } : { status: 'Cancelled', _stoodAs: text(house.status) };
    await store.patch(openHouses, house.id, next as object, { actor: 'system', reason: isFor ? 'on the market again' : 'off the market' });
    ids.push(house.id);
  }
  if (ids.length) broadcast({ type: 'open_houses_followed', ids, home: firstText(record, 'property', 'address', 'name'), isOff: !isFor });
}

/** In place: an open house that somebody puts on or off, here or at a colleague’s, no longer goes by its listing. */
export function keepOwnWord({ table, record, previous, actor }: Incoming): void {
  if (table !== openHouses || actor === 'system' || !previous || text(record['status']) === text(previous['status'])) return;
  delete record['_stoodAs'];
}

/** In place: visitors look up where an open house is, and its listing's name tells the street alone. */
export function placeOpenHouse({ use }: App, { table, record }: Incoming): void {
  if (table !== openHouses || text(record['address'])) return;
  const listing = use(listings)._bzFindListing(idOf(record['listingRef'] as string | undefined));
  const home = listing && use(homesForSale).summary(listing, listing._type);
  const place = firstText(record, 'location', 'venue');
  if (home && (!place || place === home.addr)) record['location'] = wholeAddress(home);
}

/** How far a household is, as its page shows it; the user may have put it further. */
async function followOnPages(app: App, pages: readonly BuyerZone[], { state, was }: Turn, isNews: boolean): Promise<void> {
  const stage = { open: 'contract', closed: 'closing', off: 'search' }[state];
  if (!_bzProcessFor(app.loadConfig()).some(({ key }) => key === stage)) return;
  for (const page of pages) {
    // Where this contract had put the page, its next turn moves it on or back.
    const isOwn = (page.stage === 'contract' && was === 'open') || (page.stage === 'closing' && was === 'closed');
    const mayMove = isOwn || (isNews && state !== 'off' && page.stage !== 'closing');
    if (mayMove) await app.store.patch('buyer_zone', page.id, { stage }, { actor: 'system', reason: 'contract' });
  }
}

/** A household looks for one home, each of them with a search of their own. */
async function followOnSearches(app: App, buyerId: string, turn: Turn): Promise<void> {
  const { state, was, closedOn } = turn;
  const pages = app.store.findLeanIds('buyer_zone', app.store.getLinked(buyerId));
  let isNews = state === 'open';
  const people = new Set([buyerId, ...pages.flatMap(({ id }) => _bzBuyers(app, id).map((one) => one.id))]);
  for (const id of people)
    for (const need of await app.use(searches)._bnNeedsForContact(id)) {
      const status = text(need.searchStatus) || 'Active';
      // A contract that is opened again after its closing takes the search along that ended with it.
      const isReopened = was === 'closed' && /^closed — bought$/i.test(status) && text(need.closedAt) === turn.wasClosedOn;
      const [isActive, isBuying] = [/^active$/i.test(status), /^under contract$/i.test(status) || isReopened];
      const next =
        state === 'open' && (isActive || isReopened)
          ? { searchStatus: 'Under contract', closedAt: '' }
          : state === 'off' && isBuying
            ? { searchStatus: 'Active', closedAt: '' }
            : state === 'closed' && (isActive || isBuying) && text(need.startedAt) <= closedOn
              ? { searchStatus: 'Closed — bought', closedAt: closedOn }
              : undefined;
      if (!next) continue;
      isNews = true;
      await app.store.patch('buyer_need', need.id, next, { actor: 'system', reason: 'contract' });
      if (state !== 'off') await holdHomesMails(app, id);
    }
  await followOnPages(app, pages, turn, isNews);
}

/** A contract that is deleted before its closing, such as one written by a slip, holds neither its home nor its buyer. */
async function followDeleted(app: App, contract: Transaction): Promise<void> {
  if (!isOpen(contract)) return;
  const today = localDay(new Date(app.now()));
  const turn: Turn = { state: 'off', was: 'open', closedOn: today, wasClosedOn: today };
  const listing = app.use(listings)._bzFindListing(idOf(contract.listingRef));
  if (listing && /^pending$/i.test(listingStatus(listing)) && !(await isHeldByOther(app, contract, 'listingRef')))
    await app.store.patch(listing._type, listing.id, { listingStatus: 'Active' } as object, { actor: 'system', reason: 'contract' });
  const buyerId = contactIdOf(contract.buyerRef);
  if (buyerId && !(await isHeldByOther(app, contract, 'buyerRef'))) await followOnSearches(app, buyerId, turn);
}

/** Nobody is offered a home that is sold, and who has bought one is offered no more. */
export async function followSale(app: App, { action, table, record, previous, actor, into }: Write): Promise<void> {
  if (table !== 'transaction' || actor !== 'user') return;
  if (action === 'delete') return into ? undefined : followDeleted(app, record as Transaction);
  const [sale, before] = [record as Transaction, previous as Transaction | undefined];
  const state = stateOf(sale);
  const isNews = !before || stateOf(before) !== state;
  const today = localDay(new Date(app.now()));
  const [closedOn, wasClosedOn] = [sale, before].map((one) => text(one?.closingDate).slice(0, 10) || today) as [string, string];
  const turn = { state, was: before && stateOf(before), closedOn, wasClosedOn };
  const isCorrected =
    state === 'closed' && (['salePrice', 'closingDate'] as const).some((field) => text(sale[field]) !== text(before?.[field]));
  // A form names the records once the sale is written.
  if (isNews || isCorrected || sale.listingRef !== before.listingRef) await followOnListing(app, sale, before, turn);
  if (isNews && state === 'off') await followOnOffer(app, sale);
  // The listing may just have named the home.
  const isNamed = isNews || (['listingRef', 'propertyRef', 'buyerRef'] as const).some((field) => sale[field] !== before[field]);
  if (state === 'closed' && (isNamed || isCorrected))
    await followOnHome(app, app.store.get('transaction', sale.id) ?? sale, before, closedOn);
  if (before && turn.was === 'closed' && state !== 'closed') await takeBackHome(app, sale, before);
  const buyerId = contactIdOf(sale.buyerRef);
  if (!buyerId || !(isNews || sale.buyerRef !== before.buyerRef)) return;
  if (state !== 'off' || !(await isHeldByOther(app, sale, 'buyerRef'))) await followOnSearches(app, buyerId, turn);
}
