import type { App } from '#core/server/app.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { unaccented, writtenOut } from '#core/shared/searched.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { receipts } from '#book/records/server/door.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _CM_BILL_RE, _CM_ORDER_RE, _CM_PAID_RE, _RCPT_RE } from '#mail/filing/shared/commerce.ts';
import { _cmAmountNear, _cmPlainText } from '#mail/filing/shared/money-in-mail.ts';
import { _mailExtractOrder, type Order } from '#mail/filing/shared/orders.ts';
import { _mailExtractReceipt } from '#mail/filing/shared/receipts.ts';
import { mailFiling } from '#mail/mailbox/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { directionOf, timeOf, type Email } from '#mail/mailbox/shared/message.ts';
import { _deriveOrg } from '#mail/mailbox/shared/own-mail.ts';
import { subjectPrefixes } from '#mail/mailbox/shared/reading/languages.ts';
import { billInMail, type BillInMail } from '../../shared/bill-in-mail.ts';
import type { FromMail, MailOrder } from '../../shared/commerce.ts';

/** Whether a mail may tell of an order, a bill or a receipt: only then is its body read. */
export function isCommerce(subject: string): boolean {
  return [_CM_ORDER_RE, _CM_BILL_RE, _RCPT_RE, _CM_PAID_RE].some((words) => words.test(subject));
}

const bySystem = { actor: 'system', onlyChanges: true };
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

/** The orders that a mail speaks of, by its number or one of its parcels, the shop's own first: carriers write of the same parcels. */
function knownOrders({ store }: App, { emailId, domain }: Source, { orderNo, tracking }: Order): MailOrder[] {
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

/** From reading what is known of an order to its writing nothing is awaited, so two mails can't make two of it. */
async function writeOrder(app: App, source: Source, order: Order, refunded: number | null): Promise<void> {
  const [former, ...copies] = knownOrders(app, source, order);
  const told = [...(former ? [former] : []), ...copies];
  const parcels = new Map([...told.flatMap(({ tracking }) => tracking), ...order.tracking].map((one) => [one.number, one]));
  // Less than half of the money is what a part of it cost.
  const isPart = Boolean(refunded && former?.amount && refunded < former.amount / 2);
  // Whoever names the order's number sold it; the other carries it.
  const isSellers = !former || former.domain === source.domain || (!former.orderNo && order.orderNo !== '');
  const seller = isSellers ? {} : { domain: former.domain, companyId: former.companyId };
  const written = app.store.put(
    'mail_order',
    {
      ...former,
      ...joined(former, source),
      ...seller,
      id: former?.id ?? newId('Order-'),
      retailer: (former?.domain === source.domain || !isSellers) && former?.retailer ? former.retailer : order.retailer,
      orderNo: former?.orderNo || order.orderNo,
      tracking: [...parcels.values()],
      status: told.map(({ status }) => status).reduce(further, (!isPart && endIn(source.subject)) || order.status),
      amount: former?.amount ?? (former?.asked ? null : order.amount),
      asked: former?.asked || order.asked || '',
    },
    bySystem,
  );
  const merged = copies.map(({ id }) => app.store.remove('mail_order', id, { actor: 'system' }));
  await Promise.all([written, ...merged]);
}

/** How far apart the mails about one bill may be, where not both name its day. */
const reminderMs = 20 * 86_400_000;

/** A reminder tells of the same bill: nothing that it names is another, and its sum or its day is the same. */
function writeBill(app: App, source: Source, payee: string, bill: BillInMail): Promise<unknown> {
  const { store } = app;
  const rows = store.findLite('mail_bill', ['domain', 'due', 'amount', 'asked', 'emailId', 'at', 'seenAt']);
  const isNear = (row: (typeof rows)[number]): boolean =>
    Date.parse(source.at) > Date.parse(String(row.at)) - reminderMs && Date.parse(source.at) < Date.parse(String(row.seenAt)) + reminderMs;
  const isSame = (row: (typeof rows)[number]): boolean => {
    const [sum, known] = [bill, row].map(({ amount, asked }) => amount || asked);
    const [due, amount] = [bill.due && row.due ? row.due === bill.due : undefined, sum && known ? sum === known : undefined];
    return row.domain === source.domain && due !== false && amount !== false && (due || (amount === true && isNear(row)));
  };
  const same = rows.find((row) => row.emailId === source.emailId) ?? rows.find(isSame);
  const former = same && store.get('mail_bill', same.id);
  const record = {
    ...former,
    ...joined(former, source),
    amount: bill.amount ?? former?.amount ?? null,
    asked: bill.asked || former?.asked || '',
    due: bill.due || former?.due || '',
    payUrl: bill.payUrl || former?.payUrl || '',
  };
  return store.put('mail_bill', { ...record, id: former?.id ?? newId('Bill-'), payee, status: former?.status ?? 'open' }, bySystem);
}

/** How long after its first mail a bill may be paid. */
const payableMs = 60 * 86_400_000;

/** A payment settles the latest bill before it that it covers. */
async function settleBill({ store }: App, { domain, at }: Source, mail: Email): Promise<void> {
  const text = _cmPlainText(mail);
  const paid = _cmAmountNear(text, [/payment (?:of|amount)/, /you paid/, /amount/, /total/]);
  const before = store
    .findLite('mail_bill', ['domain', 'amount', 'asked', 'at', 'status'])
    .filter((bill) => bill.domain === domain && String(bill.at) < at && Date.parse(at) - Date.parse(String(bill.at)) < payableMs)
    .toSorted((a, b) => String(b.at).localeCompare(String(a.at)));
  const isNamed = ({ amount, asked }: (typeof before)[number]): boolean =>
    amount ? amount === paid : Boolean(asked) && text.includes(String(asked));
  const bill = before.find(isNamed) ?? before.find(({ amount }) => !amount || !paid || Number(amount) <= paid);
  if (bill?.status === 'open') await store.patch('mail_bill', bill.id, { status: 'paid' }, { actor: 'system' });
}

const receiptTable = tableName('mail_receipt');

/** Payment and billing services, which write in the name of everybody who takes money through them. */
const paymentServices = new RegExp(
  rawLines`
    ^(?:
      stripe|paypal|squareup|square|paddle|gumroad|lemonsqueezy|shopify|shopifyemail|klarna|toasttab|clover|
      intuit|xero|freshbooks|waveapps|invoicecloud
    )\.
  `,
);

/** A name as a domain writes it: Müller at `mueller.example`. */
const plain = (name: string): string => unaccented(writtenOut(name)).replace(/[^\p{L}\p{N}]/gu, '');

/** The shop that such a service names, in the subject or as the sender; empty where the sender is the shop. */
function sellerIn({ subject = '', fromName = '' }: Email, domain: string, brand: string): string {
  if (!paymentServices.test(domain)) return '';
  const named = /\b(?:receipt|payment(?: sent)?|order|purchase) (?:from|to|at|with) (.+?)(?= ?[#([|]| [-–—] |$)/i.exec(subject)?.[1];
  const isService = fromName.includes('@') || plain(fromName).includes(plain(brand)) || plain(brand).startsWith(plain(fromName));
  return (named ?? (isService ? '' : fromName)).replace(/[.!\s]+$/, '');
}

/** A brand as its own mail writes it: "Statefarm" is "State Farm", "Pge" is "PG&E" and "Verizonwireless" is "Verizon". */
export function asWritten(brand: string, fromName: string = ''): string {
  const words = fromName.split(/\s+/);
  const parts = words.flatMap((_, from) => words.slice(from).map((_, more) => words.slice(from, from + more + 1).join(' ')));
  const isShort = plain(fromName).length > 3 && plain(brand).startsWith(plain(fromName));
  const written = isShort ? fromName : parts.find((name) => plain(name) === plain(brand));
  return written && /\p{Lu}/u.test(written) ? written.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '') : brand;
}

/** Whom an invoice is from, where a bookkeeping service sends it; one "from December 2026" is of that month. */
const biller = new RegExp(
  rawLines`
    \b(?:invoice|payment request)\b.*? from (?!\d|(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]{0,6}\.?(?: \d| is\b|$))
    (.+?)(?= ?[#([|]| [-–—] | (?:is|for)\b|$)
  `,
  'i',
);
/** The same, where the subject begins with the biller. */
const whoBills = /^(?:reminder: ?)?(.+?) sent you an? (?:new )?(?:bill|invoice)\b/i;

/** Written once: from then on a receipt is the user's to correct. */
async function writeReceipt(app: App, { companyId, ...mail }: Source & { seller: string }, found: object): Promise<void> {
  const id = `Rcpt-${mail.emailId}`;
  if (app.store.get(receiptTable, id)) return;
  const owner = companyId ? { entityType: 'company', entityId: companyId } : {};
  await app.store.put(receiptTable, { id, ...found, ...owner, ...mail, date: _cfDayOf(mail.at), source: 'email' }, bySystem);
  if (companyId) await app.use(receipts)._zvReceiptsRollup(tableName('company'), companyId);
}

/** Keeps the order, the bill or the receipt of a received mail. To read it again changes nothing. */
export async function readCommerce(app: App, mail: Email): Promise<void> {
  const { subject = '' } = mail;
  // People answer about an order or send its mail on; shops and billers write anew.
  if (directionOf(mail, 'email') !== 'in' || !isCommerce(subject) || subjectPrefixes.test(subject)) return;
  const address = mail.addr || _domainFromEmail(mail.from);
  const host = address.slice(address.indexOf('@') + 1);
  const { dom: domain, brand } = _domainBrand(host);
  // A friend who writes of an order sells nothing; the provider itself, which bills from `alerts.comcast.net`, does.
  if (!domain || isFreeMail(host)) return;
  const filing = app.use(mailFiling);
  const companyId = filing._mailResolveCompanyMemo(mail, 'in', await filing._mailCtxCached(app.loadConfig()));
  const company = companyId && app.store.get('company', companyId);
  const payee = (company && firstText(company, 'companyName', 'name')) || asWritten(brand, mail.fromName);
  const at = timeOf(mail);
  const source: Source = { emailId: mail.id, subject, accountEmail: mail.accountEmail ?? '', domain, companyId, at, seenAt: at };
  const seller = sellerIn(mail, domain, brand);
  const ofSeller: Source = seller ? { ...source, companyId: '', seller } : source;
  const order = _mailExtractOrder(mail, seller || payee, app.loadConfig());
  const refunded = order && endIn(subject) === 'returned' ? _cmAmountNear(_cmPlainText(mail), [/refund\w*/]) : null;
  if (order) await writeOrder(app, ofSeller, order, refunded);
  const bill = billInMail(mail);
  const from = (biller.exec(subject) ?? whoBills.exec(subject))?.[1] ?? (seller || payee);
  // Bookkeeping programs send the user a copy of their own invoices.
  const isOwn = comparableName(from) === comparableName(_deriveOrg(app.loadConfig()).orgName);
  if (bill && !isOwn) await writeBill(app, ofSeller, from, bill);
  if (_CM_PAID_RE.test(subject) && !/\b(?:no|not|if|refund\w*)\b/i.test(subject)) await settleBill(app, source, mail);
  const receipt = _mailExtractReceipt(mail, seller || payee);
  if (receipt) await writeReceipt(app, { ...ofSeller, seller }, receipt);
}
