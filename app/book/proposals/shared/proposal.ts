import { route, type Route } from '#core/shared/route.ts';
import type { Product } from '#book/deals/shared/product.ts';
import type { Totals } from './totals.ts';

export const MAX_TIERS = 40;
export const MAX_MONTHS = 240;
export const longestTierName = 80;

export type Tier = NonNullable<Product['tiers']>[number];
/** What a months line's unit price is for. */
export type Basis = 'month' | 'year' | 'period';

/** One priced item of a quote. Its figures are texts while they are typed. */
export interface ProposalLine<Figure = number> {
  /** Empty for an item that is not in the catalog. */
  productId: string;
  name: string;
  tier: string;
  unit: string;
  note: string;
  qty: Figure;
  /** For a year, or on a months line for its `per`. */
  unitPrice: Figure;
  discountPct: Figure;
  /** The contract year that it applies to; 0 for every year. */
  year: number;
  /** A line with months runs from its start month, 1 being the first, and has no year. */
  startMonth?: number;
  months?: number;
  per?: Basis;
}
export type TypedLine = ProposalLine<number | string>;

/** What a document may show; each shows unless it is switched off. */
export const switches = {
  showTier: 'Tier',
  showQty: 'Quantity',
  showUnitPrice: 'Unit price',
  showDiscount: 'Discount',
  showLineTotal: 'Line total',
  showYearTotals: 'Subtotals',
} as const;
export type ProposalOptions = { title?: string } & { -readonly [Switch in keyof typeof switches]?: boolean };

export const handOvers = ['email', 'zone', 'pdf', 'filed'] as const;
export type HandOver = (typeof handOvers)[number];

export interface ProposalVersion {
  v: number;
  at: string;
  lines: ProposalLine[];
  opts: ProposalOptions;
  /** The deal's term when it was saved: a later change of that must not change what somebody holds. */
  termMonths: number;
  /** It was handed over, and is never rewritten. */
  used?: boolean;
  usedAs?: HandOver;
  label?: string;
}
declare module '#book/deals/shared/opportunity.ts' {
  interface Opportunity {
    /** The versions of its quote, the newest last. */
    proposals?: ProposalVersion[];
  }
}

export type ListedVersion = Omit<ProposalVersion, 'lines' | 'opts'> & { lineCount: number; total: number };
export interface SheetProduct {
  id: string;
  name: string;
  tiers: Tier[];
  /** The deal names it. */
  onDeal: boolean;
}
export interface Sheet {
  ok: true;
  opportunity: { id: string; name: string; companyId: string; amount: number; termMonths: number };
  /** The catalog, the deal's own products first. */
  products: SheetProduct[];
  versions: ListedVersion[];
  /** The version asked for, else the newest; absent when none is saved. */
  latest?: ProposalVersion;
}
const path = '/api/opportunity/proposal';
export const proposalSheet: Route<{ oppId: string; version?: number }, Sheet> = route('GET', path);

export interface Draft {
  oppId: string;
  lines: Partial<TypedLine>[];
  opts?: ProposalOptions;
}
export interface Rendered {
  ok: true;
  html: string;
  totals: Totals;
  /** Sentences for the seller. */
  warnings: string[];
}
/** Stores nothing. */
export const renderProposal: Route<Draft, Rendered> = route('POST', `${path}/render`);

export interface Saving {
  /** The version that is being refined; empty for none. */
  version?: string | number;
  /** When that version was saved last, as the caller knows it: one that another window changed since is not rewritten. */
  at?: string;
  newVersion?: boolean;
  /** The caller is about to hand this version over. */
  markUsed?: boolean;
  usedAs?: HandOver;
  label?: string;
}
export interface SavedVersion {
  ok: true;
  /** The number that holds the save: a version that was handed over is never rewritten. */
  version: number;
  at: string;
  used: boolean;
  html: string;
}
export const saveProposal: Route<Draft & Saving, SavedVersion> = route('POST', path);

export type Deleted = { ok: true; removed: number[]; left: number } | { ok: false; needsForce: true; error: string };
export const deleteProposal: Route<{ oppId: string; v?: string | number; all?: boolean; force?: boolean }, Deleted> = route(
  'POST',
  `${path}/delete`,
);

/** Prints a version, the newest when none is named, and marks it as handed over. Without `save` the answer is the PDF itself. */
export const proposalPdf: Route<
  { oppId: string; version?: string | number; save?: boolean },
  { ok: true; saved: true; version: number; filename: string }
> = route('POST', `${path}/pdf`);

/** `before` are the tiers as they were drawn: one that a quote has added since stays. */
export const saveTiers: Route<{ productId: string; tiers: Partial<Tier>[]; before?: Partial<Tier>[] }, { ok: true; tiers: Tier[] }> = route(
  'POST',
  '/api/product/tiers',
);
export const addProductTier: Route<{ productId: string; name: string }, { ok: true; added: boolean; tiers: Tier[] }> = route(
  'POST',
  '/api/product/tier-add',
);

/** Tiers as they are kept: trimmed, each with a name, each name once whatever its capitals. */
export function tierLines(given: unknown): Tier[] {
  const text = (value: unknown): string => String(value ?? '').trim();
  const tiers = (Array.isArray(given) ? given : []).map((tier: Partial<Tier> | null) => ({
    name: text(tier?.name).slice(0, longestTierName),
    unit: text(tier?.unit),
    note: text(tier?.note),
  }));
  return tiers.filter((tier) => tier.name && tierNamed(tiers, tier.name) === tier);
}

export function tierNamed<Named extends Tier>(tiers: readonly Named[], name: string): Named | undefined {
  return tiers.find((tier) => tier.name.toLowerCase() === name.toLowerCase());
}
