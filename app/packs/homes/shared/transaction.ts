import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { dayWithin } from '#book/records/shared/read-day.ts';

/** What happens between the signing of a contract and the keys. Each day stands in a field of its own. */
const steps = [
  { key: 'acceptance', label: 'Offer accepted', field: 'acceptedDate', anchor: true },
  { key: 'earnestMoney', label: 'Earnest money', field: 'earnestMoneyDue' },
  { key: 'inspection', label: 'Inspection', field: 'inspectionDeadline', contingency: true },
  { key: 'title', label: 'Title review', field: 'titleDeadline', contingency: true },
  { key: 'appraisal', label: 'Appraisal', field: 'appraisalDeadline', contingency: true },
  { key: 'financing', label: 'Financing', field: 'financingDeadline', contingency: true },
  { key: 'walkthrough', label: 'Final walkthrough', field: 'walkthroughDate' },
  { key: 'closing', label: 'Closing', field: 'closingDate', anchor: true },
] as const;
export type MilestoneKey = (typeof steps)[number]['key'];
export type MilestoneField = (typeof steps)[number]['field'];
/** Empty while it is open. */
export const milestoneStates = ['', 'done', 'cleared', 'waived'] as const;
export type MilestoneStatus = (typeof milestoneStates)[number];

/** Changes the day of a milestone, or how it stands. */
export const changeMilestone: Route<{ id: string; key: string; date?: string; status?: MilestoneStatus }, { ok: true }> = route(
  'POST',
  '/api/transaction/milestone',
);

/** Writes the contract that an accepted offer becomes; gives the one that stands on its listing already. */
export const startContract: Route<{ offerId: string }, { ok: true; id: string }> = route('POST', '/api/transaction/from-offer');

/** A home under contract. */
export interface Transaction
  extends
    BaseRecord,
    Partial<
      Record<
        | MilestoneField
        | 'name'
        | 'listing'
        | 'listingRef'
        | 'property'
        | 'propertyRef'
        | 'buyer'
        | 'buyerRef'
        | 'seller'
        | 'sellerRef'
        | 'coAgent'
        | 'coAgentRef'
        | 'side'
        | 'transactionStatus'
        | 'status',
        string
      >
    >,
    Partial<Record<'salePrice' | 'amount' | 'price' | 'commission', number | string>> {
  milestoneStatus?: { [Key in MilestoneKey]?: MilestoneStatus };
}

export interface Milestone {
  key: MilestoneKey;
  label: string;
  /** The field of the transaction that holds its day. */
  field: MilestoneField;
  /** `YYYY-MM-DD`; empty when it isn't set. */
  date: string;
  /** Whole days until then, negative once past; 0 without a day. */
  days: number;
  status: MilestoneStatus;
  /** Open, and its day has passed. */
  overdue: boolean;
  /** The buyer may still step back over it. */
  contingency: boolean;
  /** The dates between which the others lie. */
  anchor: boolean;
}

const dayMs = 86_400_000;

const statusOf = (transaction: object): string => firstText(transaction, 'transactionStatus', 'status');
const HV_CLOSED = /\b(?:closed|close out|sold|settled|funded|recorded|completed?)\b/i;

/** Whether the home has changed hands; a transaction that is neither open nor closed fell through. */
export const isClosed = (transaction: object): boolean => HV_CLOSED.test(statusOf(transaction));

/** Whether a transaction is still under way. */
export const isOpen = (transaction: object): boolean =>
  !isClosed(transaction) && !/cancel|terminat|withdrawn|fell through|fallen through|dead|lost/i.test(statusOf(transaction));

/** Whether the milestone whose day stands in that field was ticked off, or waived. */
export function isTickedOff({ milestoneStatus }: Pick<Transaction, 'milestoneStatus'>, field: string): boolean {
  const step = steps.find((one) => one.field === field);
  return Boolean(step && milestoneStatus?.[step.key]);
}

/** The steps of a transaction in their order, as they stand on that day. */
export function milestonesOf(transaction: Partial<Transaction>, today: string = _zvTodayLocal()): Milestone[] {
  const [isUnderWay, isOver] = [isOpen(transaction), isClosed(transaction)];
  return steps.map(({ key, label, field, ...rest }) => {
    const said = firstText(transaction, field);
    const date = dayWithin(said);
    const days = date ? Math.round((Date.parse(date) - Date.parse(today)) / dayMs) : 0;
    // An offer was accepted on its day, and a sale that has closed went all its way; nobody has to say so.
    const isDone = date !== '' && (isOver || (key === 'acceptance' && days <= 0));
    const status = transaction.milestoneStatus?.[key] || (isDone ? 'done' : '');
    return {
      key,
      label,
      field,
      date,
      days,
      status,
      overdue: isUnderWay && !status && days < 0,
      contingency: 'contingency' in rest,
      anchor: 'anchor' in rest,
    };
  });
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    transaction: Transaction;
  }
}
