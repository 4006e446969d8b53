import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { tableName } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { wholeNameKey, writtenNameKey } from '#book/contacts/shared/same-person.ts';
import { deals } from '#book/deals/server/door.ts';
import { accountOf, type Opportunity } from '#book/deals/shared/opportunity.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Findings, FoundPerson, MapOf, OrgMap } from '../../shared/org-map.ts';

/** The map belongs to the account; a deal only marks its own people on it. */
export interface Subject {
  opp: Opportunity | null;
  company: Company | null;
  companyName: string;
  /** The record that keeps the findings: the deal, where its account can't be found. */
  storeType: 'company' | 'opportunity';
  storeId: string;
}

export async function _orgSubject({ store, use }: App, { type, id }: MapOf): Promise<Subject> {
  const opp = type === 'company' ? null : store.get('opportunity', id);
  if (type !== 'company' && !opp) throw new Refusal('Deal not found');
  const named = async (): Promise<string> => (opp?.company && (await use(companies).index()).named(opp.company)) || '';
  const company = store.get('company', opp ? (opp.companyId ?? '') : id) ?? store.get('company', await named());
  if (!opp && !company) throw new Refusal('Company not found');
  const companyName = company ? displayName('company', company) : opp?.company || opp?.partnerName || '';
  return { opp, company, companyName, storeType: company ? 'company' : 'opportunity', storeId: company?.id ?? id };
}

export function findingsOf({ store }: App, { storeType, storeId }: Subject): Findings {
  return store.get(storeType, storeId)?.orgMap ?? { at: '', roles: {}, people: [], needed: [] };
}

/** Where its people work; what a partner buys for itself is about the partner's. */
export const employerOf = ({ company, opp }: Subject): string => company?.id ?? (opp ? accountOf(opp) : '');

export async function _orgAccountContacts({ use }: App, subject: Subject): Promise<Contact[]> {
  return (await use(people).of({ companyId: employerOf(subject), name: subject.companyName })).map(({ record }) => record);
}

/** Who is on a deal: its own people by id, and those who are named there without one. */
async function _orgDealMembers({ store, use }: App, deal: Opportunity): Promise<{ ids: Set<string>; names: Set<string> }> {
  const rows = (await store.find(tableName('stakeholder'))).filter((row) =>
    ['', deal.id, deal.name].includes(firstText(row, 'opportunity')),
  );
  return {
    ids: new Set([
      ...use(deals)
        .peopleOn(deal)
        .map(({ id }) => id),
      ...rows.map((row) => firstText(row, 'contactId')),
    ]),
    names: new Set(
      [
        !store.get('contact', deal.contactId ?? '') && deal.contactName,
        // Another may have the name of somebody who is known by id.
        ...rows.map((row) => !firstText(row, 'contactId') && firstText(row, 'contact', 'name')),
      ]
        .map((name) => writtenNameKey(name || ''))
        .filter(Boolean),
    ),
  };
}

/** By which two findings are one person: a first name alone, as the people search gives it, is that of many. */
export function findingKey({ name, apolloId }: Pick<FoundPerson, 'name' | 'apolloId'>): string {
  return wholeNameKey(name) || apolloId || comparableName(name);
}

/** Where two records of one account are merged, or two colleagues mapped it at once: what both found, the user's own first. */
export function bothFindings(own: unknown, theirs: unknown): Findings {
  const [here, there] = [own, theirs].map((one): Findings => ({ at: '', roles: {}, people: [], needed: [], ...(one as object) }));
  return {
    at: here!.at > there!.at ? here!.at : there!.at,
    roles: { ...there!.roles, ...here!.roles },
    people: [...Map.groupBy([...here!.people, ...there!.people], findingKey).values()].map(([first]) => first!),
    revealed: { ...there!.revealed, ...here!.revealed },
    needed: [...new Set([...here!.needed, ...there!.needed])],
  };
}

export async function mapOf(app: App, subject: Subject): Promise<OrgMap> {
  const [onFile, members] = await Promise.all([_orgAccountContacts(app, subject), subject.opp && _orgDealMembers(app, subject.opp)]);
  const { at, roles, people: found, revealed = {}, needed } = findingsOf(app, subject);
  const contacts = onFile.map((contact) => {
    const { id } = contact;
    const name = displayName('contact', contact);
    return {
      id,
      name,
      title: firstText(contact, 'jobTitle', 'title'),
      photo: firstText(contact, 'photo', 'photoUrl'),
      role: roles[id] ?? '',
      onDeal: Boolean(members?.ids.has(id) || members?.names.has(writtenNameKey(name))),
    };
  });
  const known = new Set(contacts.map(({ name }) => writtenNameKey(name)));
  const isOnFile = ({ name, apolloId = '' }: FoundPerson): boolean =>
    known.has(writtenNameKey(name)) || app.store.get('contact', revealed[apolloId] ?? '') !== null;
  return {
    ok: true,
    companyName: subject.companyName,
    contacts,
    found: found.filter((person) => !isOnFile(person)),
    needed,
    researchedAt: at,
  };
}
