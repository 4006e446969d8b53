import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import type { Opportunity } from './opportunity.ts';
import { _closedDayOf, historyOf, isClosing } from './stages.ts';

type Dated = Partial<
  Pick<Opportunity, 'stage' | 'stageHistory' | 'closeDate' | 'closedAt' | 'wonAt' | 'lostAt' | 'stageEnteredAt' | 'closedDay' | 'updatedAt'>
>;

/** When the deal entered the stage that it is in. */
export function enteredAt(deal: Dated): string {
  const moved = historyOf(deal).findLast((change) => change?.stage === deal.stage && change?.at)?.at;
  const times = [moved, deal.closedAt, deal.wonAt, deal.lostAt, deal.stageEnteredAt, deal.updatedAt];
  return (
    times
      .map((time) => String(time ?? '').trim())
      .find(Boolean)
      ?.slice(0, 30) ?? ''
  );
}

/**
 * The day or the moment at which a closed deal closed, for whatever counts its quarter. One that is closed in the app may still
 * bear the day it was forecast for; one that is recorded afterwards keeps its own close date.
 */
export function closedAt(deal: Dated | null | undefined): string {
  if (!deal) return '';
  const entered = enteredAt(deal);
  const day = String(deal.closeDate ?? '')
    .trim()
    .slice(0, 10);
  if (!/^\d{4}-\d{2}-\d{2}$/.test(day)) return deal.closedDay || entered;
  const since = Date.parse(entered);
  return Number.isNaN(since) || Date.parse(`${day}T12:00`) < since ? day : deal.closedDay || entered;
}

/** When a deal began, for its cycle time. The record of one that was entered after it had closed can't tell: then it is empty. */
export function beganAt(deal: Opportunity): string {
  const said = deal.startedAt || deal.oppCreated;
  if (said) return said;
  const closed = isClosing(deal.stage) && _closedDayOf(deal);
  // Whoever closed it here had it on file, whatever day their clock showed.
  const onFile = [_cfDayOf(deal.createdAt ?? ''), deal.closedDay].filter(Boolean).toSorted()[0] ?? '';
  return closed && closed < onFile ? '' : (deal.createdAt ?? '');
}
