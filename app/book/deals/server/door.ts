import { service, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { ClosingDeal } from '../shared/closing.ts';
import type { Opportunity } from '../shared/opportunity.ts';
import type { Product } from '../shared/product.ts';
import type { Quota } from '../shared/quota.ts';
import type { OppRating } from '../shared/rating-routes.ts';
import type { StallingDeal } from '../shared/stall.ts';

export interface PricingFields {
  /** Every product of the deal; some have no metrics. */
  products: { id: string; name: string; metrics: string[] }[];
  /** The metrics of them all, each once; a line that begins with `## ` is a heading. */
  fields: string[];
}

/** A file in base64 with its name, or pasted text, whose lines may be split at commas. */
export interface MetricsUpload {
  filename?: string;
  data?: string;
  text?: string;
  commaSplit?: boolean;
}
export interface UploadedMetrics {
  /** Whether the upload names products. */
  multi: boolean;
  /** `leftOut` counts the lines beyond those that a product can be given at once. */
  groups: { product: string; metrics: string[]; leftOut?: number }[];
}

/** What a deal is about, and the questions that a quote for it needs answered. */
export interface DealProducts {
  _oppProducts(deal: Opportunity): Product[];
  _oppPricingFields(deal: Opportunity): PricingFields;
  /** Rows of texts; throws for a workbook that can't be read. */
  _pmGridFromUpload(upload: MetricsUpload): Promise<string[][]>;
  _pmInterpret(grid: readonly string[][]): UploadedMetrics;
}
export const dealProducts: Service<DealProducts> = service('the products of deals');

/** Whether the user answers for a deal. */
export type OwnDeal = (deal: { owner?: unknown; syncedFromInstall?: unknown }) => boolean;

/** Names the colleague whose a deal is; empty for the user's own. */
export type DealColleague = (deal: Parameters<OwnDeal>[0]) => string;

export interface Deals {
  /** The test by which everything that speaks of the user's own deals chooses them. */
  ownDeals(): Promise<OwnDeal>;
  /** The same for what the user's day speaks of; whoever leads a team hears of everybody's. */
  dealsOfDay(): Promise<OwnDeal>;
  colleagueWithDeal(): Promise<DealColleague>;
  /** The ids of an account's deals that don't carry its id. */
  dealsOfAccount(companyId: string): Promise<string[]>;
  /** Closed-won progress against the target of the current period; nothing when none is set. */
  quotaProgress(): Promise<Quota | undefined>;
  /** The open deals of the work side on which nothing has happened for too long, the quietest first. */
  stalling(): Promise<readonly StallingDeal[]>;
  /** When somebody last worked on each of some deals, by the same signs; in milliseconds, by the deal’s id. */
  lastWorkOn(deals: readonly Opportunity[]): Promise<Map<string, number>>;
  /** When the stage, close date, amount or next step of a deal last changed, or its creation: the scoring stamps `updatedAt` daily. */
  changedAt(deal: Opportunity): Promise<string>;
  /** The deals of the user's day that close within a week or should have closed, the most overdue first, and at most twelve. */
  _closingSoonDeals(): Promise<readonly ClosingDeal[]>;
  /** Grades a deal by what is on file, and keeps a task on one that sits in its stage for too long. */
  _computeOppRating(deal: Opportunity): Promise<OppRating>;
  /** Sets the picked close reason of a deal; an empty one clears it. */
  setCloseReason(oppId: string, reason: string): Promise<{ ok: true; reason: string } | Refused>;
  /** Who takes part in a deal, its main person first. */
  peopleOn(deal: Opportunity): Contact[];
  /** Whether somebody works for another company than the one that a deal is with; one above or below that is no other. */
  isElsewhere(deal: Partial<Opportunity>, person: Partial<Contact>): boolean;
  /** Puts the people on deals whom these only name: on all deals, or on some. */
  joinPeople(ids?: readonly string[]): Promise<void>;
  /** Makes the account of a deal own the products that the deal names: for a deal that is won where nobody is asked what was bought. */
  ownNamed(deal: Opportunity): Promise<void>;
  /** Puts a contact on a deal, or takes them off it. */
  setMember(oppId: string, contactId: string, on: boolean): Promise<{ ok: true } | Refused>;
}
export const deals: Service<Deals> = service('deals');

export interface DealReports {
  /** Keeps a report that was written elsewhere, in the place of the deal's last one. */
  keep(oppId: string, markdown: string): Promise<void>;
}
export const dealReports: Service<DealReports> = service('the reports of deals');
