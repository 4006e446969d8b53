import type { AnyRecord } from '#core/shared/records.ts';
import { daysBetween } from '#ai/agents/shared/days.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isDelivered, isPaidUp, saysPaid, type BrandDeal } from './creator.ts';

export interface Deadline {
  kind: 'deliverable' | 'invoice' | 'unpublished';
  /** The field that holds the date. */
  key: string;
  label: string;
  /** A brand deal, or for what is unpublished a content piece. */
  rec: AnyRecord;
  date: string;
  /** From today; negative when it has passed. */
  days: number;
}

const deliverables = { draftDue: 'Draft to brand', publishBy: 'Publish by', deliverableDue: 'Deliverables due' };

export function isOpenDeal(deal: AnyRecord): boolean {
  const status = firstText(deal, 'status');
  return !saysPaid(status) && !/lost|declined|cancel/i.test(status);
}

/** What a creator owes within some days or is owed, the most overdue first. */
export function due(deals: readonly AnyRecord[], pieces: readonly AnyRecord[], today: string, within = 3): Deadline[] {
  function dated(kind: Deadline['kind'], rec: AnyRecord, key: string, label: string): Deadline[] {
    const date = _cfDayOf(firstText(rec, key));
    const days = daysBetween(today, date);
    return days <= (kind === 'deliverable' ? within : -1) ? [{ kind, key, label, rec, date, days }] : [];
  }
  const ofDeals = deals.filter(isOpenDeal).flatMap((deal) => {
    const [status, number] = [firstText(deal, 'status'), firstText(deal, 'invoiceNumber')];
    const owed =
      /delivered|invoiced/i.test(status) || isDelivered(deal as BrandDeal)
        ? []
        : Object.entries(deliverables).flatMap(([key, label]) => dated('deliverable', deal, key, label));
    const isInvoiced = /invoiced/i.test(status) || number !== '';
    // A brand that has paid hears no more of it, also where nobody moved the deal on.
    return isInvoiced && !isPaidUp(deal as BrandDeal)
      ? [...owed, ...dated('invoice', deal, 'paymentDue', `Invoice ${number && `${number} `}past due`)]
      : owed;
  });
  const scheduled = pieces.filter((piece) => /\bscheduled/i.test(firstText(piece, 'status')));
  const ofPieces = scheduled.flatMap((piece) => dated('unpublished', piece, 'publishDate', 'Scheduled but not published'));
  return [...ofDeals, ...ofPieces].toSorted((a, b) => a.days - b.days);
}
