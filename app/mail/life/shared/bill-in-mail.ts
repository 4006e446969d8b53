import { _CM_BILL_RE, _CM_PAID_RE, _cmAmountNear, _cmParseDate, _cmPlainText } from '#mail/filing/shared/commerce.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';

export interface BillInMail {
  amount: number | null;
  /** `YYYY-MM-DD`, or empty. */
  due: string;
  payUrl: string;
}

const day = String.raw`(?:[a-z]{3,9}\.? \d{1,2}(?!\d)(?:st|nd|rd|th)?(?:,? \d{4})?|\d{1,2}\/\d{1,2}(?:\/\d{2,4})?|\d{4}-\d{2}-\d{2})`;
const dueDay = new RegExp(
  String.raw`\b(?:due(?: date)?|pay(?:ment)? by|autopay(?: date)?)\b[: ]*(?:is |on |by |for )*(?:[a-z]{3,6}day,? )?(${day})`,
  'i',
);
const amounts = [/amount due/, /total due/, /balance due/, /payment due/, /new balance/, /amount/, /total/];

/** The first link of a mail that says it pays the bill, else one that shows it. */
function payLink(html: string): string {
  const links = [
    ...html.slice(0, 300_000).matchAll(/<a\b[^>]{0,2000}?\bhref\s*=\s*["'](https:\/\/[^"'<>\s]+)["'][^>]*>([^]{0,300}?)<\/a>/gi),
  ].map(([, to = '', words = '']) => ({ to: to.replaceAll('&amp;', '&'), words: words.replace(/<[^>]*>/g, ' ') }));
  const saying = (what: RegExp): string | undefined => links.find(({ words }) => what.test(words))?.to;
  return saying(/\bpay\b/i) ?? saying(/\b(?:view|see)\b.{0,20}\b(?:bill|statement|invoice)\b/i) ?? '';
}

/** What a mail asks to be paid; nothing for one that is no bill, or says that it is paid. */
export function billInMail(mail: Pick<AnyMail, 'subject' | 'body' | 'plainAll' | 'html' | 'snippet' | 'date'>): BillInMail | undefined {
  const { subject = '', html = '', date } = mail;
  if (!_CM_BILL_RE.test(subject) || _CM_PAID_RE.test(subject)) return undefined;
  const text = `${subject} • ${_cmPlainText(mail)}`.replace(/\s+/g, ' ');
  const due = dueDay.exec(text)?.[1];
  return { amount: _cmAmountNear(text, amounts), due: due ? _cmParseDate(due, date) : '', payUrl: payLink(html) };
}
