import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { ownName } from '#core/shared/self.ts';
import { text } from '#book/records/shared/first-text.ts';
import { amountOf } from '../shared/money.ts';
import { type Quota, quotaOf } from '../shared/quota.ts';
import { _closedDayOf, isWon } from '../shared/stages.ts';
import { type LightDeal, lightDeals } from './light-deals.ts';

/** What colleagues win stands in the same book, and pays them. */
function isOwn({ syncedFromInstall, owner }: LightDeal, own: readonly string[]): boolean {
  return !syncedFromInstall || own.includes(text(owner).trim().toLowerCase());
}

export async function quotaProgress({ store, loadConfig, now }: App): Promise<Quota | undefined> {
  const config = loadConfig();
  if (!Number(config.quotaAmount)) return undefined;
  const today = new Date(now());
  const own = [ownName(config), config.userEmail ?? ''].flatMap((name) => name.toLowerCase() || []);
  const wonByMonth = Array.from({ length: 12 }, () => 0);
  await eachInSteps(await lightDeals(store), (deal) => {
    if (!isWon({ stage: deal.stage ?? '' }) || !isOwn(deal, own)) return;
    const [year, month = 0] = _closedDayOf(deal).split('-').map(Number);
    if (year === today.getFullYear()) wonByMonth[month - 1]! += amountOf(deal);
  });
  return quotaOf(config, wonByMonth, today);
}
