import type { App } from '#core/server/app.ts';
import type { MailFiling } from '../door.ts';
import { _mailCompaniesPlusPartners } from './buckets.ts';
import { accountOfColleagues } from './colleagues.ts';
import { makeMailContexts } from './context.ts';
import { aboutFor, partnerAt, partnerDomains } from './partner-domain.ts';
import { makeResolveMemo } from './resolve-memo.ts';

export function makeMailFiling(app: App): MailFiling {
  return {
    ...makeMailContexts(app),
    _mailResolveCompanyMemo: makeResolveMemo(app.log),
    aboutFor,
    accountOfColleagues,
    partnerAt,
    partnerDomains,
    _mailCompaniesPlusPartners: () => _mailCompaniesPlusPartners(app.store),
  };
}
