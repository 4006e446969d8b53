import { inOneWidth, withoutUnseen } from '#core/shared/searched.ts';

interface PhoneNumber {
  /** With a plus sign for a number of another country. */
  digits: string;
  extension: string;
}

/** A number as it is typed on most keyboards; a Japanese one also gives "０６ー６３４５ー１２３４". */
const asKeyed = (phone: unknown): string =>
  inOneWidth(withoutUnseen(String(phone ?? '')))
    .replace(/(?<=\d)[ー−‐‑](?=\d)/g, '-')
    .trim();

/** Of a text with words beside the number, or with two numbers, the digits alone would say something else. */
export function isOnePhone(text: string): boolean {
  return /^\+?(?:[\s().-]*\d){1,15}[\s().-]*(?:,?\s*(?:extension|ext\.?|x|#)\s*\d{1,6})?$/i.test(asKeyed(text));
}

/** What is dialled there for a plus sign: "0049 30 …". */
export const abroadFromEurope: RegExp = /^00\s*(?=[1-9])/;

function read(typed: unknown): PhoneNumber {
  // The zero of "+49 (0)30" is dialled only at home, and sheets make a number of "5035550148".
  const text = asKeyed(typed)
    .replace(/^((?:\+|00)\s*\d{1,3})\s*\(0\)/, '$1')
    .replace(abroadFromEurope, '+')
    .replace(/^(\d{7,15})\.0$/, '$1');
  const [, extension = ''] = /(?:extension|ext\.?|x|#)\s*(\d{1,6})$/i.exec(text) ?? [];
  const digits = (extension ? text.slice(0, text.search(/(?:extension|ext\.?|x|#)\s*\d+$/i)) : text).replace(/\D/g, '');
  return { digits: /^\+(?!\s*1)/.test(text) && digits ? `+${digits}` : digits, extension };
}

const leastDigits = 6;

/** The digits that stay the same however a number is written: no zero before it, no "(0)" after a country, no extension. */
const dialled = (phone: unknown): string =>
  asKeyed(phone)
    .replace(/(?:extension|ext\.?|x|#)\s*\d{1,6}$/i, '')
    .replace('(0)', '')
    .replace(/\D/g, '')
    .replace(/^0+/, '');

/** Tells whether a phone's number is the one that was typed, with or without its country; nothing where no number was. */
export function numberIn(typed: string): ((phone: unknown) => boolean) | undefined {
  // "0221/555 0148": many part the area code so.
  const wanted = isOnePhone(typed.replace(/^([+\d\s()]{2,10})\//, '$1 ')) ? dialled(typed) : '';
  if (wanted.length < leastDigits) return undefined;
  return (phone) => {
    const digits = dialled(phone);
    return digits.length >= leastDigits && (digits.endsWith(wanted) || wanted.endsWith(digits));
  };
}

/** The digits of a phone number, as it is stored. What they alone would lose stays: another country's `+`, an extension. */
export function _digits(typed: unknown): string {
  const { digits, extension } = read(typed);
  return digits && extension ? `${digits}x${extension}` : digits;
}

/** Area, exchange and line of a North American number. No area begins with 0 or 1, as the ten digits of a French number do. */
export function northAmerican(digits: string): string[] | undefined {
  return /^1?([2-9]\d\d)(\d{3})(\d{4})$/.exec(digits)?.slice(1);
}

/** A North American number as `(503) 555-0148`, as records hold it; any other as it is written. */
export function fmtPhoneUS(stored: unknown): string {
  const text = withoutUnseen(String(stored ?? '')).trim();
  const { digits, extension } = read(text);
  const [area, exchange, line] = (isOnePhone(text) && northAmerican(digits)) || [];
  return area ? [`(${area}) ${exchange}-${line}`, extension && `x${extension}`].filter(Boolean).join(' ') : text;
}

/** What a visitor left as their number; empty for "none" or "email me", which many write where a form asks for one. */
export const phoneGiven = (text: string = ''): string => (/\p{Nd}.*\p{Nd}.*\p{Nd}/su.test(text) ? text.trim() : '');

/** The first of two numbers in one cell. A stroke after a few digits parts an area code from its number. */
const firstOfTwo = /^(\+?(?:[\s().-]*\d){7,15}\)?)\s*(?:[/;,|]|or|oder|ou)\s*(?=\+?\(?\d(?:[\s().-]*\d){6})/i;

/** Where another number of the same cell begins: at a sign, or at a word before it, such as "or" and "c:". */
const nextNumber = /[,;/|\n]|\s(?=\p{L}+[.:]?\s*\+?\(?\d(?:[\s().-]*\d){6})/u;

/** The numbers of a cell that holds several, after the whole of it: a stroke may also part an area code from its number. */
export function eachNumber(stored: unknown): string[] {
  const text = String(stored ?? '').trim();
  const parts = text.length < 20 ? [] : text.split(nextNumber);
  return [text, ...(parts.length > 1 ? parts.filter((part) => !/^\s*fax/i.test(part)) : [])];
}

const freeCall = /^((?:\+?1[\s.-]*)?\(?8(?:00|33|44|55|66|77|88)\)?)((?:[\s.-]*[a-z\d]){7})/i;
/** The digit on whose key each letter stands, from A to Z. */
const keys = '22233344455566677778889999';

/** The number of "1-800-FLOWERS". What a longer word has beyond it is not dialled. */
function spelled(text: string): string | undefined {
  const [, area = '', word = ''] = freeCall.exec(text) ?? [];
  const digitOf = (letter: string): string => keys[letter.toLowerCase().charCodeAt(0) - 97] ?? '';
  return /[a-z]{3}/i.test(word) ? area + word.replace(/[a-z]/gi, digitOf) : undefined;
}

/** Visitors write "after 5pm: 503 555 0148 (ask for Dana)": the hour is not dialled. */
function amongWords(text: string): string | undefined {
  return isOnePhone(text) || !/\p{L}/u.test(text)
    ? undefined
    : /\+?\(?\d(?:[\s().-]*\d){6,14}(?:,?\s*(?:extension|ext\.?|x|#)\s*\d{1,6})?/i.exec(text)?.[0];
}

/** The address that calls a number; a phone waits for the line before it dials the extension. */
export function telOf(stored: unknown): string {
  const written = asKeyed(stored);
  const text = firstOfTwo.exec(written)?.[1] ?? spelled(written) ?? amongWords(written) ?? written;
  const { digits, extension } = read(text);
  return `tel:${/^(?:\+|00\s*[1-9])/.test(text) ? '+' : ''}${digits.replace('+', '')}${extension && `,${extension}`}`;
}
