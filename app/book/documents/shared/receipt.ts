import { rawLines } from '#core/shared/raw-lines.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { fullMoney, moneyIn } from '#book/records/shared/short-money.ts';
import { anyMonth, readDay } from '#book/records/shared/read-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';

export type Currency = 'USD' | 'EUR' | 'GBP' | 'CHF';
const currencyMarks: [Currency, RegExp][] = [
  ['USD', /\$|\bUSD\b/gi],
  ['EUR', /€|\b(?:EUR|euros?)\b/gi],
  ['GBP', /£|\bGBP\b/gi],
  ['CHF', /\bCHF\b/gi],
];
/** The currency that a text names most often, for a receipt may add what its total is in another. */
export function currencyIn(text: string): Currency | undefined {
  const [[most, count]] = currencyMarks
    .map(([currency, marks]) => [currency, text.match(marks)?.length ?? 0] as const)
    .toSorted(([, a], [, b]) => b - a) as [[Currency, number]];
  return count ? most : undefined;
}

/** What was read off a receipt. */
export interface Receipt {
  merchant: string;
  total: number;
  /** `YYYY-MM-DD`, or empty. */
  date: string;
  currency: Currency;
  _fromText: true;
}

export const expenseFields = ['payee', 'amount', 'date', 'notes'] as const;
export type ExpenseField = (typeof expenseFields)[number];
export type Expense = { [Field in ExpenseField]?: string | number };
/** Without a currency it is in dollars. */
export type PricedExpense = Expense & { currency?: Currency };

/** The sum in each currency. */
export type Sums = Partial<Record<Currency, number>>;

/** Adds up receipt rows; those that were dismissed count in no sum. */
export function sumsOf(rows: readonly Fields[]): Sums {
  const counted = rows.filter((row) => row['status'] !== 'dismissed' && Number(row['amount']));
  const byCurrency = Map.groupBy(counted, (row) => (row['currency'] as Currency | undefined) ?? 'USD');
  const sum = (some: readonly Fields[]): number => Math.round(some.reduce((all, row) => all + Number(row['amount']), 0) * 100) / 100;
  return Object.fromEntries([...byCurrency].map(([currency, some]) => [currency, sum(some)]));
}

/** "$1,204.50 + €64.50". */
export const sumsInWords = (sums: Sums): string =>
  Object.entries(sums)
    .map(([currency, sum]) => moneyIn(currency, sum))
    .join(' + ') || fullMoney(0);

/** Sets fields of a document's receipt row, which is made when there is none. */
export const priceDocument: Route<Expense & { docId: string }, { ok: true }> = route('POST', '/api/receipt/for-doc');
export interface FolderExpenses {
  ok: true;
  total: number;
  totals: Sums;
  /** By their documents. */
  rows: { [docId: string]: PricedExpense };
}
/** The receipt rows of a folder, and their sums. */
export const folderExpenses: Route<{ id: string }, FolderExpenses> = route('GET', '/api/folder/expenses');

/** The surest first. */
const totalLabels = [
  /\btotal\s+(?:amount\s+)?(?:due|charges?|paid)\b/gi,
  /\bgrand\s+total\b/gi,
  /\bamount\s+charged\b/gi,
  /\bcard\s+total\b/gi,
  /\btotal\b|\b(?:gesamt(?:betrag|summe|preis)?|summe|zu zahlen|(?:rechnungs|end|zahl)betrag|net à payer|totaal|totale)\b/gi,
  /\bamount\s+due\b/gi,
  /\bbalance\s+due\b/gi,
];
const nearChars = 60;
/** With cents or beside a currency mark: a bare number may be a count of items. Blanks part thousands only before a decimal comma. */
const amount = new RegExp(
  rawLines`
    (?:\d{1,3}(?:[^\S\r\n]\d{3})+(?=,)|\d[\d,.'’]*)[.,]\d{2}(?![\d/-])|(?<=(?:[$€£]|USD|EUR|GBP|CHF) ?)\d[\d,.'’]*|
    \d[\d,.'’]*(?= ?(?:[$€£]|(?:USD|EUR|GBP|CHF)\b)(?! ?\d))
  `,
);
/** Whole thousands are written with a point in some countries, and with a comma in others. */
const readTotal = (figure: string): number => Number(readAmount(figure.replace(/[.,](?!\d{1,2}$)/g, ''))) || 0;

/** Of several totals the largest counts: the others are before tax, or of the food alone. */
function _docAmountNear(text: string, label: RegExp): number {
  const read = [...text.matchAll(label)].map(({ index, 0: words }) => {
    const after = text.slice(index + words.length, index + words.length + nearChars);
    return readTotal(amount.exec(after)?.[0] ?? '');
  });
  return Math.max(0, ...read);
}

/** An invoice says first what it is. */
const heading = new RegExp(
  rawLines`
    ^(?:
      page|(?:tax |pro ?forma |sales )?(?:invoice|receipt|bill|statement)|rechnung|quittung|facture|factura|fattura|factuur|
      faktura
    )\b(?:[\s#:.°º-]|n[°ºo](?!\p{L})|(?=\S*\d)\S+|of|copy|number)*$
  `,
  'iu',
);

/** Whoever has to pay is named there, in the same line or the next. */
const payer = /^(?:(?:bill(?:ed)?|sold|ship(?:ped)?|invoice(?:d)?) to|prepared for|customer|client)\b\s*:?\s*/i;

const days = [
  /\b20\d\d-\d\d-\d\d\b/,
  /\b\d\d?[/.-]\d\d?[/.-]20\d\d\b/,
  new RegExp(
    rawLines`
      (?<![\p{L}\d])(?:
        (?:${anyMonth})\.? \d\d?(?:st|nd|rd|th)?,? 20\d\d|
        \d\d?(?:st|nd|rd|th|er|\.|º)?[ -](?:de )?(?:${anyMonth})\.?,?[ -](?:de )?20\d\d
      )\b
    `,
    'iu',
  ),
  /(?<![\d/.-])\d\d?([/.-])\d\d?\1\d\d(?![\d/.-])/,
];
/** What stands beside a day or a number only says which: "Date paid", "Invoice date:", "Order no.: 118". */
const label = /^dat(?:e|um)\b|:\s*(?:\S*\d\S*)?$/i;

function namesSomebody(line: string): boolean {
  const words = days.reduce((rest, day) => rest.replace(day, ''), line).trim();
  return /[a-z]{3}/i.test(words) && ![/^page\b/i, heading, payer, label, amount].some((other) => other.test(words));
}

function payeeIn(text: string, filename: string): string {
  const lines = text
    .split(/\r?\n/, 12)
    .map((line) => line.trim())
    .filter(Boolean);
  const named = lines.find((line, at) => namesSomebody(line) && lines[at - 1]?.replace(payer, '') !== '');
  return named?.slice(0, 60) ?? (filename.replace(/\.[a-z\d]+$/i, '') || 'Receipt');
}

/** Where the day stands before the month, also between slashes; a decimal comma tells as well. */
const dayFirst = /[€£]|\b(?:eur|gbp|chf)\b|\d,\d\d(?!\d)/i;

function dayIn(text: string): string {
  const order = dayFirst.test(text) ? 'day first' : undefined;
  return days.map((form) => readDay(form.exec(text)?.[0] ?? '', order)).find(Boolean) ?? '';
}

/** Money that comes back is no expense. */
const refund = new RegExp(
  rawLines`
    ^\W*(?:
      credit (?:note|memo)|refund(?: (?:receipt|confirmation))?\s*(?:$|[#:\d])|gutschrift|(?:facture |note )?d?[’']?avoir|
      nota (?:de|di) cr[eé]dito
    )
  `,
  'im',
);

/** Null for a text that names no total. */
export function _docTextReceipt(text: string, filename: string): Receipt | null {
  if (refund.test(text.split(/\r?\n/, 15).join('\n'))) return null;
  const total = totalLabels.map((label) => _docAmountNear(text, label)).find(Boolean);
  if (!total) return null;
  return { merchant: payeeIn(text, filename), total, date: dayIn(text), currency: currencyIn(text) ?? 'USD', _fromText: true };
}
