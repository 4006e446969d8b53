import { firstText, type Fields } from '#records/shared/first-text.ts';
import { websiteOf } from '#records/shared/website.ts';
import { _coNameCanon } from './company-name.ts';

/** What an account is known by. */
export const indexFields = ['companyName', 'name', 'companyUrl', 'url'] as const;

/** Finds accounts by their name, whatever its legal form, and by the domain of their website. The first one met counts. */
export interface CompanyIndex {
  add(company: Fields & { id: string }): void;
  named(name: string): string | undefined;
  /** By a website or a mail domain. */
  at(domain: string): string | undefined;
  /** Every name, in the form in which names are compared. */
  names(): Iterable<string>;
}

export function makeCompanyIndex(companies: Iterable<Fields & { id: string }> = []): CompanyIndex {
  const byName = new Map<string, string>();
  const byDomain = new Map<string, string>();
  const index: CompanyIndex = {
    add(company) {
      const [name, domain] = [_coNameCanon(firstText(company, 'companyName', 'name')), websiteOf(company)];
      if (name && !byName.has(name)) byName.set(name, company.id);
      if (domain && !byDomain.has(domain)) byDomain.set(domain, company.id);
    },
    named: (name) => byName.get(_coNameCanon(name)),
    at: (domain) => byDomain.get(websiteOf({ url: domain })),
    names: () => byName.keys(),
  };
  for (const company of companies) index.add(company);
  return index;
}
