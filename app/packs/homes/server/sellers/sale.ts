// Where a sale stands, as its seller reads it.
import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { BN_NUM } from '../../shared/criteria.ts';
import { idOf, propertyIdOf } from '../../shared/listing.ts';
import type { SaleStep } from '../../shared/seller-content.ts';
import { isOpen, milestonesOf, type Milestone, type MilestoneKey } from '../../shared/transaction.ts';

export interface SaleTimeline {
  transactionId: string;
  /** 0 when it isn't known. */
  salePrice: number;
  closingDate: string;
  milestones: Milestone[];
}

/** The open transaction on a home, the one that changed last. */
export async function _szTimelineFor(
  { store, now }: App,
  listing: object,
  property: { id: string } | null,
): Promise<SaleTimeline | undefined> {
  try {
    const listingId = firstText(listing, 'id');
    const propertyId = property?.id || propertyIdOf(listing) || idOf(firstText(listing, 'property'));
    const names = (one: object, id: string, ...fields: string[]): boolean =>
      id !== '' && fields.some((field) => idOf(firstText(one, field)) === id);
    const changed = (one: object): string => firstText(one, 'updatedAt', 'createdAt');
    const fields = ['listingRef', 'listing', 'propertyRef', 'property', 'transactionStatus', 'status', 'updatedAt', 'createdAt'];
    const [latest] = (await store.findLiteSoon('transaction', fields))
      .filter((one) => isOpen(one) && (names(one, listingId, 'listingRef', 'listing') || names(one, propertyId, 'propertyRef', 'property')))
      .toSorted((a, b) => changed(b).localeCompare(changed(a)));
    const sale = latest && store.get('transaction', latest.id);
    if (!sale) return undefined;
    return {
      transactionId: sale.id,
      salePrice: BN_NUM(sale.salePrice),
      closingDate: firstText(sale, 'closingDate').slice(0, 10),
      milestones: milestonesOf(sale, localDay(new Date(now()))),
    };
  } catch {
    return undefined;
  }
}

const steps: readonly [key: MilestoneKey, label: string, what: string, contingency?: true][] = [
  ['acceptance', 'Offer accepted', 'You and the buyer have signed. The dates below count from here.'],
  ['earnestMoney', 'Earnest money', 'The buyer pays a deposit, which is held until closing.'],
  ['inspection', 'Inspection', 'The buyer has the home looked at, and may ask for repairs.', true],
  ['title', 'Title review', 'It is checked that the home can pass to the buyer free of claims.', true],
  ['appraisal', 'Appraisal', 'The buyer’s lender has the home valued.', true],
  ['financing', 'Financing', 'The lender confirms the buyer’s loan.', true],
  ['walkthrough', 'Final walkthrough', 'The buyer sees the home once more, just before closing.'],
  ['closing', 'Closing', 'The papers are signed, you are paid, and the keys change hands.'],
];

/** How soon an open step is due. */
function dueWords({ date, days, overdue }: Milestone, agent: string): string {
  if (!date) return '';
  if (overdue) return `past its date — ${agent.trim().split(/\s+/)[0] || 'your agent'} is on it`;
  if (days === 0) return 'today';
  return days > 0 ? `in ${days} day${days === 1 ? '' : 's'}` : '';
}

/** The steps in their order; the first that is open is under way once the home is under contract. */
export function saleSteps(milestones: readonly Milestone[], isUnderContract: boolean, agent: string, isSold = false): SaleStep[] {
  let hasNow = false;
  const open = (): SaleStep['state'] => {
    if (!isUnderContract || hasNow) return 'next';
    hasNow = true;
    return 'now';
  };
  function after(key: MilestoneKey, isContingency: boolean): Pick<SaleStep, 'date' | 'state' | 'detail'> {
    const milestone = milestones.find((one) => one.key === key);
    if (!milestone) {
      const state = open();
      return { date: '', state, detail: state === 'now' ? 'date not set yet' : '' };
    }
    const { date, status } = milestone;
    if (status === 'cleared' || status === 'done') return { date, state: 'done', detail: isContingency ? 'cleared' : '' };
    if (status === 'waived') return { date, state: 'waived', detail: 'waived by the buyer' };
    const [state, due] = [open(), dueWords(milestone, agent)];
    return { date, state, detail: isContingency && state === 'next' ? `${phrase('', due, ' · ')}contingency` : due };
  }
  return steps.map(([key, label, what, contingency]) => ({
    key,
    label,
    what,
    ...(isSold ? { date: '', state: 'done' as const, detail: '' } : after(key, contingency === true)),
  }));
}
