import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { accountAt, filingContext } from './lists.ts';

/** A label that was given to an account as its name follows a later one. What the user calls a domain otherwise stays. */
export async function followLabel(app: App, { table, record, previous }: Write): Promise<void> {
  if ((table !== 'company' && table !== 'partner') || !previous) return;
  const [was, now] = [displayName(table, previous), displayName(table, record)];
  if (!now || was === now || !Object.values(app.loadConfig().domainLabels ?? {}).includes(was)) return;
  const context = await filingContext(app);
  await app.saveConfig(({ domainLabels = {} }) => {
    const labels = Object.entries(domainLabels);
    const isOld = ([domain, label]: [string, string]): boolean => label === was && accountAt(context, domain) === record.id;
    return { domainLabels: Object.fromEntries(labels.map((one) => (isOld(one) ? [one[0], now] : one))) };
  });
}
