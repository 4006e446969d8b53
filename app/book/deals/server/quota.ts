import type { App } from '#core/server/app.ts';
import { filterInSteps } from '#core/server/pause.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _tsFiscalStart } from '#team/dashboard/server/door.ts';
import * as fiscal from '../shared/fiscal-quarters.ts';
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
  const year = use(_tsFiscalStart)();
  const firstDays = fiscal.months(today, year).map(localDay);
  const monthOf = (deal: LightDeal): number => firstDays.findLastIndex((first) => first <= _closedDayOf(deal));
  const isThisYear = (day: string): boolean => day >= firstDays[0]! && day < firstDays[12]!;
  const isCounted = (deal: LightDeal): boolean => isWon({ stage: deal.stage ?? '' }) && isOwn(deal) && isThisYear(_closedDayOf(deal));
  const won = await use(wall)._wallFilter('opportunity', await filterInSteps(await lightDeals(store), isCounted));
  const wonByMonth = Array.from({ length: 12 }, () => 0);
  for (const deal of won) wonByMonth[monthOf(deal)]! += amountOf(deal);
  return quotaOf(config, wonByMonth, today, year);
}
