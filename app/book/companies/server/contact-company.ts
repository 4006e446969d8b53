import { comparableName } from '#book/records/shared/comparable.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Store } from '#core/server/store.ts';

/** Tells the company of any contact, also by an id that the company had before, or by its name alone. */
export function makeContactCompany(store: Store): (contact: Contact) => string | null {
  const byId = new Map<string, string>();
  const byName = new Map<string, string>();
  for (const { id, companyId, cardId, companyName } of store.findLite('company', ['companyId', 'cardId', 'companyName'])) {
    for (const older of [companyId, cardId]) if (older && !byId.has(String(older))) byId.set(String(older), id);
    const name = comparableName(companyName);
    if (name && !byName.has(name)) byName.set(name, id);
    byId.set(id, id);
  }
  return function _ctCompanyId(contact) {
    const given = contact.companyId || (contact as { company_id?: string }).company_id || '';
    return byId.get(given) ?? byName.get(comparableName(contact.company)) ?? null;
  };
}
