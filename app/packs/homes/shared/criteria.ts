import { readAmount } from '#book/records/shared/field-format.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { _toNumber } from '#book/records/shared/typed-number.ts';

/** What a buyer looks for; zero and an empty list stand for no wish. */
export interface Criteria
  extends
    Record<'priceMin' | 'priceMax' | 'bedsMin' | 'bathsMin' | 'sqftMin', number>,
    Record<'areas' | 'types' | 'must' | 'breakers', string[]> {}

export const BN_NUM = (value: unknown): number => readAmount(value) ?? _toNumber(value) ?? 0;
export const BN_LIST = (value: unknown): string[] => (Array.isArray(value) ? value : text(value).split(',')).map(text).filter(Boolean);

/** A search's wants; a field's older name is read where its present one is empty. */
export function _bnCriteria(need: object | null): Criteria {
  const wishes = Object(need) as Fields;
  const number = (...fields: string[]): number => fields.map((field) => BN_NUM(wishes[field])).find(Boolean) ?? 0;
  const list = (...fields: string[]): string[] => fields.map((field) => BN_LIST(wishes[field])).find((items) => items.length) ?? [];
  return {
    priceMin: number('priceMin'),
    priceMax: number('priceMax', 'budget'),
    bedsMin: number('bedsMin', 'beds'),
    bathsMin: number('bathsMin', 'baths'),
    sqftMin: number('sqftMin', 'sqft'),
    areas: list('areas'),
    types: list('propertyTypes', 'propertyType'),
    must: list('mustHaves', 'mustHave'),
    breakers: list('dealBreakers', 'dealBreaker'),
  };
}
