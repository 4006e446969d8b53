/** Which of the people whom a clip names are contacts already. */
import type { App } from '#core/server/app.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { ClippedName } from '../shared/clip.ts';
import { isNamed } from '../shared/clips-for.ts';
import { _liClipIdentity } from '../shared/linkedin.ts';

/** What a clip knows of a person, by the contact's fields. */
export const factsOf = ({ email = '', title: jobTitle = '', phone = '', linkedIn = '' }: ClippedName): Record<string, string> => ({
  email,
  jobTitle,
  phone,
  linkedIn,
});
/** What a contact lacks of it. */
export const newTo = (contact: Contact, person: ClippedName): [field: string, value: string][] =>
  Object.entries(factsOf(person)).filter(([field, value]) => value && !firstText(contact, field));

/** The contact who has the person's address, or their name at the account. */
export async function onFile(app: App, accountId: string | undefined, person: ClippedName): Promise<Contact | undefined> {
  const { email = '' } = person;
  const [there] = email ? (await app.use(addressIndex)()).withAddress(email).filter(({ type }) => type === 'contact') : [];
  if (there) return app.store.get('contact', there.id) ?? undefined;
  const account = accountWith(app.store, accountId);
  if (!account) return undefined;
  const colleagues = await app.store.find('contact', account.type === 'partner' ? { partnerId: account.id } : { companyId: account.id });
  return colleagues.find((one) => isNamed(person, displayName('contact', one)));
}

/**
 * Marks those who are on file, but for whom the clip tells something new of: they are linked by hand, which adds it to their
 * card. Whom a profile is of is told by more than a name.
 */
export async function markKnown(app: App, clipId: string): Promise<void> {
  const clip = app.store.get('clip', clipId);
  if (!clip?.people?.length || _liClipIdentity(clip.url, clip.title ?? '', clip.description)) return;
  const known = new Map<string, string>();
  for (const person of clip.people) {
    const contact = app.store.get('contact', person.contactId ?? '') ? undefined : await onFile(app, clip.companyId, person);
    if (contact && !newTo(contact, person).length) known.set(person.name ?? '', contact.id);
  }
  const people = (app.store.get('clip', clipId)?.people ?? []).map((person) => {
    const contactId = known.get(person.name ?? '');
    return contactId ? { ...person, contactId } : person;
  });
  if (known.size) await app.store.patch('clip', clipId, { people });
}
