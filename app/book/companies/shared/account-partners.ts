/** Which partners are on an account: those linked to it or to a deal, or named by a deal. Mail tells nothing of that. */
import { phrase } from '#core/shared/phrase.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isClosed } from '#book/deals/shared/stages.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { Partner } from './company.ts';

export const MAX_PARTNERS = 4;
export const MAX_PEOPLE = 6;
const mostDeals = 3;

export interface AccountPartner {
  /** Empty for one that only a deal names. */
  id: string;
  name: string;
  url: string;
  type: string;
  logo: string;
  /** The account's deals that it is on, the open ones first. */
  deals: string[];
  people: { name: string; title: string; email: string }[];
}

const cut = (value: unknown, most: number): string => text(value).slice(0, most);
const listOf = (value: unknown, most: number): unknown[] => (Array.isArray(value) ? value.slice(0, most) : []);

function webAddress(value: unknown): string {
  const given = cut(value, 300);
  const address = /^[a-z][a-z\d+-]*:(?!\d)/i.test(given) ? given : `https://${given.replace(/^\/+/, '')}`;
  return /^https?:\/\/(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?:[/?#:][^\s"'<>]*)?$/iu.test(address) ? address : '';
}

function logoOf(value: unknown): string {
  const logo = text(value);
  const longest = /^https:\/\/[^\s"'<>]+$/i.test(logo) ? 600 : /^data:image\/(?:png|jpe?g|webp|gif|svg\+xml)[;,]/i.test(logo) ? 60_000 : 0;
  return logo.length <= longest ? logo : '';
}

/** A list of partners from anywhere, within the bounds of what a published page may carry; with `all`, each of them and their people. */
export function clean(partners: unknown, all: boolean = false): AccountPartner[] {
  const bounded = listOf(partners, all ? Infinity : MAX_PARTNERS).map((partner) => {
    const { id, name, url, type, logo, deals, people } = Object(partner);
    return {
      id: cut(id, 80),
      name: cut(name, 120),
      url: webAddress(url),
      type: cut(type, 60),
      logo: logoOf(logo),
      deals: listOf(deals, mostDeals)
        .map((deal) => cut(deal, 100))
        .filter(Boolean),
      people: listOf(people, all ? Infinity : MAX_PEOPLE)
        .map(Object)
        .map((person) => ({ name: cut(person.name, 80), title: cut(person.title, 80), email: cut(person.email, 120).toLowerCase() }))
        .filter((person) => person.name || person.email),
    };
  });
  return bounded.filter(({ name }) => name);
}

export interface Sources {
  cid: string;
  opps: readonly Opportunity[];
  linkedTo: ReadonlyMap<string, readonly string[]>;
  partnerOf(id: string): Partner | null | undefined;
  contacts: readonly Contact[];
  all?: boolean;
}

export function pick({ cid, opps, linkedTo, partnerOf, contacts, all }: Sources): AccountPartner[] {
  const found = new Map<string, { name: string; record?: Partner | null | undefined; deals: Set<string> }>();
  function take(id: string, named = '', deal = ''): void {
    const record = id ? partnerOf(id) : null;
    const name = firstText(record ?? {}, 'name', 'companyName') || named.trim();
    if (!name) return;
    const partner = found.get(name.toLowerCase()) ?? { name, record, deals: new Set<string>() };
    partner.record ??= record;
    if (deal) partner.deals.add(deal);
    found.set(name.toLowerCase(), partner);
  }
  for (const id of linkedTo.get(cid) ?? []) take(id);
  for (const deal of opps.toSorted((a, b) => Number(isClosed(a)) - Number(isClosed(b)))) {
    const label = firstText(deal, 'name', 'title') || 'Deal';
    for (const id of linkedTo.get(deal.id) ?? []) take(id, '', label);
    take(deal.partnerId ?? '', deal.partnerName, label);
  }
  const partners = [...found.values()].map(({ name, record, deals }) => {
    const fields = record ?? {};
    const theirs = contacts.filter((one) => record && one.partnerId === record.id && firstText(one, 'name', 'firstName', 'email'));
    return {
      id: record?.id,
      name,
      url: firstText(fields, 'url', 'companyUrl'),
      type: record?.partnerType,
      logo: firstText(fields, 'logo', 'companyLogo'),
      deals: [...deals],
      people: theirs.map((one) => ({
        name: one.name || personName(one) || one.email,
        title: firstText(one, 'jobTitle', 'title'),
        email: one.email,
      })),
    };
  });
  return clean(partners, all);
}

/** The partners in one line, for a prompt or a page of text. */
export function line(partners: readonly AccountPartner[]): string {
  const told = partners.map(({ name, deals, people }) => {
    const names = people.map((person) => `${person.name}${phrase(', ', person.title)}`).join('; ');
    return `${name}${phrase(' (on ', deals.join(', '), ')')}${phrase(': ', names)}`;
  });
  return told.join(' | ');
}
