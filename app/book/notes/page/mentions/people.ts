import { ask } from '#core/page/ask.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { companyContacts, type Member } from '#book/contacts/shared/people-routes.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';

/** Those whom a note on a record may be about: the people of its account, with or without an address, and those linked to it. */
export async function peopleAround(type: string, id: string, accountId: string): Promise<Contact[]> {
  const isOwnAccount = isAccount(type);
  const companyId = isOwnAccount ? id : accountId;
  const [account, linked] = await Promise.all([
    companyId ? ask(companyContacts, { companyId }) : undefined,
    isOwnAccount || !id ? undefined : ask(recordLinks, { id }),
  ]);
  const members = account?.ok ? account.links : [];
  const others = linked?.ok ? linked.links.filter(({ entityType }) => entityType === 'contact') : [];
  const people = [...members, ...(others as Member[])].map(({ record }) => record);
  return [...new Map(people.map((person) => [person.id, person])).values()];
}
