// One home written in several ways has one key.
import { unaccented } from '#core/shared/searched.ts';
import { _addrKey } from '#book/records/shared/address-key.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { US_STATES } from '#insight/maps/shared/us-states.ts';
import { readAddress } from '#mail/capture/shared/street-address.ts';

const words = (list: string): ReadonlySet<string> => new Set(list.split(' '));
export const SITE_UNIT: ReadonlySet<string> = words('apt apartment unit ste suite no number spc space');
export const SITE_SUFFIX: ReadonlySet<string> = words(
  'st street ave avenue av rd road ln lane dr drive ct court cir circle blvd boulevard way pl place ter terrace trl trail pkwy parkway hwy highway loop sq square',
);

/** Lower case, with single spaces between the words. */
export const _siteNorm = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[’'.]/g, '')
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/** A street without its unit, for the Census places houses alone. */
export const _ctyNoUnit = (street: string): string =>
  street
    .replace(/[,\s]+(?:(?:APT|APARTMENT|UNIT|STE|SUITE|NO|SPC|SPACE|BLDG)\b\.?|#).*$/i, '')
    .replaceAll(/\s+/g, ' ')
    .trim();

/** Without units' words, and without the kind of street behind a house number. */
export function _siteAddrKey(address: string): string {
  const parts = _siteNorm(address.replaceAll('#', ' '))
    .split(' ')
    .filter((word) => word && !SITE_UNIT.has(word));
  const hasNumber = /^\d/.test(parts[0] ?? '');
  const isSuffix = (word: string, at: number): boolean =>
    at > 0 && hasNumber && SITE_SUFFIX.has(word) && (at === parts.length - 1 || /^\d+[a-z]?$/.test(parts[at + 1]!));
  return parts.filter((word, at) => !isSuffix(word, at)).join(' ');
}

/** The same words for "500 North Main Street" and "500 N. Main St", for "Piñon Road" and "pinon rd": a part of one is found in the other. */
export const sameWords = (address: string): string => _siteNorm(_addrKey(unaccented(address)));

/** What somebody types of an address, word by word, each also in its short form; a last one may not be whole yet. `Apt 4` is `4`. */
export const wordsOf = (typed: string): [plain: string, short: string][] =>
  _siteNorm(typed)
    .split(' ')
    .filter((word, at, { length }) => word && (at === length - 1 || !SITE_UNIT.has(word)))
    .map((word) => [word, sameWords(word)]);
export const hasWords = (line: string, words: readonly [plain: string, short: string][]): boolean =>
  words.every(([plain, short]) => line.includes(plain) || line.includes(short));

/** The same for "500 N Main" and "500 North Main"; no part of it matches a part of an address. */
export const homeKey = (address: string): string => _siteAddrKey(_addrKey(address));

/** How the first word of a town is written in short. */
export const TOWN_WORDS: { readonly [short: string]: string } = {
  st: 'saint',
  mt: 'mount',
  ft: 'fort',
  n: 'north',
  s: 'south',
  e: 'east',
  w: 'west',
};
/** One town written in several ways has one key. */
export const townKey = (town: string): string =>
  _siteNorm(unaccented(town))
    .split(' ')
    .map((word) => (Object.hasOwn(TOWN_WORDS, word) ? TOWN_WORDS[word]! : word))
    .join(' ');

/** The street of an address behind which some write town, state and zip once more. */
export function streetOf(written: string, { city, state, zip }: Town & { state: string }): string {
  const plain = written.trim().replace(/[,\s]+(?:USA?|United States)$/i, '');
  const at = city ? plain.toLowerCase().lastIndexOf(city.toLowerCase()) : -1;
  if (at < 1) return plain;
  const [street, behind] = [plain.slice(0, at), _siteNorm(plain.slice(at + city.length))];
  const names = [state, US_STATES[state.toUpperCase()] ?? ''].map(_siteNorm);
  const rest = behind.replace(/(?:^| )\d{5}(?: \d{4})?$/, '');
  // `12 Salem Ct` stands in Salem, Connecticut, and is whole.
  const isBehind = /,\s*$/.test(street) || (rest !== behind && zip !== '');
  return isBehind && (rest === '' || names.includes(rest)) ? street.replace(/[,\s]+$/, '') : plain;
}

/** How lists head the column in which the number of a flat stands apart from its street. */
export const unitHeads: readonly string[] = 'unit|Unit|Unit #|Unit Number|UnitNumber|Unit No|Apt|Apt #|Apartment|Suite'.split('|');
const unitOf = (home: object): string => firstText(home, ...unitHeads);

/** A record's street with the number of its flat, which some lists have in both places. */
export function lineOf(street: string, record: object): string {
  const unit = unitOf(record);
  return street && unit && !homeKey(street).endsWith(` ${homeKey(unit)}`) ? `${street} ${unit}` : street;
}

export interface Town {
  city: string;
  zip: string;
}
/** Whether homes with one address may be one home: 12 Main Street stands in many towns. */
export function mayBeSameTown(one: Town, other: Town): boolean {
  if (one.city && other.city) return townKey(one.city) === townKey(other.city);
  return !one.zip || !other.zip || one.zip.slice(0, 5) === other.zip.slice(0, 5);
}

const isUnit = (part: string): boolean =>
  part.startsWith('#') || (/\d|\b[a-z]$/i.test(part) && SITE_UNIT.has(_siteNorm(part).split(' ')[0]!));
/** "Lot 5 Ridge Road, Seaside, OR 97138" has no house number, and is an address all the same. */
const endsWithState = (parts: readonly string[]): boolean =>
  parts.length > 2 && Object.hasOwn(US_STATES, /^([A-Z]{2})(?: \d{5}(?:-\d{4})?)?$/.exec(parts.at(-1)!)?.[1] ?? '');

/** An address as people paste it, "12 Main St, Apt 4, Astoria, OR 97103", in its parts; what has no comma and no state is a street. */
export function partsOf(pasted: string): Town & { street: string; state: string } {
  const given = pasted.trim();
  const parts = given.split(',').map((part) => part.trim());
  // Some write the unit first: "Apt 4, 12 Main St".
  if (isUnit(parts[0]!) && /^\d/.test(parts[1] ?? '')) parts.splice(0, 2, parts[1]!, parts[0]!);
  const isNumbered = /^(?:[nsew]?\d)/i.test(parts[0]!);
  const [street = '', ...rest] = isNumbered || endsWithState(parts) ? parts : [given];
  const unit = /^\d/.test(rest[0] ?? '') || isUnit(rest[0] ?? '') ? rest.shift() : undefined;
  const [city = '', ...region] = rest;
  const [, state = '', zip = ''] = /^([a-z]{2})?\b\s*(\d{5}|[a-z]\d[a-z] ?\d[a-z]\d)?/i.exec(region.join(' ')) ?? [];
  // On an envelope no comma stands before the town: "12 Main St Astoria, OR 97103".
  const read = /^\d/.test(given) && !(city && state) ? readAddress(given) : null;
  if (read?.state)
    return {
      street: [read.street, read.unit && `#${read.unit}`].filter(Boolean).join(' '),
      city: read.city,
      state: read.state,
      zip: read.zip.slice(0, 5),
    };
  return { street: [street, unit].filter(Boolean).join(' '), city, state: state.toUpperCase(), zip };
}
