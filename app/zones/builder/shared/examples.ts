// Customer examples. A story lives on the account that it is about, so that every zone can tell it.
import { route, type Route } from '#core/shared/route.ts';

export interface Story {
  headline: string;
  blurb: string;
  /** The write-up, or the customer's site. */
  url: string;
  /** A web address or a data address. */
  image: string;
  cta: string;
}
declare module '#book/companies/shared/company.ts' {
  interface Company {
    _customerStory?: Story;
    /** It has a story; `made` when the account itself was made from a customer example. */
    _customerExample?: 'made' | 'known';
  }
}

export const exampleCover: Route<{ url: string }, { ok: true; image?: string; source?: 'og' | 'shot'; note?: string }> = route(
  'POST',
  '/api/zone/case-cover',
);
/** With a `companyId` the story of that account; else the account is found by its site or its name, or made. */
export const saveExample: Route<
  Partial<Story> & { companyId?: string; name?: string; markCustomer?: boolean },
  { ok: true; companyId: string; created: boolean; name: string }
> = route('POST', '/api/zone/case-save');

export interface WrongSite {
  name: string;
  domain: string;
  why: string;
}
/** With `dry` nothing is written. */
export const repairExamples: Route<{ dry?: boolean }, { ok: true; checked: number; fixed: WrongSite[] }> = route(
  'POST',
  '/api/zone/case-repair',
);
/** The accounts with a story, to pick one from. */
export const listExamples: Route<{ q?: string }, { ok: true; examples: (Story & { companyId: string; name: string })[] }> = route(
  'GET',
  '/api/zone/case-list',
);
