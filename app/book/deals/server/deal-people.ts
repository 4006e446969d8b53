import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Store } from '#core/server/store.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import { companies } from '#book/companies/server/door.ts';
import { people as accountPeople } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { writtenNameKey } from '#book/contacts/shared/same-person.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { refSearch } from '#book/records/shared/ref-routes.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { type DealPeople, dealPeople, type DealPerson, type PeopleFields, saveDealPeople } from '../shared/deal-routes.ts';
import { accountOf, type Opportunity } from '../shared/opportunity.ts';
import { gone } from './deal-route.ts';

const mostFound = 8;

function personOf(contact: Contact): DealPerson {
  const { id: contactId, company = '', email = '' } = contact;
  const title = firstText(contact, 'jobTitle', 'title');
  return { contactId, name: displayName('contact', contact), title, company, email, ...(_doNotContact(contact) && { noMail: true }) };
}

/** Who takes part in a deal, its main person first: those set on it, and those linked to it. */
export function peopleOn(store: Store, { id, contactId, people }: Opportunity): Contact[] {
  const ids = new Set([contactId ?? '', ...(Array.isArray(people) ? people : []), ...store.getLinked(id)]);
  return [...ids].flatMap((one) => store.get('contact', one) ?? []);
}

/** Whether somebody works for another company than the one that a deal is with; one above or below that is no other. */
export function isElsewhere({ use }: App, { companyId: of }: Partial<Opportunity>, { companyId: at }: Partial<Contact>): boolean {
  const { isDescendant } = use(companies);
  return Boolean(of && at && of !== at && !isDescendant(at, of) && !isDescendant(of, at));
}

function listed(app: App, deal: Opportunity): DealPeople {
  const people = peopleOn(app.store, deal).map((contact) => ({
    ...personOf(contact),
    photo: firstText(contact, 'photo', 'photoUrl'),
    main: contact.id === deal.contactId,
    ...(isElsewhere(app, deal, contact) && { elsewhere: true as const }),
  }));
  const { contactId, contactName: name = '', contactEmail: email = '' } = deal;
  return { ok: true, people, set: people.length > 1, ...(!contactId && email && { named: { name, email } }) };
}

/** The main person where none was chosen. Somebody who is named on the deal and not on file gives way to nobody else. */
function mainOf({ contactId, contactName = '', contactEmail = '' }: Opportunity, contacts: readonly Contact[]): Contact | undefined {
  if (contactId || !(contactName || contactEmail)) return contacts.find(({ id }) => id === contactId) ?? contacts[0];
  const [email, name] = [comparable(contactEmail), writtenNameKey(contactName)];
  return contacts.find(
    (one) => (email && addressesHeld(one).includes(email)) || (name && writtenNameKey(displayName('contact', one)) === name),
  );
}

/** Makes these the people of a deal, in its fields and in its links. */
async function setPeople(store: Store, deal: Opportunity, contacts: readonly Contact[], main: Contact | undefined): Promise<PeopleFields> {
  const people = contacts.map(({ id }) => id);
  const left = peopleOn(store, deal).filter(({ id }) => !people.includes(id));
  const { contactName = '', contactEmail = '' } = deal.contactId ? {} : deal;
  const named = main ? { contactName: displayName('contact', main), contactEmail: main.email ?? '' } : { contactName, contactEmail };
  const fields = { people, contactId: main?.id ?? '', ...named };
  await Promise.all([
    store.patch('opportunity', deal.id, fields),
    ...left.map(({ id }) => store.unlink(deal.id, id)),
    ...people.map((id) => store.link(deal.id, id)),
  ]);
  return fields;
}

export async function setMember(store: Store, oppId: string, contactId: string, on: boolean): Promise<{ ok: true } | Refused> {
  const [deal, contact] = [store.get('opportunity', oppId), store.get('contact', contactId)];
  if (!deal) return gone;
  if (!contact) return { ok: false, error: 'This contact is not on file any more.' };
  const others = peopleOn(store, deal).filter(({ id }) => id !== contactId);
  const contacts = on ? [...others, contact] : others;
  await setPeople(store, deal, contacts, mainOf(deal, contacts));
  return { ok: true };
}

async function search({ store, use, api }: App, deal: Opportunity, typed: string): Promise<DealPerson[]> {
  const [members, hits] = await Promise.all([
    use(accountPeople).of({ companyId: accountOf(deal) }),
    api(refSearch, { types: 'contact', q: typed }),
  ]);
  const own = members.filter(({ name, record }) => `${name} ${record.email ?? ''}`.toLowerCase().includes(typed.toLowerCase()));
  const ids = new Set([...own, ...(hits.ok ? hits.results : [])].map(({ id }) => id));
  for (const { id } of peopleOn(store, deal)) ids.delete(id);
  return [...ids]
    .slice(0, mostFound)
    .flatMap((id) => store.get('contact', id) ?? [])
    .map(personOf);
}

const read: Route<{ id: string; q?: string }, object> = { method: dealPeople.method, path: dealPeople.path };
const person = z.object({ contactId: z.string(), main: z.boolean().default(false) });

export const answerDealPeople: Answered[] = [
  answer(read, { id: z.string(), q: z.string().trim().optional() }, async ({ id, q }, app) => {
    const deal = app.store.get('opportunity', id);
    if (!deal) return gone;
    return q === undefined ? listed(app, deal) : { ok: true, found: q ? await search(app, deal, q) : [] };
  }),
  answer(saveDealPeople, { id: z.string(), people: z.array(person) }, async ({ id, people }, app) => {
    const { store } = app;
    const deal = store.get('opportunity', id);
    if (!deal) return gone;
    const contacts = [...new Set(people.map(({ contactId }) => contactId))].flatMap((one) => store.get('contact', one) ?? []);
    const mainId = people.find(({ main }) => main)?.contactId;
    const fields = await setPeople(store, deal, contacts, contacts.find(({ id }) => id === mainId) ?? mainOf(deal, contacts));
    return { ...listed(app, { ...deal, ...fields }), deal: fields };
  }),
];
