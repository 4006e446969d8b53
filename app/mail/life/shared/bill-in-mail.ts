import { localDay } from '#book/records/shared/calendar-day.ts';
import { _CM_BILL_RE, _CM_PAID_RE, _cmAmountNear, _cmParseDate, _cmPlainText } from '#mail/filing/shared/commerce.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';

export interface BillInMail {
  amount: number | null;
  /** `YYYY-MM-DD`, or empty. */
  due: string;
  payUrl: string;
}

const day = String.raw`(?:\d{1,2}(?:st|nd|rd|th)? [a-z]{3,9}(?:,? \d{4})?|[a-z]{3,9}\.? \d{1,2}(?!\d)(?:st|nd|rd|th)?(?:,? \d{4})?|\d{1,2}\/\d{1,2}(?:\/\d{2,4})?|\d{4}-\d{2}-\d{2})`;
const dueDay = new RegExp(
  String.raw`\b(?:due(?: date)?|pay(?:ment)? by|autopay(?: date)?)\b[: ]*(?:is |on |by |for )*(?:[a-z]{3,6}day,? )?(${day})`,
  'i',
);
const dueSoon = /\bdue (?:(today|tomorrow)|in (\d{1,2}) days?)\b/i;
/** A card's least payment stands beside what is owed. */
const amounts = [
  /(?<!minimum )amount due/,
  /total due/,
  /balance due/,
  /(?<!minimum )payment due/,
  /(?:new|statement) balance/,
  /payment of/,
  /amount|minimum payment/,
  /total/,
];

/** The day by which a mail asks to be paid; empty when it names none. */
function dueIn(text: string, date: string | undefined): string {
  const [, written = ''] = dueDay.exec(text) ?? [];
  const due = _cmParseDate(written.replace(/^(\d{1,2})\D{0,2} ([a-z]+)/i, '$2 $1'), date);
  const [isSoon, word = '', days] = dueSoon.exec(text) ?? [];
  if (due || !isSoon) return due;
  const from = date ? new Date(date) : new Date();
  return localDay(new Date(from.getFullYear(), from.getMonth(), from.getDate() + (days ? Number(days) : Number(/tomorrow/i.test(word)))));
}

/** The sum that is asked for, as it stands after its label: of another currency, nothing, or owed to the reader. */
const asked =
  /\b(?:amount|total|balance|payment) due\b[^$€£¥₹]{0,40}?(?:(?<other>[€£¥₹]|\b(?:eur|gbp|chf|sek|nok|dkk|pln|inr|jpy)\b)|(?<owed>[-−]\$|\$[-−(]\d|\$\s?0(?:\.00)?(?![\d.,]*\d)))/i;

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
  const { other, owed } = asked.exec(text)?.groups ?? {};
  if (owed || /\bcredit note\b/i.test(subject) || /\bno payment is due\b(?! (?:until|before))/i.test(text)) return undefined;
  return { amount: other ? null : _cmAmountNear(text, amounts), due: dueIn(text, date), payUrl: payLink(html) };
}
