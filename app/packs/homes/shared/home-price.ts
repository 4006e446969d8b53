// The prices of homes, as people say them.

import { rawLines } from '#core/shared/raw-lines.ts';

/** A text whose amounts have no marks between their thousands; a single point may as well stand before cents. */
const unparted = (value: unknown): string =>
  String(value ?? '')
    .toLowerCase()
    .replaceAll(',', '')
    .replace(/(?<![\d.])\d{1,3}(?:\.\d{3}){2,}(?![\d.]*\d)/g, (amount) => amount.replaceAll('.', ''));

/** A money answer in dollars. A home's price is often written short: `550` or `1.2`; with `price` false it is dues, as written. */
export function _ifMoney(value: unknown, price: boolean = true): number {
  const words = unparted(value);
  const [, figure, unit = ''] = /(\d+(?:\.\d+)?)\s*(k\b|mm?\b|thousand|mil)?/.exec(words) ?? [];
  if (!figure) return 0;
  const amount = Number(figure);
  if (unit) return Math.round(amount * (unit === 'k' || unit === 'thousand' ? 1e3 : 1e6));
  if (!price || amount >= 10_000) return Math.round(amount);
  return Math.round(amount * (amount < 20 ? 1e6 : 1e3));
}

const figure = String.raw`(\d+(?:\.\d+)?)\s*(k\b|mm?\b|thousand|mil\w*)?`;
const range = new RegExp(String.raw`${figure}\s*(?:-|–|to|and|or)\s*\$?\s*${figure}`);

/** What stands beside a price and is none: "20% down", "80k down", "3 beds", "$3,000 a month". */
const noPrice = new RegExp(
  rawLines`
    \$?\s*\d[\d.]*\s*k?\s*(?:(?:in\s+)?cash\s+)?(?:to put\s+|for\s+(?:an?|the|my|our)\s+)?down\b(?:\s*payment)?|
    \bdown\s*payment\s+(?:of|is)\s+\$?\s*\d[\d.]*\s*k?|
    \$?\s*\d[\d.]*\s*k?\s*(?:
      (?:(?:an?|per|each|every)\s+|/\s*)(?:month|mo\b|week|year|yr)|monthly|%|percent|
      \+?[\s-]*(?:beds?|bedrooms?|br|bd|baths?|bathrooms?|ba|acres?|months?|years?)\b
    )
  `,
  'g',
);

const wish = /\b(?:hop(?:e|ing) for|want(?:ing)?|asking|looking for|would like)\s+(?:to (?:get|pay|spend)\s+)?(?=\$?\s*\d)/;
/** "2 offers of 380k" begins with a number of something else. */
const surePrice = /\$\s*\d[\d.]*\s*(?:k\b|mm?\b|thousand|mil)?|\d[\d.]*\s*(?:k\b|mm?\b|thousand|mil)|\d{3,}/;

/** The price that somebody wants to pay at least or at most, also where they name a range: `400-450k`. */
export function homePrice(value: unknown, end: 'least' | 'most'): number {
  const words = unparted(value)
    .replaceAll(noPrice, ' ')
    .replace(/\bhalf a mil(?:lion)?\b/, '500k')
    .replace(/\b(?:a|one) mil(?:lion)?\b/, '1 million');
  const [, low = '', lowUnit, high = '', highUnit = ''] = range.exec(words) ?? [];
  const [from, to] = [_ifMoney(low + (lowUnit ?? highUnit)), _ifMoney(high + highUnit)];
  // What follows a price may count something else, such as the down payment.
  if (from && to > from && to <= 3 * from) return end === 'least' ? from : to;
  const wished = words.split(wish)[1] ?? words;
  return _ifMoney(surePrice.exec(wished)?.[0] ?? wished);
}
