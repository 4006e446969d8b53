// The deals as the analyses read them.
import type { App } from '#core/server/app.ts';
import type { Lite } from '#core/server/store.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { historyOf, isLost, isWon } from '#book/deals/shared/stages.ts';
import { wall } from '#mail/filing/server/door.ts';
import { time } from './figures.ts';

export const outcomeOf = (deal: Opportunity): 'won' | 'lost' | 'open' => (isWon(deal) ? 'won' : isLost(deal) ? 'lost' : 'open');

export function paWonAt(deal: Opportunity): number | undefined {
  const won = historyOf(deal).findLast(({ stage, at }) => stage === 'Closed Won' && !Number.isNaN(time(at)));
  return [won?.at, deal.closeDate, deal.updatedAt].map(time).find((at) => !Number.isNaN(at));
}

/** What the analyses look at in a deal. */
const dealFields =
  'name company companyId contactId partnerName stage stageHistory amount source leadSource createdAt startedAt oppCreated updatedAt closeDate closedAt ' +
  'wonAt lostAt stageEnteredAt closedDay dealSummary competitor competition closeReason wonReason lostReason';
export async function dealsOf({ store, use }: App): Promise<readonly Opportunity[]> {
  const all = await store.findLiteSoon('opportunity', [...dealFields.split(' '), '_pendingConfirm']);
  const rows = await use(wall)._wallFilter('opportunity', all);
  return rows.filter(({ _pendingConfirm }) => !_pendingConfirm) as readonly Readonly<Lite>[] as readonly Opportunity[];
}
