import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { ownNames } from '#team/dashboard/server/door.ts';
import { amountOf } from '../shared/money.ts';
import { isOwnDeal } from '../shared/own-deal.ts';
import { type Quota, quotaOf } from '../shared/quota.ts';
import { _closedDayOf, isWon } from '../shared/stages.ts';
import { lightDeals } from './light-deals.ts';

/** What colleagues win stands in the same book, and pays them. */
export async function quotaProgress({ store, loadConfig, now, use }: App): Promise<Quota | undefined> {
  const config = loadConfig();
  if (!Number(config.quotaAmount)) return undefined;
  const today = new Date(now());
  const own = use(ownNames)();
  const wonByMonth = Array.from({ length: 12 }, () => 0);
  await eachInSteps(await lightDeals(store), (deal) => {
    if (!isWon({ stage: deal.stage ?? '' }) || !isOwnDeal(deal, own)) return;
    const [year, month = 0] = _closedDayOf(deal).split('-').map(Number);
    if (year === today.getFullYear()) wonByMonth[month - 1]! += amountOf(deal);
  });
  return quotaOf(config, wonByMonth, today);
}
