import { comparableName } from '#book/records/shared/comparable.ts';
import { _dashWordIn } from '#ai/chat/shared/requests.ts';
import { ask } from '#core/page/ask.ts';
import { domOf } from '#core/shared/domain.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { dealList } from '#book/deals/shared/deal-routes.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { _zvUiMode } from '../mode.ts';
import { finders } from '../palette/cache.ts';
import { _cmdSelectedEntity, type Mention } from './mentions.ts';

/** The record that a typed name means. A contact's key is the address, a company's the domain. */
export interface Found {
  type: 'contact' | 'company' | 'opportunity';
  name: string;
  companyId: string;
  key?: string;
  id?: string;
  contactId?: string;
  email?: string;
  /** What was typed, where others are called so as well: only a choice after an @ tells whom is meant. */
  sharedName?: string;
}

function fromMention({
  value: name,
  type,
  companyId = '',
  contactId = '',
  email = '',
  domain = '',
  oppId = '',
}: Mention): Found | undefined {
  if (type === 'contact') return { type, key: email, name, contactId, companyId, email };
  if (type === 'company') return { type, key: domain, name, companyId };
  return type === 'opportunity' ? { type, id: oppId, name, companyId } : undefined;
}

async function contactsNamed(name: string): Promise<Contact[]> {
  const answer = await ask(contactSearch, { page: 1, includePartner: 1, q: name, state: '', sort: 'name', mode: _zvUiMode() });
  return 'contacts' in answer ? answer.contacts : [];
}

/** Those whom a typed name fits best: by the whole of theirs, else by whole words of it, else by a part. */
function bestNamed(contacts: Contact[], typed: string): Contact[] {
  const name = comparableName(typed);
  const fits: ((other: string) => boolean)[] = [
    (other) => comparableName(other) === name,
    (other) => _dashWordIn(typed, other),
    (other) => name !== '' && comparableName(other).includes(name),
  ];
  return fits.map((fit) => contacts.filter((one) => fit(personName(one)))).find(({ length }) => length) ?? [];
}

/** A company where nobody is on file yet. */
function companyNamed(typed: string, holds: (name: unknown) => boolean): Found | undefined {
  const known = finders.companies.best(typed, 1, 2).find(({ name }) => holds(name));
  return known && { type: 'company', key: known.domain || domOf(known.url), name: known.name, companyId: known.id };
}

/** The mention chosen last, else a contact, a deal or a company whose name contains the text. */
export async function findEntity(typed: string): Promise<Found | undefined> {
  const name = comparableName(typed);
  const holds = (text: unknown): boolean => name !== '' && comparableName(text).includes(name);
  const chosen = _cmdSelectedEntity && comparableName(_cmdSelectedEntity.value) === name ? fromMention(_cmdSelectedEntity) : undefined;
  if (chosen) return chosen;

  const contacts = await contactsNamed(typed);
  const [contact, another] = bestNamed(contacts, typed);
  if (contact) {
    const { id, email = '', companyId = '' } = contact;
    const found: Found = { type: 'contact', key: email, name: personName(contact), contactId: id, companyId, email };
    return another ? { ...found, sharedName: typed } : found;
  }
  const answer = await ask(dealList, { all: '1', mode: _zvUiMode() });
  const deal = 'opps' in answer ? answer.opps.find((one) => holds(one.name)) : undefined;
  if (deal) return { type: 'opportunity', id: deal.id, name: deal.name ?? '', companyId: deal.companyId ?? '' };
  const colleague = contacts.find((one) => holds(one.company));
  if (!colleague) return companyNamed(typed, holds);
  // The server knows a partner by the id alone.
  const { url, company = '', companyId, partnerId } = colleague;
  return { type: 'company', key: domOf(url), name: company, companyId: companyId || partnerId || '' };
}
