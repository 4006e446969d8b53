import { Refusal } from '#core/server/reply.ts';
import type { Incoming } from '#core/server/store.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { spelledBusinessType } from '../shared/business-type.ts';
import { clean } from '../shared/close-reason.ts';
import type { Opportunity } from '../shared/opportunity.ts';
import { historyOf, isClosing, isWon, spelledStage, staysClosed } from '../shared/stages.ts';

/** A closed deal keeps its stage, by whatever route it is written. The same stage sent again is no change. */
function keepClosed(deal: Opportunity, before: Opportunity): void {
  if (!isClosing(before.stage) || deal.stage === before.stage) return;
  const [was, sent] = [before, deal].map(({ stage }) => comparable(stage).replaceAll(' ', ''));
  if (was === sent) return void Object.assign(deal, { stage: before.stage });
  throw new Refusal(staysClosed(before), { locked: true });
}

/** Whoever moves a deal, by whatever way: when its stage began and how it came there are noted, unless the writer did that. */
function noteStage(deal: Opportunity, before: Opportunity, at: string, by: string): void {
  if (!deal.stage || deal.stage === before.stage) return;
  // The system that holds a deal may have reopened it: this day is that of its earlier closing.
  if (deal.closedDay === before.closedDay) delete deal.closedDay;
  if (deal.stageEnteredAt !== before.stageEnteredAt) return;
  deal.stageEnteredAt = at;
  if (isClosing(deal.stage)) deal.closedDay = localDay(new Date(at));
  deal.stageHistory = [...historyOf(before), { stage: deal.stage, at, ...(before.stage && { from: before.stage }), by }];
}

/** Products that were typed anew are found by their names: the ids belong to those that stood there before. */
function dropOldProducts(deal: Opportunity, before: Opportunity): void {
  const isTyped = deal.product !== before.product && String(deal.productIds) === String(before.productIds);
  if (isTyped && before.product) delete deal.productIds;
}

/** A reason picked from the list, without a word of the seller's own, stands as the words too: where one is changed, the other follows. */
function followReason(deal: Opportunity, before: Opportunity, at: string): void {
  const words = isWon(deal) ? 'wonReason' : 'lostReason';
  const [was, now, named] = [before[words] ?? '', deal[words] ?? '', clean(deal[words])];
  if (was !== (before.closeReason ?? '')) return;
  if (deal.closeReason !== before.closeReason) {
    if (was && now === was) deal[words] = deal.closeReason ?? '';
  } else if (now !== was && (named || !now)) Object.assign(deal, { closeReason: named, closeReasonAt: named && at });
}

/** One that is put on file as won or lost was closed then, unless somebody says when: else it counts for no quarter. */
function noteClosed(deal: Opportunity, at: string): void {
  if (!isClosing(deal.stage)) return;
  if (!deal.closeDate && !deal.stageEnteredAt) deal.stageEnteredAt = deal.createdAt || at;
  const day = _cfDayOf(String(deal.stageEnteredAt ?? ''));
  if (day) deal.closedDay ??= day;
}

/** Brings what hangs on a deal's fields in step with a change to them. */
export function keepInStep({ table, record, previous, actor }: Incoming, now: number): void {
  if (table !== 'opportunity') return;
  // A deal that another system or install holds is what it is there.
  const [isOwn, at] = [actor !== 'sync' && actor !== 'import', new Date(now).toISOString()];
  if (isOwn && record.businessType && record.businessType !== previous?.businessType)
    record.businessType = spelledBusinessType(record.businessType);
  if (isOwn && record.stage !== previous?.stage) record.stage = spelledStage(record.stage);
  if (!previous) return void (isOwn && noteClosed(record, at));
  if (isOwn) keepClosed(record, previous);
  if (isOwn) followReason(record, previous, at);
  noteStage(record, previous, at, actor);
  if (actor !== 'system') dropOldProducts(record, previous);
}
