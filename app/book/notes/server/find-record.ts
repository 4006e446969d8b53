import { companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { otherAddresses } from '#book/contacts/shared/other-addresses.ts';
import type { App } from '#core/server/app.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { comparable, comparableName } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Notes } from './door.ts';

/** Finding a record by what is known of it from outside: an address, a site, a name, an id that may be a partner's. */
export function makeFinders(app: App): Pick<Notes, 'getContactIdByEmail' | 'getCompanyIdByDomain' | 'homeOf' | '_findEntityForKey'> {
  const { store } = app;
  // Mails come in by the hundred, and each asks who wrote it.
  store.ensureTable('contact');
  const finder = (field: string, index: string): ((email: string) => string | undefined) => {
    const address = `lower(trim(${indexedValue(field)}))`;
    store.sideExec(`CREATE INDEX IF NOT EXISTS "${index}" ON contact (${address})`);
    const byAddress = `SELECT id FROM contact WHERE ${address} = ? ORDER BY rowid LIMIT 1`;
    return (email) => store.rawAll<{ id: string }>(byAddress, [email])[0]?.id;
  };
  const [withFirst, withSecond] = [finder('email', 'contact by address'), finder('altEmail', 'contact by second address')];

  // Further ones stand in a list. Few people have one that is no guess, so the texts of their lists are looked through: an
  // order would have the whole table read in place of the index.
  const list = `lower(${indexedValue('emailCandidates')})`;
  const guesses = `(length(${list}) - length(replace(${list}, '"convention":', ''))) / length('"convention":')`;
  const hasFurther = `CASE WHEN json_valid(data) THEN json_array_length(data, '$.emailCandidates') > ${guesses} END`;
  store.sideExec(`CREATE INDEX IF NOT EXISTS "contact by further addresses" ON contact (${list}, id) WHERE ${hasFurther}`);
  const byFurther = `SELECT id, ${list} AS held FROM contact WHERE ${hasFurther} AND instr(${list}, ?)`;
  const withFurther = (email: string): string | undefined =>
    store.rawAll<{ id: string; held: string }>(byFurther, [JSON.stringify(email)]).find(({ held }) => otherAddresses(held).includes(email))
      ?.id;

  const contactAt = (typed: string): string | null => {
    const email = comparable(typed);
    return (email && (withFirst(email) ?? withSecond(email) ?? withFurther(email))) || null;
  };
  const companyAt = async (domain: string): Promise<string | null> => (await app.use(companies).index()).at(domain) ?? null;

  async function companyNamed(name: string): Promise<string | undefined> {
    const alike = (await app.use(companies).index()).allNamed(name);
    return alike.find((id) => comparableName(displayName('company', store.get('company', id) ?? {})) === comparableName(name));
  }

  return {
    getContactIdByEmail: contactAt,
    getCompanyIdByDomain: companyAt,
    async _findEntityForKey(type, key): Promise<Company | Contact | null> {
      if (type === 'company') return store.get('company', (await companyAt(key)) ?? (await companyNamed(key)) ?? '');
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
