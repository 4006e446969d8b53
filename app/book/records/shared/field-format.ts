import { rawLines } from '#core/shared/raw-lines.ts';
import { inOneWidth } from '#core/shared/searched.ts';

/** How a field's values are stored: these three as plain numbers. */
export type FieldFormat = 'currency' | 'number' | 'percent';

export function isFieldFormat(word: unknown): word is FieldFormat {
  return word === 'currency' || word === 'number' || word === 'percent';
}

export const formatWords: { readonly [Format in FieldFormat]: readonly string[] } = {
  currency: ['amount', 'revenue', 'price', 'cost', 'budget', 'salary', 'arr', 'mrr', 'acv', 'tcv', 'income', 'spend', 'turnover'],
  number: ['employees', 'headcount', 'quantity', 'qty', 'count', 'score', 'seats'],
  percent: ['percent', 'percentage', 'pct', 'probability'],
};

const wordsOf = (key: string): string[] =>
  key
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter(Boolean);

/** A field is named for what it holds by the last word of its key: `companyRevenue`, `unit_price`, `seatCount`. */
export function guessFormat(key: string): FieldFormat | undefined {
  const last = wordsOf(key).at(-1) ?? '';
  return (Object.keys(formatWords) as FieldFormat[]).find((format) => formatWords[format].includes(last));
}

const codes = new Set(
  'id no nr ext extension direct cell tel telefon telephone postal plz founded established built since sic naics duns ein ssn vat apn mls'.split(
    ' ',
  ),
);

/** Whether a field holds digits that nobody adds up, such as a year, a phone or a `customerId`; but not what was paid. */
export function isCode(key: string): boolean {
  const words = wordsOf(key.replace(/(?<=\D)\d$/, ''));
  const last = words.at(-1) ?? '';
  return (
    /(?:zip|phone|mobile|fax|code|sku|number|nummer|nr|year|jahr)$/.test(last) ||
    codes.has(last) ||
    /#$|\b(?:direct line|year built)$/i.test(key)
  );
}

/** Where a file of a Japanese computer has a yen sign, others see a backslash. */
const currency = rawLines`
  (?:us|c|ca|a|au|nz|r|s|hk)?\$|\p{Sc}|kr\.?|zł|kč|fr\.?|dollars?|euros?|usd|eur|gbp|chf|sek|nok|dkk|isk|pln|czk|huf|ron|cad|aud|nzd|jpy|cny|inr|
  brl|mxn|cop|clp|ars|pen|zar|sgd|hkd|ils|aed|円|\\
`;
/** A "t" is a thousand only with its currency, as in `T€`, `TEUR` and `t.kr.`; alone it weighs something. */
const thousands = String.raw`t\.? ?(?:€|eur|kr|chf|usd|sek|nok|dkk)`;
/** The magnitudes that are no unit of length or weight beside a figure. */
export const plainMagnitude: string = rawLines`
  billion|bn|mrd|mia|milliarden?|milliards?|million(?:en|s)?|mio|mln|thousand|tausend|tsd|${thousands}
`;
/** A figure's magnitude, as people write it behind the figure. */
export const magnitude: string = `${plainMagnitude}|b|mm|m|k|万|億`;
const magnitudeAhead = new RegExp(
  rawLines`
    (?<![\p{L}\d]|\d )((?:mrd|mia|mio|tsd|[tmk])\.? ?(?:€|eur|kr\.?|chf|usd|sek|nok|dkk)) ?
    (\d[\d.,'’]*(?: \d{3}(?!\d))*(?<=\d))
  `,
  'giu',
);
/** A text with each magnitude behind its figure, also where it was ahead with the currency: `TEUR 250`, `Mio. € 2,5`. */
export const magnitudesBehind = (text: string): string => text.replace(magnitudeAhead, '$2 $1');
const worths: readonly (readonly [start: RegExp, worth: number])[] = [
  [/^(?:b|mrd|mia|milliard)/i, 1e9],
  [/^m/i, 1e6],
  [/^[tk]/i, 1e3],
  [/^万/, 1e4],
  [/^億/, 1e8],
];
/** Who writes so has a comma before the decimals: `1,125 Mrd. €` is little more than a billion, `1.250 Mio. €` as well. */
const hasCommaDecimals = new RegExp(`mrd|mia|milliard|millionen|mio|tausend|tsd|${thousands}|€$`, 'i');
const amount = new RegExp(
  rawLines`
    ^([-+]?) ?(?:${currency})? ?([-+]?) ?((?:[\d.,][\d.,'’ ]*)?\d) ?(?:(${magnitude})\.?)? ?
    (?:${currency})?$
  `,
  'iu',
);
const longestAmount = 60;

export type DecimalMark = '.' | ',';
/** Digits in groups of three (or two, as in India) or in none, then the decimals. */
const figures: { readonly [Mark in DecimalMark]: RegExp } = {
  '.': /^([1-9]\d{0,2}(?:[,'’ ]\d{2,3})*[,'’ ]\d{3}|\d*)(?:\.(\d+))?$/,
  ',': /^([1-9]\d{0,2}(?:[.'’ ]\d{3})+|\d+)(?:,(\d+))?$/,
};

/** What a text is worth with a point and with a comma before its decimals; undefined where it can't be read so. */
function readings(text: string): { [Mark in DecimalMark]?: number | undefined } & { isScaled?: boolean } {
  const spaced = text.length > longestAmount ? '' : text.trim().replace(/\s+/g, ' ').replace('\u2212', '-');
  // A dash in place of the cents, as in `12.500,-`.
  const plain = spaced.replace(/(?<=\d[.,])[-–—]{1,2}(?!\d)/, '00');
  const [, before, after, figure, scaledBy = ''] = amount.exec(magnitudesBehind(plain)) ?? [];
  if (!figure) return {};
  const scale = (worths.find(([start]) => start.test(scaledBy))?.[1] ?? 1) * (before === '-' || after === '-' ? -1 : 1);
  const withMark = (mark: DecimalMark): number | undefined => {
    const [, whole, decimals = ''] = figures[mark].exec(figure) ?? [];
    const size = Number((Number(`${whole?.replace(/\D/g, '')}.${decimals}`) * scale).toPrecision(15));
    return Math.abs(size) <= Number.MAX_SAFE_INTEGER ? size : undefined;
  };
  return { '.': withMark('.'), ',': withMark(','), isScaled: scaledBy !== '' };
}

/** How amounts in a currency are usually written, where that is the same wherever it is used. */
const marksByCurrency: readonly (readonly [DecimalMark, RegExp])[] = [
  [',', /r\$|kr|zł|kč|sek|nok|dkk|isk|pln|czk|huf|ron|brl|cop|clp|ars/i],
  ['.', /[$£¥₹]|gbp|usd|jpy|cny|inr|aud|nzd|sgd|hkd/i],
];

/**
 * The one reader of amounts: `$1.2M`, `-1,200.50`, `1.500,00 €`, `875k`. Undefined for what is more, less or other than
 * one number. `1,500` is read as the app writes it; `1.500` may be either, and is read only where `mark` tells.
 */
export function readAmount(value: unknown, mark?: DecimalMark): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  const text = typeof value === 'string' ? inOneWidth(value) : '';
  const read = readings(text);
  const { '.': withPoint, ',': withComma } = read;
  if (withPoint === undefined || withComma === undefined || withPoint === withComma) return withPoint ?? withComma;
  if (read.isScaled && hasCommaDecimals.test(magnitudesBehind(text).trim())) return withComma;
  if (mark) {
    const usual = marksByCurrency.find(([, currencies]) => currencies.test(text))?.[0] ?? mark;
    // Among `1.250,00`, `£850,000` is no amount with three decimals.
    return Math.abs(read[usual]!) > Math.abs(read[mark]!) ? read[usual] : read[mark];
  }
  return read.isScaled || text.includes(',') ? withPoint : undefined;
}

/**
 * A figure that records are compared with. `50.000` is fifty thousand: of itself no number is written with a zero behind
 * its decimals.
 */
export function amountMeant(text: string): number | undefined {
  return readAmount(text) ?? readAmount(text, /\.\d\d0(?!\d)/.test(text) ? ',' : '.');
}

/** A sum that has no three decimals, such as a quota: `62.500` is in the thousands. */
export function wholeAmount(value: unknown): number | undefined {
  return readAmount(value) ?? readAmount(value, ',');
}

/** What somebody typed into a field for money. Only prices, such as that of a litre, have three decimals, and then no zero ends them. */
export function typedSum(field: string, typed: unknown): number | undefined {
  const isPrice = /price|rate/i.test(field) && !/\.\d\d0(?!\d)/.test(String(typed));
  return isPrice ? readAmount(typed) : wholeAmount(typed);
}

/** The mark before the decimals in a column, where some of its cells show it and none says otherwise. */
export function decimalMarkOf(cells: readonly string[]): DecimalMark | undefined {
  const shown = new Set<DecimalMark>();
  for (const cell of cells) {
    const read = readings(cell);
    if ((read['.'] === undefined) !== (read[','] === undefined)) shown.add(read['.'] === undefined ? ',' : '.');
  }
  return shown.size === 1 ? [...shown][0] : undefined;
}

/** Whether an amount, read with its column's mark, has three decimals that may be thousands: `850,000` among `1.250,00`. */
export function isUnclearAmount(text: string, mark: DecimalMark): boolean {
  const { '.': withPoint, ',': withComma, isScaled } = readings(text);
  if (withPoint === undefined || withComma === undefined || withPoint === withComma || isScaled) return false;
  return Math.abs(readAmount(text, mark)!) === Math.min(Math.abs(withPoint), Math.abs(withComma));
}

/** The value in the form that its field's format asks for; what reads as no number stays as it is. */
export function _fieldFmtNormValue(format: FieldFormat | undefined, value: unknown): unknown {
  if (!format || typeof value !== 'string' || !value) return value;
  if (format !== 'percent') return readAmount(value, format === 'number' ? '.' : undefined) ?? value;
  const plain = value.replace(/[%\s]/g, '');
  return /^-?\d+([.,]\d\d?|\.\d+)?$/.test(plain) ? Number(plain.replace(',', '.')) : value;
}
