import { service, type Service } from '#core/server/feature.ts';
import type { LeadConverted } from '../shared/convert.ts';
import type { Lead } from '../shared/lead.ts';

export { addNews, arrivals } from './arrivals.ts';

export interface LeadScores {
  /** Puts the live score on each of these leads, in place. */
  _attachLeadScores(leads: Lead[]): Promise<void>;
  /** The same score, from 0 to 100, for one lead or contact. */
  scoreOf(person: Lead): Promise<number>;
}
export const leadScores: Service<LeadScores> = service('the scores of leads');

export interface LeadActivities {
  /** Moves what was logged on a lead to the contact that it became, and counts it. */
  carry(lead: { id: string; companyId?: string }, contactId: string): Promise<number>;
}
export const leadActivities: Service<LeadActivities> = service('the activities of converted leads');

export interface LeadConversion {
  /** Makes a contact of a lead; null when it is not on file any more. */
  convert(leadId: string, owner?: string): Promise<LeadConverted | null>;
}
export const leadConversion: Service<LeadConversion> = service('the conversion of leads');
