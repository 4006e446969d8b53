import { route, type Route } from '#core/shared/route.ts';

export interface BriefAbout {
  name: string;
  /** Its website; may be empty. */
  url: string;
  industry: string;
}
/** A short description of a company, or of what else has a name and a website, written by AI. */
export const companyBrief: Route<BriefAbout, { ok: true; text: string }> = route('POST', '/api/company-brief');
