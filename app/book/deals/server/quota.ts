import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { wall } from '#mail/filing/server/door.ts';
import { amountOf } from '../shared/money.ts';
import { type Quota, quotaOf } from '../shared/quota.ts';
import { _closedDayOf, isWon } from '../shared/stages.ts';
import { lightDeals } from './light-deals.ts';
import { ownDeals } from './own-deals.ts';

/** What colleagues win stands in the same book, and pays them. */
export async function quotaProgress(app: App): Promise<Quota | undefined> {
  const { store, now, use } = app;
  const config = app.loadConfig();
  if (!Number(config.quotaAmount)) return undefined;
  const today = new Date(now());
  const isOwn = await ownDeals(app);
  const wonByMonth = Array.from({ length: 12 }, () => 0);
  await eachInSteps(await use(wall)._wallFilter('opportunity', await lightDeals(store)), (deal) => {
    if (!isWon({ stage: deal.stage ?? '' }) || !isOwn(deal)) return;
    const [year, month = 0] = _closedDayOf(deal).split('-').map(Number);
    if (year === today.getFullYear()) wonByMonth[month - 1]! += amountOf(deal);
  });
  return quotaOf(config, wonByMonth, today);
}
