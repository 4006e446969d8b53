import { readAmount } from '#book/records/shared/field-format.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { _toNumber } from '#book/records/shared/typed-number.ts';
import { US_STATES } from '#insight/maps/shared/us-states.ts';
import { homePrice } from './home-price.ts';

/** What a buyer looks for; zero and an empty list stand for no wish. */
export interface Criteria
  extends
    Record<'priceMin' | 'priceMax' | 'bedsMin' | 'bathsMin' | 'sqftMin', number>,
    Record<'areas' | 'types' | 'must' | 'breakers', string[]> {
  /** Who looks, as `contact:` and their id: what they sell is no home for them. */
  buyer?: string;
}

export const BN_NUM = (value: unknown): number => readAmount(value) ?? _toNumber(value) ?? 0;
/** What people answer who have no wish. */
const noWish =
  /^(?:n\/?a|no|none|nothing|any(?:thing|where)?|flexible|unsure|not sure|no preference|open)(?: (?:yet|really|special|is fine))?\W*$/i;
export const BN_LIST = (value: unknown): string[] =>
  (Array.isArray(value) ? value : text(value).split(/[,;\n]/)).map(text).filter((item) => item && !noWish.test(item));

/** Of several named in one breath, as in "Cedar Bend or Mill Lake", each. */
const eachOf = (items: readonly string[]): string[] => items.flatMap((item) => BN_LIST(item.split(/\s+(?:or|and)\s+|\s*[/&]\s*/i)));

/** The name in "near Cedar Bend OR" and in "the Cedar Bend area"; none in a state's letters. */
const placeName = (area: string): string =>
  area
    .replace(/(?:^|\s+)([A-Z]{2})$/, (written, code: string) => (Object.hasOwn(US_STATES, code) ? '' : written))
    .replace(/^(?:(?:anywhere|somewhere|in|near|around|close to|downtown|the)\s+)+(?=\S)/i, '')
    .replace(/(?<=\S)\s+(?:areas?|neighbou?rhoods?|or nearby|nearby)$/i, '');

/** A search's wants; a field's older name is read where its present one is empty. */
export function _bnCriteria(need: object | null): Criteria {
  const wishes = Object(need) as Fields;
  const number = (...fields: string[]): number => fields.map((field) => BN_NUM(wishes[field])).find(Boolean) ?? 0;
  const list = (...fields: string[]): string[] => fields.map((field) => BN_LIST(wishes[field])).find((items) => items.length) ?? [];
  return {
    priceMin: homePrice(wishes['priceMin'], 'least'),
    priceMax: homePrice(wishes['priceMax'], 'most') || homePrice(wishes['budget'], 'most'),
    bedsMin: number('bedsMin', 'beds'),
    bathsMin: number('bathsMin', 'baths'),
    sqftMin: number('sqftMin', 'sqft'),
    areas: eachOf(list('areas')).map(placeName).filter(Boolean),
    types: eachOf(list('propertyTypes', 'propertyType')),
    must: list('mustHaves', 'mustHave'),
    breakers: list('dealBreakers', 'dealBreaker'),
    ...(text(wishes['buyerRef']) && { buyer: text(wishes['buyerRef']) }),
  };
}
