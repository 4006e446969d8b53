import type { App } from '#core/server/app.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { addressIndex } from '#book/search/server/door.ts';
import type { Contact } from '../shared/contact.ts';
import { namesOf } from '../shared/person-name.ts';
import { _ctNameKey, areOthers } from '../shared/same-person.ts';

/** The contact that a person with a name and an address is; not another who has the address too, as in an office or a family. */
export async function contactAt({ store, use }: App, person: { email?: string | undefined }): Promise<Contact | undefined> {
  const { email = '' } = person;
  const known = email.trim() ? (await use(addressIndex)()).withAddress(email) : [];
  const contacts = known.flatMap(({ type, id }) => (type === 'contact' ? (store.get('contact', id) ?? []) : []));
  const theirs = contacts.filter((contact) => !areOthers(person, contact));
  const keyOf = (one: object): string => _ctNameKey(namesOf(one).first, namesOf(one).last);
  return (
    theirs.find((contact) => keyOf(contact) !== '' && keyOf(contact) === keyOf(person)) ??
    theirs.find((contact) => comparable(contact.email) === comparable(email)) ??
    theirs[0]
  );
}
