import { route, type Route } from '#core/shared/route.ts';

/** What was written into fields that were empty. */
export type Filled = { [field: string]: string | number };

export interface WebsiteFill {
  ok: true;
  filled: Filled;
  /** False when the website could not be read, and the values are what the AI knows of the company. */
  fetched: boolean;
  /** The match of the data provider, where one is connected and knows the company. */
  apollo?: { name: string; provider: string };
}
/**
 * Fills a company's empty fields from its website and the data provider. Where nobody asked for it, as by a rule, no credit is
 * spent on a company that came from there.
 */
export const enrichCompany: Route<{ companyId: string; name?: string; url?: string; unasked?: boolean }, WebsiteFill> = route(
  'POST',
  '/api/company-enrich',
);

export interface ApolloFill {
  ok: true;
  matched: boolean;
  filled: Filled;
  org?: { name: string };
}
/** Fills a company's empty fields from Apollo; a match spends credits there. */
export const apolloCompany: Route<{ companyId: string }, ApolloFill> = route('POST', '/api/apollo/company-enrich');
