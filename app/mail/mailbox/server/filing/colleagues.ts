import { eachInSteps } from '#core/server/pause.ts';
import { comesFrom } from '../../shared/domain-from-email.ts';
import { isFirms } from '../../shared/free-mail.ts';
import type { MailContext } from './context.ts';

/**
 * The account without a website whose people have their mail at a firm's domain; empty where several have. Lists often bring
 * companies and people, but no websites.
 */
export async function accountOfColleagues(domain: string, { ctByEmail, maps, ownDoms }: MailContext): Promise<string> {
  if (!isFirms(domain) || ownDoms.has(domain)) return '';
  const accounts = new Set<string>();
  await eachInSteps(ctByEmail, ([address, { companyId, partnerId }]) => {
    const id = comesFrom(address, domain) && String(companyId || partnerId || '');
    if (id && maps.byId.has(id)) accounts.add(id);
  });
  const [id = ''] = accounts;
  return accounts.size === 1 && !maps.byId.get(id)?.url ? id : '';
}
