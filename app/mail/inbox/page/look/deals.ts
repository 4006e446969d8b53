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

/** A deal that was won meanwhile is not open any more, and what could not be read is asked for again. */
export const forgetDeals = (): void => known.clear();

/** Asks for an account's deals unless that was done; `landed` runs once they are there. */
export async function loadDeal(companyId: string, landed: () => unknown): Promise<void> {
  if (known.has(companyId)) return;
  known.set(companyId, 'loading');
  const answer = await ask(recordDeals, { id: companyId, type: tableName('company') });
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
