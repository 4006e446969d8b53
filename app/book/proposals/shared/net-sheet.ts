import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { _pipeNum } from '#book/deals/shared/money.ts';
import { amountInWords } from '#book/records/shared/typed-number.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';

/** What it costs a seller to sell: each key, and what the sheet calls it. */
export const assumptionLabels = {
  commissionPct: 'Commission, %',
  escrowTitlePct: 'Escrow and title, %',
  transferPer1000: 'Transfer tax per 1,000',
  cityTransferPer1000: 'City transfer tax per 1,000',
  payoff: 'Mortgage payoff',
  sellerCredits: 'Credits to the buyer',
  otherSellerCosts: 'Other costs',
} as const;
export type Assumptions = { [Key in keyof typeof assumptionLabels]?: number };
/** `price` is one to try in place of the asking price. */
export type NetSheet = Assumptions & { price?: number };

export interface SellerNet {
  commission: number;
  escrow: number;
  transfer: number;
  net: number;
}

/** What the seller walks away with at a price. */
export function sellerNet(price: number, a: Assumptions): SellerNet {
  const commission = (price * (a.commissionPct ?? 0)) / 100;
  const escrow = (price * (a.escrowTitlePct ?? 0)) / 100;
  const transfer = (price / 1000) * ((a.transferPer1000 ?? 0) + (a.cityTransferPer1000 ?? 0));
  const net = price - commission - escrow - transfer - (a.payoff ?? 0) - (a.sellerCredits ?? 0) - (a.otherSellerCosts ?? 0);
  return { commission, escrow, transfer, net };
}

export const askingPrice = (listing: AnyRecord): number => _pipeNum(firstText(listing, 'listPrice', 'price', 'askingPrice'));

/** People write an amount, or a share of the price: `20%` down. */
export function ofPrice(typed: string, price: number): number | undefined {
  const [, percent] = /^(?:up to |max\.? )?([\d.,]+)\s*%/i.exec(typed) ?? [];
  return percent ? Math.round(price * Number(percent.replace(',', '.'))) / 100 : undefined;
}
export const creditsOf = (offer: Fields, price: number): number =>
  ofPrice(firstText(offer, 'sellerCredits'), price) ??
  (_pipeNum(offer['sellerCredits']) || (amountInWords(firstText(offer, 'sellerCredits')) ?? 0));

export interface DealMoney {
  ok: true;
  record: AnyRecord & { netSheet?: NetSheet };
  offers: AnyRecord[];
}
export const dealMoney: Route<{ type: Table; id: string }, DealMoney> = route('GET', '/api/deal-money');
/** Takes the texts as they were typed; an empty one clears its key. */
export const saveNetSheet: Route<{ type: Table; id: string; netSheet: { [key: string]: string } }, { ok: true }> = route(
  'POST',
  '/api/deal-money',
);

export const contingencies = {
  inspectionContingency: 'Inspection',
  appraisalContingency: 'Appraisal',
  financingContingency: 'Financing',
} as const;
/** What an offer is subject to; undefined where nobody says. On its own page people write `10 days`. */
export function openContingencies(offer: object): string[] | undefined {
  const said = Object.entries(contingencies).map(([key, label]): [string, string] => [label.toLowerCase(), firstText(offer, key)]);
  if (said.every(([, words]) => !words)) return undefined;
  return said.flatMap(([label, words]) => {
    if (!words || /^(?:waived?|no|none|not applicable|false|removed|n\/a|[-–—]$)(?![\p{L}])/iu.test(words)) return [];
    return /^(?:yes|true|on)$/i.test(words) ? label : `${label} (${words})`;
  });
}
const asTyped = ['buyer', 'buyerAgent', 'offerAmount', 'financingType', 'closingDateRequested', 'notes'];
const amounts = ['downPayment', 'earnestMoney', 'sellerCredits'];

/** The record of an offer on a listing, from what its form holds; a box that is not ticked holds nothing. */
export function offerOf(type: string, listing: AnyRecord, form: Fields, today: string): { [field: string]: string } {
  const typed = (name: string): string => firstText(form, name);
  const address = firstText(listing, 'address', 'property');
  const property = firstText(listing, 'propertyRef');
  const amount = (name: string): string => String(ofPrice(typed(name), _pipeNum(typed('offerAmount'))) ?? typed(name));
  return {
    name: `${address || 'Offer'} — ${typed('buyer')}`,
    listing: address ? `${address} — Listing` : firstText(listing, 'name'),
    listingRef: `${type || 'on_market'}:${listing.id}`,
    property: address,
    propertyRef: property && property.replace(/^(?:property:)?/, 'property:'),
    ...Object.fromEntries(asTyped.map((name) => [name, typed(name)])),
    ...Object.fromEntries(amounts.map((name) => [name, amount(name)])),
    offerDate: typed('offerDate') || today,
    offerStatus: typed('offerStatus') || 'Submitted',
    ...Object.fromEntries(Object.keys(contingencies).map((name) => [name, typed(name) ? 'yes' : 'waived'])),
    terms: typed('notes'),
  };
}
