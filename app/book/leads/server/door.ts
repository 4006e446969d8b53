import { service, type Service } from '#core/server/feature.ts';
import type { Lead } from '../shared/lead.ts';

export interface LeadScores {
  /** Puts the live score on each of these leads, in place. */
  _attachLeadScores(leads: Lead[]): Promise<void>;
}
export const leadScores: Service<LeadScores> = service('the scores of leads');
