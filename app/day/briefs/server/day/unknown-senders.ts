import { service, type Service } from '#core/server/feature.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { inboxLists, mailFiling } from '#mail/mailbox/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { unmatchedKey } from '#mail/mailbox/shared/inbox-lists.ts';
import { workAccounts } from '#mail/mailbox/shared/mailbox-side.ts';
import { _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';

/** The newest mail from each firm that wrote and has no account, by its registrable domain. */
export const unknownSenders: Service<() => Promise<readonly string[]>> = service('firms that wrote and have no account');

export function makeUnknownSenders(app: App): () => Promise<readonly string[]> {
  const { store, use } = app;
  async function make(): Promise<readonly string[]> {
    const config = app.loadConfig();
    const [own, { maps }] = [_ownMailDomains(config), await use(mailFiling).accountContext(config)];
    const known = new Map<string, boolean>();
    const ids: string[] = [];

    const isKnown = (domain: string): boolean => {
      const brand = _domainBrand(domain).dom || domain;
      const isOwn = [...own].some((one) => domain === one || domain.endsWith(`.${one}`));
      const was = !domain || isOwn || isFreeMail(domain) || maps.domainMap.has(domain) || maps.domainMap.has(brand) || known.has(brand);
      known.set(brand, true);
      return was;
    };
    await eachInSteps(await use(inboxLists).mails(workAccounts(config)), ({ id, dir, acct, bk, addr }) => {
      const domain = dir === 'in' && !acct && bk === unmatchedKey ? _domainFromEmail(addr) : '';
      if (domain && !known.has(domain) && !isKnown(domain)) ids.push(id);
    });
    return ids;
  }
  return keptBy(
    app,
    'unknown senders',
    () => [...(['email', 'company', 'contact', 'lead'] as const).map(store.tableVersion), app.config.version()].join('.'),
    make,
  );
}
