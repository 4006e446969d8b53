import { route, type Route } from '#core/shared/route.ts';
import type { Company } from './company.ts';

export interface CompanyChange {
  id: string;
  /** Fields that the app knows, with their new values; others stay as they are. */
  fields: { readonly [field: string]: unknown };
  /** Fields that an import or a user added. */
  extraFields?: { readonly [field: string]: string };
  /** What its long texts said when somebody began to change them: one that says something else by now is not replaced. */
  before?: { [field: string]: string } | undefined;
}
/** Changes a company, and gives it as it is stored then. */
export const companyCore: Route<CompanyChange, { ok: true; record: Company }> = route('POST', '/api/company-core');

/** A company among others of its group. */
export interface Kin {
  id: string;
  name: string;
}
/** The company above another, and those right below it. */
export const companyFamily: Route<{ id: string }, { ok: true; parent?: Kin; divisions: Kin[] }> = route('GET', '/api/company-family');
