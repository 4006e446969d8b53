import type { MortgageRates, RateRow } from '#insight/dashboards/shared/slots.ts';

export type { RateRow };
/** The national averages, with their sources. */
export interface Rates extends MortgageRates {
  source: string;
  /** The day of the table from which the APRs are. */
  aprAsOf?: string;
  aprSource?: string;
}

/** The 30-year rate of each weekly survey, in the order of its days. */
export type RateHistory = readonly (readonly [day: string, rate: number])[];

/** The rate of the latest survey on or before a day. */
export function _pmmsOnFrom(rows: RateHistory, day: string): { rate: number; asOf: string } | undefined {
  let [low, high] = [0, rows.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (rows[middle]![0] <= day) low = middle + 1;
    else high = middle;
  }
  const found = day ? rows[low - 1] : undefined;
  return found && { asOf: found[0], rate: found[1] };
}
