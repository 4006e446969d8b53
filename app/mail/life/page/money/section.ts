import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty } from '#core/page/kit.ts';
import { type CardContext, registerSection, type Section } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { placeBills, placeOrders, type MailBill, type MailOrder } from '../../shared/commerce.ts';
import { listReceipts, type Receipt } from '../../shared/receipt.ts';
import { receiptLine } from './receipts.ts';
import { _cmBillRow, _cmOrderRow } from './rows.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The orders of a place. */
    cmOrders?: MailOrder[];
    /** Its open bills. */
    placeBills?: MailBill[];
    /** Its receipts, the newest first. */
    rcptRows?: Receipt[];
  }
}
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _billsShowOrders: typeof _billsShowOrders;
  }
}

const [mostOrders, mostReceipts] = [20, 12];
const placeCard = { category: 'core', scope: 'record', provenance: 'core', fits: ['company'], only: 'life' } satisfies Partial<Section>;
const line = (content: Html): Html => html`<p class="life-line">${content}</p>`;

async function _billsShowOrders(): Promise<void> {
  await on._billsSetTab('orders');
  await on.goPanel('bills');
}
Object.assign(window, { _billsShowOrders });

function ordersCard({ cmOrders }: CardContext): Html {
  if (!cmOrders) return unread('The orders', 'life_orders');
  if (!cmOrders.length) {
    const scan = button({ label: 'Scan mailbox', small: true, kind: 'quiet', press: call('_cmBackfill', element) });
    return line(html`No orders detected in this account’s email yet. ${scan}`);
  }
  const all = button({ label: 'All orders →', small: true, kind: 'quiet', press: call('_billsShowOrders') });
  return html`${cmOrders.slice(0, mostOrders).map((order) => _cmOrderRow(order, false))}${line(all)}`;
}

registerSection({
  ...placeCard,
  type: 'life_orders',
  label: 'Orders',
  desc: 'What was ordered here, and where each parcel is',
  defaultSize: { w: 6, h: 4 },
  tables: ['mail_order'],
  async loadEntity({ id }) {
    const answer = await ask(placeOrders, { companyId: id });
    return answer.ok ? { cmOrders: answer.orders } : {};
  },
  count: ({ cmOrders = [] }) => cmOrders.length || undefined,
  renderEntity: ordersCard,
});

function receiptsCard({ rcptRows, record, id }: CardContext): Html {
  if (!rcptRows) return unread('The receipts', 'life_receipts');
  const payee = firstText(record, 'companyName', 'name').replace(/['’]/g, '');
  const upload = line(button({ label: '↑ Upload receipt', small: true, press: call('_rcptUploadPick', id, payee) }));
  if (!rcptRows.length) return html`${line(html`No receipts yet — they harvest from this place’s email, or upload one.`)}${upload}`;
  const more = rcptRows.length - mostReceipts;
  return html`${rcptRows.slice(0, mostReceipts).map((receipt) => receiptLine(receipt))}
    ${more > 0 && line(html`${more} more on the Bills page → Receipts tab.`)}${upload}`;
}

registerSection({
  ...placeCard,
  type: 'life_receipts',
  label: 'Receipts',
  desc: 'What was paid here, from its mail or from files',
  defaultSize: { w: 6, h: 4 },
  tables: ['mail_receipt'],
  async loadEntity({ id }) {
    const answer = await ask(listReceipts, { companyId: id });
    return answer.ok ? { rcptRows: answer.receipts } : {};
  },
  count: ({ rcptRows = [] }) => rcptRows.length || undefined,
  renderEntity: receiptsCard,
});

registerSection({
  ...placeCard,
  type: 'life_obligations',
  label: 'Bills',
  desc: 'What this place still wants to be paid',
  defaultSize: { w: 6, h: 3 },
  tables: ['mail_bill'],
  async loadEntity({ id }) {
    const answer = await ask(placeBills, { companyId: id });
    return answer.ok ? { placeBills: answer.bills } : {};
  },
  count: ({ placeBills: bills = [] }) => bills.length || undefined,
  renderEntity({ placeBills: bills }) {
    if (!bills) return unread('The bills', 'life_obligations');
    return bills.length ? html`${bills.map((bill) => _cmBillRow(bill, true))}` : empty({ text: 'Nothing to pay here.' });
  },
});
