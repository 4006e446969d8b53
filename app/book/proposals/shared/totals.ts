import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { alignedMoney, fullMoney } from '#book/records/shared/short-money.ts';
import { monthsIn } from '#book/records/shared/typed-number.ts';
import { type Basis, MAX_MONTHS, type ProposalLine } from './proposal.ts';

interface Worked {
  gross: number;
  discount: number;
  lineTotal: number;
}
/** When a line runs, in a quote that is priced month by month. */
interface Run {
  pStart: number;
  pMonths: number;
  pEnd: number;
  pPer: Basis;
  /** Its basis in words, unless its unit says that. */
  rate: string;
  when: string;
}
export type WorkedLine = ProposalLine & Worked & Partial<Run>;

/** The lines that run through the same months. */
export interface Period {
  start: number;
  months: number;
  end: number;
  label: string;
  lines: WorkedLine[];
  subtotal: number;
}

export interface Totals {
  lines: WorkedLine[];
  subtotal: number;
  discountTotal: number;
  net: number;
  /** The amount of a year, when every year costs the same. 0 also where neither a term nor the units of the lines speak of years: it may be paid once. */
  perYear: number;
  /** What the lines for every year come to in one. */
  flatPerYear: number;
  years: { year: number; subtotal: number }[];
  /** Empty unless a line has months of its own. */
  periods: Period[];
  /** The term; 0 when neither the deal nor a line gives one. */
  months: number;
  termYears: number;
  contractTotal: number;
  /** The first twelve months: what the deal's amount is compared with. */
  firstYear: number;
  oppAmount: number;
}

type Terms = Pick<Opportunity, 'termMonths' | 'amount'>;

/** Half a cent rounds up also where a float holds it as a hair less. */
export const cents = (amount: number): number => Math.round(Number((amount * 100).toPrecision(15))) / 100;
const sum = <Item>(items: readonly Item[], of: (item: Item) => number): number => cents(items.reduce((total, item) => total + of(item), 0));

export function termOf({ termMonths }: Pick<Terms, 'termMonths'>): number {
  return Math.min(MAX_MONTHS, Math.max(0, Math.trunc(monthsIn(String(termMonths ?? '')) ?? 0)));
}

export const hasMonths = ({ months = 0 }: Pick<ProposalLine, 'months'>): boolean => months > 0;

function worked({ qty, unitPrice, discountPct }: ProposalLine, factor: number): Worked {
  const gross = cents((Number(qty) || 0) * (Number(unitPrice) || 0) * factor);
  const discount = cents((gross * (Number(discountPct) || 0)) / 100);
  return { gross, discount, lineTotal: cents(gross - discount) };
}

function sums(lines: readonly Worked[]): Pick<Totals, 'subtotal' | 'discountTotal' | 'net'> {
  const [subtotal, discountTotal] = [sum(lines, ({ gross }) => gross), sum(lines, ({ discount }) => discount)];
  return { subtotal, discountTotal, net: cents(subtotal - discountTotal) };
}

const rates: { readonly [Per in Basis]?: readonly [phrase: string, saidByUnit: RegExp] } = {
  month: ['per month', /month|\bmo\b/i],
  year: ['per year', /year|annu|\byr\b/i],
};

/** Each line is the price of one year. A line for every year counts in each, and for its share of a last year that is short. */
function byYears(given: readonly ProposalLine[], deal: Terms): Totals {
  const lines = given.map((line) => ({ ...line, ...worked(line, 1) }));
  const totalIn = (year: number): number => sum(lines, (line) => (line.year === year ? line.lineTotal : 0));
  const lastYear = Math.max(0, ...lines.map(({ year }) => year));
  const months = Math.max(termOf(deal), lastYear * 12);
  const flatPerYear = totalIn(0);
  const isYearly = months > 0 || lines.every(({ lineTotal, unit }) => !lineTotal || rates.year?.[1].test(unit));
  const years = Array.from({ length: Math.ceil(months / 12) }, (_, at) => ({
    year: at + 1,
    subtotal: cents((flatPerYear * Math.min(12, months - at * 12)) / 12 + totalIn(at + 1)),
  }));
  return {
    lines,
    ...sums(lines),
    perYear: lastYear || !isYearly ? 0 : flatPerYear,
    flatPerYear,
    years,
    periods: [],
    months,
    termYears: years.length,
    contractTotal: sum(years, ({ subtotal }) => subtotal),
    firstYear: years[0]?.subtotal ?? flatPerYear,
    oppAmount: amountOf(deal),
  };
}

/** A run of months in words that also read as running text. */
export function periodLabel(start: number, months: number, term = 0): string {
  if (start === 1 && months === term && months > 1) return `All ${months} months`;
  if (months === 12 && start % 12 === 1) return `Year ${(start + 11) / 12}`;
  return months === 1 ? `Month ${start}` : `Months ${start}–${start + months - 1}`;
}

/** The months of a line; one for every year has none of its own, and runs the whole term. */
export function spanOf(line: Pick<ProposalLine, 'year' | 'startMonth' | 'months' | 'per'>): { start: number; months?: number; per: Basis } {
  if (hasMonths(line)) return { start: line.startMonth ?? 1, months: line.months ?? 0, per: line.per ?? 'month' };
  return line.year ? { start: 12 * (line.year - 1) + 1, months: 12, per: 'year' } : { start: 1, per: 'year' };
}

function byMonths(line: ProposalLine, term: number): ProposalLine & Worked & Run {
  const { start, months = term, per } = spanOf(line);
  const [phrase = '', saidByUnit] = rates[per] ?? [];
  // What stands in one contract year alone, such as an installation, may be paid once.
  const isOfOneYear = !hasMonths(line) && line.year > 0;
  return {
    ...line,
    ...worked(line, { month: months, year: months / 12, period: 1 }[per]),
    pStart: start,
    pMonths: months,
    pEnd: start + months - 1,
    pPer: per,
    rate: isOfOneYear || saidByUnit?.test(line.unit) ? '' : phrase,
    when: periodLabel(start, months, term),
  };
}

/** One line with months of its own has the whole quote priced month by month; without one, `base` holds. */
export function totals(base: Totals, deal: Terms): Totals {
  if (!base.lines.some(hasMonths)) return base;
  const term = Math.max(termOf(deal), ...base.lines.map(spanOf).map(({ start, months }) => (months ? start + months - 1 : 0)));
  const lines = base.lines.map((line) => byMonths(line, term));
  const periods = [...Map.groupBy(lines, ({ pStart, pMonths }) => `${pStart}+${pMonths}`).values()].map((together): Period => {
    const { pStart: start, pMonths: months, pEnd: end, when: label } = together[0]!;
    return { start, months, end, label, lines: together, subtotal: sum(together, ({ lineTotal }) => lineTotal) };
  });
  const added = sums(lines);
  return {
    ...base,
    ...added,
    lines,
    periods: periods.toSorted((a, b) => a.start - b.start || b.months - a.months),
    firstYear: sum(lines, ({ lineTotal, pStart, pEnd, pMonths }) => (lineTotal * Math.max(0, Math.min(pEnd, 12) - pStart + 1)) / pMonths),
    months: term,
    termYears: Math.ceil(term / 12),
    contractTotal: added.net,
    perYear: 0,
    flatPerYear: 0,
    years: [],
  };
}

/** Every figure of a quote. For a saved version, give its own `termMonths`. */
export function totalsOf(lines: readonly ProposalLine[], deal: Terms): Totals {
  return totals(byYears(lines, deal), deal);
}

/** How one quote writes its amounts, wherever it is shown. */
export function moneyOf(
  totals: Pick<Totals, 'lines' | 'years' | 'periods' | 'discountTotal' | 'net' | 'contractTotal'> & Partial<Totals>,
): (amount: number) => string {
  const { lines, years, periods, discountTotal, net, contractTotal, firstYear = 0 } = totals;
  const priced = lines.flatMap(({ unitPrice, lineTotal }) => [Number(unitPrice), lineTotal]);
  const subtotals = [...years, ...periods].map(({ subtotal }) => subtotal);
  return alignedMoney([...priced, ...subtotals, discountTotal, net, contractTotal, firstYear]);
}

const counts: { readonly [Per in Basis]: string } = { month: 'by the month', year: 'by the year', period: 'once' };

/** A price per user and month that counts by the year would ask for a twelfth of it. */
function whyMisread(line: ProposalLine): string | false {
  const { per } = spanOf(line);
  const says = (basis: Basis): boolean => rates[basis]?.[1].test(line.unit) === true;
  if (says(per) || !(says('month') || says('year'))) return false;
  const way = says('month') ? ' To price it by the month, choose “Months…” and “per month”.' : '';
  return `“${line.name || 'Item'}” is priced “${line.unit}”, but counts ${counts[per]}.${way}`;
}

/** What the seller should look at before a quote leaves. */
export function warningsOf({ lines, months, firstYear, oppAmount }: Totals, deal: Terms): string[] {
  const unpriced = lines.filter(({ gross }) => !gross).map(({ name }) => `“${name || 'Item'}”`);
  const term = termOf(deal);
  return [
    unpriced.length > 0 && `No price or quantity yet: ${[...new Set(unpriced)].join(', ')}.`,
    ...new Set(lines.map((line) => line.gross !== 0 && whyMisread(line))),
    term > 0 && months > term && `The lines run for ${months} months, but the deal’s term is ${term}.`,
    firstYear > 0 &&
      oppAmount > 0 &&
      Math.abs(firstYear - oppAmount) >= 1 &&
      `The first twelve months come to ${fullMoney(firstYear)}, but the deal’s amount is ${fullMoney(oppAmount)}.`,
  ].filter((warning) => warning !== false);
}
