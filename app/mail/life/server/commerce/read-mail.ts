/** What a received mail tells of a purchase: an order, a bill, its payment or a receipt. */
import type { App } from '#core/server/app.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { tableName } from '#core/shared/records.ts';
import { receipts } from '#book/records/server/door.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _CM_BILL_RE, _CM_ORDER_RE, _CM_PAID_RE, _RCPT_RE } from '#mail/filing/shared/commerce.ts';
import { _mailExtractOrder } from '#mail/filing/shared/orders.ts';
import { _mailExtractReceipt } from '#mail/filing/shared/receipts.ts';
import { mailFiling } from '#mail/mailbox/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { directionOf, timeOf, type Email } from '#mail/mailbox/shared/message.ts';
import { _deriveOrg } from '#mail/mailbox/shared/own-mail.ts';
import { subjectPrefixes } from '#mail/mailbox/shared/reading/languages.ts';
import { billInMail } from '../../shared/bill-in-mail.ts';
import { settleBill, writeBill } from './bills.ts';
import { writeOrder } from './orders.ts';
import { asWritten, billerIn, sellerIn } from './sellers.ts';
import { bySystem, type Source } from './source.ts';

/** Whether a mail may tell of an order, a bill or a receipt: only then is its body read. */
export function isCommerce(subject: string): boolean {
  return [_CM_ORDER_RE, _CM_BILL_RE, _RCPT_RE, _CM_PAID_RE].some((words) => words.test(subject));
}

const receiptTable = tableName('mail_receipt');

/** Written once: from then on a receipt is the user's to correct. */
async function writeReceipt(app: App, { companyId, ...mail }: Source & { seller: string }, found: object): Promise<void> {
  const id = `Rcpt-${mail.emailId}`;
  if (app.store.get(receiptTable, id)) return;
  const owner = companyId ? { entityType: 'company', entityId: companyId } : {};
  await app.store.put(receiptTable, { id, ...found, ...owner, ...mail, date: _cfDayOf(mail.at), source: 'email' }, bySystem);
  if (companyId) await app.use(receipts)._zvReceiptsRollup(tableName('company'), companyId);
}

/** Who wrote a mail, by the domain. A friend who writes of an order sells nothing; the provider itself, which bills from `alerts.comcast.net`, does. */
function shopAt({ addr, from }: Email): { domain: string; brand: string } | undefined {
  const address = addr || _domainFromEmail(from);
  const host = address.slice(address.indexOf('@') + 1);
  const { dom: domain, brand } = _domainBrand(host);
  return domain && !isFreeMail(host) ? { domain, brand } : undefined;
}

/** The company of a shop that is on file. */
async function accountOf({ store, use, loadConfig }: App, mail: Email): Promise<{ companyId: string; name: string }> {
  const filing = use(mailFiling);
  const companyId = filing._mailResolveCompanyMemo(mail, 'in', await filing._mailCtxCached(loadConfig()));
  return { companyId, name: firstText(store.get('company', companyId) ?? {}, 'companyName', 'name') };
}

/** Keeps the order, the bill or the receipt of a received mail. To read it again changes nothing. */
export async function readCommerce(app: App, mail: Email): Promise<void> {
  const { subject = '' } = mail;
  // People answer about an order or send its mail on; shops and billers write anew.
  if (directionOf(mail, 'email') !== 'in' || !isCommerce(subject) || subjectPrefixes.test(subject)) return;
  const shop = shopAt(mail);
  if (!shop) return;
  const { domain, brand } = shop;
  const { companyId, name } = await accountOf(app, mail);
  const at = timeOf(mail);
  const source: Source = { emailId: mail.id, subject, accountEmail: mail.accountEmail ?? '', domain, companyId, at, seenAt: at };
  const seller = sellerIn(mail, domain, brand);
  const ofSeller: Source = seller ? { ...source, companyId: '', seller } : source;
  const soldBy = seller || name || asWritten(brand, mail.fromName);

  const order = _mailExtractOrder(mail, soldBy, app.loadConfig());
  if (order) await writeOrder(app, ofSeller, order, mail);

  const bill = billInMail(mail);
  const billedBy = billerIn(subject) || soldBy;
  // Bookkeeping programs send the user a copy of their own invoices.
  const isOwn = comparableName(billedBy) === comparableName(_deriveOrg(app.loadConfig()).orgName);
  if (bill && !isOwn) await writeBill(app, ofSeller, billedBy, bill);
  if (_CM_PAID_RE.test(subject) && !/\b(?:no|not|if|refund\w*)\b/i.test(subject)) await settleBill(app, source, mail);

  const receipt = _mailExtractReceipt(mail, soldBy);
  if (receipt) await writeReceipt(app, { ...ofSeller, seller }, receipt);
}
