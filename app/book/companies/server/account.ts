import type { Store } from '#core/server/store.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Company } from '../shared/company.ts';

export interface Account {
  type: 'company' | 'partner';
  id: string;
  name: string;
  record: Company;
}

/** What the `companyId` of a mail, note, meeting or call names: a company or a partner. */
export function accountWith({ get }: Pick<Store, 'get'>, id: string | undefined): Account | undefined {
  if (!id) return undefined;
  const company = get('company', id);
  const record = company ?? get('partner', id);
  return record ? { type: company ? 'company' : 'partner', id, name: displayName('company', record), record } : undefined;
}

/** Takes a person off the partner where they worked. */
export const offPartner = { partnerId: undefined, partnerName: undefined } as Partial<Contact>;

/** What a person's record says of the account where they work. */
export function worksAt({ type, id, name }: Pick<Account, 'type' | 'id' | 'name'>): Partial<Contact> {
  return { company: name, ...(type === 'partner' ? { partnerId: id, partnerName: name } : { companyId: id }) };
}
