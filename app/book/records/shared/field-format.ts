/** How a field's values are stored: these three as plain numbers. */
export type FieldFormat = 'currency' | 'number' | 'percent';

export function isFieldFormat(word: unknown): word is FieldFormat {
  return word === 'currency' || word === 'number' || word === 'percent';
}

export const formatWords: { readonly [Format in FieldFormat]: readonly string[] } = {
  currency: ['amount', 'revenue', 'price', 'cost', 'budget', 'salary', 'arr', 'mrr', 'acv', 'tcv', 'income', 'spend', 'turnover'],
  number: ['employees', 'headcount', 'quantity', 'qty', 'count', 'score', 'seats'],
  percent: ['percent', 'percentage', 'pct'],
};

/** A field is named for what it holds by the last word of its key: `companyRevenue`, `unit_price`, `seatCount`. */
export function guessFormat(key: string): FieldFormat | undefined {
  const last =
    key
      .replace(/([a-z\d])([A-Z])/g, '$1 $2')
      .toLowerCase()
      .split(/[^a-z\d]+/)
      .filter(Boolean)
      .at(-1) ?? '';
  return (Object.keys(formatWords) as FieldFormat[]).find((format) => formatWords[format].includes(last));
}

const magnitudes: { readonly [letter: string]: number } = { b: 1e9, m: 1e6, t: 1e3, k: 1e3 };
const amount =
  /^([-+]?)\s*(?:[$€£¥]|us\$|usd|eur|gbp)?\s*([-+]?)\s*(\d{1,3}(?:,\d{2,3})*,\d{3}|\d+)?(\.\d+)?\s*(billion|bn|b|million|mm|m|thousand|k)?\s*(?:[$€£¥]|usd|eur|gbp)?$/i;

/** Reads `$1.2M`, `-1,200.50` and `875k`, decimals kept; undefined for what is more, less or other than one number. */
export function readAmount(text: string): number | undefined {
  const [, before, after, whole = '', decimals = '', magnitude = ''] = amount.exec(text.trim()) ?? [];
  if (!whole && !decimals) return undefined;
  const scale = magnitudes[magnitude.charAt(0).toLowerCase()] ?? 1;
  const size = Number((Number(whole.replaceAll(',', '') + decimals) * scale).toPrecision(15));
  if (size > Number.MAX_SAFE_INTEGER) return undefined;
  return before === '-' || after === '-' ? -size : size;
}

/** `€ 12.000` is twelve thousand where a point groups the digits: such money stays as it was written. */
const mayBeThousands = /^\D*\d{1,3}\.\d{3}\s*(?:[$€£¥]|usd|eur|gbp)?$/i;

/** The value in the form that its field's format asks for; what reads as no number stays as it is. */
export function _fieldFmtNormValue(format: FieldFormat | undefined, value: unknown): unknown {
  if (!format || typeof value !== 'string' || !value) return value;
  if (format === 'currency' && mayBeThousands.test(value)) return value;
  if (format !== 'percent') return readAmount(value) ?? value;
  const plain = value.replace(/[%\s]/g, '');
  return /^-?\d+(\.\d+)?$/.test(plain) ? Number(plain) : value;
}
