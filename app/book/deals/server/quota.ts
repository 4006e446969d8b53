import type { App } from '#core/server/app.ts';
import { filterInSteps } from '#core/server/pause.ts';
import { wall } from '#mail/filing/server/door.ts';
import { amountOf } from '../shared/money.ts';
import { type Quota, quotaOf } from '../shared/quota.ts';
import { _closedDayOf, isWon } from '../shared/stages.ts';
import { lightDeals, type LightDeal } from './light-deals.ts';
import { ownDeals } from './own-deals.ts';

/** What colleagues win stands in the same book, and pays them. */
export async function quotaProgress(app: App): Promise<Quota | undefined> {
  const { store, now, use } = app;
  const config = app.loadConfig();
  if (!Number(config.quotaAmount)) return undefined;
  const today = new Date(now());
  const isOwn = await ownDeals(app);
  const thisYear = `${today.getFullYear()}-`;
  const isCounted = (deal: LightDeal): boolean =>
    isWon({ stage: deal.stage ?? '' }) && isOwn(deal) && _closedDayOf(deal).startsWith(thisYear);
  const won = await use(wall)._wallFilter('opportunity', await filterInSteps(await lightDeals(store), isCounted));
  const wonByMonth = Array.from({ length: 12 }, () => 0);
  for (const deal of won) wonByMonth[Number(_closedDayOf(deal).slice(5, 7)) - 1]! += amountOf(deal);
  return quotaOf(config, wonByMonth, today);
}
