/** Payments that a mail tells of. */
import { rawLines } from '#core/shared/raw-lines.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { withoutPadding } from '#mail/mailbox/shared/reading/padding.ts';
import { normal } from '#packs/registry/shared/fields.ts';

export interface VenmoPayment {
  payer: string;
  amount: number;
  note: string;
  paidDate: string;
  sourceId: string;
}
const notThePayersWords = new RegExp(
  rawLines`
    paid you|venmo|transaction|\$ ?\d|privacy|help center|unsubscribe|payment id|download|app store|google play|completed|pending|
    money credited|copyright|inc\.|©|view in browser|^@|^\d{1,2}/\d{1,2}
  `,
  'i',
);

/** The payer and the amount in "Ann Lee paid you $45.00", or "Ann Lee paid your $45.00 request" where the user asked for it. */
export const paidBySubject = (subject: unknown): RegExpExecArray | null =>
  /^(.*?) paid your? \$ ?([\d,]+(?:\.\d{1,2})?)(?![\d,])/i.exec(
    String(subject ?? '')
      .replace(/\s+/g, ' ')
      .trim(),
  );

/** Reads a mail that tells of a payment to the user; undefined for any other mail. */
export function venmoParse(mail: AnyRecord & { [field: string]: unknown }): VenmoPayment | undefined {
  const read = (...fields: string[]): string => String(fields.map((field) => mail[field]).find(Boolean) ?? '');
  const [, domain = ''] = /@([\w.-]+)/.exec(read('from', 'addr')) ?? [];
  if (!/(?:^|\.)venmo\.com$/i.test(domain)) return undefined;
  const [, before = '', digits = ''] = paidBySubject(read('subject')) ?? [];
  const payer = before.replace(/^fwd?: ?/i, '').trim();
  const amount = Number(digits.replaceAll(',', ''));
  if (!payer || /^you\b/i.test(payer) || !(amount > 0)) return undefined;
  const lines = withoutPadding(read('text', 'bodyText', 'body'))
    .replace(/<[^>]{0,2000}>/g, '\n')
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&amp;', '&')
    .split('\n')
    .map((line) => line.replace(/\s+/g, ' ').trim());
  // The amount often stands in pieces, each on its own line.
  const isTheirs = (line: string): boolean => !notThePayersWords.test(line) && normal(line) !== normal(payer) && !digits.includes(line);
  const note = lines.find((line) => line.length >= 2 && line.length < 200 && isTheirs(line)) ?? '';
  return { payer, amount, note, paidDate: _cfDayOf(read('date', 'sentAt', 'at', 'createdAt')), sourceId: read('messageId', 'id') };
}
