/** The Bills page: what is to be paid, what is on its way, what comes back each month, and what was paid. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, pageHead, sectionHead, tabs, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import {
  billGroups,
  billsBrief,
  orderGroups,
  ordersBrief,
  scanStatus,
  startScan,
  subscriptionsBrief,
  type BillGroup,
  type BillsBrief,
  type FromMail,
  type OrderGroup,
  type OrdersBrief,
  type ScanProgress,
  type SubscriptionsBrief,
} from '../../shared/commerce.ts';
import { dollars } from '../../shared/money.ts';
import { noticeButton } from './notices.ts';
import { onOtherSide } from '../other-side.ts';
import { giveBackTyped, keepTyped, receiptsTab } from './receipts.ts';
import { _cmBillRow, _cmOrderRow, _subRow, groupHead } from './rows.ts';

const scanLabel = '↻ Scan mailbox';
const nothing = (before: string): Html => empty({ text: html`<span>${before} Use <b>${scanLabel}</b> above.</span>` });

const billLooks: Record<BillGroup, [label: string, tone: string]> = {
  overdue: ['⚠ Overdue', 'late'],
  thisWeek: ['This week', 'soon'],
  nextWeek: ['Next week', 'next'],
  thisMonth: ['Later this month', 'then'],
  later: ['Beyond this month', 'far'],
  undated: ['No due date found', 'far'],
};

export function _billsBriefBodyHtml({ groups, elsewhere }: Pick<BillsBrief, 'groups' | 'elsewhere'>): Html {
  const shown = billGroups.filter((group) => groups[group]?.count > 0);
  if (!shown.length && elsewhere) return onOtherSide();
  if (!shown.length) return nothing('No bills due 🎉 — or none detected yet.');
  return html`${shown.map((group) => {
    const { count, total, bills } = groups[group];
    return html`${groupHead(...billLooks[group], count, 'bill', groupTotal(total, bills))}${bills.map((bill) => _cmBillRow(bill, true))}`;
  })}`;
}

/** What a group comes to; nothing where some of its sums are in another currency. */
const groupTotal = (total: number, rows: readonly FromMail[]): string =>
  total && !rows.some(({ amount, asked }) => !amount && asked) ? dollars(total) : '';

const orderLooks: Record<OrderGroup, [label: string, tone: string]> = {
  outForDelivery: ['🚚 Out for delivery', 'soon'],
  shipped: ['In transit', 'next'],
  ordered: ['Ordered — not shipped yet', 'far'],
  delivered: ['Delivered (last 30 days)', 'done'],
};

export function _ordersBriefBodyHtml({ groups, elsewhere }: OrdersBrief): Html {
  const shown = orderGroups.filter((group) => groups[group]?.count > 0);
  if (!shown.length && elsewhere) return onOtherSide();
  if (!shown.length) return nothing('No orders detected yet.');
  return html`${shown.map((group) => {
    const { count, total, orders } = groups[group];
    return html`${groupHead(...orderLooks[group], count, 'order', groupTotal(total, orders))}${orders.map((order) => _cmOrderRow(order, true))}`;
  })}`;
}

export function _subsBriefBodyHtml({ subscriptions, elsewhere }: SubscriptionsBrief): Html {
  if (!subscriptions.length && elsewhere) return onOtherSide();
  if (!subscriptions.length)
    return nothing('No recurring charges detected yet — subscriptions appear after a couple of billing cycles are in your mail.');
  const part = (title: string, usageBilled: boolean): Html | false => {
    const rows = subscriptions.filter((one) => one.usageBilled === usageBilled);
    return rows.length > 0 && html`${sectionHead({ title, count: rows.length })}${rows.map(_subRow)}`;
  };
  return html`${part('Subscriptions', false)}${part('Usage-billed (utilities & similar)', true)}`;
}

const views = [
  { key: 'bills', label: 'Bills' },
  { key: 'orders', label: 'Orders' },
  { key: 'subs', label: 'Subscriptions' },
  { key: 'receipts', label: 'Receipts' },
];
let tab = 'bills';
/** Counts the drawings: an answer that comes after the user moved on is dropped. */
let drawings = 0;

async function bodyOf(view: string): Promise<Html> {
  const mode = { mode: on._zvUiMode() };
  if (view === 'receipts') return receiptsTab();
  if (view === 'orders') {
    const answer = await ask(ordersBrief, mode);
    if (!answer.ok) throw new Error(answer.error);
    return _ordersBriefBodyHtml(answer);
  }
  if (view === 'subs') {
    const answer = await ask(subscriptionsBrief, mode);
    if (!answer.ok) throw new Error(answer.error);
    return _subsBriefBodyHtml(answer);
  }
  const answer = await ask(billsBrief, mode);
  if (!answer.ok) throw new Error(answer.error);
  return _billsBriefBodyHtml(answer);
}

export function _billsOpen(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#billsBody')) {
    const scan = button({
      label: scanLabel,
      small: true,
      kind: 'line',
      press: call('_billsScanGo', element),
      more: { id: 'billsScanBtn' },
    });
    place.innerHTML = html`${pageHead({ title: 'Bills', actions: [noticeButton(), scan] })}
      <div id="billsTabs"></div><div id="billsBody" class="life-page"></div>`.text;
  }
  return _billsRenderPage();
}

/** Draws the open tab again; does nothing while the page was never opened. */
export async function _billsRenderPage(): Promise<void> {
  const body = document.getElementById('billsBody');
  const head = document.getElementById('billsTabs');
  if (!body || !head) return;
  const drawing = ++drawings;
  head.innerHTML = tabs({ label: 'Bills', tabs: views, on: tab, press: (key) => call('_billsSetTab', key) }).text;
  const content = await bodyOf(tab).catch((error: unknown) =>
    empty({ text: error instanceof Error ? error.message : String(error), alert: true, action: tryAgain(call('_billsRenderPage')) }),
  );
  if (drawing !== drawings) return;
  keepTyped(body);
  body.innerHTML = content.text;
  giveBackTyped(body);
}

export function _billsSetTab(key: string): Promise<void> {
  tab = views.some((view) => view.key === key) ? key : 'bills';
  return _billsRenderPage();
}

const pollMs = 1500;
const mostPolls = 121;

/** Follows the scan to its end, or for three minutes. */
async function scanned(): Promise<ScanProgress | undefined> {
  for (let polls = 0; polls < mostPolls; polls += 1) {
    await new Promise((resolve) => setTimeout(resolve, pollMs));
    const status = await ask(scanStatus, {});
    if (status.ok && !status.busy) return status.progress;
  }
  return undefined;
}

export async function _billsScanGo(pressed: HTMLButtonElement): Promise<void> {
  const rest = atWork(pressed, 'Scanning…');
  const answer = await ask(startScan, {});
  if (!answer.ok) {
    rest();
    return void showToast({ kind: 'error', title: 'Scan failed', msg: answer.error || 'scan failed' });
  }
  const progress = await scanned();
  rest();
  if (progress?.error) showToast({ kind: 'error', title: 'Scan failed', msg: progress.error });
  else if (progress)
    showToast({
      kind: 'success',
      title: 'Mailbox scanned',
      msg: `${progress.orders} order(s), ${progress.bills} bill(s) found.`,
    });
  await _billsRenderPage();
}
