import type { App } from '#core/server/app.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { receipts } from '#book/records/server/door.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import {
  _CM_BILL_RE,
  _CM_ORDER_RE,
  _CM_PAID_RE,
  _mailExtractOrder,
  _mailExtractReceipt,
  _RCPT_RE,
  type Order,
} from '#mail/filing/shared/commerce.ts';
import { mailFiling } from '#mail/mailbox/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { directionOf, timeOf, type Email } from '#mail/mailbox/shared/message.ts';
import { billInMail } from '../../shared/bill-in-mail.ts';
import type { FromMail, MailOrder } from '../../shared/commerce.ts';

/** Whether a mail may tell of an order, a bill or a receipt: only then is its body read. */
export function isCommerce(subject: string): boolean {
  return [_CM_ORDER_RE, _CM_BILL_RE, _RCPT_RE, _CM_PAID_RE].some((words) => words.test(subject));
}

const bySystem = { actor: 'system', onlyChanges: true };
const steps: readonly MailOrder['status'][] = ['ordered', 'shipped', 'out for delivery', 'delivered', 'cancelled', 'returned'];
const further = (one: MailOrder['status'], other: MailOrder['status']): MailOrder['status'] =>
  steps.indexOf(one) > steps.indexOf(other) ? one : other;

/** Whether a mail says that the whole order ended before its time; of a single item the rest still comes. */
function endIn(subject: string): MailOrder['status'] | undefined {
  if (/\bitems?\b|\bcan(?:not)? be\b|\bfree\b/i.test(subject)) return undefined;
  if (/\bcancell?(?:ed|ation)\b/i.test(subject)) return 'cancelled';
  return /\breturned\b|\brefund(?:ed)?\b|\breturn\b.*\b(?:received|complete|processed)\b/i.test(subject) ? 'returned' : undefined;
}

type Source = Omit<FromMail, 'id' | 'amount'>;

/** What several mails tell of one thing: the first tells when it began, the newest is shown. */
function joined(former: FromMail | null | undefined, mail: Source): Source {
  if (!former) return mail;
  const { emailId, subject, accountEmail, seenAt } = former.seenAt > mail.seenAt ? former : mail;
  return {
    ...mail,
    emailId,
    subject,
    accountEmail,
    seenAt,
    at: former.at < mail.at ? former.at : mail.at,
    companyId: mail.companyId || former.companyId,
  };
}

/** The order that a mail speaks of, by its number or one of its parcels. */
function knownOrder({ store }: App, { emailId, domain }: Source, { orderNo, tracking }: Order): MailOrder | null {
  const ofShop = store.findLite('mail_order', ['domain', 'orderNo', 'tracking', 'emailId']).filter((row) => row.domain === domain);
  const holds = (row: { tracking?: unknown }): boolean => tracking.some(({ number }) => String(row.tracking ?? '').includes(`"${number}"`));
  const found =
    (orderNo && ofShop.find((row) => row.orderNo === orderNo)) ||
    ofShop.find((row) => (!orderNo || !row.orderNo) && holds(row)) ||
    ofShop.find((row) => !orderNo && row.emailId === emailId);
  return found ? store.get('mail_order', found.id) : null;
}

/** From reading what is known of an order to its writing nothing is awaited, so two mails can't make two of it. */
function writeOrder(app: App, source: Source, order: Order): Promise<unknown> {
  const former = knownOrder(app, source, order);
  const status = endIn(source.subject) ?? order.status;
  const parcels = new Map([...(former?.tracking ?? []), ...order.tracking].map((one) => [one.number, one]));
  return app.store.put(
    'mail_order',
    {
      ...former,
      ...joined(former, source),
      id: former?.id ?? newId('Order-'),
      retailer: former?.retailer || order.retailer,
      orderNo: former?.orderNo || order.orderNo,
      tracking: [...parcels.values()],
      status: former ? further(former.status, status) : status,
      amount: former?.amount ?? order.amount,
    },
    bySystem,
  );
}

/** A reminder tells of the same bill: the same sum, due on the same day. */
function writeBill(app: App, source: Source, payee: string, bill: NonNullable<ReturnType<typeof billInMail>>): Promise<unknown> {
  const { store } = app;
  const same = store
    .findLite('mail_bill', ['domain', 'due', 'amount', 'emailId'])
    .find(
      (row) =>
        row.emailId === source.emailId ||
        (bill.due && row.domain === source.domain && row.due === bill.due && (row.amount ?? null) === bill.amount),
    );
  const former = same && store.get('mail_bill', same.id);
  const record = { ...former, ...joined(former, source), ...bill, payUrl: bill.payUrl || former?.payUrl || '' };
  return store.put('mail_bill', { ...record, id: former?.id ?? newId('Bill-'), payee, status: former?.status ?? 'open' }, bySystem);
}

const receiptTable = tableName('mail_receipt');

/** Written once: from then on a receipt is the user's to correct. */
async function writeReceipt(app: App, { emailId, companyId, at, subject, accountEmail, domain }: Source, found: object): Promise<void> {
  const id = `Rcpt-${emailId}`;
  if (app.store.get(receiptTable, id)) return;
  const owner = companyId ? { entityType: 'company', entityId: companyId } : {};
  await app.store.put(
    receiptTable,
    { id, ...found, ...owner, date: _cfDayOf(at), at, emailId, subject, accountEmail, domain, source: 'email' },
    bySystem,
  );
  if (companyId) await app.use(receipts)._zvReceiptsRollup(tableName('company'), companyId);
}

/** Keeps the order, the bill or the receipt of a received mail. To read it again changes nothing. */
export async function readCommerce(app: App, mail: Email): Promise<void> {
  const { subject = '' } = mail;
  if (directionOf(mail, 'email') !== 'in' || !isCommerce(subject)) return;
  const address = mail.addr || _domainFromEmail(mail.from);
  const { dom: domain, brand } = _domainBrand(address.slice(address.indexOf('@') + 1));
  // A friend who writes of an order sells nothing.
  if (!domain || isFreeMail(domain)) return;
  const filing = app.use(mailFiling);
  const companyId = filing._mailResolveCompanyMemo(mail, 'in', await filing._mailCtxCached(app.loadConfig()));
  const company = companyId && app.store.get('company', companyId);
  const payee = (company && firstText(company, 'companyName', 'name')) || brand;
  const at = timeOf(mail);
  const source: Source = { emailId: mail.id, subject, accountEmail: mail.accountEmail ?? '', domain, companyId, at, seenAt: at };
  const order = _mailExtractOrder(mail, payee, app.loadConfig());
  if (order) await writeOrder(app, source, order);
  const bill = billInMail(mail);
  if (bill) await writeBill(app, source, payee, bill);
  const receipt = _mailExtractReceipt(mail, payee);
  if (receipt) await writeReceipt(app, source, receipt);
}
