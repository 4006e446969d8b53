import type { Store } from '#core/server/store.ts';
import type { Company, Partner } from '#book/companies/shared/company.ts';

/** A company or partner as mail is filed under it. */
export interface Bucket {
  id: string;
  companyName?: string;
  name?: string;
  companyUrl?: string;
  url?: string;
  inboxGroup?: string;
  space?: string;
  companyLogo?: string;
  _etype?: 'partner';
}

/** Every company as it is stored, then every partner in the same shape. */
export async function _mailCompaniesPlusPartners(store: Pick<Store, 'find'>): Promise<(Company | Bucket)[]> {
  const [companies, partners] = await Promise.all([store.find('company').catch(() => []), store.find('partner').catch(() => [])]);
  return [...companies, ...partners.map(partnerBucket)];
}

function partnerBucket(partner: Partner & { website?: string; inboxGroup?: string }): Bucket {
  const name = partner.name ?? '';
  const url = partner.url || partner.website || '';
  return {
    id: partner.id,
    companyName: name,
    name,
    companyUrl: url,
    url,
    inboxGroup: partner.inboxGroup ?? '',
    _etype: 'partner',
    space: partner.space ?? '',
    companyLogo: partner.companyLogo ?? '',
  };
}
