import { rawLines } from '#core/shared/raw-lines.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import type { ListingFilter } from '../../shared/records.ts';

const amount = String.raw`[$€£]? *(\d[\d.,]*) *(k|million|mil|m)?\b(?: *(?:dollars|euros?|usd|eur)\b)?`;
const ranges = [
  // "From 2024 to 2025" speaks of years.
  String.raw`\b(?:between|from) (?!(?:19|20)\d\d (?:and|to))${amount} *(?:and|to) ${amount}`,
  // Only a unit tells that this is no number of rooms.
  String.raw`(?<![\d-])${amount} ?[-–] ?[$€£]? *(\d[\d.,]*) *(k|million|mil|m)\b`,
].map((words) => new RegExp(words));
const worth = String.raw`(?:\b(?:worth|bigger|larger|priced) )?`;
const most = new RegExp(String.raw`${worth}(?:\b(?:under|below|less than|smaller than|max|up to|no more than) |<=? ?)${amount}`);
const least = new RegExp(
  String.raw`${worth}(?:(?<!\bno )\b(?:over|above|more than|bigger than|larger than|min|at least|starting at) |>=? ?)${amount}`,
);
const beds = /(\d+)(?: *(?:[-–]|to|or) *\d+)? *\+? *(?:beds?|br|bd|bdrm|bedrooms?)\b/;
export const homeStates: RegExp = /\b(?:sold|pending|active|expired|withdrawn|coming soon|in escrow)\b/;
const afterPlace = 'under|below|over|above|with|for|between|less|more|max|min|up|no|at least|that|which';
/** "In escrow" is a state and no town. */
const town = new RegExp(rawLines`
  \b(?:in|near|around) +(?!escrow\b)([a-z][a-z '’-]*?)
  (?= +(?:(?:${afterPlace})\b|\d)| *[,?.!]| *$)
`);
const anyPlace = new RegExp(
  rawLines`
    \b(?:in|near|around) +(?!escrow\b)([\p{L}\d][\p{L}\p{M}\d.'’ -]*?)
    (?= +(?:${afterPlace})\b|[ .]*(?:[,?!]|$))
  `,
  'u',
);

function read(figure = '', unit = ''): number | undefined {
  const typed = figure.replace(/[.,]+$/, '');
  // "50.000" are fifty thousand, as "50,000" are.
  const digits = !unit && /^\d{1,3}(?:\.\d{3})+$/.test(typed) ? typed.replaceAll('.', '') : typed;
  return readAmount(`${digits}${unit === 'mil' ? 'm' : unit}`, '.');
}

export interface Amounts {
  min?: number;
  max?: number;
}

/** Limits as a chip says them; empty without any. */
export function rangeWords({ min, max }: Amounts): string {
  if (min !== undefined && max !== undefined) return `${shortMoney(min)}–${shortMoney(max)}`;
  if (max !== undefined) return `Under ${shortMoney(max)}`;
  return min === undefined ? '' : `Over ${shortMoney(min)}`;
}

/** The amounts that a text in lower case sets as limits, and what is left of it. */
export function findAmounts(text: string): { amounts: Amounts; rest: string } {
  const amounts: Amounts = {};
  let rest = text;
  const take = (words: RegExp, set: (found: RegExpExecArray) => void): void => {
    const found = words.exec(rest);
    if (!found) return;
    set(found);
    rest = rest.replace(found[0], ' ');
  };
  const keep = (key: 'min' | 'max', value: number | undefined): void => void (value !== undefined && (amounts[key] = value));
  for (const range of ranges)
    take(range, ([, low, lowUnit, high, highUnit]) => {
      keep('min', read(low, lowUnit ?? highUnit));
      keep('max', read(high, highUnit));
    });
  take(most, ([, figure, unit]) => keep('max', read(figure, unit)));
  take(least, ([, figure, unit]) => keep('min', read(figure, unit)));
  return { amounts, rest };
}

/** What a text in lower case asks of homes. */
export function parseListing(text: string): ListingFilter {
  // A limit is no postal code.
  const { amounts, rest } = findAmounts(text);
  const rooms = beds.exec(text)?.[1];
  const status = homeStates.exec(text)?.[0];
  const zip = /\b9\d{4}\b/.exec(rest)?.[0];
  const place = town
    .exec(text)?.[1]
    ?.replace(/\b(?:the|area|city)\b/g, '')
    .replace(/ +/g, ' ')
    .trim();
  return {
    ...amounts,
    ...(rooms && { beds: Number(rooms) }),
    ...(status && { status }),
    ...(/\b(?:my|mine)\b/.test(text) && { mine: true as const }),
    ...(zip && { zip }),
    ...(place && place.length > 2 && { town: place }),
  };
}

/** The same, also for a place that is no town by its letters alone: "St. Louis", "Zürich", "80203". */
export function homesAsked(text: string): ListingFilter {
  const filter = parseListing(text);
  const place = !filter.town && !filter.zip && anyPlace.exec(findAmounts(text).rest)?.[1];
  return place ? { ...filter, town: place } : filter;
}

/** A town without the state behind it: "austin tx", "portland oregon". */
export function withoutState(place: string): string {
  const words = place.split(' ');
  const length = [2, 1].find((one) => one < words.length && stateName(words.slice(-one).join(' ')));
  return words.slice(0, length && -length).join(' ');
}
