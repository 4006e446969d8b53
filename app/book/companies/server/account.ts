import type { Incoming, Store } from '#core/server/store.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { accountOf, type Opportunity } from '#book/deals/shared/opportunity.ts';
import type { Company } from '../shared/company.ts';

export interface Account {
  type: 'company' | 'partner';
  id: string;
  name: string;
  record: Company;
}

/** What the `companyId` of a mail, note, meeting or call names: a company or a partner. */
export function accountWith({ get }: Pick<Store, 'get'>, id: string | undefined): Account | undefined {
  if (!id) return undefined;
  const company = get('company', id);
  const record = company ?? get('partner', id);
  return record ? { type: company ? 'company' : 'partner', id, name: displayName('company', record), record } : undefined;
}

/** The account of a record, or of the one that it is filed on; empty for none. */
export function accountIdOf({ get }: Pick<Store, 'get'>, record: AnyRecord): string {
  const own = firstText(record, 'companyId', 'partnerId');
  const [type, id] = [firstText(record, 'entityType'), firstText(record, 'entityId')];
  if (own || isAccount(type)) return own || id;
  const person = firstText(record, 'contactId');
  return firstText((isTableName(type) && get(type, id)) || (person && get('contact', person)) || {}, 'companyId', 'partnerId');
}

/** Takes a person off the partner where they worked. */
export const offPartner = { partnerId: undefined, partnerName: undefined } as Partial<Contact>;

/** What a person's record says of the account where they work. */
export function worksAt({ type, id, name }: Pick<Account, 'type' | 'id' | 'name'>): Partial<Contact> {
  return { company: name, ...(type === 'partner' ? { partnerId: id, partnerName: name } : { companyId: id }) };
}

/** Everybody who works at an account. */
export function peopleAt({ find }: Pick<Store, 'find'>, { type, id }: Pick<Account, 'type' | 'id'>): Promise<Contact[]> {
  return find('contact', type === 'partner' ? { partnerId: id } : { companyId: id });
}

/** What an account buys or bought; what a partner sells to a company is that company's. */
export async function dealsAt({ findAny }: Pick<Store, 'findAny'>, accountId: string): Promise<Opportunity[]> {
  const found = await findAny('opportunity', { companyId: [accountId], partnerId: [accountId] });
  return found.filter((deal) => accountOf(deal) === accountId);
}

/** The type of the record that is meant: who knows an account by its id alone takes a partner for a company. */
export function meantType({ get, text }: Pick<Store, 'get' | 'text'>, type: string, id: unknown): string {
  const isPartner = type === 'company' && typeof id === 'string' && id && !text('company', id) && get('partner', id);
  return isPartner ? 'partner' : type;
}

/** Whether the record that this one was filed on has been deleted. */
export function isLeftBehind(store: Pick<Store, 'get' | 'text'>, { entityType, entityId }: AnyRecord): boolean {
  if (!entityType || !entityId) return false;
  const type = meantType(store, String(entityType), entityId);
  return isTableName(type) && !store.text(type, String(entityId));
}

/** Whether a note can be read nowhere any more: what it was filed on has been deleted, and its account. */
export const isLostNote = (store: Pick<Store, 'get' | 'text'>, note: AnyRecord): boolean =>
  isLeftBehind(store, note) && !accountWith(store, firstText(note, 'companyId', 'partnerId'));

/** In place: whoever types another partner on a person or a deal means that one. The former one's people no longer read of it. */
function followPartnerName({ table, record, previous, actor }: Incoming, store: Store): void {
  if ((table !== 'contact' && table !== 'opportunity') || !previous || actor !== 'user') return;
  const [name, before] = [comparableName(record['partnerName']), comparableName(previous['partnerName'])];
  if (name === before || record['partnerId'] !== previous['partnerId']) return;
  const namesIt = (partner: object): boolean =>
    [firstText(partner, 'name'), firstText(partner, 'companyName')].some((one) => comparableName(one) === name);
  const known = store.get('partner', String(record['partnerId'] ?? ''));
  // It was renamed itself.
  if (name && known && namesIt(known)) return;
  record['partnerId'] = name && store.findLite('partner', ['name', 'companyName']).find(namesIt)?.id;
  if (table === 'contact' && comparableName(record['company']) === before) record['company'] = record['partnerName'];
}

const filed: ReadonlySet<string> = new Set(['note', 'activity', 'document']);

/** In place: what is about to be stored names a partner as one, whichever screen or program it comes from. */
export function namePartner(incoming: Incoming, store: Store): void {
  const { table, record, previous } = incoming;
  followPartnerName(incoming, store);
  const isPartner = (type: unknown, field: string): boolean =>
    type === 'company' && record[field] !== previous?.[field] && meantType(store, type, record[field]) === 'partner';
  if (filed.has(table) && isPartner(record['entityType'], 'entityId')) record['entityType'] = 'partner';
  if ((table !== 'contact' && table !== 'opportunity') || !isPartner('company', 'companyId')) return;
  const partner = accountWith(store, String(record['companyId']));
  // What another partner sells to this one keeps both.
  if (!partner || (table === 'opportunity' && (record['partnerId'] ?? partner.id) !== partner.id)) return;
  delete record['companyId'];
  const { company, ...home } = worksAt(partner);
  Object.assign(record, home, table === 'contact' && !record['company'] && { company });
  // A partner is no deal's company.
  if (table === 'opportunity' && comparableName(record['company']) === comparableName(partner.name)) delete record['company'];
}
