import type { AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Contact } from './contact.ts';

/** The account that a new person of a record works for. */
export function employerAt(type: string, record: AnyRecord): Partial<Contact> {
  const name = firstText(record, 'companyName', 'name');
  if (type === 'company') return { companyId: record.id, company: name };
  if (type === 'partner') return { partnerId: record.id, partnerName: name, company: name };
  const [companyId, partnerId] = [firstText(record, 'companyId'), firstText(record, 'partnerId')];
  if (companyId) return { companyId, company: firstText(record, 'company') };
  const partnerName = firstText(record, 'partnerName', 'company');
  return partnerId ? { partnerId, partnerName, company: partnerName } : {};
}
