/** Everybody whom the agent put in a home, with that home. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps, mapInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { firstOfCouple } from '#book/contacts/shared/person-name.ts';
import { contactIndex, openAddressBook } from '#packs/homes/server/door.ts';
import { partsOf } from '#packs/homes/shared/address-key.ts';
import { BN_NUM } from '#packs/homes/shared/criteria.ts';
import type { Offer } from '#packs/homes/shared/home-records.ts';
import { isClosed, type Transaction } from '#packs/homes/shared/transaction.ts';
import { countyRecord } from '#packs/market/shared/county.ts';
import type { HomeValueRow, UnusedTransaction } from '../../shared/home-value.ts';
import { _hvDay } from '../../shared/loan.ts';

/** Who made somebody a past client, where it was not the agent. */
export const byApp = 'zovira';

/** Sides that name the seller, and the buyer. */
const HV_SELL_ONLY = /\b(?:sell\w*|list\w*)\b/i;
const HV_BUY = /\b(?:buy\w*|both|dual)\b/i;

export interface Candidate extends Pick<HomeValueRow, 'key' | 'contactId' | 'propertyId' | 'price' | 'date' | 'source' | 'sideUnknown'> {
  /** Empty for a pair found through the home's owner. */
  txId: string;
  /** A later sale on file says that the home is no longer theirs. */
  hasSold: boolean;
}
export interface Candidates {
  rows: readonly Candidate[];
  notes: readonly UnusedTransaction[];
}
export const candidates: Service<() => Promise<Candidates>> = service('past clients and their homes');

const sideFields = ['side', 'buyer', 'buyerRef', 'seller', 'sellerRef'];
const dealFields = ['name', 'transactionStatus', ...sideFields, 'property', 'propertyRef', 'salePrice', 'closingDate'];
const homeFields = ['name', 'address', 'owner', 'ownerRef', 'purchasePrice', 'purchaseDate', 'lastSalePrice', 'lastSaleDate'];
const plain = (name: unknown): string => text(name).toLowerCase().replaceAll(/\s+/g, ' ');
const firstAmount = (...amounts: unknown[]): number => amounts.map(BN_NUM).find(Boolean) ?? 0;
const firstDay = (...days: unknown[]): string => days.map(_hvDay).find(Boolean) ?? '';

/** A closed sale of a home, with those of its two sides who are contacts. */
interface HomeSale {
  day: string;
  buyer: string | undefined;
  seller: string | undefined;
}
function hasSold({ contactId, source, date }: Omit<Candidate, 'key' | 'hasSold'>, sales: readonly HomeSale[] = []): boolean {
  return sales.some(
    ({ day, buyer, seller }) =>
      (seller === contactId && day >= date) || (source === 'transaction' && date !== '' && day > date && buyer !== contactId),
  );
}

/** An owner from a county's roll, whom the agent hasn't called a client. */
const isStranger = ({ source, clientStatus, pastClientBy }: Fields): boolean =>
  source === countyRecord && (!text(clientStatus) || pastClientBy === byApp);

export function makeCandidates(app: App): () => Promise<Candidates> {
  const { store } = app;

  async function _hvCandidates(): Promise<Candidates> {
    const contacts = await app.use(contactIndex)();
    const strangers = new LargeMap<true>();
    await store.eachLite(
      'contact',
      ['source', 'clientStatus', 'pastClientBy'],
      (one) => void (isStranger(one) && strangers.set(one.id, true)),
    );
    const homes = new LargeMap<Fields>();
    const homesByName = new LargeMap<string | undefined>();
    const rows = await store.findLiteSoon('property', homeFields);
    await eachInSteps(rows, (home) => {
      homes.set(home.id, home);
      // A name that two homes share names neither.
      for (const name of new Set([plain(home['name']), plain(home['address'])]))
        if (name) homesByName.set(name, homesByName.has(name) ? undefined : home.id);
    });
    const deals = await store.findLiteSoon('transaction', dealFields);
    const isListed = (row: Fields): boolean => homes.has(text(row['property'])) || Boolean(homesByName.get(plain(row['property'])));
    // Other lists write an address their own way: "10 Elm Court, Astoria".
    const addresses = deals.every(isListed) ? undefined : await openAddressBook(app);
    function homeNamed(name: string): string | undefined {
      const { street, ...town } = partsOf(name);
      return homesByName.get(plain(name)) ?? addresses?.find(street, town);
    }
    /** Of a couple, the first whom they name. */
    function contactNamed(name: string): string | undefined {
      const [only, ...others] = [name, firstOfCouple(name)].map(contacts.byName).find((found) => found.length) ?? [];
      return others.length ? undefined : only;
    }
    /** The record that a field names: by its reference, by its id, or by a name that only one has. */
    function _hvRef(record: Fields, field: string, type: 'contact' | 'property'): string | undefined {
      const has = (id: string): boolean => (type === 'contact' ? contacts.has(id) : homes.has(id));
      const reference = text(record[`${field}Ref`]).replace(`${type}:`, '').trim();
      const named = text(record[field]);
      if (reference && has(reference)) return reference;
      if (!named || has(named)) return named || undefined;
      return type === 'contact' ? contactNamed(named) : homeNamed(named);
    }

    const found = new Map<string, Candidate>();
    const notes: UnusedTransaction[] = [];
    const salesOf = new Map<string, HomeSale[]>();
    const add = (one: Omit<Candidate, 'key' | 'hasSold'>): void => {
      const key = `${one.contactId}|${one.propertyId}`;
      if (!found.has(key)) found.set(key, { key, ...one, hasSold: false });
    };
    await eachInSteps(deals, (row) => {
      const deal: Fields & { id: string } = row;
      const side = text(deal['side']);
      if (!isClosed(deal)) return;
      const contactId = _hvRef(deal, 'buyer', 'contact');
      const propertyId = _hvRef(deal, 'property', 'property');
      const day = _hvDay(deal['closingDate']);
      if (propertyId && day)
        salesOf.set(propertyId, [...(salesOf.get(propertyId) ?? []), { day, buyer: contactId, seller: _hvRef(deal, 'seller', 'contact') }]);
      if (HV_SELL_ONLY.test(side) && !HV_BUY.test(side)) return;
      if (!contactId || !propertyId) {
        const why = contactId ? 'the home on it is not a property on file' : 'the buyer on it is not a contact on file';
        notes.push({ name: firstText(deal, 'name', 'id'), why });
        return;
      }
      const home = homes.get(propertyId)!;
      add({
        contactId,
        propertyId,
        txId: deal.id,
        source: 'transaction',
        price: firstAmount(deal['salePrice'], home['lastSalePrice'], home['purchasePrice']),
        date: firstDay(deal['closingDate'], home['lastSaleDate'], home['purchaseDate']),
        sideUnknown: !side,
      });
    });
    await eachInSteps(rows, (row) => {
      const home: Fields & { id: string } = row;
      const propertyId = home.id;
      const contactId = firstText(home, 'owner', 'ownerRef') && _hvRef(home, 'owner', 'contact');
      if (!contactId || strangers.has(contactId)) return;
      add({
        contactId,
        propertyId,
        txId: '',
        source: 'owner',
        price: firstAmount(home['purchasePrice'], home['lastSalePrice']),
        date: firstDay(home['purchaseDate'], home['lastSaleDate']),
        sideUnknown: false,
      });
    });
    return { rows: await mapInSteps(found.values(), (one) => ({ ...one, hasSold: hasSold(one, salesOf.get(one.propertyId)) })), notes };
  }
  const version = (): string => (['transaction', 'property', 'contact'] as const).map((type) => store.tableVersion(type)).join(' ');
  return keptBy(app, 'past clients and their homes', version, _hvCandidates);
}

/** The purchase's own offer: it tells how it was paid for. */
export async function offerOfDeal({ store }: App, { txId, contactId }: Candidate): Promise<Offer | undefined> {
  const deal: Transaction | null = txId ? store.get('transaction', txId) : null;
  if (!text(deal?.listingRef)) return undefined;
  const offers = await store.find('offer', { listingRef: deal!.listingRef! });
  const theirs = offers.filter(({ buyerRef }) => text(buyerRef).replace(/^contact:/, '') === contactId);
  const among = theirs.length ? theirs : offers.filter(({ buyerRef }) => !text(buyerRef));
  return among.find(({ offerStatus }) => /accept/i.test(text(offerStatus))) ?? (among.length === 1 ? among[0] : undefined);
}
