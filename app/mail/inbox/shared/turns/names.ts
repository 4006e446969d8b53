/** People out of header tokens, in every shape that mail programs write them. Bad input gives an empty text, never an error. */
import { capital } from '#core/shared/capital.ts';
import { _emailHeaderAddrs, firstAddress, inOrder } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { isOnePhone, northAmerican } from '#book/records/shared/phone-number.ts';
import { noAnswerAddress } from '#mail/mailbox/shared/no-answer.ts';

const asText = (value: unknown): string => String(value ?? '').trim();

/** Without the copy of an address that a conversion from HTML leaves behind: `ann@…<mailto:ann@…>`, `Ann [mailto:ann@…]`. */
export function _zvCutMailto(token: unknown): string {
  return asText(token)
    .replace(/<mailto:[^>]*>?|\[mailto:[^\]]*\]?|\(mailto:[^)]*\)?/gi, '')
    .replace(/mailto:/i, '')
    .replace(/ {2,}/g, ' ')
    .trim();
}

/** The first address in any text, in lower case. */
export function _zvAddrScan(text: unknown): string {
  return firstAddress(asText(text));
}

/** The address of a header token. One that stands in the display name never passes for it. */
export function _zvBareAddr(token: unknown): string {
  return _emailHeaderAddrs(token)[0]?.email ?? '';
}

/** The same, but a text without an address, such as a domain, comes back in lower case. */
export function _cleanEmailAddr(token: unknown): string {
  return _zvBareAddr(token) || asText(token).replace(/["<>]/g, '').trim().toLowerCase();
}

/** The addresses of a header line, each once. */
export function _inboxAddrsIn(line: unknown): string[] {
  return [...new Set(_emailHeaderAddrs(line).map(({ email }) => email))];
}

/** What follows the at sign of a bare address. */
export function domainOf(address: string): string {
  const at = address.lastIndexOf('@');
  return at > 0 ? address.slice(at + 1).toLowerCase() : '';
}

/** "Last, First" as it is said; "Ann Lee, PhD" stays, and the name of a firm that the address bears out. */
export const _zvNameFlip = (name: string, address?: string): string => inOrder(name.trim().replace(/^,\s*|\s*,$/g, ''), address);

/** The name that a header token gives its first person, as it is written there; empty for an address alone. */
export function writtenName(token: unknown): string {
  const text = _zvCutMailto(token);
  const quoted = /^"((?:[^"\\]|\\.)+)"/.exec(text)?.[1]?.replace(/\\(.)/g, '$1');
  const name = (quoted ?? text).replace(/<.*/s, '').replaceAll('"', '');
  // An address is no name, least of all somebody else's.
  return (
    name
      .replace(/\S*@.*/s, '')
      // A mailing list quotes its writers: 'Ann Lee' via Sales.
      .replace(/^\s*'(.+?)'(?!\p{L})/u, '$1')
      .replace(/^[\s']+|[\s',;]+$/g, '')
      .trim()
  );
}

/** `ann.lee@…` as "Ann Lee". */
export function nameFromLocal(address: string): string {
  const [local = ''] = address.split('@');
  return local
    .split(/[._-]+/)
    .filter(Boolean)
    .map(capital)
    .join(' ');
}

/** A name as it is compared: its letters and digits, of whatever script, in lower case. */
export function lettersOf(text: string): string {
  return text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');
}

/** Mailboxes that name a function, not a person. */
export const _ZV_GENERIC_LOCALS: ReadonlySet<string> = new Set(
  `hello hi info mail email contact team support help admin sales service services billing account accounts news newsletter newsletters
  notification notifications notify alert alerts update updates marketing offers promo promotions noreply nonreply donotreply reply welcome
  customerservice customercare care feedback member members membership rewards receipts receipt orders order shipping invoice invoices
  statements statement security verify verification office kontakt anfrage buero einkauf verkauf vertrieb rechnung bestellung contacto ventas`.split(
    /\s+/,
  ),
);

/** Of a header's name and the one on record, the record's only where it spells the other out: "Ann L" gains "Ann Lee". */
export function _zvRicherName(hdr: string, known: string): string {
  const [given, filed] = [asText(hdr), asText(known)];
  if (!given || !filed) return given || filed;
  const wordsOf = (name: string): string[] => name.toLowerCase().match(/\p{L}+/gu) ?? [];
  const [few, many] = [wordsOf(given), wordsOf(filed)];
  const isLonger = many.length > few.length || filed.length > given.length;
  return few.length && few[0] === many[0] && isLonger && few.every((word, at) => many[at]?.startsWith(word)) ? filed : given;
}

/** A phone number as it is printed for the other party; what is no number stays as it was typed. */
export function _zvPhoneFmt(typed: unknown): string {
  const text = asText(typed);
  const [, rest = text, extension] = /^(.*?)[\s,;]*(?:extension|ext|x)[\s.:#]*(\d{1,6})$/i.exec(text) ?? [];
  const digits = rest.replace(/\D/g, '');
  const isAbroad = rest.startsWith('+');
  const [area, exchange, line] = (!isAbroad || digits.startsWith('1') ? northAmerican(digits) : undefined) ?? [];
  // Without what stands between them, two numbers would read as one.
  const abroad = isAbroad && digits.length >= 7 && isOnePhone(rest) && `+${rest.replace(/[^\d\s().-]/g, '').replace(/\s+/g, ' ')}`;
  const number = area ? `(${area}) ${exchange}-${line}` : abroad;
  if (!number) return text;
  return extension ? `${number} ext. ${extension}` : number;
}

const services = new RegExp(rawLines`
  ^(?:
    docusign\.(?:com|net)|(?:adobesign|echosign|hellosign|calendly|(?:app\.)?smartsheet)\.com|zoom\.us|
    (?:email\.)?teams\.microsoft\.com|
    (?:fireflies|otter|read)\.ai|fathom\.video|tldv\.io
  )$
`);
const machines =
  /^(?:automations?|notifications?|notify|alerts?|system|robot|bot|calendar-notification|document\.signatures|signatures?|docusign|esign|support)$/;

/** Whether an address belongs to a machine, which no reply starts with. */
export function _msgvIsRobot(address: string): boolean {
  const [local = '', domain = ''] = asText(address).toLowerCase().split('@');
  return machines.test(local) || services.test(domain) || noAnswerAddress(address);
}
