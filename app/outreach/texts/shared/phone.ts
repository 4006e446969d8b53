/** North American phone numbers, in the one form in which they are compared, stored and texted. */
import { firstText } from '#book/records/shared/first-text.ts';
import { abroadFromEurope, eachNumber, telOf } from '#book/records/shared/phone-number.ts';

export interface Phone {
  /** The ten of the line, without country code or extension. */
  digits: string;
  ext: string;
  /** Tells numbers apart: a line with an extension is another than the line without. */
  key: string;
  display: string;
  e164: string;
}

const extension = /(?:extension|ext|ex|xt|x)[\s.:#-]*(\d{1,6})\s*$/i;

/** Null for anything else, also for a number of another country that happens to have ten digits. */
export function _phoneNormalize(value: unknown): Phone | null {
  const text = String(value ?? '');
  const found = extension.exec(text);
  const [line, ext] = [text.slice(0, found?.index), found?.[1] ?? ''];
  const all = line.replace(/\D/g, '');
  const hasOwnCode = all.length === 11 && all.startsWith('1');
  const digits = hasOwnCode ? all.slice(1) : all;
  if (/^\D*\+/.test(line) && !hasOwnCode) return null;
  if (!/^[2-9]\d\d(?!000)\d{7}$/.test(digits) || /^(\d)\1+$/.test(digits)) return null;
  const display = `(${digits.slice(0, 3)}) ${digits.slice(3, 6)}-${digits.slice(6)}${ext && ` x${ext}`}`;
  return { digits, ext, key: ext ? `${digits}x${ext}` : digits, display, e164: `+1${digits}` };
}

export const lastTen = (value: unknown): string =>
  String(value ?? '')
    .replace(/\D/g, '')
    .slice(-10);

export const phoneFields = ['mobile', 'phone', 'directPhone', 'workPhone'] as const;
const separators = /([,;/])/;

/** Numbers that name another country; parts of some look like one at home. */
export const numbersAbroad: RegExp = /\+[2-9][\d\u00a0 ()./-]{6,20}\d/g;

/** A number of another country, which only its `+` tells from one at home. Its `digits` begin with that. */
function fromAbroad(text: string): Phone | null {
  // A stroke may part the area from the number: "+49 171/1234567".
  const digits = text
    .trim()
    .replace(abroadFromEurope, '+')
    .replace(/^(\+(?:\D*\d){3,7}\D*)\//, '$1')
    .replace(/\(0\)|[\s().-]/g, '');
  return /^\+[2-9]\d{6,14}$/.test(digits) ? { digits, ext: '', key: digits, display: text.trim(), e164: digits } : null;
}

/** A number at home, or one that names its country. */
export const readPhone = (text: string): Phone | null => _phoneNormalize(text) ?? fromAbroad(text);

/** A contact's numbers, the mobile first. */
export function _smsPhonesOf(contact: object): Phone[] {
  const written = phoneFields.flatMap((field) => eachNumber(firstText(contact, field)));
  // Beside words with figures of their own, such as "after 5pm", it is the number that a press would call.
  const phones = written.flatMap((text) => readPhone(text) ?? readPhone(telOf(text).replace('tel:', '')) ?? []);
  return [...new Map(phones.map((phone) => [phone.key, phone])).values()];
}

/** Writes each number of a field in its display form. One with words beside it stays as typed, or the words would be lost. */
export function _zvPhoneFieldFmt(value: unknown): string {
  const text = String(value ?? '')
    .replace(/(?<=\S)\s*(?:<tel:[^>]*>|\(tel:[^)]*\))/g, '')
    .trim();
  const segments = text.split(separators);
  const written = segments.map((segment) => {
    const phone = /\p{L}/u.test(segment.replace(extension, '')) ? null : _phoneNormalize(segment);
    return phone ? segment.replace(segment.trim(), phone.display) : segment;
  });
  return written.every((segment, at) => segment === segments[at])
    ? text
    : written
        .join('')
        .replace(/\s{2,}/g, ' ')
        .trim();
}

export interface FoundPhone extends Pick<Phone, 'display' | 'e164' | 'digits'> {
  /** A word or a label before it names a phone. */
  labeled: boolean;
  fax: boolean;
}

/** Mail programs write blanks and hyphens that don't break. */
const phoneShape =
  /(?:\+1[ \u00a0.-]*)?(?:\(\d{3}\)(?=\d)|(?:\(\d{3}\)|\d{3})[ \u00a0.\u2010\u2011-]\s?)\d{3}[ \u00a0.\u2010\u2011-]\d{4}\b/g;
const otherFigure =
  /(?:\d|[$#]\s*|(?:order|invoice|account|tracking|ref|reference|conf|confirmation|case|policy|zip|ein|tax|\bid)\s*(?:no\.?|number|#|:)?\s*)$/i;
const phoneLabel =
  /(?:call|phone|tel|direct|mobile|cell|office|fax|contact us|reach us|questions)[^.]{0,40}$|(?:^|[\s>|(])[ptmof](?:[:.]\s*|\s+)$/i;
/** What names the number before is no label of this one. */
const faxLabel = /fax(?![^.]*(?:\d{4}|•))[^.]{0,20}$|(?:^|[\s>|(])f(?:[:.]\s*|\s+)$/i;

/** The numbers in a mail, the likeliest first; orders, amounts and parts of longer figures are none. */
export function _phoneCandidates(text: string, subject = ''): FoundPhone[] {
  const searched = `${subject} • ${text}`.slice(0, 20_000).replace(numbersAbroad, ' • ');
  const found = new Map<string, FoundPhone>();
  for (const { 0: number, index } of searched.matchAll(phoneShape)) {
    if (found.size >= 24) break;
    const before = searched.slice(Math.max(0, index - 24), index);
    const phone = otherFigure.test(before) || /[\d-]/.test(searched.charAt(index + number.length)) ? null : _phoneNormalize(number);
    if (!phone || found.has(phone.digits)) continue;
    const { display, e164, digits } = phone;
    found.set(digits, { display, e164, digits, labeled: phoneLabel.test(before), fax: faxLabel.test(before) });
  }
  return [...found.values()].toSorted((a, b) => Number(b.labeled) - Number(a.labeled) || Number(a.fax) - Number(b.fax)).slice(0, 4);
}
