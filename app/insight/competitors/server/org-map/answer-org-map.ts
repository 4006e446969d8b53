import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { importApolloPeople } from '#book/contacts/shared/apollo-people.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { writtenNameKey } from '#book/contacts/shared/same-person.ts';
import { deals } from '#book/deals/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addToOrg, type NewMember, orgMap, researchOrg, setDealMember } from '../../shared/org-map.ts';
import { researchMap } from './research.ts';
import { _orgAccountContacts, _orgSubject, employerOf, findingKey, findingsOf, mapOf, type Subject } from './subject.ts';

interface Member {
  contact: Contact;
  existed: boolean;
  revealed: boolean;
}

/** The people search hides surnames, so somebody whom it won't reveal is not added. */
async function reveal({ api, store }: App, companyId: string, { name, jobTitle = '', apolloId = '' }: NewMember): Promise<Member> {
  const imported = await api(importApolloPeople, { companyId, people: [{ id: apolloId, name, title: jobTitle }] });
  if (!imported.ok) throw new Refusal(imported.error);
  const [person] = [...imported.created, ...imported.skipped];
  const contact = store.get('contact', person?.id ?? '');
  if (!contact) throw new Refusal(imported.revealError || 'Apollo did not reveal this person.');
  return { contact, existed: !imported.created.length, revealed: true };
}

async function memberFor(app: App, subject: Subject, person: NewMember): Promise<Member> {
  const { company, companyName } = subject;
  const known = (await _orgAccountContacts(app, subject)).find(
    (one) => writtenNameKey(displayName('contact', one)) === writtenNameKey(person.name),
  );
  if (known) return { contact: known, existed: true, revealed: false };
  if (person.apolloId && company) return reveal(app, company.id, person);
  const { first: firstName, last: lastName } = splitName(person.name);
  const account = { companyId: employerOf(subject), company: companyName };
  const contact = await app.store.put('contact', {
    id: newId('Cont-', 8),
    firstName,
    lastName,
    jobTitle: person.jobTitle ?? '',
    ...account,
    source: 'Org map',
  });
  return { contact, existed: false, revealed: false };
}

const of = { type: z.string(), id: z.string().min(1, 'id required') };
const text = z.string().optional();

export const answerOrgMap: Answered[] = [
  answer(orgMap, of, async (sent, app) => mapOf(app, await _orgSubject(app, sent))),
  answer(researchOrg, { ...of, web: z.boolean() }, async (sent, app) => researchMap(app, await _orgSubject(app, sent), sent.web)),
  answer(
    addToOrg,
    { ...of, name: z.string().trim().min(1, 'The person needs a name.'), jobTitle: text, role: text, apolloId: text },
    async (sent, app) => {
      const subject = await _orgSubject(app, sent);
      const { contact, ...how } = await memberFor(app, subject, sent);
      const findings = findingsOf(app, subject);
      const roles = { ...findings.roles, ...(sent.role && { [contact.id]: sent.role }) };
      await app.store.patch(subject.storeType, subject.storeId, {
        orgMap: {
          ...findings,
          roles,
          people: findings.people.filter((one) => findingKey(one) !== findingKey(sent)),
          ...(sent.apolloId && { revealed: { ...findings.revealed, [sent.apolloId]: contact.id } }),
        },
      });
      if (subject.opp) await app.use(deals).setMember(subject.opp.id, contact.id, true);
      return { ok: true, name: displayName('contact', contact), email: contact.email ?? '', ...how };
    },
  ),
  answer(setDealMember, { oppId: z.string(), contactId: z.string(), on: z.boolean() }, ({ oppId, contactId, on }, { use }) =>
    use(deals).setMember(oppId, contactId, on),
  ),
];
