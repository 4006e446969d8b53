import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { amountOf } from '../shared/money.ts';
import { type Quota, quotaOf } from '../shared/quota.ts';
import { _closedDayOf, isWon } from '../shared/stages.ts';
import { lightDeals } from './light-deals.ts';

export async function quotaProgress({ store, loadConfig, now }: App): Promise<Quota | undefined> {
  const config = loadConfig();
  if (!Number(config.quotaAmount)) return undefined;
  const today = new Date(now());
  const wonByMonth = Array.from({ length: 12 }, () => 0);
  await eachInSteps(await lightDeals(store), (deal) => {
    if (!isWon({ stage: deal.stage ?? '' })) return;
    const [year, month = 0] = _closedDayOf(deal).split('-').map(Number);
    if (year === today.getFullYear()) wonByMonth[month - 1]! += amountOf(deal);
  });
  return quotaOf(config, wonByMonth, today);
}
