/** A person out of a few highlighted lines, such as a signature. */
import { capital } from '#core/shared/capital.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { beforeCredentials, withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { northAmerican } from '#book/records/shared/phone-number.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ebParseHeaderWho, _ebQuoteHeader } from '#mail/mailbox/shared/reading/boundary.ts';
import { greetsSomebody } from '#mail/mailbox/shared/reading/greeting.ts';
import { _ebExtractWho } from '#mail/mailbox/shared/reading/names.ts';
import { _CAP_SIGNOFF_RE, _capIsOrgLine, _SIG_TITLE_RE } from '#mail/mailbox/shared/reading/signature.ts';
import { numbersAbroad } from '#outreach/texts/shared/phone.ts';

const shape =
  /(?:\+?1[\s.-]*)?(?:\(\d{3}\)|(?<!\d)\d{3})[\s.-]\s?\d{3}[\s.-]\d{4}(?!\d)(?:[\s,]*(?:extension|ext|ex|xt|x)[\s.:#-]*(\d{1,6}))?/gi;
/** Mail programs write hyphens that don't break, and dashes: "503–555–0148". A longer figure before a dash is a year or a day. */
const withHyphens = (text: string): string => text.replace(/[\u2010\u2011]|(?<=(?<!\d)\d{3})\u2013(?=\d{3})/g, '-');

/** Two whole numbers on one line: "01 23 45 67 89 / 06 12 34 56 78". After an area code the stroke belongs to its number. */
const betweenNumbers = /(?<=(?:\d[ ().-]{0,2}){8})(?: ?\/ ?| (?=\())(?=[+(]{0,2}(?:\d[ ().-]{0,2}){8})/g;
const numbersApart = (text: string): string => withHyphens(text).replace(betweenNumbers, ', ');

/** What signatures call a mobile. */
export const mobileWords = 'mob(?:il[eo]?|iel)?|handy|natel|gsm|port(?:able)?|m[óo]vil|cel(?:l|ular|lulare)?';
const phoneLabel = `(?:t[ée]l(?:[ée]phone|efon)?|phone|fon|${mobileWords}|direct|direkt|durchwahl|office|[tmp])`;
/** A number with the zero that is dialled at home: only a word before it, or a line of its own, tells it from other figures. */
const withZero = new RegExp(
  String.raw`(?:(?<!\p{L})${phoneLabel}[ .:]*|^[ \t]*(?=[\d ()/.-]+$)(?!\d+[./]\d+[./]\d{4}))(\(?0[\d ()/.-]+\d)`,
  'gimu',
);

/** The numbers of a text in the form in which they are stored: the North American ones, those that name their country, and others. */
export function phonesIn(given: string): string[] {
  const text = withoutFax(numbersApart(given));
  const abroad = (text.match(numbersAbroad) ?? []).map((written) => written.replace(/\s*\/\s*/g, ' '));
  const found = [...text.replace(numbersAbroad, ' ').matchAll(shape)].flatMap(([written, extension = '']) => {
    const core = extension ? written.slice(0, written.lastIndexOf(extension)) : written;
    const digits = core.replace(/\D/g, '').replace(/^1(?=\d{10}$)/, '');
    const [, area, exchange, line] = /^([2-9]\d\d)(\d{3})(\d{4})$/.exec(digits) ?? [];
    return area ? [`(${area}) ${exchange}-${line}${extension && ` x${extension}`}`] : [];
  });
  const atHome = [...text.matchAll(withZero)].flatMap(([, written = '']) => anyPhoneIn(written) || []);
  return [...new Set([...found, ...abroad, ...atHome])];
}

/** The first of them; empty without any. */
export function _phoneFromText(text: string): string {
  return phonesIn(text)[0] ?? '';
}

const anyNumber = /(?:\+|(?<![\p{L}\d./-]|\d:))\(?\d[\d ()./-]{5,20}\d(?![\d-])((?:,? )?(?:extension|ext|x)[ .:#]*\d{1,6}(?!\d))?/giu;
/** A day, a span of years, and a long postcode. */
const noPhone = /^(?:\d{1,4}([./-])\d{1,2}\1\d{1,4}|\d{4} ?- ?\d{4}|\d{5}-\d{4})$/;
const ofRegisters = new RegExp(
  rawLines`
    \b(?:iban|bic|vat|ust|hrb|rcs|sire[nt]|steuer\p{L}*|tax|passcode|(?:meeting|conference)[ -]id|org\.? ?n[or]\.?|regist\p{L}*|company n(?:o|umber))(?!\p{L})|
    ^\s*(?:tele)?fax\b
  `,
  'iu',
);

/** "Tel./Fax" is a phone's number, too. */
const faxNumber = /(?<!\p{L}|\p{L}\.? ?[/&+] ?)(?:\p{L}{0,12}fax\p{L}{0,8}|f)[ .:]*(?=[+(\d])[\d ()+./-]+/giu;

export const withoutFax = (text: string): string => text.replace(faxNumber, ' ');

/** The first number of any country, as it is written; signatures also hold the numbers of banks, registers and licences, mostly in one run. */
export function anyPhoneIn(text: string): string {
  const lines = withoutFax(numbersApart(text))
    .split('\n')
    .filter((line) => !ofRegisters.test(line));
  const numbers = lines.flatMap((line) => [...line.matchAll(anyNumber)]);
  const isPhone = (number: string): boolean => !noPhone.test(number) && /^\d{8,15}$/.test(number.replace(/\D/g, ''));
  const phones = numbers.flatMap(([found, extension = '']) => (isPhone(found.slice(0, found.length - extension.length)) ? found : []));
  return phones.find((phone) => /\D/.test(phone) || northAmerican(phone)) ?? phones[0] ?? '';
}

const nameLabel = new RegExp(
  rawLines`
    ^(?:(?:your|full|contact|ihr|votre) )?
    (?:contact(?: person)?|kontakt(?:person)?|ansprechpartner(?:in)?|name|vor- und nachname|nom|nombre|naam|nome|(?:job )?title|position|funktion|fonction)[ \u00a0]?:\s*(?=\S)
  `,
  'i',
);
const firmLabel =
  /^(?:company|organi[sz]ation|business|firma|unternehmen|entreprise|soci[ée]t[ée]|empresa|azienda|bedrijf)(?: name)?[ \u00a0]?:\s*(?=\S)/i;

/** A line of a form that was pasted, "Name: Ann Lee", without its label, and without the stars by which plain text marks bold words. */
export const unlabelled = (line: string): string =>
  line.replace(/(?<![\p{L}\d*])\*([^\s*](?:[^*]*[^\s*])?)\*(?![\p{L}\d*])/gu, '$1').replace(nameLabel, '');

/** What a pasted form says under "Company:"; empty for any other line. */
export const firmUnder = (line: string): string => (firmLabel.test(line) ? line.replace(firmLabel, '').trim() : '');

/** "Sent: Monday", "Talk to you then" and "Thanks for that." are no names, though they are as short. */
const isSaid = (line: string): boolean =>
  greetsSomebody(line) || /^[\p{L} ]+:|[!?:]$|\p{Ll}{3}\.$/u.test(line) || (/^\p{Lu}/u.test(line) && / (?!della )\p{Ll}{4}/u.test(line));

/** The name that a header or the line over a quote gives an address: "From: Lee, Ann <ann@lee.example>", "On Monday Ann Lee <…> wrote:". */
function namedInHeader(lines: readonly string[], email: string): string {
  const line = lines.find((one) => email && one.toLowerCase().includes(`<${email}`)) ?? '';
  return _ebQuoteHeader(line) ? _ebParseHeaderWho([line], 0).who : _ebExtractWho(line.replace(/^[\p{L} -]+:\s*/u, ''));
}

export interface PersonInText {
  first: string;
  last: string;
  email: string;
  phone: string;
}

/** "Ann Lee, Buyer" and "Thanks, Ann Lee" have more than a name on their line. */
function besideName(part: string): string[] {
  const [, before = '', after = ''] = /^(.+?)(?:,| [–—-]) +(.+)$/.exec(part) ?? [];
  const isMore = _CAP_SIGNOFF_RE.test(before) || (_SIG_TITLE_RE.test(after) && !_SIG_TITLE_RE.test(before));
  return isMore ? [before, after] : [part];
}

/** "Ann Lee, 503-555-0148" and "Contact: Ann Lee ann@lee.example" without what follows the name. */
const besideNumber = (part: string): string =>
  /^(?:[\p{L} ]+: *)?(\p{Lu}[^\d@:,;]*[\p{L}.])[ ,;:–—-]+(?:[+(]*\d|[^\s@]+@)/u.exec(part)?.[1] ?? '';

/** Many signatures stand in one line, with strokes or dots between their parts, or in the cells of a table. */
const partsOf = (text: string): string[] => text.split(/[\n\t]|\s*\|\s*|\s+[·•]\s+/).flatMap((part) => besideName(part.trim()));

/** A name without "i. A." before it and "(she/her)" behind. */
export const plainName = (line: string): string =>
  line.replace(/^(?:i\. ?[AaVv]\.|ppa\.) ?(?=\p{Lu})/u, '').replace(/\s*\((?:she|he|they|sie|er|elle|il)\b[^()]*\)$/i, '');

export function personIn(given: string): PersonInText {
  const text = withHyphens(given)
    .split('\n')
    .map((line) => unlabelled(plainName(line.trim())))
    .join('\n');
  const email = firstAddress(text);
  const phone = anyPhoneIn(text);
  const isName = (line: string): boolean => {
    const { length } = withoutTitle(line).split(/\s+/);
    const isOther =
      isSaid(line) ||
      line.includes('@') ||
      (phone && line.includes(phone)) ||
      _CAP_SIGNOFF_RE.test(line) ||
      _capIsOrgLine(line) ||
      _SIG_TITLE_RE.test(line);
    return !isOther && length >= 2 && length <= 4 && line.length < 48;
  };
  const local = email.slice(0, email.indexOf('@'));
  const parts = partsOf(text);
  const names = [namedInHeader(parts, email), ...parts].filter(isName);
  // The firm's name may stand above its person's.
  const ofAddress = names.find((name) => name.split(' ').some((word) => word.length > 2 && local.includes(word.toLowerCase())));
  const name = ofAddress ?? names[0] ?? parts.map(besideNumber).find(isName) ?? local.split(/[._]+/).map(capital).join(' ');
  return { ...splitName(beforeCredentials(name)), email, phone };
}

/** The firm that a few highlighted lines name, and its site; both empty where they name none. */
export function companyIn(text: string): { name: string; site: string } {
  const address = /(?:https?:\/\/|www\.)[\p{L}\p{M}\d.-]+\.\p{L}{2,}/iu.exec(text)?.[0] ?? firstAddress(text).replace(/.*@/, '');
  const { dom, brand } = _domainBrand(domOf(address));
  const site = isFreeMail(dom) ? '' : dom;
  const parts = partsOf(text);
  const named = parts.map(firmUnder).find(Boolean) ?? parts.find((part) => part.length <= 60 && !part.includes('@') && _capIsOrgLine(part));
  return { name: named ?? (site && brand), site };
}
