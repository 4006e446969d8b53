import { service, type Service } from '#core/server/feature.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { CommunicationMetrics } from '../shared/ratings.ts';

export interface Communications {
  /** What went back and forth with these people of an account, added up. */
  with(companyId: string, people: readonly Contact[]): Promise<CommunicationMetrics>;
}
export const communications: Service<Communications> = service('communication with people');
