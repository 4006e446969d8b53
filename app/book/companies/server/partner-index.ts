import type { Store } from '#core/server/store.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { _coNameCanon } from '../shared/company-name.ts';

/** Finds partners by what companies are found by. Where two go by one key, nobody can tell which is meant. */
export interface PartnerIndex {
  named(name: string): string | undefined;
  /** By a website or a mail domain. */
  at(domain: string): string | undefined;
}

/** The partners that are on file now, for a name or a site that no company has. */
export async function partnerIndex({ findLiteSoon }: Pick<Store, 'findLiteSoon'>): Promise<PartnerIndex> {
  const partners = await findLiteSoon('partner', ['companyName', 'name', 'companyUrl', 'url']);
  const finder = (keyOf: (partner: object) => string): ((key: string) => string | undefined) => {
    const known = Map.groupBy(partners, keyOf);
    // Names of which nothing is left to compare are alike to all others of their kind.
    known.delete('');
    return (key) => {
      const [partner, another] = known.get(key) ?? [];
      return another ? undefined : partner?.id;
    };
  };
  const [byName, bySite] = [finder((partner) => _coNameCanon(firstText(partner, 'companyName', 'name'))), finder(websiteOf)];
  return { named: (name) => byName(_coNameCanon(name)), at: (domain) => bySite(websiteOf({ url: domain })) };
}
