import { stateCode } from './us-states.ts';

export interface Location {
  city: string;
  /** The postal abbreviation, or empty. */
  state: string;
}

const numbers = /^\d+(-\d{4})?$/;

/** The city and state in an address or in what somebody typed; undefined when it names none. */
export function _geoParseLoc(text: string): Location | undefined {
  const pieces = text.split(',').map((piece) =>
    piece
      .trim()
      .split(/\s+/)
      .filter((word) => word && !numbers.test(word)),
  );
  const named = pieces.filter((words) => words.length);
  for (let at = named.length - 1; at >= 0; at--) {
    const found = stateIn(named[at]!);
    if (!found) continue;
    const before = found.before.length ? found.before : (named[at - 1] ?? []);
    return { city: before.join(' '), state: found.state };
  }
  const last = named.at(-1);
  return last && named.length > 1 ? { city: last.join(' '), state: '' } : undefined;
}

/** The last state that a piece of an address names, in one word or two, and the words before it. */
function stateIn(words: string[]): { state: string; before: string[] } | undefined {
  for (let at = words.length - 1; at >= 0; at--) {
    const two = at > 0 ? stateCode(`${words[at - 1]} ${words[at]}`) : undefined;
    if (two) return { state: two, before: words.slice(0, at - 1) };
    const one = stateCode(words[at]!);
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
