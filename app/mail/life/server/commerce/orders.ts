/** Orders: several mails tell of one, from the shop and from who carries it. */
import type { App } from '#core/server/app.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { newId } from '#core/shared/records.ts';
import { _cmAmountNear, _cmPlainText } from '#mail/filing/shared/money-in-mail.ts';
import type { Order } from '#mail/filing/shared/orders.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import type { MailOrder } from '../../shared/commerce.ts';
import { bySystem, joined, type Source } from './source.ts';

const steps: readonly MailOrder['status'][] = ['ordered', 'shipped', 'out for delivery', 'delivered', 'cancelled', 'returned'];
const further = (one: MailOrder['status'], other: MailOrder['status']): MailOrder['status'] =>
  steps.indexOf(one) > steps.indexOf(other) ? one : other;

const cancelled = /\bcancell?(?:ed|ation)\b|\bstorniert|\bgeannuleerd|\bannul(?:ée?|leret)/i;
const returned = new RegExp(
  rawLines`
    \breturned\b|\brefund(?:ed)?\b|\breturn\b.*\b(?:received|complete|processed)\b|\b(?:received|processed) (?:your|the) return\b|
    \berstattet|\bterugbetaald|\bremboursée?|\brefunderet|\b(?:rücksendung|retour).*\b(?:erhalten|eingegangen|ontvangen|reçu)
  `,
  'i',
);
/** Whether a mail says that the whole order ended before its time; of a single item, or a part of the money, the rest still comes. */
function endIn(subject: string): MailOrder['status'] | undefined {
  if (/\bitems?\b|\bpartial(?:ly)?\b|\b(?:can|could)(?: ?not|n['’]t)? be\b|\bfree\b/i.test(subject)) return undefined;
  if (cancelled.test(subject)) return 'cancelled';
  return returned.test(subject) ? 'returned' : undefined;
}

/** The same, unless the mail tells of a refund of less than half of the money: that is what a part of the order cost. */
function endOf(mail: Email, former: MailOrder | undefined): MailOrder['status'] | undefined {
  const end = endIn(mail.subject ?? '');
  const refunded = end === 'returned' && former?.amount ? _cmAmountNear(_cmPlainText(mail), [/refund\w*/]) : null;
  return refunded && refunded < former!.amount! / 2 ? undefined : end;
}

/** The orders that a mail speaks of, by its number or one of its parcels, the shop's own first: carriers write of the same parcels. */
function knownOrders(store: App['store'], { emailId, domain }: Source, { orderNo, tracking }: Order): MailOrder[] {
  const rows = store.findLite('mail_order', ['domain', 'orderNo', 'tracking', 'emailId']);
  const holds = (row: { tracking?: unknown }): boolean => tracking.some(({ number }) => String(row.tracking ?? '').includes(`"${number}"`));
  const ofParcel = rows
    .filter((row) => (!orderNo || !row.orderNo) && holds(row))
    .toSorted((a, b) => Number(!a.orderNo) - Number(!b.orderNo) || Number(a.domain !== domain) - Number(b.domain !== domain));
  const numbered = orderNo && rows.find((row) => row.domain === domain && row.orderNo === orderNo);
  const found = numbered ? [numbered, ...ofParcel] : ofParcel;
  if (!found.length && !orderNo) found.push(...rows.filter((row) => row.domain === domain && row.emailId === emailId));
  // Of two orders in one parcel each stays its own.
  return found.flatMap(({ id, orderNo: no }, at) => (at === 0 || !no ? (store.get('mail_order', id) ?? []) : []));
}

/** Whoever names the order's number sold it; the other carries it. */
function soldBy(former: MailOrder | undefined, source: Source, order: Order): Partial<MailOrder> {
  const isCarriers = former && former.domain !== source.domain && !former.orderNo && order.orderNo !== '';
  if (!former || isCarriers) return { retailer: order.retailer };
  const retailer = former.retailer || order.retailer;
  return former.domain === source.domain ? { retailer } : { retailer, domain: former.domain, companyId: former.companyId };
}

/** From reading what is known of an order to its writing nothing is awaited, so two mails can't make two of it. */
export async function writeOrder({ store }: App, source: Source, order: Order, mail: Email): Promise<void> {
  const known = knownOrders(store, source, order);
  const [former, ...copies] = known;
  const parcels = new Map([...known.flatMap(({ tracking }) => tracking), ...order.tracking].map((one) => [one.number, one]));
  const record = {
    ...former,
    ...joined(former, source),
    id: former?.id ?? newId('Order-'),
    retailer: order.retailer,
    ...soldBy(former, source, order),
    orderNo: former?.orderNo || order.orderNo,
    tracking: [...parcels.values()],
    status: known.map(({ status }) => status).reduce(further, endOf(mail, former) ?? order.status),
    amount: former?.amount ?? (former?.asked ? null : order.amount),
    asked: former?.asked || order.asked || '',
  };
  const written = store.put('mail_order', record, bySystem);
  const merged = copies.map(({ id }) => store.remove('mail_order', id, { actor: 'system' }));
  await Promise.all([written, ...merged]);
}
