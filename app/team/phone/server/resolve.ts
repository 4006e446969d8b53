// A phone names records by free text; nothing found is never guessed at.
import { accountIdOf, companies, partnerIndex } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { lacks } from '#book/records/shared/first-text.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { nameIndex } from '#book/search/server/door.ts';
import type { App } from '#core/server/app.ts';
import { callerMode } from '#core/server/caller-mark.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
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

/** Who goes by that address or by that whole name, whichever way it is written. */
async function contactsCalled(app: App, text: string): Promise<AnyRecord[]> {
  const names = await app.use(nameIndex)();
  const { first, last } = splitName(text);
  const name = `${withoutTitle(first)} ${last}`;
  const known = isAddress(text)
    ? names.withAddress(text.toLowerCase())
    : names.mentionedIn(name).flatMap((mention) => (letters(mention.text) === letters(name) ? mention.records : []));
  return known.flatMap(({ type, id }) => (type === 'contact' && app.store.get(tableName(type), id)) || []);
}

/** Of namesakes at several firms nobody can be told to be meant; one without a firm is the same person, noted twice. */
function onlyOne({ store }: App, namesakes: AnyRecord[]): string | undefined {
  const employed = namesakes.filter((one) => accountIdOf(store, one));
  const isOnePlace = new Set(employed.map((one) => accountIdOf(store, one))).size < 2;
  return isOnePlace ? (employed[0] ?? namesakes[0])?.id : undefined;
}

/** Who has that address, or goes by that name at the company and has no other address. */
export async function knownPerson(app: App, name: string, companyId: string, email = ''): Promise<string | undefined> {
  const [addressed] = email ? await contactsCalled(app, email) : [];
  if (addressed) return addressed.id;
  const namesakes = (await contactsCalled(app, name)).filter((one) => !email || lacks(one, 'email'));
  if (companyId) return namesakes.find((one) => accountIdOf(app.store, one) === companyId)?.id;
  // A name alone may be somebody else's.
  return email ? undefined : onlyOne(app, namesakes);
}

export async function _mobileResolveEntity(app: App, given: string): Promise<Target | undefined> {
  const text = given.trim();
  if (!letters(text)) return undefined;
  const people = await contactsCalled(app, text);
  const contactId = isAddress(text) ? people[0]?.id : onlyOne(app, people);
  if (people.length) return contactId ? { type: 'contact', id: contactId } : undefined;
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
