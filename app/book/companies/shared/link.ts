import { route, type Route } from '#core/shared/route.ts';

export interface CompanyLink {
  /** `setParent` puts `otherId` above the company, or nothing where it is empty; `addChild` puts it below. */
  action: 'setParent' | 'addChild';
  companyId: string;
  otherId: string;
}
export const companyLink: Route<CompanyLink, { ok: true }> = route('POST', '/api/company-link');
