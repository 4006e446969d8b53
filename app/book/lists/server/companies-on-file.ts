import { companies } from '#book/companies/server/door.ts';
import type { App } from '#core/server/app.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';

export interface CompaniesOnFile {
  /** The company that an account from elsewhere is: by its site, else by its name without the legal form. */
  find(account: Fields): string | undefined;
  /** Makes a company of the account; rejects with what the store says when it can't be kept. */
  create(account: Fields & { companyName: string }): Promise<string>;
}

export async function companiesOnFile({ store, use }: App): Promise<CompaniesOnFile> {
  const index = await use(companies).index();
  return {
    find: (account) => index.at(firstText(account, 'companyUrl', 'url')) ?? index.named(firstText(account, 'companyName', 'name')),
    async create(account) {
      const { id } = await store.put(tableName('company'), { source: 'list-import', ...account, id: newId('Comp-') }, { reason: 'import' });
      index.add({ ...account, id });
      return id;
    },
  };
}
