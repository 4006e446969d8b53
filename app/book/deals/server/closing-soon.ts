import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { wall } from '#mail/filing/server/door.ts';
import { amountOf } from '../shared/money.ts';
import type { ClosingDeal } from '../shared/closing.ts';
import { accountOf } from '../shared/opportunity.ts';
import { isClosed } from '../shared/stages.ts';
import type { Deals } from './door.ts';
import { lightDeals, type LightDeal } from './light-deals.ts';
import { colleagueWithDeal, dealsOfDay } from './own-deals.ts';

const mostDays = 7;
const mostDeals = 12;
const noon = (day: string): number => Date.parse(`${day}T12:00`);

type Found = ClosingDeal & Pick<LightDeal, 'owner' | 'syncedFromInstall'>;

async function findClosing({ store, use }: App, day: string): Promise<Found[]> {
  const today = noon(day);
  const soon: Found[] = [];
  await eachInSteps(await use(wall)._wallFilter('opportunity', await lightDeals(store)), (deal) => {
    if (isClosed(deal)) return;
    const { id, name, company, partnerName, stage = '', owner, syncedFromInstall } = deal;
    const closeDate = _cfDayOf(String(deal.closeDate ?? '')) || String(deal.closeDate ?? '').slice(0, 10);
    const days = Math.round((noon(closeDate) - today) / 86_400_000);
    if (Number.isNaN(days) || days > mostDays) return;
    soon.push({
      id,
      name: name || '(unnamed deal)',
      company: company || partnerName || '',
      companyId: accountOf(deal),
      amount: amountOf(deal),
      stage,
      closeDate,
      days,
      owner,
      syncedFromInstall,
    });
  });
  return soon.toSorted((a, b) => a.days - b.days);
}

/** The user's open deals that close within a week or should have closed, the most overdue first; none when they can't be read. */
export function makeClosingSoon(app: App): Deals['_closingSoonDeals'] {
  const { store, use, now, log } = app;
  const today = (): string => localDay(new Date(now()));
  const version = (): string => `${today()} ${store.tableVersion('opportunity')} ${use(wall).version()}`;
  const closing = keptBy(app, 'deals closing soon', version, () => findClosing(app, today()));
  return async () => {
    try {
      const [all, isOfDay, colleague] = await Promise.all([closing(), dealsOfDay(app), colleagueWithDeal(app)]);
      return all
        .filter(isOfDay)
        .slice(0, mostDeals)
        .map(({ syncedFromInstall, ...deal }) => ({ ...deal, owner: colleague({ ...deal, syncedFromInstall }) }));
    } catch (error) {
      log(`[deals] those closing soon could not be read: ${reasonOf(error)}`);
      return [];
    }
  };
}
