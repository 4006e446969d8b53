import { stateCode } from './us-states.ts';

export interface Location {
  city: string;
  /** The postal abbreviation, or empty. */
  state: string;
}

const numbers = /^\d+(-\d{4})?$/;

const regions = new Intl.DisplayNames('en', { type: 'region', fallback: 'none' });
const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];
/** In lower case. Georgia is taken for the state. */
const otherCountries: ReadonlySet<string> = new Set([
  ...letters.flatMap((one) => letters.flatMap((two) => regions.of(one + two)?.toLowerCase() ?? [])).filter((name) => !stateCode(name)),
  ...['uk', 'england', 'scotland', 'wales', 'holland'],
]);
const ownCountry = /^(?:u\.?s\.?(?:a\.?)?|united states(?: of america)?|america)$/i;

/** Whether a country that a record names is another than the USA. */
export const isAbroad = (country: string): boolean => country !== '' && !ownCountry.test(country);

/** The city and state in an address or in what somebody typed; undefined when it names none. */
export function _geoParseLoc(text: string): Location | undefined {
  const pieces = text.split(',').map((piece) =>
    piece
      .trim()
      .split(/\s+/)
      .filter((word) => word && !numbers.test(word)),
  );
  const named = pieces.filter((words) => words.length);
  if (named.length > 1 && ownCountry.test(named.at(-1)!.join(' '))) named.pop();
  // In Italy MI is Milan, and in Australia WA is no Washington.
  if (named.length > 1 && otherCountries.has(named.at(-1)!.join(' ').toLowerCase())) {
    const city = named.slice(0, -1).findLast(([first = '']) => !/^[A-Z]{2,3}$/.test(first));
    return { city: city?.join(' ') ?? '', state: '' };
  }
  for (let at = named.length - 1; at >= 0; at--) {
    const found = stateIn(named[at]!, at === named.length - 1);
    if (!found) continue;
    const before = found.before.length ? found.before : (named[at - 1] ?? []);
    return { city: before.join(' '), state: found.state };
  }
  const last = named.at(-1);
  return last && named.length > 1 ? { city: last.join(' '), state: '' } : undefined;
}

/**
 * The last state that a piece of an address names, in one word or two, and the words before it. Streets are named for states,
 * and "la" and "in" are words: these count at the end of a piece alone.
 */
function stateIn(words: string[], isLast: boolean): { state: string; before: string[] } | undefined {
  for (let at = words.length - 1; at >= 0; at--) {
    const isEnd = at === words.length - 1;
    if (!isEnd && !isLast) return undefined;
    const two = at > 0 ? stateCode(`${words[at - 1]} ${words[at]}`) : undefined;
    if (two) return { state: two, before: words.slice(0, at - 1) };
    const word = words[at]!;
    const one = isEnd || word.length > 2 || word === word.toUpperCase() ? stateCode(word) : undefined;
    if (one) return { state: one, before: words.slice(0, at) };
  }
  return undefined;
}

/** How near two places are by their names: the same city, else the same state; 0 for neither. */
export function nearness(wanted: Location, city: string, state: string): number {
  const isSameState = wanted.state !== '' && stateCode(state) === wanted.state;
  const isSameCity = wanted.city !== '' && city.trim().toLowerCase() === wanted.city.toLowerCase();
  if (isSameCity && (isSameState || !wanted.state || !state)) return 100;
  return isSameState ? 10 : 0;
}
