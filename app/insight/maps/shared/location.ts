import { comparableName } from '#book/records/shared/comparable.ts';
import { countryNamed } from './countries.ts';
import { stateCode } from './us-states.ts';

export interface Location {
  city: string;
  /** The postal abbreviation, or empty. */
  state: string;
}

/** A house's number, or a piece of a postal code: 78701, D-80331, SW1A 2AA, M5V 2T6. */
const numbers = /^(?:\d+(?:-\d{4})?|[A-Z]{1,2}-\d{4,5}|[A-Z]{1,2}\d[A-Z\d]?|\d[A-Z]{2}|\d[A-Z]\d)$/;
const dutchCode = /(?<!\d)\d{4} [A-Z]{2} (?=\p{Lu}\p{Ll})/gu;

const wordsOf = (text: string): string[] =>
  text
    .trim()
    .replace(dutchCode, '')
    .split(/\s+/)
    .filter((word) => word && !numbers.test(word));
/** An address comes in one line or in several. */
const between = /[,\r\n]+/;

const isOtherCountry = (words: string): boolean => (countryNamed(words) ?? 'US') !== 'US';

/** Whether a record's country, by its name or its code, is another than the USA. */
export const isAbroad = (country: string): boolean => isOtherCountry(country) || /^(?!us|na)[a-z]{2}$/i.test(country);

/** Whether an address ends with another country than the USA. */
export function endsAbroad(address: string): boolean {
  return isOtherCountry(address.trim().split(between).at(-1)!.trim());
}

const ownCountry = /^(?:u\.?s\.?(?:a\.?)?|united states(?: of america)?)$/i;

/**
 * The city in the pieces of an address abroad. It stands before its region: "Toronto, ON", or as profiles name a place,
 * "Toronto, Ontario, Canada"; in a whole address, the street comes first.
 */
function cityAbroad(pieces: string[][], isStreet: boolean): string {
  const named = pieces.filter((words) => !/^[A-Z]{2,3}$/.test(words[0]!) && !isOtherCountry(words.join(' ')));
  // "Sydney NSW".
  return ((isStreet ? named.at(-1) : named[0])?.join(' ') ?? '').replace(/(?<=\p{Ll}) [A-Z]{2,3}$/u, '');
}

const startsWithHouse = (text: string): boolean => /^\s*\d{1,4}\p{L}?\s+\p{L}/u.test(text);

/** What stands alone behind a street, as in "350 Fifth Avenue, New York 10118", is the city where one is called like a state. */
function besideStreet(name: string, state: string): Location {
  if (/^washington$/i.test(name)) return { city: name, state: 'DC' };
  return { city: /^new york$/i.test(name) ? name : '', state };
}

/** The city and state in an address, which begins with a street or a house; undefined when it names none. */
export function _geoParseLoc(text: string, isAddress = true): Location | undefined {
  const pieces = text.split(between).map((piece) => wordsOf(piece.trim().replace(/^greater\s+/i, '')));
  const filled = pieces.filter((words) => words.length);
  if (filled.length > 1 && ownCountry.test(filled.at(-1)!.join(' '))) filled.pop();
  // In Italy MI is Milan, and in Australia WA is no Washington.
  if (filled.length > 1 && isOtherCountry(filled.at(-1)!.join(' '))) {
    return { city: cityAbroad(filled, /\d/.test(text)), state: '' };
  }
  for (let at = filled.length - 1; at >= 0; at--) {
    const found = stateIn(filled[at]!, at === filled.length - 1);
    if (!found) continue;
    if (at === 1 && !found.before.length && startsWithHouse(text)) return besideStreet(filled[at]!.join(' '), found.state);
    const before = found.before.length ? found.before : (filled[at - 1] ?? []);
    return { city: before.join(' '), state: found.state };
  }
  return filled.length > 1 ? { city: cityAbroad(filled, isAddress), state: '' } : undefined;
}

/** The same of where somebody is, as profiles and lists name it: "München, Bayern". One with a number is an address. */
export const placeNamed = (text: string): Location | undefined => _geoParseLoc(text, /\d/.test(text));

/** The place that somebody typed to look around it; undefined when they typed none. A city alone is no address, but they mean it. */
export function placeTyped(typed: string): Location | undefined {
  const city = wordsOf(typed).join(' ') || typed.trim();
  return city ? (placeNamed(typed) ?? { city, state: '' }) : undefined;
}

/**
 * The last state that a piece of an address names, in up to three words, and the words before it. Streets are named for states,
 * and "la" and "in" are words: these count at the end of a piece alone.
 */
function stateIn(words: string[], isLast: boolean): { state: string; before: string[] } | undefined {
  for (let at = words.length - 1; at >= 0; at--) {
    const isEnd = at === words.length - 1;
    if (!isEnd && !isLast) return undefined;
    for (const from of [at - 2, at - 1]) {
      const several = from >= 0 ? stateCode(words.slice(from, at + 1).join(' ')) : undefined;
      if (several) return { state: several, before: words.slice(0, from) };
    }
    const word = words[at]!;
    const one = isEnd || word.length > 2 || word === word.toUpperCase() ? stateCode(word) : undefined;
    if (one) return { state: one, before: words.slice(0, at) };
  }
  return undefined;
}

const short: { readonly [word: string]: string } = { saint: 'st', sankt: 'st', fort: 'ft', mount: 'mt' };
/** "St. Louis", "St Louis" and "Saint Louis" are one city. */
const cityKey = (city: string): string =>
  comparableName(city)
    .replaceAll('.', ' ')
    .replace(/^(\p{L}+)\s+/u, (_, first: string) => `${short[first] ?? first} `);

/** How near two places are by their names: the same city, else the same state; 0 for neither. */
export function nearness(wanted: Location, city: string, state: string): number {
  const isSameState = wanted.state !== '' && stateCode(state) === wanted.state;
  const isSameCity = wanted.city !== '' && cityKey(city) === cityKey(wanted.city);
  if (isSameCity && (isSameState || !wanted.state || !state)) return 100;
  return isSameState ? 10 : 0;
}
