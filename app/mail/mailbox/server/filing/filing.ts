import type { App } from '#core/server/app.ts';
import type { MailFiling } from '../door.ts';
import { _mailCompaniesPlusPartners } from './buckets.ts';
import { makeMailContexts } from './context.ts';
import { makeResolveMemo } from './resolve-memo.ts';

export function makeMailFiling(app: App): MailFiling {
  return {
    ...makeMailContexts(app),
    _mailResolveCompanyMemo: makeResolveMemo(app.log),
    _mailCompaniesPlusPartners: () => _mailCompaniesPlusPartners(app.store),
  };
}
