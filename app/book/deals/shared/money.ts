import { comparable } from '#book/records/shared/comparable.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { isRenewal } from './business-type.ts';
import type { Opportunity } from './opportunity.ts';
import { _closedDayOf, isOpen, isWon } from './stages.ts';

/** What a deal is worth as a number, however it was typed. */
export function amountOf({ amount }: Pick<Opportunity, 'amount'>): number {
  return readAmount(amount) ?? 0;
}

/** What a won deal brings in a year, which is its amount however long it runs; nothing once its contract has ended. */
function yearlyRevenue(deal: Opportunity, today: string): number {
  return !isWon(deal) || (deal.contractEndDate && deal.contractEndDate <= today) ? 0 : amountOf(deal);
}

/** The products that a deal names. Of the names in `catalog`, one with a comma in it, as in "Support, a year", counts as one. */
export function productNames({ products, product }: Pick<Opportunity, 'products' | 'product'>, catalog: readonly unknown[] = []): string[] {
  if (Array.isArray(products) && products.length) return products.map((name) => String(name).trim()).filter(Boolean);
  const known = new Set(catalog.map(comparable));
  const names: string[] = [];
  for (let parts = String(product ?? '').split(/(?<=[,;])/); parts.length;) {
    const first = (count: number): string => parts.slice(0, count).join('').replace(/[,;]$/, '').trim();
    const count = parts.findLastIndex((_, at) => at === 0 || known.has(comparable(first(at + 1)))) + 1;
    names.push(first(count));
    parts = parts.slice(count);
  }
  return names.filter(Boolean);
}

/** Whether a deal renews a contract: one for its products, or one that names none where the account has no other contract. */
export function renews(deal: Opportunity, contract: Opportunity, all: readonly Opportunity[], catalog?: readonly unknown[]): boolean {
  if (deal.id === contract.id || !isRenewal(deal)) return false;
  const [named, sold] = [deal, contract].map((one) => productNames(one, catalog).map(comparable)) as [string[], string[]];
  if (named.length && sold.length) return named.some((name) => sold.includes(name));
  const others = all.filter((one) => one.id !== contract.id && isWon(one) && !one.contractEndDate && !isRenewal(one));
  return others.length <= (isRenewal(contract) ? 1 : 0);
}

/** Tells the contracts whose place a renewal took that was won later. */
export function renewedAmong(deals: readonly Opportunity[], catalog?: readonly unknown[]): (contract: Opportunity) => boolean {
  const renewals = deals.filter((deal) => isWon(deal) && isRenewal(deal));
  return (contract) => renewals.some((one) => _closedDayOf(one) > _closedDayOf(contract) && renews(one, contract, deals, catalog));
}

export interface Worth {
  /** What won deals bring in a year. */
  won: number;
  open: number;
  /** The first figure by product, the largest first; a deal on several shares its revenue between them. */
  byProduct: [product: string, revenue: number][];
}

/** What an account is worth. A deal that still waits for the user's review is none yet. */
export function worthOf(known: readonly Opportunity[], today: string, catalog?: readonly unknown[]): Worth {
  const deals = known.filter((deal) => !isUnderReview(deal));
  const products = new Map<string, number>();
  let won = 0;
  const isRenewed = renewedAmong(deals, catalog);
  for (const deal of deals) {
    // What was renewed is paid once.
    const revenue = isRenewed(deal) ? 0 : yearlyRevenue(deal, today);
    const names = productNames(deal, catalog);
    won += revenue;
    if (revenue) for (const name of names) products.set(name, (products.get(name) ?? 0) + revenue / names.length);
  }
  const open = deals.filter(isOpen).reduce((sum, deal) => sum + amountOf(deal), 0);
  return { won, open, byProduct: [...products].toSorted(([, a], [, b]) => b - a) };
}

/** An amount as it is stored, as a number; 0 when it can't be read. */
export function _pipeNum(amount: unknown): number {
  return readAmount(amount) ?? 0;
}

/** The amount of one deal, to the cent; empty for none. Somebody else may have written one that can't be read: it stays as it is. */
export function dealMoney(amount: unknown): string {
  const read = readAmount(amount);
  return read === undefined ? String(amount ?? '') : read ? fullMoney(read) : '';
}

/** An amount as the app writes money, in whole units. */
export function fmtAmount(amount: unknown): string {
  return fullMoney(Math.round(_pipeNum(amount)));
}
