import { route, type Route } from '#core/shared/route.ts';

/** What finders and pickers need of a company. */
export interface CompanyRow {
  id: string;
  name: string;
  /** The bare domain of its site. */
  domain: string;
  url: string;
}

/** The companies of one side of the wall between work and life, or of both; with `first`, only that many by name. */
export const companyList: Route<{ mode?: string; first?: number }, { companies: CompanyRow[] }> = route('GET', '/api/company-list');
