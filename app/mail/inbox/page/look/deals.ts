/** The open deal of an account, for the account's tiles and for the strip. */
import { ask } from '#core/page/ask.ts';
import { tableName } from '#core/shared/records.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';

/** The largest of an account's open deals. */
export interface OpenDeal {
  id: string;
  amount: string;
  /** Its stage, its closing day and how many more there are. */
  line: string;
}
export type DealState = OpenDeal | 'loading' | 'none' | 'failed';

const known = new Map<string, DealState>();

export const dealOf = (companyId: string): DealState => known.get(companyId) ?? 'loading';

/** The last question for the deals of each account, since any of them changed. */
const asked = new Map<string, object>();

/** Has the deals asked for again; until the answer is there, what was known stands. */
export const readDealsAgain = (): void => asked.clear();

/** Asks for an account's deals unless that was done; `landed` runs once they are there. */
export async function loadDeal(companyId: string, landed: () => unknown): Promise<void> {
  if (asked.has(companyId)) return;
  const own = {};
  asked.set(companyId, own);
  if (dealOf(companyId) === 'failed') known.delete(companyId);
  const answer = await ask(recordDeals, { id: companyId, type: tableName('company') });
  if ((asked.get(companyId) ?? own) !== own) return;
  const open = answer.ok ? answer.links.map(({ record }) => record as Opportunity).filter((deal) => deal.id && isOpen(deal)) : [];
  const [first, ...more] = open.toSorted((a, b) => amountOf(b) - amountOf(a));
  if (!answer.ok) known.set(companyId, 'failed');
  else if (!first) known.set(companyId, 'none');
  else {
    const closes = first.closeDate && `closes ${nearDay(first.closeDate.slice(0, 10))}`;
    known.set(companyId, {
      id: first.id,
      amount: amountOf(first) ? fullMoney(amountOf(first)) : first.name || 'Open',
      line: [first.stage, closes, more.length > 0 && `+${more.length} more`].filter(Boolean).join(' · '),
    });
  }
  landed();
}
