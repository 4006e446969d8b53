// Homes on file by what somebody types of their address.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { Refusal } from '#core/server/reply.ts';
import { isTableName, newId, tableName, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { stateCode, US_STATES } from '#insight/maps/shared/us-states.ts';
import { turns } from '#zones/hub/server/door.ts';
import {
  _siteAddrKey,
  _siteNorm,
  hasWords,
  homeKey,
  lineOf,
  partsOf,
  sameWords,
  townKey,
  unitHeads,
  wordsOf,
} from '../shared/address-key.ts';
import { _siteLive, homeLabel, isOnMarket, propertyIdOf } from '../shared/listing.ts';
import type { PlaceRow } from '../shared/places.ts';
import { _sdMoney } from '../shared/zone-content.ts';
import { listings, type Places } from './door.ts';

const mostMatches = 8;

interface Place extends PlaceRow {
  /** The address as it is compared. */
  key: string;
  /** The home's own key. */
  home: string;
  town: string;
  /** The abbreviation of its state. */
  region: string | undefined;
  norm: string;
  /** The same as `sameWords` gives it. */
  short: string;
  /** A property on the market stands in lists as its listing, which knows its agent and hears what is said of it. */
  isListed?: true;
}
const byName = new Intl.Collator(undefined, { numeric: true });
const rankOf = ({ kind }: Place): number => (kind === 'listing' ? 0 : 1);

const listingFields = ['name', 'property', 'propertyRef', 'listPrice', 'listingStatus', 'city', 'state'];
const propertyFields = ['name', 'address', 'city', 'state', 'status', ...unitHeads];

export interface Candidate extends Fields {
  id: string;
  _type: string;
  /** Of a type for places that the user made. */
  _isPlace?: boolean;
}
const isHome = ({ _type, _isPlace = false }: Candidate): boolean => _type === 'property' || _isPlace;

/** The line and the town by which a candidate is known; a listing's are its property's. */
export function homeOf(record: Candidate, property: Fields | null): { address: string; city: string; state: string } {
  const place = isHome(record) ? record : (property ?? {});
  const address = lineOf(isHome(record) ? firstText(record, 'address', 'name') : homeLabel(record, property), place);
  return { address: address.replace(/\s+—\s+Listing$/, ''), city: firstText(place, 'city'), state: firstText(place, 'state') };
}

export function rowOut(record: Candidate, property: Fields | null): PlaceRow {
  const { address, city, state } = homeOf(record, property);
  const isListing = !isHome(record);
  const status = firstText(record, isListing ? 'listingStatus' : 'status');
  const price = isListing ? firstText(record, 'listPrice') : '';
  return {
    type: record._type,
    id: record.id,
    label: address || firstText(record, 'name') || record.id,
    sub: [city && [city, state].filter(Boolean).join(', '), _sdMoney(price), status].filter(Boolean).join(' · '),
    kind: isListing ? 'listing' : 'property',
    live: isListing ? _siteLive(status) : !/sold|off market|closed/i.test(status),
    price,
  };
}

function readPlaces(app: App): () => Promise<readonly Place[]> {
  const { store } = app;
  const types = () => app.use(listings).onOffer();
  const ownTypes = (): TableName[] => {
    const offered = types().map(({ type }) => String(type));
    const all = [...app.use(customTypes).all()];
    return all.flatMap(([type, { isPlace }]) =>
      isPlace && type !== 'property' && !offered.includes(type) && isTableName(type) ? tableName(type) : [],
    );
  };
  const version = (): string =>
    [...types().map(({ type }) => type), ...ownTypes(), tableName('property')]
      .map((type) => `${type}.${store.tableVersion(type)}`)
      .join(' ');
  return keptBy(app, 'homes by address', version, async () => {
    const found: Place[] = [];
    const homes = new Map<string, Fields>();
    const add = (record: Candidate, property: Fields | null): void => {
      const { address, city, state } = homeOf(record, property);
      found.push({
        ...rowOut(record, property),
        key: _siteAddrKey(address),
        home: homeKey(address),
        town: townKey(city),
        region: stateCode(state),
        norm: _siteNorm(`${address} ${city}`),
        short: sameWords(`${address} ${city}`),
      });
    };
    await eachInSteps(await store.findLiteSoon('property', propertyFields), (property) => {
      homes.set(property.id, property);
      add({ ...property, _type: 'property' }, null);
    });
    for (const type of ownTypes())
      await eachInSteps(await store.findLiteSoon(type, propertyFields), (place) => add({ ...place, _type: type, _isPlace: true }, null));
    const listed = new Set<string>();
    for (const { type } of types())
      await eachInSteps(await store.findLiteSoon(type, listingFields), (listing) => {
        add({ ...listing, _type: type }, homes.get(propertyIdOf(listing)) ?? null);
        if (isOnMarket(listing)) listed.add(propertyIdOf(listing));
      });
    for (const place of found) if (place.kind === 'property' && listed.has(place.id)) place.isListed = true;
    return found;
  });
}

/** How well a home fits what was typed; 0 when it doesn't. */
export function score({ key, norm, kind, live }: Pick<Place, 'key' | 'norm' | 'kind' | 'live'>, typedKey: string, typed: string): number {
  if (!key) return 0;
  const byKey = !typedKey ? 0 : key === typedKey ? 40 : key.startsWith(typedKey) ? 30 : key.includes(typedKey) ? 20 : 0;
  const base = byKey || (typed && norm.includes(typed) ? 10 : 0);
  return base && base + (kind === 'listing' ? 5 : 0) + (kind === 'property' || live ? 2 : 0);
}

const stateBehind = new RegExp(` (?:${Object.values(US_STATES).join('|')})$`, 'i');
/** Splits what was typed without a comma into its street and the town behind it; gives an empty street where another town stands there. */
function townBehind(typed: string): (town: string) => string {
  const line = _siteNorm(typed).replace(/(?: [a-z]{2})? \d{5}$/, '');
  // "12 Broadway New York" ends with its town all the same.
  const lines = [line, line.replace(stateBehind, '')].map((one) => ({ words: one.split(' '), all: townKey(one) }));
  return (town) => {
    const found = town && lines.find(({ all }) => all.endsWith(` ${town}`));
    return found ? found.words.slice(0, -town.split(' ').length).join(' ') : '';
  };
}

const rowOf = ({ type, id, kind, label, sub, live, price }: Place): PlaceRow => ({ type, id, kind, label, sub, live, price });

/** Word by word: Spring is not Springfield. */
const beginsWith = (town: string, part: string): boolean => part === '' || `${town} `.startsWith(`${part} `);

export function makePlaces(app: App): Places {
  const all = readPlaces(app);

  async function makeAt(typed: string, named: string): ReturnType<Places['at']> {
    const { street: address, city, state, zip } = partsOf(typed);
    const town = named || city;
    const home = homeKey(address);
    if (!home) throw new Refusal('Type the address of the home.');
    // 12 Main Street stands in many towns. "Astoria" and "Astoria, OR" are one.
    const there = townKey(town);
    const region = stateCode(state);
    const streetBefore = townBehind(there ? '' : address);
    const isThere = (place: Place): boolean => {
      const bare = streetBefore(place.town);
      if (place.home !== (bare ? homeKey(bare) : home)) return false;
      if (region && place.region && region !== place.region) return false;
      return beginsWith(place.town, there) || beginsWith(there, place.town);
    };
    const known = (await all()).filter(isThere).toSorted((a, b) => score(b, b.key, '') - score(a, a.key, ''));
    if (known[0]) return { place: { id: known[0].id, type: known[0].type, label: known[0].label }, created: false };
    const [offered] = app.use(listings).onOffer();
    if (!offered) throw new Refusal('There is no type of record for homes on offer. Add the real estate pack first.');
    const property = await app.store.put('property', {
      id: newId('Property'),
      name: address,
      address,
      ...(town && { city: town }),
      ...(state && { state }),
      ...(zip && { zip }),
    });
    const listing = await app.store.put(offered.type, {
      id: newId('Listing'),
      name: `${address} — Listing`,
      property: address,
      propertyRef: `property:${property.id}`,
    });
    await app.store.link(listing.id, property.id);
    return { place: { id: listing.id, type: offered.type, label: address }, created: true };
  }

  return {
    async like(q) {
      const { street, city } = partsOf(q);
      const [typedKey, typed, there] = [_siteAddrKey(street), _siteNorm(street), townKey(city)];
      const streetBefore = townBehind(there ? '' : street);
      const short = sameWords(street);
      const ranked: { rank: number; place: Place }[] = [];
      await eachInSteps(await all(), (place) => {
        if (place.isListed) return;
        const bare = streetBefore(place.town);
        const isAlike = short !== '' && place.short.includes(bare ? sameWords(bare) : short);
        const rank = score(place, bare ? _siteAddrKey(bare) : typedKey, typed) || (isAlike ? score(place, '', place.norm) : 0);
        if (rank && (!place.town || place.town.startsWith(there))) ranked.push({ rank, place });
      });
      const best = ranked.toSorted((a, b) => b.rank - a.rank || a.place.label.localeCompare(b.place.label));
      return best.slice(0, mostMatches).map(({ place }) => rowOf(place));
    },
    async named(q, most, kind) {
      const words = wordsOf(q);
      const first: Place[] = [];
      let total = 0;
      await eachInSteps(await all(), (place) => {
        if (place.isListed || (kind && place.kind !== kind) || !hasWords(`${place.norm} ${place.short}`, words)) return;
        total += 1;
        // Of a home and its listing, the listing stands first.
        const at = first.findIndex((one) => (byName.compare(one.label, place.label) || rankOf(one) - rankOf(place)) > 0);
        first.splice(at < 0 ? first.length : at, 0, place);
        if (first.length > most) first.pop();
      });
      return { places: first.map(rowOf), total };
    },
    at: (address, town = '') => app.use(turns)('a home by its address', () => makeAt(address, town)),
  };
}
