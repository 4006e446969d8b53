// A phone names records by free text; nothing found is never guessed at.
import { companies, partnerIndex } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { nameIndex } from '#book/search/server/door.ts';
import type { App } from '#core/server/app.ts';
import { callerMode } from '#core/server/caller-mark.ts';
import { newId } from '#core/shared/records.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Target } from '../shared/near.ts';

const letters = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');

export async function _mobileResolveCompany(app: App, name: string, email = ''): Promise<string | undefined> {
  const index = await app.use(companies).index();
  const named = letters(name) ? index.named(name) : undefined;
  const domain = email.split('@')[1]?.toLowerCase() ?? '';
  if (named || !domain || isFreeMail(domain)) return named;
  return index.at(domain) ?? index.named(domain.split('.')[0] ?? '');
}

/** The company or partner of that name. */
export async function accountCalled(app: App, name: string): Promise<string | undefined> {
  return (await _mobileResolveCompany(app, name)) ?? (await partnerIndex(app.store)).named(name);
}

const isAddress = (text: string): boolean => text.indexOf('@') > 0;

/** Who goes by that address or by that whole name. */
async function contactsCalled(app: App, text: string): Promise<string[]> {
  const names = await app.use(nameIndex)();
  const known = isAddress(text)
    ? names.withAddress(text.toLowerCase())
    : names.mentionedIn(text).flatMap((mention) => (letters(mention.text) === letters(text) ? mention.records : []));
  return known.flatMap(({ type, id }) => (type === 'contact' ? id : []));
}

/** A name alone may be somebody else's, at another company. */
export async function knownPerson(app: App, name: string, companyId: string, email = ''): Promise<string | undefined> {
  const called = await contactsCalled(app, email.trim() || name.trim());
  const worksThere = ({ companyId: firm, partnerId }: Partial<Contact>): boolean => firm === companyId || partnerId === companyId;
  return called.find((id) => email || !companyId || worksThere(app.store.get('contact', id) ?? {}));
}

export async function _mobileResolveEntity(app: App, given: string): Promise<Target | undefined> {
  const text = given.trim();
  if (!letters(text)) return undefined;
  const [contactId] = await contactsCalled(app, text);
  if (contactId) return { type: 'contact', id: contactId };
  const id = isAddress(text) ? await _mobileResolveCompany(app, '', text) : await accountCalled(app, text);
  return id ? { type: 'company', id } : undefined;
}

/** The id of the company or partner of that name, made with `fields` when there is none; empty for an empty name. */
export async function _mkCompany(app: App, given: string, fields: Partial<Company> & Record<string, unknown>): Promise<string> {
  const name = given.trim();
  const known = name && (await accountCalled(app, name));
  if (known !== undefined) return known;
  const id = newId('Comp-');
  const made = {
    companyName: name,
    name,
    createdByDevice: 'mobile',
    ...madeIn(callerMode(), 'company'),
    ...fields,
    id,
    cardId: `Card-${id}`,
  };
  return (await app.store.put('company', made)).id;
}

export function nameParts(name: string): Record<'name' | 'firstName' | 'lastName', string> {
  const { first, last } = splitName(name);
  return { name: name.trim(), firstName: first, lastName: last };
}
