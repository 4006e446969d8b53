import { z } from 'zod';
import { accountWith, companies, offPartner, worksAt } from '#book/companies/server/door.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Store } from '#core/server/store.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Contact } from '../shared/contact.ts';
import { companyContacts, moveContact, primaryContact, type Account, type Member } from '../shared/people-routes.ts';
import { people, type People } from './door.ts';

/** Who names the account's id, names it without any, or is linked to it; in the order of the table. */
async function peopleOf(store: Store, ids: readonly string[], name: string): Promise<Contact[]> {
  const named = await store.findAny('contact', { companyId: ids, ...(name && { company: [name] }) });
  const theirs = named.filter(({ companyId = '', partnerId }) => ids.includes(companyId) || (!companyId && !partnerId));
  const known = new Set(theirs.map(({ id }) => id));
  const linked = store.findLeanIds(
    'contact',
    ids.flatMap((id) => store.getLinked(id)).filter((id) => !known.has(id)),
  );
  return linked.length ? store.findLeanIds('contact', [...known, ...linked.map(({ id }) => id)]) : theirs;
}

function memberOf(record: Contact): Member {
  const { id } = record;
  return { id, entityId: id, entityType: 'contact', entityLabel: 'Contact', name: displayName('contact', record) || id, record };
}

/** What goes with a person who is filed under another account: their notes, and who comes first at the one that they left. */
async function follow(store: Store, contactId: string, from: string, to: string): Promise<number> {
  if (from === to) return 0;
  if (from && store.get('company', from)?.primaryContactId === contactId) await store.patch('company', from, { primaryContactId: '' });
  return to ? moveNotes(store, contactId, from, to) : 0;
}

export function makePeople({ store, use }: App): People {
  const people: People = {
    follow: (...given) => follow(store, ...given),
    async of({ companyId = '', name = '' }) {
      const company = use(companies)._hierFind(companyId);
      const partner = !company && companyId ? store.get('partner', companyId) : null;
      if (partner) return (await people.around('partner', { ...partner })).map(memberOf);
      const id = company?.id ?? companyId;
      const named = String(company?.companyName || name);
      if (!id && !named) return [];
      return (await peopleOf(store, [...new Set([id, companyId])].filter(Boolean), named)).map(memberOf);
    },
    async around(type, record) {
      if (type === 'contact') return store.findLeanIds('contact', [record.id]);
      if (type === 'company') return (await people.of({ companyId: record.id })).map((member) => member.record as Contact);
      const working = type === 'partner' ? await store.find('contact', { partnerId: record.id }) : [];
      const linked = type === 'lead' ? [] : store.getLinked(record.id);
      const named = [record['contactId'], record['people']].flat().map(text).filter(Boolean);
      return store.findLeanIds('contact', [...new Set([...named, ...linked, ...working.map(({ id }) => id)])]);
    },
  };
  return people;
}

/** Moves the notes about a person that are filed with one account to another. */
async function moveNotes(store: Store, contactId: string, from: string, to: string): Promise<number> {
  const notes = (await store.find('note', { contactId })).filter(
    ({ companyId, entityId }) => (companyId || entityId) === from || !companyId,
  );
  for (const { id, entityType, entityId } of notes) {
    const isOnAccount = isAccount(entityType ?? '') && entityId === from;
    // The store names a partner as one.
    await store.patch('note', id, { companyId: to, ...(isOnAccount && { entityType: 'company', entityId: to }) });
  }
  return notes.length;
}

const account: { [Key in keyof Account]-?: z.ZodType<Account[Key]> } = {
  companyId: z.string().optional(),
  name: z.string().optional(),
  url: z.string().optional(),
};

export const answerPeople: Answered[] = [
  answer(companyContacts, account, async (sent, { use }) => {
    const links = await use(people).of(sent);
    return { ok: true, links, contacts: links };
  }),
  answer(moveContact, { contactId: z.string(), toCompanyId: z.string() }, async ({ contactId, toCompanyId }, { store, use }) => {
    const contact = store.get('contact', contactId);
    const home = accountWith(store, use(companies)._hierFind(toCompanyId)?.id ?? toCompanyId);
    if (!contact) return { ok: false, error: 'That contact is not on file.' };
    if (!home) return { ok: false, error: 'That company is not on file.' };
    const { id, name } = home;
    const before = contact.companyId || contact.partnerId || '';
    await store.patch('contact', contactId, { companyId: undefined, ...(contact.partnerId && offPartner), ...worksAt(home) });
    const notesMoved = await follow(store, contactId, before, id);
    return { ok: true, company: { id, name }, notesMoved };
  }),
  answer(primaryContact, { companyId: z.string(), contactId: z.string() }, async ({ companyId, contactId }, { store, use }) => {
    const company = use(companies)._hierFind(companyId);
    if (!company) return { ok: false, error: 'That company is not on file.' };
    if (contactId && !store.get('contact', contactId)) return { ok: false, error: 'That contact is not on file.' };
    await store.patch('company', company.id, { primaryContactId: contactId });
    return { ok: true };
  }),
];
