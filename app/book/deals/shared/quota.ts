import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import * as fiscal from './fiscal-quarters.ts';

export type QuotaPeriod = 'month' | 'quarter' | 'year';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The sales target of one period; none is set unless it is above zero. */
    quotaAmount: number;
    quotaPeriod: QuotaPeriod;
    /** Per cent of what is won, and of what is won past the target. */
    commissionRate: number;
    commissionAccel: number;
    /** The base salary and the on-target commission, each of a year. */
    compSalary: number;
    compOTC: number;
  }
}

export interface Quota {
  amount: number;
  period: QuotaPeriod;
  /** Won so far in the period, and that as a percentage of `amount`. */
  won: number;
  pct: number;
  /** What is left to close, in how many days, today among them, and how much that is a day. */
  gap: number;
  daysLeft: number;
  perDayNeeded: number;
  commRate: number;
  commAccel: number;
  otc: number;
  salary: number;
  /** The commission earned so far in the period, and in the fiscal year. */
  commPeriod: number;
  commYtd: number;
  /** The pay earned so far in the year. */
  projectedPay: number;
  /** What a year pays when every target is just met. */
  ote: number;
}
export const quotaRoute: Route<object, { ok: true; quota?: Quota }> = route('GET', '/api/quota-progress');

const monthsOf = { month: 1, quarter: 3, year: 12 } as const;
const day = 86_400_000;

/** Where the user stands on `today`, from what was won in each month of the fiscal year; nothing when no target is set. */
export function quotaOf(config: Config, wonByMonth: readonly number[], today: Date, year?: fiscal.FiscalStart): Quota | undefined {
  const set = (value: unknown): number => Math.max(0, Number(value) || 0);
  const amount = set(config.quotaAmount);
  if (!amount) return undefined;
  const period = config.quotaPeriod && config.quotaPeriod in monthsOf ? config.quotaPeriod : 'quarter';
  const [commRate, commAccel] = [set(config.commissionRate), set(config.commissionAccel)];
  const [salary, otc] = [set(config.compSalary), set(config.compOTC)];
  const months = monthsOf[period];
  const periodsInYear = 12 / months;
  const begins = fiscal.months(today, year);
  const current = Math.floor(begins.findLastIndex((month) => month <= today) / months);

  const wonIn = (at: number): number => wonByMonth.slice(at * months, (at + 1) * months).reduce((sum, won) => sum + won, 0);
  const share = commRate ? commRate / 100 : otc / periodsInYear / amount;
  const commission = (won: number): number => Math.min(won, amount) * share + Math.max(0, won - amount) * (commAccel / 100 || share);
  const commYtd = Array.from({ length: current + 1 }, (_, at) => commission(wonIn(at))).reduce((sum, earned) => sum + earned);

  const dayNumber = (date: Date): number => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / day;
  const [now, newYear, nextYear] = [dayNumber(today), dayNumber(begins[0]!), dayNumber(begins[12]!)];
  const daysLeft = dayNumber(begins[(current + 1) * months]!) - now;
  const yearGone = (now + 1 - newYear) / (nextYear - newYear);
  const won = wonIn(current);
  const gap = Math.max(0, amount - won);
  return {
    amount,
    period,
    won,
    // Rounded down: a target that is nearly met must not read as met.
    pct: Math.floor((won * 100) / amount),
    gap,
    daysLeft,
    perDayNeeded: Math.round(gap / daysLeft),
    commRate,
    commAccel,
    otc,
    salary,
    commPeriod: Math.round(commission(won)),
    commYtd: Math.round(commYtd),
    projectedPay: Math.round(salary * yearGone + commYtd),
    ote: Math.round(salary + commission(amount) * periodsInYear),
  };
}

/** What a model read in the text of a pay plan; what that does not tell is absent. */
export type PayPlan = Pick<Config, 'quotaAmount' | 'quotaPeriod' | 'commissionRate' | 'commissionAccel'> & { notes?: string };
export const longestPlan = 12_000;
export const readPayPlan: Route<{ text: string }, { ok: true; plan: PayPlan }> = route('POST', '/api/comp-plan-parse');
