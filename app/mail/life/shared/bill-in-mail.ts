import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { anyMonth, readDay } from '#book/records/shared/read-day.ts';
import { _CM_BILL_RE, _CM_PAID_RE } from '#mail/filing/shared/commerce.ts';
import { _cmAmountNear, _cmParseDate, _cmPlainText, moneyAbroad, otherMoney } from '#mail/filing/shared/money-in-mail.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';

export interface BillInMail {
  amount: number | null;
  /** What a bill in another currency asks for, as it is written there: "€ 1.234,50". */
  asked: string;
  /** `YYYY-MM-DD`, or empty. */
  due: string;
  /** Empty for a mail that came under a false name: nobody should be led to pay there. */
  payUrl: string;
}

const month = String.raw`(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]{0,6}`;
const day = rawLines`
  (?:
    \d{1,2}(?:st|nd|rd|th)?[ -]${month}(?:(?:,? |-)\d{4})?|${month}\.? \d{1,2}(?!\d)(?:st|nd|rd|th)?(?:,? \d{4})?|
    \d{1,2}\/\d{1,2}(?:\/\d{2,4})?|\d{1,2}([.-])\d{1,2}\2\d{4}|\d{4}([/-])\d{2}\3\d{2}
  )
`;
const asksFor = rawLines`
  due(?: date)?|pay(?:ment|able)?(?: \$[\d,.]*\d| (?:this|the) (?:amount|bill|balance|invoice))?(?= (?:by|(?:on or )?before)\b)|
  auto[- ]?pay(?: date)?|will be (?:drafted|charged|debited|withdrawn|deducted|collected|made|processed|paid|taken)(?= on\b)|
  will (?:charge|debit|draft) your [a-z ]{4,30}?(?=(?: \$[\d,.]*\d)? on\b)
`;
/** Headings that stand between a table's "Due date" and the day below it. */
const headings = String.raw`(?:(?:account|amount|balance|due|invoice|minimum|number|payment|status|total)\b[ |:]*)*`;
const dueDay = new RegExp(
  rawLines`
    \b(?:${asksFor})\b[: |]*${headings}(?:\$[\d.,]+[ |]*)?
    (?:(?:is|scheduled|on|or|by|for|before|no later than|\d\d?(?::\d\d)? ?[ap]m)\b[: ]*)*(?:[a-z]{3,6}day,? )?(${day})
  `,
  'i',
);
const nextDay = new RegExp(String.raw`^[ |]*(${day})`, 'i');
const dueSoon = /\bdue (?:(today|tomorrow)|in (\d{1,2}) days?)\b/i;
/** A card's least payment stands beside what is owed. */
const amounts = [
  /(?<!minimum )amount due/,
  /total due/,
  /balance due/,
  /(?<!minimum )payment due/,
  /(?:new|statement) balance/,
  /payment of/,
  /please pay/,
  /amount|minimum payment/,
  /total/,
];

/** A date as it is written where the month comes first. Others write the day first, which points, a 13th month or their money show. */
function monthFirst(written: string, isAbroad: boolean): string {
  const [, first, mark, second, rest = ''] = /^(\d{1,2})([/.-])(\d{1,2})(?:[/.-](\d+))?$/.exec(written) ?? [];
  if (!first) return written.replace(/^(\d{4})\/(\d\d)\//, '$1-$2-').replace(/^(\d{1,2})\D{0,2}[ -]([a-z]+)-?/i, '$2 $1 ');
  const isDayFirst = mark === '.' || Number(first) > 12 || (isAbroad && Number(second) <= 12);
  return (isDayFirst ? [second, first] : [first, second]).concat(rest || []).join('/');
}

const dayAbroad = String.raw`(\d{1,2}[./-]\d{1,2}[./-]\d{2,4}|\d{1,2}\.? (?:${anyMonth})\.? \d{4})`;
const asksAbroad = rawLines`
  fällig\p{L}*|zahlbar|zu zahlen|überweisen|abgebucht|eingezogen|à (?:payer|régler)|échéance|prélevée?|prélèvement|
  forfald\p{L}*|betales|te (?:betalen|voldoen)|betaal|uiterlijk|vervaldatum|afgeschreven|geïncasseerd
`;
/** "Fällig am 15.01.2027", "wird am 15.01.2027 abgebucht": the day comes first there. */
const dueAbroad = new RegExp(
  String.raw`(?<!\p{L})(?:(?:${asksAbroad})(?!\p{L})[^.\d]{0,40}${dayAbroad}|${dayAbroad} (?:automatisch )?(?:${asksAbroad})(?!\p{L}))`,
  'iu',
);

/** The day by which a mail asks to be paid; empty when it names none. */
function dueIn(text: string, date: string | undefined, isAbroad: boolean): string {
  const [, behind, ahead] = dueAbroad.exec(text) ?? [];
  const abroad = readDay(behind ?? ahead ?? '', 'day first');
  if (abroad) return abroad;
  const found = dueDay.exec(text);
  const sent = new Date(Date.parse(date ?? '') || Date.now());
  // What "was due on 12/1" lies behind, also where no year is named.
  const from = /\bwas $/i.test(text.slice(0, found?.index ?? 0))
    ? new Date(sent.getFullYear(), sent.getMonth() - 11, sent.getDate())
    : sent;
  // Where "Invoice date" is the heading before, the first day below is its own.
  const isSecond = /\bdate[ |:]*$/i.test(text.slice(0, found?.index ?? 0));
  const named = isSecond ? nextDay.exec(text.slice(found!.index + found![0].length))?.[1] : found?.[1];
  const due = _cmParseDate(monthFirst(named ?? '', isAbroad), from.toISOString());
  const [isSoon, word = '', days] = dueSoon.exec(text) ?? [];
  if (due || !isSoon) return due;
  return localDay(new Date(sent.getFullYear(), sent.getMonth(), sent.getDate() + (days ? Number(days) : Number(/tomorrow/i.test(word)))));
}

/** The sum that is asked for, as it stands after its label: of another currency, nothing, or owed to the reader. */
const asked = new RegExp(
  rawLines`
    \b(?:(?:amount|total|balance|payment) due|(?:account|current|new|statement) balance)\b[^$€£¥₹]{0,40}?
    (?:(?<other>${otherMoney})|(?<owed>[-−]\$|\$[-−(]\d|\$\s?0(?:\.00)?(?![\d.,]*\d)))
  `,
  'i',
);
/** What the user's own customers owe: bookkeeping programs write of that, too. */
const ofCustomer = new RegExp(
  rawLines`
    \bowes? you\b|\binvoice (?:that )?you(?:['’]ve)? sent\b|\b(?:has|have) not (?:yet )?paid (?:your )?invoice\b|
    ^(?:Vraag|Frage|Question|Spørgsmål) |\b[Ww](?:ij|e) betalen\b|\buw factuur (?:\S+ ){0,2}ontvangen\b|
    \b[Yy]our (?:customer|client)['’]s payment\b|^Invoice #?[\w-]*\d[\w-]* to \p{Lu}
  `,
  'u',
);
/** A bank's statement tells what somebody has, and an invoice what a card was charged, until they ask for money. */
const mayAskNothing = /^(?!.*\b(?:bill|due)\b).*(?:\b(?:statement|invoice|facture|faktura|regning)\b|rechnung\b|factuur\b)/i;
const asksForMoney = new RegExp(
  rawLines`
    \b(?:due|payable)\b|\bplease pay\b|\bminimum payment\b|\bautopay\b|\bpay (?:by|now|online|your|my|this|bill|it|the)\b|
    (?<!\p{L})(?:${asksAbroad})(?!\p{L})
  `,
  'iu',
);

const askedAbroad = [
  new RegExp(
    rawLines`
      (?<!\p{L})
      (?:(?:amount|total|balance|payment) due|(?:rechnungs|gesamt|zahl|end)?betrag|zu zahlen|net à payer|montant|beløb|bedrag|te betalen|totaal|total|amount|balance)
      (?!\p{L})[^€£¥₹\d]{0,40}(?<sum>${moneyAbroad})
    `,
    'iu',
  ),
  new RegExp(`(?<sum>${moneyAbroad})`, 'iu'),
];

/** The first link of a mail that says it pays the bill, else one that shows it. */
function payLink(html: string): string {
  const links = [
    ...html.slice(0, 300_000).matchAll(/<a\b[^>]{0,2000}?\bhref\s*=\s*["'](https:\/\/[^"'<>\s]+)["'][^>]*>([^]{0,300}?)<\/a>/gi),
  ].map(([, to = '', words = '']) => ({ to: to.replaceAll('&amp;', '&'), words: words.replace(/<[^>]*>/g, ' ') }));
  const saying = (what: RegExp): string | undefined => links.find(({ words }) => what.test(words))?.to;
  return saying(/\bpay\b/i) ?? saying(/\b(?:view|see)\b.{0,20}\b(?:bill|statement|invoice)\b/i) ?? '';
}

/** What a mail asks to be paid; nothing for one that is no bill, or says that it is paid. */
export function billInMail(
  mail: Pick<AnyMail, 'subject' | 'body' | 'plainAll' | 'html' | 'snippet' | 'date' | 'isForged'>,
): BillInMail | undefined {
  const { subject = '', html = '', date, isForged } = mail;
  if (!_CM_BILL_RE.test(subject) || _CM_PAID_RE.test(subject)) return undefined;
  const text = `${subject} • ${_cmPlainText(mail)}`.replace(/\s+/g, ' ');
  if ((mayAskNothing.test(subject) && !asksForMoney.test(text)) || ofCustomer.test(text)) return undefined;
  const { other, owed } = asked.exec(text)?.groups ?? {};
  if (
    owed ||
    /\bcredit note\b/i.test(subject) ||
    /\bno payment is due\b(?! (?:until|before))|\bno payment (?:is )?(?:needed|required|necessary)\b/i.test(text)
  )
    return undefined;
  const amount = other ? null : _cmAmountNear(text, amounts);
  const abroad = amount ? '' : askedAbroad.map((pattern) => pattern.exec(text)?.groups?.['sum']).find(Boolean);
  const bill = { amount, asked: abroad ?? '', due: dueIn(text, date, Boolean(other)), payUrl: isForged ? '' : payLink(html) };
  // "Your payment due date has changed" asks for nothing.
  return Object.values(bill).some(Boolean) || other || /\b(?:ready|available)\b/i.test(subject) ? bill : undefined;
}
