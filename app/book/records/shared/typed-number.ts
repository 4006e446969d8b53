import { rawLines } from '#core/shared/raw-lines.ts';
import { magnitude, magnitudesBehind, readAmount } from './field-format.ts';

/** A figure with what belongs to it, up to where its word ends. Of the magnitudes, the last four are no amount that is read. */
const figures = new RegExp(
  rawLines`
    (?:[$€£¥] ?)?\d(?:[\d.,]*\d)?
    (?: ?(?:${magnitude}|trillion|tn|lakh|crore)(?![\p{L}\p{N}])(?:\.? ?€)?|\p{L}*)
  `,
  'giu',
);
const isYear = (figure: string): boolean => /^(?:19|20)\d\d$/.test(figure);

/** The one sum that a sentence speaks of. Only a currency or a magnitude makes a figure money: `12 months` is none. */
export function amountInWords(text: string): number | undefined {
  const [figure = '', ...others] = (magnitudesBehind(text).match(figures) ?? []).filter((one) => !isYear(one));
  return others.length || /^[\d.,]*$/.test(figure) ? undefined : readAmount(figure);
}

/** How many a text speaks of: `about 45 people`, `~300`. People come whole, so the point of `ca. 1.200` parts thousands. */
export function countInWords(text: string): number | undefined {
  const [figure = '', ...others] = text.match(figures) ?? [];
  // What is counted may stand at its figure, as in `45pax`.
  const said = readAmount(figure) === undefined ? figure.replace(/\p{L}+$/u, '') : figure;
  return others.length ? undefined : (readAmount(said) ?? readAmount(said, ','));
}

const years = /^(?:y|yrs?|years?|jahre?n?|ans?|años?|ann[oi]|jaar|år)$/iu;
const months = /^(?:m|mos?|mths?|months?|monate?n?|mois|mes(?:es)?|mes[ei]|maanden?|måneder|månader)?$/iu;

/** How many months `2 years`, `12 months` or `18` are; undefined for any other text. */
export function monthsIn(text: string): number | undefined {
  const [, figure = '', unit = ''] = /^(\d[\d.,]*)[\s-]*(\p{L}*)\.?$/u.exec(text.trim()) ?? [];
  const count = readAmount(figure, '.');
  return count === undefined ? undefined : years.test(unit) ? Math.round(12 * count) : months.test(unit) ? count : undefined;
}

/** A revenue as a whole number, also from words such as `over $100 million a year`. A text that names none for sure comes back. */
export function _zvRevenueParse(value: unknown): number | string {
  const text = String(value ?? '');
  const revenue = readAmount(value) ?? amountInWords(text);
  return revenue === undefined ? text : Math.round(revenue);
}

/** The first figure in a text; undefined without one. */
export function _toNumber(value: unknown): number | undefined {
  const [figure] = /-?\d+(\.\d+)?/.exec(String(value ?? '').replaceAll(',', '')) ?? [];
  return figure === undefined ? undefined : Number(figure);
}
