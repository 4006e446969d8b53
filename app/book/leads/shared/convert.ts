import { route, type Route } from '#core/shared/route.ts';

export interface LeadConverted {
  ok: true;
  contactId: string;
  companyId: string;
  /** The lead's company was on file under no name, and is now. */
  companyCreated: boolean;
}
/** Makes a contact of a lead, at its company, with all that was kept of it. `owner` gets a company that is new. */
export const convertLead: Route<{ leadId: string; owner?: string | undefined }, LeadConverted> = route('POST', '/api/lead-convert');
