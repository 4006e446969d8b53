import { route, type Route } from '#core/shared/route.ts';

type Done<More = object> = { ok: true } & More;

/** Whether this week's rate is worth a word to somebody with a loan. */
export type RefiVerdict =
  | { verdict: 'none' }
  | ({ rateNow: number; aprNow: number; asOf: string } & (
      | { verdict: 'rates' }
      | { verdict: 'save'; save: number; left: number }
      | { verdict: 'keep' | 'close'; theirs: number }
    ));

/** What a past client's home is worth this month, as it was last worked out for them. */
export interface HomeValueReport {
  contactId: string;
  at: string;
  value?: number;
  /** Why no value could be given. */
  noValue: string;
  equity?: number;
  gain?: number;
  refi?: RefiVerdict;
  /** What the loan figures take for granted, in words. */
  assumed?: string[];
  /** Bought without a loan. */
  cash?: boolean;
  /** The sales that the value rests on. */
  basis?: string;
}

declare module '#packs/homes/shared/home-records.ts' {
  interface Property {
    /** The past client who is mailed each month what it is worth, and whether they are. */
    hvMonthly?: boolean;
    hvMonthlyFor?: string;
    /** The latest month in which such a mail was made, as `YYYY-MM`, and for whom. */
    hvQueuedMonth?: string;
    hvQueuedFor?: string;
    hvReport?: HomeValueReport;
  }
}

declare module '#book/contacts/shared/contact.ts' {
  interface Contact {
    clientStatus?: string;
    /** The day on which they bought the first of their homes, and the addresses of these. */
    pastClientSince?: string;
    pastClientHome?: string;
    /** `zovira` where the app gave them the status, and may take it back. */
    pastClientBy?: string;
  }
}

/** One past client with one home. */
export interface HomeValueRow {
  /** The contact's id, `|` and the property's. */
  key: string;
  contactId: string;
  name: string;
  email: string;
  propertyId: string;
  address: string;
  city: string;
  price: number;
  date: string;
  source: 'transaction' | 'owner';
  sideUnknown: boolean;
  /** They get a mail each month. */
  monthly: boolean;
  queuedThisMonth: boolean;
  report: Omit<HomeValueReport, 'contactId'> | null;
}
/** A closed transaction of which no client could be made. */
export interface UnusedTransaction {
  name: string;
  why: string;
}
export interface HomeValueBoard {
  rows: HomeValueRow[];
  notes: UnusedTransaction[];
}

export const homeValueClients: Route<object, Done<HomeValueBoard>> = route('GET', '/api/home-value/clients');
/** Works the values out anew, for all rows when `keys` is null. */
export const refreshHomeValues: Route<{ keys: string[] | null }, Done<HomeValueBoard & { failed: UnusedTransaction[] }>> = route(
  'POST',
  '/api/home-value/refresh',
);
/** Holds a mail for each among the scheduled ones, for the agent to look at. */
export const queueHomeValues: Route<
  { keys: string[] },
  Done<{ queued: { name: string; noValue: string }[]; skipped: UnusedTransaction[] }>
> = route('POST', '/api/home-value/queue');
export const setHomeValueMonthly: Route<{ key: string; on: boolean }, Done> = route('POST', '/api/home-value/monthly');
