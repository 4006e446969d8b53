import { _coNameCanon } from '#companies/shared/company-name.ts';
import type { App } from '#core/server/app.ts';
import { domOf } from '#core/shared/domain.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { firstText, type Fields } from '#records/shared/first-text.ts';

export interface CompaniesOnFile {
  /** The company that an account from elsewhere is: by its site, else by its name without the legal form. */
  find(account: Fields): string | undefined;
  /** Makes a company of the account; rejects with what the store says when it can't be kept. */
  create(account: Fields & { companyName: string }): Promise<string>;
}

const known = ['companyName', 'name', 'companyUrl', 'url'] as const;

export async function companiesOnFile({ store }: App): Promise<CompaniesOnFile> {
  const bySite = new Map<string, string>();
  const byName = new Map<string, string>();
  const keysOf = (account: Fields): [site: string, name: string] => [
    domOf(firstText(account, 'companyUrl', 'url')),
    _coNameCanon(firstText(account, 'companyName', 'name')),
  ];
  const add = (id: string, account: Fields): void => {
    const [site, name] = keysOf(account);
    if (site && !bySite.has(site)) bySite.set(site, id);
    if (name && !byName.has(name)) byName.set(name, id);
  };
  await store.findLiteWarm('company', known);
  for (const company of store.findLite('company', known)) add(company.id, company);
  return {
    find(account) {
      const [site, name] = keysOf(account);
      return (site && bySite.get(site)) || (name && byName.get(name)) || undefined;
    },
    async create(account) {
      const { id } = await store.put(tableName('company'), { source: 'list-import', ...account, id: newId('Comp-') }, { reason: 'import' });
      add(id, account);
      return id;
    },
  };
}
