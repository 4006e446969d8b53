import { rawLines } from '#core/shared/raw-lines.ts';
import { _captureMoney, figureApart, magnitude } from './pasted-text.ts';

/** A captured table: the first cell of each row is its label. */
export interface CapturedTable {
  headers: string[];
  rows: string[][];
}

export interface Pricing {
  /** How many of the signs of a price the text holds. */
  hits: number;
  /** What each contract year costs, as whole numbers. */
  years: { label: string; amount: number }[];
  total: number | null;
  currency: 'EUR' | 'GBP' | 'USD';
}

const words =
  `price|pricing|costs?|fees?|total|subtotal|annual|per (?:year|month|seat|user)|subscription|licen[sc]e|quote|quotation|term|discount|
  list price|(?:year|yr) ?[1-5]|y[1-5]`.replace(/\s*\n\s*/g, '');
const signals = new RegExp(String.raw`(?:[$€£]|\b(?:USD|EUR|GBP)) ?\d|\b\d{1,3}(?:,\d{3})+(?:\.\d\d)?\b|\b(?:${words})\b`, 'gi');
const otherMoney = /\p{Sc}|\b(?:chf|sek|nok|dkk|pln|inr|jpy|cny)\b/iu;
const contractYear = /\b(?:year|yr|y)[ -]?[1-5]\b|\b20\d\d\b|\bfy[ -]?\d{2,4}\b/i;
const totalColumn = /(?<!\bsub[ -]?)\b(?:total|tcv)\b|contract value/i;
const figure = String.raw`(?:${figureApart}|\d(?:[\d.,]*\d)?)(?: ?${magnitude})?`;
/** What stands behind a figure that counts seats or months, as in "Total for 50 seats: $7,200". */
const things = String.raw` ?(?!(?:usd|eur|gbp|per|plus|and|for|over|was)\b)[\p{L}%]`;
/** Also with its tax or its year beside it: "Total (excl. VAT)", "Total 2026:". */
const totalWord = String.raw`(?<!\bsub[ -]?)\b(?:total|tcv|contract value)\b(?: ?\([^()$€£\d\n]{1,20}\)| 20\d\d(?=:))?`;
const totalInWords = [
  new RegExp(String.raw`${totalWord}(?:(?!\d,\d{3}(?!${things}))[^$€£.\n]|\.(?! )){0,40}?([$€£] ?${figure})`, 'iu'),
  new RegExp(
    rawLines`
      ${totalWord}[^$€£\d\n]{0,20}(?=${figureApart}|[\d.,]*(?:\d{3}| ?(?:[km]|usd|eur|gbp)\b))(${figure})
      (?![\d.,]*\d)(?!${things})
    `,
    'iu',
  ),
];

const isTotal = (label = ''): boolean => /\btotal\b/i.test(label) && !/sub[ -]?total/i.test(label);

function columnAmount(rows: CapturedTable['rows'], column: number): number | undefined {
  // A discount in per cent is no sum of its own.
  const amountIn = (row?: string[]): number | null => _captureMoney(row?.[column]?.replace(/.*%.*/s, '') ?? '');
  const inTotal = amountIn(rows.find(([label]) => isTotal(label)));
  if (inTotal !== null) return Math.round(inTotal);
  const amounts = rows.flatMap((row) => (/total/i.test(row[0] ?? '') ? [] : [amountIn(row)]));
  const known = amounts.filter((amount) => amount !== null);
  return known.length ? Math.round(known.reduce((sum, amount) => sum + amount, 0)) : undefined;
}

const sumOf = (years: Pricing['years']): number | undefined =>
  years.length ? years.reduce((sum, { amount }) => sum + amount, 0) : undefined;

/** What a quote or a price list asks, by contract year and in all; null for a text that is none. */
export function _capturePricing(text: string, table?: CapturedTable | null): Pricing | null {
  const hits = text.match(signals)?.length ?? 0;
  // Yen or crowns are never shown as dollars.
  if (hits < 2 || (!/[$€£]|\b(?:usd|eur|gbp)\b/i.test(text) && otherMoney.test(text))) return null;
  const { headers, rows } = table ?? { headers: [], rows: [] };
  const years = headers.flatMap((label, column) => {
    const amount = contractYear.test(label) ? columnAmount(rows, column) : undefined;
    return amount === undefined ? [] : [{ label, amount }];
  });
  const column = headers.findIndex((label) => totalColumn.test(label));
  const currency = /€|\beur\b/i.test(text) ? 'EUR' : /£|\bgbp\b/i.test(text) ? 'GBP' : 'USD';
  const written = totalInWords.map((form) => form.exec(text)?.[1]).find(Boolean) ?? '';
  const inProse = Math.round(_captureMoney(currency === 'EUR' ? `€${written.replace('€', '')}` : written) ?? 0) || null;
  const total = (column < 0 ? undefined : columnAmount(rows, column)) ?? sumOf(years) ?? inProse;
  if (!years.length && total === null && hits < 4) return null;
  return { hits, years, total, currency };
}
