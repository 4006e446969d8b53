import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { newId } from '#core/shared/records.ts';
import { _coNameCanon, firmNamed } from '#book/companies/shared/company-name.ts';
import { isNamedBySite } from '#book/companies/shared/named-by-site.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { accountWith, companies, type CompanyIndex, partnerIndex } from '#book/companies/server/door.ts';
import { nameOfSite, siteAddress } from '#book/records/shared/website.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { RowCompanies, RowCounts, RowSettings } from '../door.ts';

/** The company that mail brought in from a website that writes the name in one word: "Bakerfoods" is "Baker Foods Ltd." */
export function namedBySite({ get }: Pick<Store, 'get'>, index: CompanyIndex, name: string): string | undefined {
  const id = index.named(_coNameCanon(name).replaceAll(' ', ''));
  return id && isNamedBySite({ ...get('company', id) }) ? id : undefined;
}

/** Finds or makes the accounts that the rows of one import name. */
export async function makeRowCompanies(
  { store, now, use }: App,
  { source = '', mayCreate, takesPartners, placesByMail, oneByOne }: RowSettings,
): Promise<RowCompanies> {
  const index = await use(companies).index();
  const partners = takesPartners ? await partnerIndex(store) : undefined;
  const counts: RowCounts = { companiesMatched: 0, matchedIds: new Set(), sourced: 0, companiesCreated: 0, companyIds: new Set() };

  async function matched(id: string, name: string): Promise<Company | null> {
    let company = store.get('company', id);
    if (counts.companyIds.has(id)) return company;
    if (name && company && _coNameCanon(name) !== _coNameCanon(company.companyName ?? '') && isNamedBySite({ ...company }))
      company = await store.patch('company', id, { companyName: name, name, _namedBySite: undefined });
    counts.companiesMatched += 1;
    const isFirst = !counts.matchedIds.has(id);
    counts.matchedIds.add(id);
    if (!isFirst || !source || !company || company.source) return company;
    const sourced = await store.patch('company', id, { source }).catch(() => null);
    if (sourced) counts.sourced += 1;
    return sourced ?? company;
  }

  async function create(name: string, address: string, industry = ''): Promise<Company> {
    const id = newId('Comp-');
    const at = new Date(now()).toISOString();
    const url = address && { companyUrl: address, url: address };
    const made = {
      id,
      companyName: name,
      name,
      source: source || 'list-import',
      createdAt: at,
      updatedAt: at,
      cardId: `Card-${id}`,
      ...url,
      ...(industry && { companyIndustry: industry }),
    };
    const company = await store.put('company', made, oneByOne ? {} : { reason: 'import' });
    index.add({ ...company });
    counts.companiesCreated += 1;
    counts.companyIds.add(id);
    return company;
  }

  return {
    counts,
    async coFor({ company = '', companyUrl = '', companyIndustry, email = '' }) {
      const site = siteAddress(companyUrl);
      const mailDomain = _domainFromEmail(email);
      const workDomain = isFreeMail(mailDomain) ? '' : mailDomain;
      const given = firmNamed(company);
      const name = given || (site && nameOfSite(site));
      if (!name && !placesByMail) return null;
      // A name that is only guessed from the website says less than the website.
      const known = (given && index.named(given)) || (site && index.at(site)) || (name && index.named(name));
      const found = known || (workDomain && index.at(workDomain)) || (given && !site && namedBySite(store, index, given));
      if (found) return matched(found, given);
      const partner = accountWith(store, partners?.named(name) ?? partners?.at(site) ?? partners?.at(workDomain));
      if (partner) return partner.record;
      return mayCreate && name ? create(name, site || siteAddress(workDomain), companyIndustry) : null;
    },
  };
}
