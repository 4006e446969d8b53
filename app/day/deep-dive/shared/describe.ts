import { route, type Route } from '#core/shared/route.ts';

export interface Described {
  ok: true;
  description: string;
  /** The company's site was read; else the text comes from general knowledge. */
  fetched: boolean;
}
/** A description of a company, written by AI from its website. Nothing is stored. */
export const describeCompany: Route<{ companyId: string; name: string; url: string }, Described> = route('POST', '/api/company-describe');
