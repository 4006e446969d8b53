import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import type { Table } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { people } from '#book/contacts/server/door.ts';
import { namesOf } from '#book/contacts/shared/person-name.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';

/** What the Contacts app is told of a person or a company; empty texts say nothing. */
export interface Card {
  isCompany: boolean;
  firstName: string;
  lastName: string;
  organization: string;
  jobTitle: string;
  email: string;
  phone: string;
  mobile: string;
  url: string;
}

function companyCard(account: Fields): Card {
  return {
    isCompany: true,
    firstName: '',
    lastName: '',
    organization: displayName('company', account),
    jobTitle: '',
    email: firstText(account, 'companyEmail', 'email'),
    phone: firstText(account, 'companyPhone', 'phone'),
    mobile: '',
    url: firstText(account, 'companyUrl', 'website', 'url'),
  };
}

function personCard(store: Store, contact: Fields): Card {
  const account = accountWith(store, firstText(contact, 'companyId', 'partnerId'));
  const { first, last } = namesOf(contact);
  return {
    isCompany: false,
    firstName: first || (last ? '' : displayName('contact', contact)),
    lastName: last,
    organization: firstText(contact, 'company') || account?.name || '',
    jobTitle: firstText(contact, 'jobTitle'),
    email: firstText(contact, 'email', 'altEmail'),
    phone: firstText(contact, 'phone', 'workPhone', 'directPhone'),
    mobile: firstText(contact, 'mobile'),
    url: firstText(contact, 'url'),
  };
}

/** The card of a record, and those of an account's people when they are wanted; none for a record that is gone. */
export async function cardsOf({ store, use }: App, type: Table, id: string, withPeople: boolean): Promise<Card[]> {
  const record = store.get(type, id) as Fields | null;
  if (!record) return [];
  if (type === 'contact' || type === 'lead') return [personCard(store, record)];
  const members = withPeople && isAccount(type) ? await use(people).of({ companyId: id }) : [];
  return [companyCard(record), ...members.map(({ record: member }) => personCard(store, { ...member }))];
}
