/** What a partner's page leaves out: amounts of money, and the words of mails. */
import type { Block } from '#zones/hub/shared/blocks.ts';

const codes = 'USD|EUR|GBP|CHF|CAD|AUD|NOK|SEK|DKK|PLN|CZK|JPY|INR';
const sign = String.raw`(?:(?:\b[A-Z]{1,2})?\$|[€£¥₹])`;
const ahead = String.raw`(?:${sign}|\b(?:${codes}))`;
const behind = String.raw`(?:[$€£¥₹]|zł|kr\b|\b(?:${codes}|dollars?|euros?|pounds?|kroner|kronor|franken|francs?)\b)`;
/** `184,000`, `184 000`, `184.000,-` and `1,2 Mio.` */
const digits = String.raw`(?:(?<!\d)\d{1,3}(?:[ \u00a0\u202f]\d{3})+(?!\d)|\d[\d.,'’\u00a0\u202f]*)(?:[-–]{1,2}(?![\w-]))?`;
const unit = String.raw`(?:\s?(?:k|m|mn|bn|thousand|million|billion|(?:mio|mrd|tsd)\b\.?|t(?=\s?€))(?!\w))?`;
const amount = `${digits}${unit}`;
const money = new RegExp(String.raw`${ahead}\s?${amount}(?:[-–]${ahead}?${amount})?|(?:\d[\d.,]*[-–])?${amount}\s?${behind}`, 'gi');

/** A known amount in each way of writing it, so that one without a currency goes too. */
function writtenAs(value: number): RegExp | [] {
  const whole = Math.round(value);
  if (whole < 1000) return [];
  const groups = whole.toLocaleString('en-US').split(',');
  const short = [1000, 1_000_000].flatMap((unit) => {
    const of = whole / unit;
    return of >= 1
      ? `${String(Math.round(of * 10) / 10).replace('.', '[.,]')}\\s?${unit === 1000 ? '(?:k|thousand)' : '(?:m|mn|million)'}\\b`
      : [];
  });
  // Four digits alone may be a year.
  const isYear = whole > 1900 && whole < 2100;
  const between = `[.,'’ \\u00a0\\u202f]${isYear ? '' : '?'}`;
  return new RegExp(`(?<![\\d.,])(?:${[groups.join(between), ...short].join('|')})(?![\\d])`, 'gi');
}

/** The text without any amount of money; `known` are amounts that must go in whichever way they are written. */
export function withoutMoney(text: string, known: readonly number[] = []): string {
  const bare = known.flatMap(writtenAs).reduce((left, form) => left.replace(form, ''), text.replace(money, ''));
  if (bare === text) return text;
  return bare
    .replace(/\(\s*\)/g, '')
    .replace(/ · (?= · |$)/gm, '')
    .replace(/(\S)[^\S\n]{2,}/g, '$1 ')
    .replace(/[^\S\n]+([.,;:!?)])/g, '$1')
    .replace(/[^\S\n]+$/gm, '');
}

const untouched = new Set([
  'id',
  'cid',
  'url',
  'zone',
  'h',
  'logo',
  'photo',
  'image',
  'website',
  'email',
  'phone',
  'at',
  'day',
  'closeDate',
  'due',
]);

/** The same for every text inside a value; ids, addresses and days stay whole. */
export function withoutMoneyIn<Value>(value: Value, known: readonly number[] = []): Value {
  if (typeof value === 'string') return withoutMoney(value, known) as Value;
  if (Array.isArray(value)) return value.map((one: unknown) => withoutMoneyIn(one, known)) as Value;
  if (value === null || typeof value !== 'object') return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => [key, untouched.has(key) ? inner : withoutMoneyIn(inner as unknown, known)]),
  ) as Value;
}

type Item = NonNullable<NonNullable<Block['log']>[number]['items']>[number];

/** A day's mail on a partner's page is only a mark that there was some, and how much. */
export function mailItem({ n = 1 }: Item): Item {
  const count = Math.max(0, Math.round(n));
  return { k: 'email', t: 'Email', x: '', ...(count > 1 && { n: count }) };
}
const isMail = ({ k }: Item): boolean => k === 'email';

export function noMail(block: Block): Block {
  const log = Array.isArray(block.log) ? block.log : [];
  if (!log.some(({ items = [] }) => items.some(isMail))) return block;
  return {
    ...block,
    body: block.body?.split('\n')[0],
    log: log.map((day) => ({ ...day, items: day.items?.map((item) => (isMail(item) ? mailItem(item) : item)) })),
  };
}
export function hasMailWords({ log = [] }: Block): boolean {
  return log.some(({ items = [] }) => items.some((item) => isMail(item) && (item.x || item.t !== 'Email')));
}

/** A block as a partner gets it. */
export function forPartner(block: Block, withTranscript = false, known: readonly number[] = []): Block {
  const { docs: _, calls, ...rest } = noMail(block);
  const scrub = (text: string | undefined): string => withoutMoney(text ?? '', known);
  return {
    ...rest,
    ...(rest.body && { body: scrub(rest.body) }),
    ...(rest.log && {
      log: rest.log.map((day) => ({ ...day, items: day.items?.map((item) => ({ ...item, t: scrub(item.t), x: scrub(item.x) })) })),
    }),
    ...(calls && {
      calls: calls.map(({ id, title, at, summary, transcript }) => ({
        id,
        title: scrub(title),
        at,
        summary: scrub(summary),
        url: '',
        ...(withTranscript && transcript && { transcript: scrub(transcript) }),
      })),
    }),
  };
}
