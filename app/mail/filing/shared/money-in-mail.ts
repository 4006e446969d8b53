/** The words of a mail that tells of money, and the days and sums in them. */
import { localDay } from '#book/records/shared/calendar-day.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { nearestDay } from '#book/records/shared/read-day.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';

export type Mail = Pick<AnyMail, 'subject' | 'body' | 'bodyText' | 'plainAll' | 'html' | 'snippet'>;

/** The words of a mail without markup. */
export function _cmPlainText({ plainAll, body, bodyText, html, snippet }: Mail): string {
  return (
    (plainAll || body || bodyText || html || snippet || '')
      .slice(0, 100_000)
      .replace(/<(style|script)\b[^]*?(?:<\/\1>|$)|<\/?[a-z][^<>]*>|&nbsp;/gi, ' ')
      .replace(/&#36;|&dollar;|\bUS ?\$|\bUSD\s?(?=\d)/g, '$')
      .replace(/(?<![$\d.,])(\d[\d,]*\.\d\d) ?USD\b/g, '$$$1')
      .replace(/\s+/g, ' ')
      // Cents that stand raised.
      .replace(/(\$ ?\d[\d,]*) (?=\.\d\d\b)/g, '$1')
  );
}
export const commerceText = (mail: Mail): string => `${mail.subject ?? ''} • ${_cmPlainText(mail)}`;

const _CM_MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
const graceDays = 5;

/** The day, `YYYY-MM-DD`, that a text begins with; empty when it begins with none. One without a year is the next such day, or one of the last few. */
export function _cmParseDate(text: string, ref?: string): string {
  const written = text.trim();
  if (/^\d{4}-\d{2}-\d{2}/.test(written)) return written.slice(0, 10);
  const [, name = '', date, year] =
    /^(\d{1,2})\/(\d{1,2})(?:\/(\d{2,4}))?/.exec(written) ??
    /^([a-z]{3,9})\.?\s+(\d{1,2})(?!\d)(?:st|nd|rd|th)?(?:,?\s+(\d{4}))?/i.exec(written) ??
    [];
  const month = /\d/.test(name) ? Number(name) - 1 : _CM_MONTHS.indexOf(name.slice(0, 3).toLowerCase());
  const now = ref ? new Date(ref) : new Date();
  if (!year) return nearestDay(month + 1, Number(date), now, graceDays);
  const day = new Date(Number(year) + (Number(year) < 100 ? 2000 : 0), month, Number(date));
  return day.getMonth() === month ? localDay(day) : '';
}

export function amountOf(figure: string | undefined): number | null {
  const amount = Number(figure?.replace(/,(?=\d\d$)/, '.').replaceAll(',', ''));
  return amount > 0 && amount < 1_000_000 ? amount : null;
}

/** A whole figure: "1.250,00" and "1 250.00" are no dollar and a quarter. */
export const figure: string = String.raw`\d[\d,]{0,12}(?:\.\d{2})?(?![.,]?\d| \d{3}[.,]\d\d\b)`;
/** The dollars that follow the first of some labels that has any, else the first figure with cents. */
export function _cmAmountNear(text: string, labels: readonly RegExp[]): number | null {
  const near = labels.map(
    ({ source }) => new RegExp(String.raw`(?:${source})(?: ?\(\d+ items?\))?[^$\d]{0,50}\$\s?(?<figure>${figure})`, 'i'),
  );
  const amounts = [...near, /\$\s?(?<figure>\d[\d,]*\.\d{2})(?![.,]?\d)/].map((pattern) =>
    amountOf(pattern.exec(text)?.groups?.['figure']),
  );
  return amounts.find((amount) => amount !== null) ?? null;
}

/** Money that is no dollars, and is never shown as such. */
export const otherMoney: string = String.raw`[€£¥₹]|\b(?:eur|gbp|chf|sek|nok|dkk|pln|inr|jpy)\b`;
/** What leads to the sum of all that was bought. */
export const total: string = rawLines`
  (?<!\bsub[- ]?)\b
  (?:total(?: (?:paid|charged?|amount|price|cost))?|amount(?: (?:paid|charged))?|you paid|(?:payment|gift|donation) of)[:\s|]*
`;

const sumAbroad = String.raw`(?:\d{1,3}(?:[ .,'’]\d{3})+|\d+)(?:[.,]\d\d)?(?![.,]?\d)`;
/** A sum that is no dollars: "€ 1.234,50", "412,50 kr.". */
export const moneyAbroad: string = rawLines`
  (?:${otherMoney}) ?${sumAbroad}|(?<![\d.,])${sumAbroad} ?(?:${otherMoney}|kr\b\.?)
`;
const totalAbroad = new RegExp(
  rawLines`
    (?:
      ${total}|
      (?<!\p{L})(?:gesamt(?:summe|betrag|preis)?|summe|endbetrag|totaal(?:bedrag)?|montant|i alt|samlet beløb|betaling van|zahlung (?:von|über)|paiement de)(?!\p{L})
    )
    [^$€£¥₹\d]{0,20}(?<sum>${moneyAbroad})
  `,
  'giu',
);

/** The total of what was bought in another currency, as the mail writes it; empty where it names none. */
export function totalAsWritten(text: string): string {
  const sums = [...text.matchAll(totalAbroad)].map(({ groups }) => groups?.['sum'] ?? '');
  return sums.toSorted((a, b) => (wholeAmount(b) ?? 0) - (wholeAmount(a) ?? 0))[0] ?? '';
}
