/** Receipts, read from a mail. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { _CM_PAID_RE, _RCPT_RE } from './commerce.ts';
import { amountOf, commerceText, figure, type Mail, total, totalAsWritten } from './money-in-mail.ts';

/** What was paid is less than the total where a part of it is still owed. */
const paidSum = new RegExp(
  String.raw`\b(?:(?:total|amount) (?:paid|charged)|you paid|(?:payment|gift|donation|your deposit) of)[:\s|]*(?:usd ?)?\$\s*(${figure})`,
  'gi',
);
const totalInDollars = new RegExp(String.raw`${total}(?:usd ?)?\$\s*(${figure})`, 'gi');

const dollarsIn = (text: string, form: RegExp): number[] => [...text.matchAll(form)].flatMap(([, figure]) => amountOf(figure) ?? []);

export interface Receipt {
  payee: string;
  amount: number | null;
  /** What was paid in another currency, as the mail writes it. */
  asked?: string;
}

/** Money that a customer paid to the user. */
const income = new RegExp(
  rawLines`
    \byou(?:['’]ve| have)?(?: just)? received (?:an? )?(?:new )?(?:payment|money|\$)|\bpayment received from (?!you\b)|
    \bsent you \$|\byou(?:['’]ve)? (?:got|been) paid\b|\bpaid you\b|
    (?<!\b(?:you|have|we|i)|['’]ve) (?:just )?paid (?:your )?invoice\b
  `,
  'i',
);

/**
 * The sum of a receipt is what it says was paid, else the largest figure that is called a total, else its largest: beside it stand the change, a credit
 * and what friends would get. Money that comes back, or in, is no payment.
 */
export function _mailExtractReceipt(mail: Mail, brand: string): Receipt | undefined {
  const { subject = '' } = mail;
  if (!(_RCPT_RE.test(subject) || _CM_PAID_RE.test(subject)) || /shipp(?:ed|ing)|deliver|track|refund/i.test(subject)) return undefined;
  const text = commerceText(mail);
  if (income.test(text)) return undefined;
  const tellsPaid = text.search(paidSum) >= 0;
  const totals = dollarsIn(text, tellsPaid ? paidSum : totalInDollars);
  const asked = tellsPaid || totals.length ? '' : totalAsWritten(text);
  const amounts = tellsPaid || totals.length || asked ? totals : dollarsIn(text, new RegExp(String.raw`\$\s*(${figure})`, 'g'));
  return { payee: brand, amount: amounts.length ? Math.max(...amounts) : null, ...(asked && { asked }) };
}
