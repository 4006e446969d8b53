import type { App } from '#core/server/app.ts';
import { companies, type CompanyIndex, partnerIndex } from '#book/companies/server/door.ts';

export interface OnFile extends Pick<CompanyIndex, 'add'> {
  /** The account that has the website of a company, else its name; empty for none. */
  idOf(company: { name: string; domain?: string | undefined }): string;
}

/** The accounts that are on file now: a partner that a search finds is no new company. */
export async function accountsOnFile(app: App): Promise<OnFile> {
  const [index, partners] = [await app.use(companies).index(), await partnerIndex(app.store)];
  return {
    idOf({ name, domain }) {
      for (const known of [index, partners]) {
        const id = (domain && known.at(domain)) || known.named(name);
        if (id) return id;
      }
      return '';
    },
    add: (company) => index.add(company),
  };
}
