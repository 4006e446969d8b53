/** The people of an account as Apollo knows them. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { credentialMask } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { contactAt } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { type ApolloImport, apolloName, apolloPeople, type ApolloPerson, importApolloPeople } from '#book/contacts/shared/apollo-people.ts';
import { wholeNameKey } from '#book/contacts/shared/same-person.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { enrichContacts, testApolloKey } from '../../shared/apollo-runs.ts';
import type { Revealed } from '../../shared/enrich-provider.ts';
import { type Account, accountWith, peopleAt, worksAt } from '../account.ts';
import { _apolloCall, makeApollo, noApolloKey } from './apollo.ts';
import { gone } from './from-apollo.ts';

/** Apollo's names for fields that contacts have under others. */
const fieldOf: { readonly [field: string]: keyof Contact } = { city: 'personCity', state: 'personState' };

/** Fills what a contact lacks, as it is by now; tells whether anything was written. */
async function fillContact({ store }: App, id: string, found: object): Promise<boolean> {
  const now = store.get('contact', id);
  const missing = Object.entries(found)
    .map(([field, value]) => [fieldOf[field] ?? field, value] as const)
    .filter(([field, value]) => value && now && !firstText(now, field));
  return missing.length > 0 && Boolean(await store.patch('contact', id, Object.fromEntries(missing)));
}

type Known = Extract<Revealed, { matched: true }>;

function sameAs(person: Known, contacts: readonly Contact[]): Contact | undefined {
  const [name, email, linkedIn] = [wholeNameKey(person.name || `${person.firstName} ${person.lastName}`), person.email, person.linkedin];
  return contacts.find(
    (one) =>
      (email && one.email?.toLowerCase() === email) ||
      (linkedIn && one.linkedIn === linkedIn) ||
      (name && wholeNameKey(displayName('contact', one)) === name),
  );
}

async function add(app: App, home: Account, person: Known): Promise<Contact> {
  const { firstName, lastName, title, email, linkedin, city, state } = person;
  const found = { jobTitle: title, email, linkedIn: linkedin, personCity: city, personState: state };
  const known = onlyFilled(found);
  return app.store.put('contact', { id: newId('Cont-', 8), firstName, lastName, ...known, ...worksAt(home), source: 'Apollo' });
}

/** Somebody on file who has no account yet, such as whoever once wrote, works at this one. */
async function housed({ store }: App, home: Account, person: Contact): Promise<Contact> {
  if (person.companyId || person.partnerId) return person;
  return (await store.patch('contact', person.id, worksAt(home))) ?? person;
}

/** Each person is revealed, which costs a credit, but for those whom their full name shows to be on file. */
async function importPeople(app: App, home: Account, people: readonly ApolloPerson[]): Promise<ApolloImport> {
  const provider = makeApollo(app);
  const outcome = { created: [] as Contact[], skipped: [] as Contact[], notRevealed: [] as ApolloPerson[], revealError: '' };
  for (const [at, person] of people.entries()) {
    const contacts = await peopleAt(app.store, home);
    const name = wholeNameKey(apolloName(person));
    const there = name ? contacts.find((one) => wholeNameKey(displayName('contact', one)) === name) : undefined;
    const revealed = there ? undefined : await provider.revealPerson(person.id);
    if (there) outcome.skipped.push(there);
    else if (revealed?.ok && revealed.matched && revealed.lastName) {
      const known = sameAs(revealed, contacts) ?? (await contactAt(app, revealed));
      if (known) outcome.skipped.push(await housed(app, home, known));
      else outcome.created.push(await add(app, home, revealed));
    } else if (revealed && !revealed.ok) {
      outcome.revealError = revealed.error;
      // A refused key or an empty purse fails for the rest too.
      outcome.notRevealed.push(...people.slice(at));
      break;
    } else outcome.notRevealed.push(person);
  }
  return { ok: true, ...outcome };
}

const id = { companyId: z.string() };
const person = z.looseObject({ id: z.string() }) as unknown as z.ZodType<ApolloPerson>;

export const answerApolloPeople: Answered[] = [
  answer(enrichContacts, id, async ({ companyId }, app) => {
    const company = app.store.get('company', companyId);
    if (!company) return refuse(404, gone);
    const contacts = await app.store.find('contact', { companyId });
    let enriched = 0;
    for (const contact of contacts) {
      const match = await makeApollo(app).enrichContact(contact, company);
      // What Apollo refuses with a status of its own, it refuses for everybody.
      if (!match.ok && /^(?:No Apollo|Apollo )/.test(match.error))
        return enriched ? { ok: false, error: `${match.error} (${enriched} updated before)` } : match;
      if (match.ok && match.matched && (await fillContact(app, contact.id, match.fields))) enriched += 1;
    }
    return { ok: true, enriched, total: contacts.length };
  }),
  answer(apolloPeople, { ...id, page: z.number().int().positive().optional() }, async ({ companyId, page = 1 }, app) => {
    const company = app.store.get('company', companyId);
    if (!company) return refuse(404, gone);
    const found = await makeApollo(app).findPeople(company, [], page);
    if (!found.ok) return found;
    const people = found.people.map(({ apolloId, first_name: firstName, last_name: lastName, name, title }) => ({
      id: apolloId,
      firstName,
      lastName,
      name,
      title,
    }));
    return { ok: true, people, page, totalPages: found.pagination.total_pages ?? 1 };
  }),
  answer(importApolloPeople, { ...id, people: z.array(person).max(100) }, async ({ companyId, people }, app) => {
    const home = accountWith(app.store, companyId);
    if (!home) return refuse(404, gone);
    return app.loadConfig().apolloApiKey ? importPeople(app, home, people) : noApolloKey;
  }),
  answer(testApolloKey, { key: z.string() }, async ({ key }, app) => {
    const tried = await _apolloCall(app, 'GET', '/auth/health', undefined, {}, key.trim() === credentialMask ? '' : key.trim());
    if (!tried.ok) return tried;
    return tried.data['is_logged_in'] === false ? { ok: false, error: 'Apollo does not know this key.' } : { ok: true };
  }),
];
