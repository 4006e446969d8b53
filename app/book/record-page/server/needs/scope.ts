import type { App } from '#core/server/app.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { NeedsPage } from '../../shared/needs.ts';

export interface Person {
  id: string;
  email?: string;
  companyId?: string;
}

/** Whom and what a page's list is about. Only a company's page takes in the whole account. */
export interface Scope {
  type: NeedsPage;
  id: string;
  people: Person[];
  deals: Opportunity[];
}

/** Those whom the deal itself names; others are only linked to it. */
const namedOn = (deal: Opportunity): string[] =>
  [deal.contactId, Reflect.get(deal, 'primaryContactId'), Reflect.get(deal, 'contactIds'), deal.people].flat().map(text).filter(Boolean);

/** Null when the record is not on file. */
export async function scopeOf({ store }: App, type: NeedsPage, id: string): Promise<Scope | null> {
  if (type === 'company') {
    const company = store.get(type, id);
    const name = firstText(company ?? {}, 'companyName', 'name');
    const written = name ? [name, name.toLowerCase(), name.toUpperCase()] : [];
    const people = company ? await store.findAny('contact', { companyId: [id], company: written }) : [];
    return company && { type, id, people, deals: await store.find('opportunity', { companyId: id }) };
  }
  if (type === 'opportunity') {
    const deal = store.get(type, id);
    return deal && { type, id, people: store.findLeanIds('contact', [...namedOn(deal), ...store.getLinked(id)]), deals: [deal] };
  }
  const person = store.get(type, id);
  if (!person || type === 'lead') return person && { type, id, people: [person], deals: [] };
  const near = await store.findAny('opportunity', { contactId: [id], companyId: person.companyId ? [person.companyId] : [] });
  const linked = store.findLeanIds('opportunity', store.getLinked(id));
  const theirs = new Map([...near.filter((deal) => namedOn(deal).includes(id)), ...linked].map((deal) => [deal.id, deal]));
  return { type, id, people: [person], deals: [...theirs.values()] };
}
