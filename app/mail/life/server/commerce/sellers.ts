/** Whom a shop's or a biller's mail is from: many write through a service, and brands write their names in their own way. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { unaccented, writtenOut } from '#core/shared/searched.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';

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
export function sellerIn({ subject = '', fromName = '' }: Email, domain: string, brand: string): string {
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

/** The biller that a subject names; empty when it names none. */
export const billerIn = (subject: string): string => (biller.exec(subject) ?? whoBills.exec(subject))?.[1] ?? '';
