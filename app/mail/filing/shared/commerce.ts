import { address, type OutsideService } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { nearestDay } from '#book/records/shared/read-day.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';

// Receipts, orders and bills, read from a mail. The subject decides what a mail is: bodies speak of orders and totals all the time.

type Mail = Pick<AnyMail, 'subject' | 'body' | 'bodyText' | 'plainAll' | 'html' | 'snippet'>;

export const _CM_ORDER_RE: RegExp = new RegExp(
  rawLines`
    \b(?:
      your (?:[\w'’.&-]+ ){0,3}(?:order|package|parcel|shipment|purchase)|
      order(?:ed| confirm\w*| received| placed| update| number| no| status)|shipped|shipping confirmation|
      (?:out|scheduled) for delivery|delivered|on (?:its|the) way|arriving
    )\b|
    \border ?[#:]
  `,
  'i',
);
export const _CM_BILL_RE: RegExp = new RegExp(
  rawLines`
    \b(?:
      your (?:[\w'’.&-]+ ){0,3}(?:e-?)?(?:bill|statement)|
      (?:bill|invoice|statement)(?: (?!for |of )\S+){0,6} is (?:now )?(?:ready|available|(?:past |over)?due)|
      (?:new|your|you have an?) (?:bill|invoice) from|sent you an? (?:new )?(?:bill|invoice)|payment request from|
      invoice #?(?=[\w-]*\d)[\w-]+ from|(?:amount|balance|payment|past|rent|bill)(?: of \$[\d,.]+)? (?:is )?due
    )\b|
    ^(?:reminder: ?)?(?:invoice from|payment reminder(?! (?:was )?sent| to))\b
  `,
  'i',
);
export const _RCPT_RE: RegExp = new RegExp(
  rawLines`
    (?<!
      \b
      (?:read|return|confirm|acknowledge|of|(?:send|need|want|missing|lost|upload|submit|attach)(?: (?:me|us|the|an?|your|my|in))*) )
    \be?receipt\b(?! of (?!(?:your )?payment))|
    \byour (?:[a-z]{3,6}day (?:[a-z]+ )?(?:trip|ride) with|ride with .+ on)\b|\b(?:order|purchase) confirm|
    \bthanks?(?: you)? for your (?:order|purchase)\b
  `,
  'i',
);
export const _CM_PAID_RE: RegExp =
  /\bpayment (?:was |has been )?(?:received|confirm|processed|success|sent)|\byou paid\b|\bfor your payment\b/i;

const billDue = /\b(?:bill|invoice|statement|payment)\b[^.]{0,40}\bdue\b|\bdue\b[^.]{0,20}\b(?:bill|invoice|payment)\b|autopay/i;

/** A mail counts in the first kind that takes it. */
const kinds: [one: string, many: string, subjects: RegExp[]][] = [
  [
    'shipping update',
    'shipping updates',
    [/shipped|(?<!free )shipping|on (?:the|its) way|out for delivery|delivered|arriving|arrived|track|in transit/i],
  ],
  ['order update', 'order updates', [_CM_ORDER_RE]],
  ['bill', 'bills', [_CM_BILL_RE, billDue]],
  ['appointment', 'appointments', [/appointment|reservation|booking|(?:confirm(?:ing|ation)? |reminder).*visit|reschedule|check-?in/i]],
  [
    'promo',
    'promos',
    [
      /% off|save \$|\b(?:sale|deals?|offers?|rewards?)\b|coupon|promo|clearance|last chance|don['’]?t miss|ends (?:tonight|today|soon)/i,
      /free shipping|new arrivals|just dropped|newsletter/i,
    ],
  ],
  ['sent', 'sent', []],
  ['other', 'other', []],
];

/** A batch of mail in one line: "1 shipping update · 2 promos". */
export function _digestGist(messages: readonly { subject?: string; out?: boolean }[]): string {
  const byKind = Map.groupBy(messages, ({ subject = '', out }) =>
    out ? 'sent' : (kinds.find(([, , subjects]) => subjects.some((words) => words.test(subject)))?.[0] ?? 'other'),
  );
  return kinds
    .flatMap(([one, many]) => {
      const count = byKind.get(one)?.length;
      return count ? `${count} ${count === 1 ? one : many}` : [];
    })
    .join(' · ');
}

/** The words of a mail without markup. */
export function _cmPlainText({ plainAll, body, bodyText, html, snippet }: Mail): string {
  return (
    (plainAll || body || bodyText || html || snippet || '')
      .slice(0, 100_000)
      .replace(/<(style|script)\b[^]*?(?:<\/\1>|$)|<\/?[a-z][^<>]*>|&nbsp;/gi, ' ')
      .replace(/&#36;|&dollar;|\bUS ?\$|\bUSD\s?(?=\d)/g, '$')
      .replace(/(?<![$\d.,])(\d[\d,]*\.\d\d) ?USD\b/g, '$$$1')
      .replace(/\s+/g, ' ')
      // Cents that stand raised.
      .replace(/(\$ ?\d[\d,]*) (?=\.\d\d\b)/g, '$1')
  );
}
const commerceText = (mail: Mail): string => `${mail.subject ?? ''} • ${_cmPlainText(mail)}`;

const _CM_MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
const graceDays = 5;

/** The day, `YYYY-MM-DD`, that a text begins with; empty when it begins with none. One without a year is the next such day, or one of the last few. */
export function _cmParseDate(text: string, ref?: string): string {
  const written = text.trim();
  if (/^\d{4}-\d{2}-\d{2}/.test(written)) return written.slice(0, 10);
  const [, name = '', date, year] =
    /^(\d{1,2})\/(\d{1,2})(?:\/(\d{2,4}))?/.exec(written) ??
    /^([a-z]{3,9})\.?\s+(\d{1,2})(?!\d)(?:st|nd|rd|th)?(?:,?\s+(\d{4}))?/i.exec(written) ??
    [];
  const month = /\d/.test(name) ? Number(name) - 1 : _CM_MONTHS.indexOf(name.slice(0, 3).toLowerCase());
  const now = ref ? new Date(ref) : new Date();
  if (!year) return nearestDay(month + 1, Number(date), now, graceDays);
  const day = new Date(Number(year) + (Number(year) < 100 ? 2000 : 0), month, Number(date));
  return day.getMonth() === month ? localDay(day) : '';
}

function amountOf(figure: string | undefined): number | null {
  const amount = Number(figure?.replace(/,(?=\d\d$)/, '.').replaceAll(',', ''));
  return amount > 0 && amount < 1_000_000 ? amount : null;
}

/** A whole figure: "1.250,00" and "1 250.00" are no dollar and a quarter. */
const figure = String.raw`\d[\d,]{0,12}(?:\.\d{2})?(?![.,]?\d| \d{3}[.,]\d\d\b)`;
/** The dollars that follow the first of some labels that has any, else the first figure with cents. */
export function _cmAmountNear(text: string, labels: readonly RegExp[]): number | null {
  const near = labels.map(
    ({ source }) => new RegExp(String.raw`(?:${source})(?: ?\(\d+ items?\))?[^$\d]{0,50}\$\s?(?<figure>${figure})`, 'i'),
  );
  const amounts = [...near, /\$\s?(?<figure>\d[\d,]*\.\d{2})(?![.,]?\d)/].map((pattern) =>
    amountOf(pattern.exec(text)?.groups?.['figure']),
  );
  return amounts.find((amount) => amount !== null) ?? null;
}

/** Money that is no dollars, and is never shown as such. */
export const otherMoney: string = String.raw`[€£¥₹]|\b(?:eur|gbp|chf|sek|nok|dkk|pln|inr|jpy)\b`;
/** What was paid is less than the total where a part of it is still owed. */
const paidSum = new RegExp(
  String.raw`\b(?:(?:total|amount) (?:paid|charged)|you paid|(?:payment|gift|donation|your deposit) of)[:\s|]*(?:usd ?)?\$\s*(${figure})`,
  'gi',
);
const total = rawLines`
  (?<!\bsub[- ]?)\b
  (?:total(?: (?:paid|charged?|amount|price|cost))?|amount(?: (?:paid|charged))?|you paid|(?:payment|gift|donation) of)[:\s|]*
`;
const totalInDollars = new RegExp(String.raw`${total}(?:usd ?)?\$\s*(${figure})`, 'gi');
const totalElsewhere = new RegExp(String.raw`${total}(?:\d[\d.,'’ ]*)?(?:${otherMoney})`, 'i');

const dollarsIn = (text: string, form: RegExp): number[] => [...text.matchAll(form)].flatMap(([, figure]) => amountOf(figure) ?? []);

export interface Receipt {
  payee: string;
  amount: number | null;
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
  const amounts =
    tellsPaid || totals.length || totalElsewhere.test(text) ? totals : dollarsIn(text, new RegExp(String.raw`\$\s*(${figure})`, 'g'));
  return { payee: brand, amount: amounts.length ? Math.max(...amounts) : null };
}

export interface Tracking {
  carrier: string;
  number: string;
  /** Empty where the carrier has no public page. */
  url: string;
}
export interface Order {
  retailer: string;
  orderNo: string;
  tracking: Tracking[];
  status: 'ordered' | 'shipped' | 'out for delivery' | 'delivered';
  amount: number | null;
}

interface Carrier {
  carrier: string;
  numbers: RegExp;
  page?: [host: OutsideService, path: string];
  /** Its numbers are plain digits: they count only in a mail that names it, and only the first three. */
  named?: RegExp;
}
const carriers: Carrier[] = [
  { carrier: 'UPS', numbers: /\b1Z[A-Z0-9]{16}\b/g, page: ['upsUrl', '/track?tracknum='] },
  { carrier: 'USPS', numbers: /\b9[2-5]\d{20,24}\b/g, page: ['uspsUrl', '/go/TrackConfirmAction?tLabels='] },
  { carrier: 'Amazon', numbers: /\bTBA\d{9,15}\b/g },
  {
    carrier: 'FedEx',
    numbers: /(?<![\w-])(?:\d{12}|\d{15}|\d{20,22})(?![\w-])/g,
    page: ['fedexUrl', '/fedextrack/?trknbr='],
    named: /fedex/i,
  },
];

function trackingIn(text: string, config: Config): Tracking[] {
  const found = new Map<string, Tracking>();
  for (const { carrier, numbers, page, named } of carriers) {
    if (named && !named.test(text)) continue;
    const fresh = [...new Set(text.match(numbers))].filter((number) => !found.has(number)).slice(0, named ? 3 : undefined);
    for (const number of fresh) found.set(number, { carrier, number, url: page ? address(config, page[0]) + page[1] + number : '' });
  }
  return [...found.values()];
}

/** An order's number holds a digit: "order confirmation" names none. Small shops count from #1001. */
const orderNumber = new RegExp(
  rawLines`
    order ?(?:confirmation )?(?:number|no\.?|#|:)? ?[:#]? ?(?=[a-z-]*\d)((?:(?<=#)\d{3}|[a-z0-9][a-z0-9-]{3})[a-z0-9-]{1,21})\b
    (?=[\s.,)]|$)
  `,
  'i',
);

const delivering = new RegExp(
  rawLines`
    delivered|shipped|scheduled for delivery|on (?:the|its) way|shipping\s+confirmation|\barriv|
    \b(?:attempted|missed|tried) (?:to )?(?:your )?deliver|delivery attempt
  `,
  'i',
);

function statusOf(subject: string): Order['status'] {
  if (/(?<!\b(?:be|being|not|never|not yet) |n['’]t )\bdelivered\b/i.test(subject)) return 'delivered';
  if (/out for delivery/i.test(subject)) return 'out for delivery';
  return delivering.test(subject) ? 'shipped' : 'ordered';
}

/** What somebody ordered from the user. */
const ofCustomer = new RegExp(
  rawLines`
    \byou(?:['’]ve| have)? (?:just )?(?:received|got) an? (?:new )?order\b(?! (?:confirm|update|number))|
    (?<!\byour )\bnew (?:customer )?order\b.{0,20} from\b|\byou made a sale\b
  `,
  'i',
);
const cameToNothing = /(?:\bnot|n['’]t)(?: be)? (?:placed|completed|processed|confirmed)\b/i;
/** Advertisements have things delivered as well. */
const tellsOfParcel = (subject: string): boolean =>
  /\b(?:order|package|parcel|shipment|purchase|items?)\b|^\W*(?:shipped|delivered|out for delivery)\b/i.test(subject) &&
  !/%|\b(?:free|off|save|sale|get)\b/i.test(subject);

export function _mailExtractOrder(mail: Mail, brand: string, config: Config = {}): Order | undefined {
  const { subject = '' } = mail;
  if (!_CM_ORDER_RE.test(subject) || _CM_BILL_RE.test(subject) || cameToNothing.test(subject)) return undefined;
  const text = commerceText(mail).replace(/\s+/g, ' ');
  if (ofCustomer.test(text)) return undefined;
  const orderNo = /\b\d{3}-\d{7}-\d{7}\b/.exec(text)?.[0] ?? orderNumber.exec(text)?.[1] ?? '';
  const [tracking, status] = [trackingIn(text, config).filter(({ number }) => number !== orderNo), statusOf(subject)];
  if (!orderNo && !tracking.length && (status === 'ordered' || !tellsOfParcel(subject))) return undefined;
  return {
    retailer: brand,
    orderNo,
    tracking,
    status,
    amount: totalElsewhere.test(text)
      ? null
      : _cmAmountNear(text, [/order total/, /grand total/, /total charged/, /(?<!sub[- ]?)total:/, /(?<!sub[- ]?)\btotal\b(?! sav)/]),
  };
}
