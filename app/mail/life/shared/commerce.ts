import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Order, Tracking } from '#mail/filing/shared/orders.ts';

/** What the orders, bills and receipts that were read in mail have in common. */
export interface FromMail extends BaseRecord {
  /** The newest mail that tells of it, its subject, and the mailbox it came to. */
  emailId: string;
  subject: string;
  accountEmail: string;
  /** The sender's registrable domain. */
  domain: string;
  /** The shop, where another service writes in its name. */
  seller?: string;
  /** The place that it is from; empty while there is none on file. */
  companyId: string;
  /** When the first mail about it came. */
  at: string;
  /** When the newest one did. */
  seenAt: string;
  amount: number | null;
  /** The sum in another currency, as the mail writes it; it is in no total. */
  asked?: string;
}
export interface MailOrder extends FromMail {
  retailer: string;
  orderNo: string;
  tracking: Tracking[];
  /** One that was cancelled or sent back is on its way no more. */
  status: Order['status'] | 'cancelled' | 'returned';
  /** Dismissed by the user; a scan doesn't bring it back. */
  hidden?: boolean;
}
export interface MailBill extends FromMail {
  payee: string;
  /** `YYYY-MM-DD`; empty when the mail names none. */
  due: string;
  /** Where it can be paid; empty without a link. */
  payUrl: string;
  status: 'open' | 'paid' | 'dismissed';
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    mail_order: MailOrder;
    mail_bill: MailBill;
  }
}

/** A charge that came back over several billing cycles. */
export interface Subscription {
  id: string;
  payee: string;
  companyId: string;
  /** The latest charge. */
  amount: number | null;
  /** The same in another currency, as the mail writes it. */
  asked?: string;
  lastAt: string;
  emailId: string;
  every: 'month' | 'year';
  /** The amount varies with use. */
  usageBilled: boolean;
}

interface Group {
  count: number;
  total: number;
}
export const billGroups = ['overdue', 'thisWeek', 'nextWeek', 'thisMonth', 'later', 'undated'] as const;
export type BillGroup = (typeof billGroups)[number];
export interface SomeElsewhere {
  /** None came to a mailbox that the mode may see, and some to others. */
  elsewhere?: boolean;
}
export interface BillsBrief extends SomeElsewhere {
  groups: Record<BillGroup, Group & { bills: MailBill[] }>;
  count: number;
  grandTotal: number;
}
export const orderGroups = ['outForDelivery', 'shipped', 'ordered', 'delivered'] as const;
export type OrderGroup = (typeof orderGroups)[number];
export interface OrdersBrief extends SomeElsewhere {
  groups: Record<OrderGroup, Group & { orders: MailOrder[] }>;
}
export interface SubscriptionsBrief extends SomeElsewhere {
  subscriptions: Subscription[];
}

interface InMode {
  mode?: string;
}
export const billsBrief: Route<InMode, { ok: true } & BillsBrief> = route('GET', '/api/bills/brief');
export const ordersBrief: Route<InMode, { ok: true } & OrdersBrief> = route('GET', '/api/orders/brief');
export const subscriptionsBrief: Route<InMode, { ok: true } & SubscriptionsBrief> = route('GET', '/api/subscriptions/brief');
/** The orders of one place, the newest first. */
export const placeOrders: Route<{ companyId: string }, { ok: true; orders: MailOrder[] }> = route('GET', '/api/orders');

/** Its bills that are still to be paid, the next one first. */
export const placeBills: Route<{ companyId: string }, { ok: true; bills: MailBill[] }> = route('GET', '/api/bills');

export type BillMark = 'paid' | 'dismissed';
export type OrderMark = 'delivered' | 'dismissed';
export const billStates = ['open', 'paid', 'dismissed'] as const;
export const orderStates = ['ordered', 'shipped', 'out for delivery', 'delivered', 'cancelled', 'returned', 'dismissed'] as const;
export type BillState = (typeof billStates)[number];
export type OrderState = (typeof orderStates)[number];
/** Marks a bill or an order. Sending what it `was` takes that back. */
export const markBill: Route<{ id: string; status: BillState }, { ok: true; was: BillState }> = route('POST', '/api/bill/status');
export const markOrder: Route<{ id: string; status: OrderState }, { ok: true; was: OrderState }> = route('POST', '/api/order/status');

export interface ScanProgress {
  orders: number;
  bills: number;
  error: string;
}
/** Reads the orders, bills and receipts out of all mail, in the background. */
export const startScan: Route<object, { ok: true }> = route('POST', '/api/consumer/backfill');
export const scanStatus: Route<object, { ok: true; busy: boolean; progress?: ScanProgress }> = route(
  'GET',
  '/api/consumer/backfill-status',
);

/** Something of the personal side that today or tomorrow brings. */
export interface LifeNotice {
  /** The same while it tells of the same thing. */
  id: string;
  kind: 'package' | 'bill' | 'appointment' | 'return';
  title: string;
  detail: string;
}
export const lifeNotices: Route<object, { ok: true; notices: LifeNotice[] }> = route('GET', '/api/life/notices');
