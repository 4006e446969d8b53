import { BN_NUM } from './criteria.ts';

/** No lot of a home has as many acres, and none as few square feet. */
const mostAcres = 500;

/** Surveys come with seven decimals, of which nobody reads more than two. */
const rounded = (size: string): string => String(Math.round(Number(size) * 100) / 100 || size);

/** A lot's size with its unit. Counties and listing services write bare numbers, some in acres and some in square feet. */
export function lotWords(written: string): string {
  const given = written.replace(/(?<![\d.,])\d*\.\d{3,}(?![\d.,])/, rounded);
  const size = BN_NUM(given);
  if (!size || /[^\d.,\s]/.test(given)) return given;
  return size > mostAcres ? `${Math.round(size).toLocaleString('en-US')} sq ft` : `${size} ac`;
}
