import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { daysUntil } from '#day/calendar/shared/due.ts';

/** An order as it was read from its mail. */
export interface ReturnableOrder {
  id: string;
  /** When it was placed. */
  at?: string;
  status?: string;
  hidden?: boolean;
  retailer?: string;
  /** The shop's domain. */
  domain?: string;
  subject?: string;
  amount?: number | string | null;
  emailId?: string;
  companyId?: string;
}
/** A day ahead that the user may want to know of. */
export interface ReturnWindow {
  kind: 'return';
  id: string;
  title: string;
  detail: string;
  who: string;
  /** The last day to send it back. */
  when: string;
  daysOut: number;
  amount: number | null;
  url: '';
  emailId: string;
  companyId: string;
  overdue: false;
  /** Worked out, and not read in the mail. */
  estimated: true;
}

const usualDays = 30;
const daysByShop: ReadonlyMap<string, number> = new Map([
  ['bestbuy.com', 15],
  ['apple.com', 14],
  ['target.com', 90],
  ['walmart.com', 90],
  ['costco.com', 90],
  ['ikea.com', 365],
]);

/** How long an order can still go back; nothing for one that can't, or whose last day lies after `until`. */
export function returnWindow(order: ReturnableOrder, until: string, now: Date = new Date()): ReturnWindow | undefined {
  const { id, at = '', status = '', hidden, retailer = '', domain = '', subject = '', amount, emailId = '', companyId = '' } = order;
  if (!at || hidden || /cancel|return/i.test(status)) return undefined;
  const last = new Date(`${_cfDayOf(at)}T00:00`);
  last.setDate(last.getDate() + (daysByShop.get(domain.toLowerCase()) ?? usualDays));
  const when = localDay(last);
  const daysOut = daysUntil(when, now);
  if (!(daysOut >= 0) || when > until) return undefined;
  const about = { title: `Return window — ${retailer || 'order'}`, detail: subject, who: retailer, emailId, companyId };
  return { kind: 'return', id, ...about, when, daysOut, amount: Number(amount) || null, url: '', overdue: false, estimated: true };
}
