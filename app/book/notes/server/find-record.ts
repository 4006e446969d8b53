import { companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { domOf } from '#core/shared/domain.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { Notes } from './door.ts';

/** Finding a record by what is known of it from outside: an address, a site, a name, an id that may be a partner's. */
export function makeFinders(app: App): Pick<Notes, 'getContactIdByEmail' | 'getCompanyIdByDomain' | 'homeOf' | '_findEntityForKey'> {
  const { store } = app;
  function idWhere(type: 'contact' | 'company', field: string, reduce: (text: unknown) => string, given: string): string | null {
    const wanted = reduce(given);
    return (wanted && store.findLite(type, [field]).find((row) => reduce(row[field]) === wanted)?.id) || null;
  }
  const contactAt = (email: string): string | null => idWhere('contact', 'email', comparable, email);
  const companyAt = (domain: string): string | null =>
    idWhere('company', 'companyUrl', domOf, domain) ?? idWhere('company', 'url', domOf, domain);

  return {
    getContactIdByEmail: contactAt,
    getCompanyIdByDomain: companyAt,
    _findEntityForKey(type, key): Company | Contact | null {
      if (type === 'company') return store.get('company', companyAt(key) ?? idWhere('company', 'name', comparable, key) ?? '');
      return type === 'contact' ? store.get('contact', contactAt(key) ?? '') : null;
    },
    homeOf(accountId) {
      const id = accountId.trim();
      const company = app.use(companies)._hierFind(id);
      if (company) return { type: 'company', id, name: company.companyName || company.name || '' };
      const partner = id ? store.get('partner', id) : null;
      return partner && { type: 'partner', id: partner.id, name: partner.name || partner.companyName || '' };
    },
  };
}
