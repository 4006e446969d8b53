import { counted } from '#core/shared/counted.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { townKey } from './address-key.ts';
import { BN_NUM, ruledOut, type Criteria } from './criteria.ts';
import type { Fit } from './home-records.ts';
import { _bnPhraseHit, _bnTypeHit, _bnWordIn, isRuledOutKind, saysType } from './phrases.ts';

/** How well a home fits a search: the one judgement, whichever side it is looked at from. */
export interface Score {
  fit: Fit;
  /** A whole number from 0 to 100. */
  score: number;
  /** What speaks for it, then what nobody knows, then what it lacks. */
  why: string[];
}

export function _bzBandFor(score: number): Fit {
  if (score >= 75) return 'high';
  if (score >= 50) return 'mid';
  return score >= 20 ? 'low' : 'out';
}

/** What keeps a home below a band, however well the rest of it fits. */
const belowMid = 49;
const hidden = 0;

interface Found {
  /** How much it counts, and how far it is met, from 0 to 1. */
  weight: number;
  met: number;
  reason: string;
  cap?: number;
}

/** What is known of a home's looks and fittings, in lower case. */
export interface HomeText {
  hay: string;
  /** Without what the home is said not to have, as in "no HOA". */
  has: string;
  place: string;
}

const factFields = ['propertyType', 'garage', 'lotSize', 'subdivision', 'schoolDistrict', 'features'] as const;
const placeFields = ['address', 'city', 'subdivision', 'county', 'zip', 'schoolDistrict', 'neighborhood', 'areas'] as const;
/** Between two of them, so that no name is found across both. */
const apart = ' | ';
/** Thousands of homes lie in a few places. */
const placeKeys = new Map<string, string>();
const mostPlaces = 20_000;
function placeKey(name: string): string {
  const known = placeKeys.get(name);
  if (known !== undefined) return known;
  if (placeKeys.size >= mostPlaces) placeKeys.clear();
  const key = townKey(name);
  placeKeys.set(name, key);
  return key;
}
const texts = new WeakMap<object, { property: object | null; text: HomeText }>();
const isNone = (value: string): boolean => /^(?:n\/?a|none|no|0|-)$/i.test(value);

/** Kept with the listing's row, for each search reads it again. */
export function homeText(listing: object, property: object | null): HomeText {
  const known = texts.get(listing);
  if (known && known.property === property) return known.text;
  const facts = factFields.flatMap((field) => {
    const value = firstText(property ?? {}, field) || firstText(listing, field);
    if (!value || isNone(value)) return [];
    return /^[\d.]+$/.test(value) ? [field, `${value} ${field}`] : [value, field === 'garage' ? 'garage' : ''];
  });
  const { hoaFee } = Object(property ?? listing) as Fields;
  const fee = text(hoaFee);
  const hoa = fee && (BN_NUM(fee) > 0 ? 'hoa dues' : 'no hoa');
  const hay = [firstText(listing, 'description'), firstText(property ?? {}, 'description'), ...facts, hoa].join(' . ').toLowerCase();
  const place = placeFields.map((field) => {
    const name = firstText(property ?? {}, field) || firstText(listing, field);
    return field === 'address' ? townKey(name) : placeKey(name && field === 'county' ? `${name} county` : name);
  });
  const state = stateName(firstText(property ?? {}, 'state') || firstText(listing, 'state')) ?? '';
  const made = {
    hay,
    has: hay.replaceAll(/\b(?:no|without|never|zero|free of)\s+(?:an?\s+|any\s+)?[\p{L}\d-]+/gu, ' '),
    // Who says New York means the city.
    place: [...place, property ? '' : townKey(firstText(listing, 'property', 'name')), state === 'New York' ? '' : placeKey(state)].join(
      apart,
    ),
  };
  texts.set(listing, { property, text: made });
  return made;
}

function priceFound({ priceMin, priceMax }: Criteria, price: number): Found | undefined {
  if (!priceMin && !priceMax) return undefined;
  const weight = 30;
  if (!price) return { weight, met: 0.4, reason: 'not seen: a price' };
  // Listing services send homes to let, too.
  if (price * 20 < (priceMax || priceMin)) return { weight, met: 0, reason: 'for rent, by its price', cap: hidden };
  const over = priceMax ? Math.round((price / priceMax - 1) * 100) : 0;
  if (priceMax && price > priceMax) {
    const cap = over > 20 ? hidden : over > 10 ? belowMid : undefined;
    return {
      weight,
      met: over <= 3 ? 0.7 : over <= 10 ? 0.35 : 0,
      reason: `${Math.max(1, over)}% over budget`,
      ...(cap !== undefined && { cap }),
    };
  }
  if (price < priceMin) return { weight, met: price >= priceMin * 0.85 ? 0.7 : 0.4, reason: 'under their price range' };
  return { weight, met: 1, reason: 'in the price range' };
}

function roomsFound(wanted: number, has: number, weight: number, one: string): Found | undefined {
  if (!wanted) return undefined;
  if (!has) return { weight, met: 0.4, reason: `not seen: ${one}s` };
  const short = wanted - has;
  if (short <= 0) return { weight, met: 1, reason: counted(has, one) };
  const reason = `${counted(short, one)} short`;
  return {
    weight,
    met: short < 1 ? 0.5 : 0.15,
    reason,
    ...(short >= 2 && { cap: hidden }),
    ...(short === 1 && one === 'bed' && { cap: 74 }),
  };
}

function sizeFound(wanted: number, has: number): Found | undefined {
  if (!wanted) return undefined;
  const weight = 8;
  if (!has) return { weight, met: 0.4, reason: 'not seen: its size' };
  if (has >= wanted) return { weight, met: 1, reason: `${has.toLocaleString('en-US')} sq ft` };
  return { weight, met: has >= wanted * 0.9 ? 0.6 : 0.1, reason: `${(wanted - has).toLocaleString('en-US')} sq ft short` };
}

const ways: { readonly [way: string]: string } = { northeast: 'ne', northwest: 'nw', southeast: 'se', southwest: 'sw' };
const quarter = /(?:^|\s)(north(?:east|west)?|south(?:east|west)?|east|west|[ns][ew])\s+(.+)$/;
const wayOf = (way: string): string => ways[way] ?? way;

/** Whether an area is the quarter of the town in which a home lies: "NE Alder Street" in Portland is NE Portland. */
function isInQuarter(area: string, place: string): boolean {
  const [, way, town] = quarter.exec(area) ?? [];
  if (!way || !town || !area.startsWith(way)) return false;
  const [address = '', city = ''] = place.split(apart);
  const [, of = ''] = quarter.exec(address) ?? [];
  return wayOf(of) === wayOf(way) && city === town;
}

function areaFound(areas: readonly string[], place: string): Found | undefined {
  if (!areas.length) return undefined;
  const state = ` ${place.slice(place.lastIndexOf(apart) + apart.length)}`;
  const found = areas.find((area) => {
    const key = placeKey(area.replace(/,.*$/, ''));
    if (_bnWordIn(key, place) || isInQuarter(key, place)) return true;
    // "Newport Oregon", without a comma.
    return state !== ' ' && key.endsWith(state) && _bnWordIn(key.slice(0, -state.length), place);
  });
  if (found) return { weight: 20, met: 1, reason: `in ${found}` };
  return { weight: 20, met: 0, reason: `not in ${areas.slice(0, 2).join(' or ')}`, cap: belowMid };
}

function typeFound(wanted: readonly string[], has: string): Found | undefined {
  const unwanted = wanted.flatMap((type) => ruledOut.exec(type)?.[1] ?? []);
  if (unwanted.some((type) => _bnTypeHit(type, has))) return { weight: 10, met: 0, reason: `not wanted: ${has}`, cap: 35 };
  const types = wanted.filter((type) => saysType(type) && !ruledOut.test(type));
  if (!types.length) return undefined;
  if (!saysType(has)) return { weight: 10, met: 0.4, reason: 'not seen: its type' };
  if (types.some((type) => _bnTypeHit(type, has))) return { weight: 10, met: 1, reason: has };
  return { weight: 10, met: 0, reason: `not a ${types.slice(0, 2).join(' or ')}`, cap: belowMid };
}

/** A wish may itself be to be spared something: "no HOA". */
const without = /^(?:no|without|not?(?: an?)?)\s+(.+)$/i;

function wishFound(wish: string, { hay, has }: HomeText, weight: number): Found | undefined {
  const [, unwanted] = without.exec(wish) ?? [];
  if (unwanted) {
    if (_bnPhraseHit(unwanted, has)) return { weight, met: 0, reason: `not without ${unwanted}`, cap: belowMid };
    return hay.includes(`no ${unwanted.toLowerCase()}`)
      ? { weight, met: 1, reason: `has: ${wish}` }
      : { weight, met: 0.5, reason: `not seen: ${wish}` };
  }
  const hit = _bnPhraseHit(wish, has);
  if (hit === undefined) return undefined;
  return hit ? { weight, met: 1, reason: `has: ${wish}` } : { weight, met: 0.3, reason: `not seen: ${wish}` };
}

export function _bnScore(criteria: Criteria, listing: object, property: object | null): Score {
  const fact = (field: string): number => BN_NUM(firstText(property ?? {}, field) || firstText(listing, field));
  const { must, breakers, buyer } = criteria;
  if (buyer && [firstText(listing, 'sellerRef'), firstText(property ?? {}, 'ownerRef')].includes(buyer))
    return { fit: 'out', score: 0, why: ['not for them: their own home'] };
  const listPrice = BN_NUM(firstText(listing, 'listPrice', 'price'));
  const price = priceFound(criteria, listPrice);
  const beds = roomsFound(criteria.bedsMin, fact('beds'), 16, 'bed');
  // Most homes of a large market are out of the question at once.
  const outright = [price, beds].find((one) => one?.cap === hidden);
  if (outright) return { fit: 'out', score: 0, why: [outright.reason] };
  const about = homeText(listing, property);
  // Nobody can say of a bare address that it fits.
  const isKnown = listPrice > 0 || ['beds', 'baths', 'sqft'].some(fact) || /[\p{L}\d]/u.test(about.hay);
  if (!isKnown) return { fit: 'out', score: 0, why: ['not seen: anything but its address'] };
  const type = firstText(property ?? {}, 'propertyType') || firstText(listing, 'propertyType');
  const isMet = (breaker: string): boolean => Boolean(_bnPhraseHit(breaker, about.has, true)) || isRuledOutKind(breaker, type);
  const found = [
    price,
    areaFound(criteria.areas, about.place),
    beds,
    typeFound(criteria.types, type),
    roomsFound(criteria.bathsMin, fact('baths'), 8, 'bath'),
    sizeFound(criteria.sqftMin, fact('sqft')),
    // Ten wishes weigh no more than a few.
    ...must.map((wish) => wishFound(wish, about, Math.min(7, 24 / must.length))),
    ...breakers.map((one): Found | undefined =>
      isMet(one.replace(without, '$1')) ? { weight: 15, met: 0, reason: `deal-breaker: ${one}`, cap: 35 } : undefined,
    ),
  ].filter((one) => one !== undefined);
  if (!found.length) return { fit: 'low', score: 40, why: ['nothing asked for yet'] };

  const weight = found.reduce((sum, one) => sum + one.weight, 0);
  const met = found.reduce((sum, one) => sum + one.weight * one.met, 0);
  const cap = Math.min(100, ...found.map((one) => one.cap ?? 100));
  const score = Math.min(cap, Math.round((met / weight) * 100));
  const order = ({ met: part, reason }: Found): number => (part === 1 ? 0 : reason.startsWith('not seen') ? 1 : 2);
  return { fit: _bzBandFor(score), score, why: found.toSorted((a, b) => order(a) - order(b)).map(({ reason }) => reason) };
}

/** Whether a reason says what a home lacks. */
export function _lbWhyMiss(reason: string): boolean {
  return !reason.startsWith('not seen') && (reason.startsWith('not ') || /deal-breaker|over budget|short|under their/.test(reason));
}
