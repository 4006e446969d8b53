import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';

/**
 * Accounts are starred by their name, so the star follows a new one, or goes to the account that another was merged into. One
 * that became a partner, or a company again, keeps its id and its star.
 */
export async function followStar({ store, loadConfig, saveConfig }: App, { action, table, record, previous, into }: Write): Promise<void> {
  const isGone = action === 'delete';
  if ((table !== 'company' && table !== 'partner') || !(isGone || previous)) return;
  const was = comparable(displayName(table, isGone ? record : previous!));
  const now = isGone ? (accountWith(store, into || record.id)?.name ?? '') : displayName(table, record);
  const isOld = (name: string): boolean => comparable(name) === was;
  if (!was || was === comparable(now) || !loadConfig().starredCompanies?.some(isOld)) return;
  await saveConfig(({ starredCompanies = [] }) => {
    const others = starredCompanies.filter((name) => !isOld(name));
    const isThere = !now || others.some((name) => comparable(name) === comparable(now));
    return { starredCompanies: isThere ? others : [...others, now] };
  });
}
