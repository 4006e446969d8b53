import type { Incoming } from '#core/server/store.ts';
import type { Opportunity, StageChange } from '../shared/opportunity.ts';

function historyOf({ stageHistory }: Opportunity): StageChange[] {
  if (typeof stageHistory !== 'string') return stageHistory ?? [];
  try {
    return [JSON.parse(stageHistory)].flat() as StageChange[];
  } catch {
    return [];
  }
}

/** Whoever moves a deal, by whatever way: when its stage began and how it came there are noted, unless the writer did that. */
function noteStage(deal: Opportunity, before: Opportunity, at: string): void {
  if (!deal.stage || deal.stage === before.stage || deal.stageEnteredAt !== before.stageEnteredAt) return;
  deal.stageEnteredAt = at;
  deal.stageHistory = [...historyOf(before), { stage: deal.stage, at, ...(before.stage && { from: before.stage }) }];
}

/** Products that were typed anew are found by their names: the ids belong to those that stood there before. */
function dropOldProducts(deal: Opportunity, before: Opportunity): void {
  const isTyped = deal.product !== before.product && String(deal.productIds) === String(before.productIds);
  if (isTyped && before.product) delete deal.productIds;
}

/** Brings what hangs on a deal's fields in step with a change to them. */
export function keepInStep({ table, record, previous }: Incoming, now: number): void {
  if (table !== 'opportunity' || !previous) return;
  noteStage(record, previous, new Date(now).toISOString());
  dropOldProducts(record, previous);
}
