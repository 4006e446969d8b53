/** What a client owes on their home by now, and whether this week's rate would save them anything. */
import { BN_NUM } from '#packs/homes/shared/criteria.ts';
import type { Offer } from '#packs/homes/shared/home-records.ts';
import type { RefiVerdict } from './home-value.ts';
import { _pmmsOnFrom, type RateHistory, type Rates } from './rates.ts';

/** Thirty years, in months. */
export const HV_TERM = 360;
/** How many points a rate must be lower, and how many dollars a month it must save, to be worth a word. */
const HV_REFI_GAP = 0.75;
const HV_REFI_MIN = 50;
const fewestMonthsLeft = 24;

export interface Loan {
  cash: boolean;
  amount: number;
  balance: number;
  payment: number;
  rate?: number;
  rateAsOf?: string;
  /** Payments made so far. */
  months?: number;
  /** No survey tells the rate of the week in which they bought. */
  unknownRate?: boolean;
  /** What was taken for granted, in words. */
  assumed: string[];
}

export const _hvDay = (value: unknown): string => /^\d{4}-\d{2}-\d{2}/.exec(String(value ?? '').trim())?.[0] ?? '';

/** Whole months, never negative. */
export function _hvMonthsSince(day: string, now: number): number {
  const [from, to] = [new Date(`${day}T12:00:00Z`), new Date(now)];
  if (Number.isNaN(from.getTime())) return 0;
  const months = (to.getUTCFullYear() - from.getUTCFullYear()) * 12 + to.getUTCMonth() - from.getUTCMonth();
  return Math.max(0, months - Number(to.getUTCDate() < from.getUTCDate()));
}

/** The level monthly payment of a loan with a fixed rate. */
export function _hvPmt(amount: number, rate: number, months: number): number {
  const monthly = rate / 1200;
  return monthly ? (amount * monthly) / (1 - (1 + monthly) ** -months) : amount / months;
}
/** What is left of it after so many payments. */
export function _hvBalance(amount: number, rate: number, term: number, paid: number): number {
  const [monthly, payment] = [rate / 1200, _hvPmt(amount, rate, term)];
  const grown = (1 + monthly) ** paid;
  return Math.max(0, monthly ? amount * grown - (payment * (grown - 1)) / monthly : amount - payment * paid);
}

export function _hvLoan(price: number, day: string, offer: Offer | undefined, history: RateHistory, now: number): Loan {
  if (/cash/i.test(offer?.financingType ?? '')) return { cash: true, amount: 0, balance: 0, payment: 0, assumed: [] };
  // Offers name it in percent as often as in dollars.
  const typed = BN_NUM(offer?.downPayment);
  const said = typed <= 100 ? Math.round((price * typed) / 100) : typed;
  const isSaid = said > 0 && said < price;
  const assumed = isSaid ? [] : ['20% down'];
  const amount = price - (isSaid ? said : Math.round(price * 0.2));
  const then = _pmmsOnFrom(history, day);
  if (!then) return { cash: false, amount, balance: 0, payment: 0, unknownRate: true, assumed };
  const { rate, asOf: rateAsOf } = then;
  const months = Math.min(HV_TERM, _hvMonthsSince(day, now));
  return {
    cash: false,
    amount,
    rate,
    rateAsOf,
    months,
    payment: Math.round(_hvPmt(amount, rate, HV_TERM)),
    balance: Math.round(_hvBalance(amount, rate, HV_TERM, months)),
    assumed: [...assumed, `a 30-year fixed at ${rate.toFixed(2)}%, the average the week they closed`],
  };
}

export function _hvRefi(loan: Loan | undefined, rates: Rates | undefined): RefiVerdict {
  const rateNow = Number(rates?.thirty?.rate) || 0;
  if (!rates || rateNow <= 0) return { verdict: 'none' };
  const week = { rateNow, aprNow: Math.max(0, Number(rates.thirty?.apr) || 0), asOf: rates.asOf };
  const { cash, rate: theirs, balance = 0, months = 0, payment = 0 } = loan ?? {};
  if (cash || !theirs || balance <= 0) return { verdict: 'rates', ...week };
  const left = HV_TERM - months;
  if (theirs - rateNow >= HV_REFI_GAP && left > fewestMonthsLeft) {
    // Over the months that are left: thirty years anew would flatter the saving.
    const save = Math.round(payment - _hvPmt(balance, rateNow, left));
    if (save >= HV_REFI_MIN) return { verdict: 'save', ...week, save, left };
  }
  return { verdict: rateNow > theirs ? 'keep' : 'close', ...week, theirs };
}
