/** The rows of bills, orders and subscriptions, and what can be done with one. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, iconButton, logoTile, onPressBeside, openDialog, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { address } from '#core/shared/addresses.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { readMessage } from '#mail/inbox/shared/routes.ts';
import {
  markBill,
  markOrder,
  startScan,
  type BillMark,
  type BillState,
  type MailBill,
  type MailOrder,
  type OrderMark,
  type OrderState,
  type Subscription,
} from '../../shared/commerce.ts';
import { dollars } from '../../shared/money.ts';

const trackingPages: readonly [carrier: string, page: string][] = [
  ['ups', `${address({}, 'upsUrl')}/track?tracknum=`],
  ['usps', `${address({}, 'uspsUrl')}/go/TrackConfirmAction?tLabels=`],
  ['fedex', `${address({}, 'fedexUrl')}/fedextrack/?trknbr=`],
  ['dhl', 'https://www.dhl.com/us-en/home/tracking.html?tracking-id='],
  ['ontrac', 'https://www.ontrac.com/tracking/?number='],
];

/** The carrier's page for a parcel; empty where none is known. */
export function _trkUrl(carrier: string, number: string): string {
  const named = carrier.toLowerCase();
  const page = number && trackingPages.find(([name]) => named.includes(name))?.[1];
  return page ? page + encodeURIComponent(number) : '';
}

const orderPages: readonly [retailer: string, page: string][] = [
  ['amazon', 'https://www.amazon.com/gp/your-account/order-details?orderID='],
  ['ebay', 'https://www.ebay.com/mye/myebay/purchase'],
  ['walmart', 'https://www.walmart.com/orders'],
  ['target', 'https://www.target.com/orders'],
  ['best buy', 'https://www.bestbuy.com/profile/ss/orderlookup'],
  ['bestbuy', 'https://www.bestbuy.com/profile/ss/orderlookup'],
  ['etsy', 'https://www.etsy.com/your/purchases'],
  ['costco', 'https://www.costco.com/OrderStatusCmd'],
];

/** The shop's own page for an order; empty for a shop without one. */
export function _orderUrl(retailer: string, orderNo: string): string {
  const named = retailer.toLowerCase();
  const page = (orderNo && orderPages.find(([name]) => named.includes(name))?.[1]) || '';
  return page.endsWith('=') ? page + encodeURIComponent(orderNo) : page;
}

/** A link out of the app; what is no web address shows as words. */
function outLink(label: string, url: string, title = ''): Html {
  if (!/^https?:\/\//i.test(url)) return html`<span>${label}</span>`;
  return html`<a${attributes({ href: url, target: '_blank', rel: 'noopener noreferrer', title })}>${label}</a>`;
}

const tileOf = (name: string): Html => logoTile({ name: name || '?' });
const joined = (parts: readonly (Html | string | false | undefined)[]): Html =>
  html`<span class="cut">${parts.filter(Boolean).map((part, at) => html`${at > 0 && ' · '}${part}`)}</span>`;

export function _cmBillRow({ id, payee, subject, due, amount, asked, payUrl, emailId, companyId }: MailBill, full: boolean): Html {
  const host = payUrl && URL.canParse(payUrl) ? new URL(payUrl).host : '';
  const actions = html`<span class="life-acts">
    ${host && outLink('Pay', payUrl, `Opens ${host}`)}
    ${emailId && button({ label: 'Email', small: true, kind: 'quiet', press: call('_billViewEmail', emailId, payUrl) })}
    ${button({ label: 'Paid', small: true, kind: 'quiet', press: call('_cmBillStatus', id, 'paid', element) })}
    ${iconButton({ label: 'Dismiss', icon: 'close', small: true, press: call('_cmBillStatus', id, 'dismissed', element) })}
  </span>`;
  return row({
    title: payee,
    detail: full ? subject : '',
    mark: tileOf(payee),
    figure: dollars(amount) || asked,
    detailFigure: due && `due ${nearDay(due)}`,
    actions,
    ...(companyId && { press: call('_openEntityPage', 'company', companyId) }),
    more: { 'data-life': id },
  });
}

export function _cmOrderRow(
  { id, retailer, orderNo, tracking, status, subject, amount, asked, emailId, at }: MailOrder,
  full: boolean,
): Html {
  const parcels = tracking.map(({ carrier, number, url }) =>
    outLink(`${carrier} ${number.slice(-6)}`, url || _trkUrl(carrier, number), `${carrier} ${number}`),
  );
  const detail = joined([orderNo && outLink(`#${orderNo}`, _orderUrl(retailer, orderNo)), status, ...parcels, full && subject]);
  const actions = html`<span class="life-acts">
    ${emailId && button({ label: 'Email', small: true, kind: 'quiet', press: call('_inboxShowMessage', emailId) })}
    ${!/delivered|cancelled|returned/.test(status) && button({ label: 'Delivered', small: true, kind: 'quiet', press: call('_cmOrderStatus', id, 'delivered', element) })}
    ${iconButton({ label: 'Dismiss', icon: 'close', small: true, press: call('_cmOrderStatus', id, 'dismissed', element) })}
  </span>`;
  const figures = { figure: dollars(amount) || asked, detailFigure: nearDay(at) };
  return row({ title: retailer || 'Order', detail, mark: tileOf(retailer), ...figures, actions, more: { 'data-life': id } });
}

export function _subRow({ payee, amount, asked, every, usageBilled, lastAt, companyId, emailId }: Subscription): Html {
  return row({
    title: payee,
    detail: `last charged ${nearDay(lastAt)}`,
    mark: tileOf(payee),
    figure: html`${usageBilled && 'about '}${dollars(amount) || asked}`,
    detailFigure: `a ${every}`,
    ...(companyId && { press: call('_openEntityPage', 'company', companyId) }),
    actions: html`${emailId && button({ label: 'Email', small: true, kind: 'quiet', press: call('_inboxShowMessage', emailId) })}`,
  });
}

/** Shows in the row what was marked: the dismissed goes, what is settled fades and keeps its place. */
function showMarked(pressed: Element, status: BillMark | OrderMark, undo: Call): void {
  const marked = pressed.closest<HTMLElement>('[data-life]');
  if (status === 'dismissed') marked?.remove();
  else if (marked) marked.style.opacity = status === 'paid' ? '0.5' : '0.6';
  pressed.remove();
  const title = { paid: 'Marked paid', delivered: 'Marked delivered', dismissed: 'Dismissed' }[status];
  showToast({ kind: 'success', title, duration: 9000, actionLabel: 'Undo', onclickJs: undo });
}

export async function _cmBillStatus(id: string, status: BillMark, pressed: Element): Promise<void> {
  const answer = await ask(markBill, { id, status });
  if (answer.ok) showMarked(pressed, status, call('_cmBillBack', id, answer.was));
}
export async function _cmOrderStatus(id: string, status: OrderMark, pressed: Element): Promise<void> {
  const answer = await ask(markOrder, { id, status });
  if (answer.ok) showMarked(pressed, status, call('_cmOrderBack', id, answer.was));
}

/** Takes a mark back: the bill is again what it was. */
export async function _cmBillBack(id: string, was: BillState): Promise<void> {
  await showBack(await ask(markBill, { id, status: was }));
}
export async function _cmOrderBack(id: string, was: OrderState): Promise<void> {
  await showBack(await ask(markOrder, { id, status: was }));
}

/** A company's cards follow what is written; the Bills page doesn't. */
async function showBack(answer: { ok: true } | Refused): Promise<void> {
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not bring it back', msg: answer.error });
  await on._billsRenderPage();
}

const viewer = 'billEmail';

/** Shows the mail that a bill was read in. */
export async function _billViewEmail(messageId: string, payUrl: string = ''): Promise<void> {
  document.querySelector<HTMLDialogElement>(`dialog#${viewer}`)?.close();
  const answer = await ask(readMessage, { id: messageId });
  if (!answer.ok || !answer.message) {
    const msg = 'The source message may have been deleted or not synced yet.';
    return void showToast({ kind: 'error', title: 'Could not open the email', msg });
  }
  // A reply from here belongs to this mail.
  Object.assign(on, { _inboxOpenMsgObj: answer.message, _inboxOpenMsgId: messageId, _inboxKeepOrigOpen: true });
  const pay =
    /^https?:\/\//i.test(payUrl) &&
    html`<a${attributes({ class: 'btn primary', href: payUrl, target: '_blank', rel: 'noopener noreferrer' })}>Pay →</a>`;
  // A mail may be longer than the window: what pays it stands above.
  const dialog = openDialog({
    id: viewer,
    title: 'Original bill email',
    width: 820,
    body: html`${pay && html`<div class="row"><span class="grow"></span>${pay}</div>`}${on._inboxRenderMsgFull(answer.message)}`,
  });
  onPressBeside(dialog, () => dialog.close());
}

const linkRestMs = 4000;

/** Starts the scan from the card of a place's orders, and doesn't follow it. */
export async function _cmBackfill(link: HTMLButtonElement): Promise<void> {
  Object.assign(link, { disabled: true, textContent: 'Scanning in background…' });
  const answer = await ask(startScan, {});
  const msg = 'Running in the background — results appear as they’re found. Reopen this card in a minute.';
  if (answer.ok) showToast({ kind: 'success', title: 'Scan started', msg });
  else showToast({ kind: 'error', title: answer.error || 'Scan failed' });
  setTimeout(() => Object.assign(link, { disabled: false, textContent: 'Scan mailbox' }), linkRestMs);
}

/** The head of a group: how many it has, and what they come to. */
export function groupHead(label: string, tone: string, count: number, one: string, total: string): Html {
  return html`<div class="section-head life-group ${tone}"><h3>${label}</h3><span class="muted">${counted(count, one)}</span><span class="grow"></span><span class="num">${total}</span></div>`;
}
