import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Store, Write } from '#core/server/store.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';

interface Known {
  id: string;
}
type Pointing = { companyId?: string | undefined };
const nameOf = (account: object): string => firstText(account, 'companyName', 'name');
const accountNamedBy = (deal: object): string => comparableName(firstText(deal, 'company', 'companyName'));

/** Whether a deal points at an account that is not on file. */
export function orphan({ companyId }: Pointing, accounts: readonly Known[]): boolean {
  return Boolean(companyId) && !accounts.some(({ id }) => id === companyId);
}

/** The account that a deal without one should be on: the only one of the name that it carries. */
export function target(deal: Pointing, accounts: readonly Known[]): { id: string; name: string } | null {
  const name = accountNamedBy(deal);
  if (!name || accounts.some(({ id }) => id === deal.companyId)) return null;
  const [found, ...others] = accounts.filter((account) => comparableName(nameOf(account)) === name);
  return found && !others.length ? { id: found.id, name: nameOf(found) } : null;
}

/** Puts the deals whose account is gone on the account of the same name. */
export async function heal(store: Store): Promise<{ fixed: number; orphans: number }> {
  const lost: string[] = [];
  await store.eachLite('opportunity', ['companyId', '_pendingConfirm'], ({ id, companyId, _pendingConfirm }) => {
    if (!companyId || _pendingConfirm) return;
    if (!store.text('company', String(companyId)) && !store.text('partner', String(companyId))) lost.push(id);
  });
  const deals = store.findLeanIds('opportunity', lost);
  const namesakes = new Map(deals.map((deal): [string, Known[]] => [accountNamedBy(deal), []]));
  const accounts = deals.length ? await store.findLiteSoon('company', ['companyName', 'name', 'companyUrl', 'url']) : [];
  await eachInSteps(accounts, (account) => void namesakes.get(comparableName(nameOf(account)))?.push(account));
  let fixed = 0;
  for (const deal of deals) {
    await pause();
    const account = target(deal, namesakes.get(accountNamedBy(deal)) ?? []);
    if (!account || store.get('opportunity', deal.id)?.companyId !== deal.companyId) continue;
    await store.patch('opportunity', deal.id, { companyId: account.id, company: account.name }, { actor: 'system' });
    fixed += 1;
  }
  return { fixed, orphans: deals.length - fixed };
}

/** A deal begun with somebody whose company was not known yet is on that account once they are filed there. */
export async function followPerson({ action, table, record, previous, actor }: Write, { store }: App): Promise<void> {
  const companyId = firstText(record, 'companyId');
  const wasFiled = !previous || firstText(previous, 'companyId', 'partnerId') !== '';
  if (table !== 'contact' || action !== 'update' || actor === 'sync' || !companyId || wasFiled) return;
  const account = store.get('company', companyId);
  if (!account) return;
  for (const deal of await store.find('opportunity', { contactId: record.id }))
    if (!firstText(deal, 'companyId', 'partnerId', 'company', 'companyName'))
      await store.patch(
        'opportunity',
        deal.id,
        { companyId, company: nameOf(account) },
        { actor: 'system', reason: 'its contact was filed' },
      );
}
