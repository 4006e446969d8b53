import { firstText } from '#book/records/shared/first-text.ts';
import type { Opportunity } from './opportunity.ts';

/** The record on which a deal is begun. */
export interface Home {
  type: string;
  id: string;
  record: object;
}

/** The account, partner and person that a deal of this record belongs to. */
export function belongsTo({ type, id, record }: Home): Partial<Opportunity> {
  const name = firstText(record, 'companyName', 'name');
  if (type === 'company') return { companyId: id, company: name };
  if (type === 'partner') return { partnerId: id, partnerName: name };
  const [companyId, partnerId] = [firstText(record, 'companyId'), firstText(record, 'partnerId')];
  const partner = partnerId ? { partnerId, partnerName: firstText(record, 'partnerName', 'company') } : {};
  const account = companyId ? { companyId, company: firstText(record, 'company') } : partner;
  return type === 'contact' ? { ...account, contactId: id, contactName: name, contactEmail: firstText(record, 'email') } : account;
}
