import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { amountOf } from '../shared/money.ts';
import type { ClosingDeal } from '../shared/closing.ts';
import { isClosed } from '../shared/stages.ts';
import { lightDeals } from './light-deals.ts';

const mostDays = 7;
const mostDeals = 12;
const noon = (day: string): number => Date.parse(`${day}T12:00`);

/** The open deals that close within a week or should have closed, the most overdue first; none when they can't be read. */
export async function _closingSoonDeals({ store, now, log }: App): Promise<ClosingDeal[]> {
  const today = noon(localDay(new Date(now())));
  const soon: ClosingDeal[] = [];
  try {
    await eachInSteps(await lightDeals(store), (deal) => {
      if (isClosed(deal)) return;
      const { id, name, company = '', companyId = '', stage = '' } = deal;
      const closeDate = _cfDayOf(String(deal.closeDate ?? '')) || String(deal.closeDate ?? '').slice(0, 10);
      const days = Math.round((noon(closeDate) - today) / 86_400_000);
      if (Number.isNaN(days) || days > mostDays) return;
      soon.push({ id, name: name || '(unnamed deal)', company, companyId, amount: amountOf(deal), stage, closeDate, days });
    });
  } catch (error) {
    log(`[deals] those closing soon could not be read: ${(error as Error).message}`);
    return [];
  }
  return soon.toSorted((a, b) => a.days - b.days).slice(0, mostDeals);
}
