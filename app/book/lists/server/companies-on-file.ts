import { companies, partnerIndex } from '#book/companies/server/door.ts';
import type { App } from '#core/server/app.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';

export interface CompaniesOnFile {
  /** The account that one from elsewhere is: a company by its site, else by its name without the legal form, or else a partner. */
  find(account: Fields): string | undefined;
  /** Makes a company of the account; rejects with what the store says when it can't be kept. */
  create(account: Fields & { companyName: string }): Promise<string>;
}

export async function companiesOnFile({ store, use }: App): Promise<CompaniesOnFile> {
  const [index, partners] = [await use(companies).index(), await partnerIndex(store)];
  return {
    find(account) {
      const [site, name] = [firstText(account, 'companyUrl', 'url'), firstText(account, 'companyName', 'name')];
      return index.at(site) ?? index.named(name) ?? partners.named(name) ?? partners.at(site);
    },
    async create(account) {
      const { id } = await store.put(tableName('company'), { source: 'list-import', ...account, id: newId('Comp-') }, { reason: 'import' });
      index.add({ ...account, id });
      return id;
    },
  };
}
