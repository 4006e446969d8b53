/** What a signature tells of whoever signed. */
import { domOf } from '#core/shared/domain.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { anyPhoneIn, plainName } from '#mail/capture/shared/person-in-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { withoutNotice } from '#mail/mailbox/shared/reading/added.ts';
import { _sigTitleLine, _titleNotTheirs, _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';
import { ownLines } from './replies.ts';

export type Signature = Record<'linkedIn' | 'phone' | 'title' | 'companyUrl', string>;

const longestSignature = 15;

const plainLetters = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[’‘`´]/g, "'")
    .toLowerCase();

/** "Dr. Ann M. Lee" as the record has her. */
const shortName = (line: string): string => withoutTitle(plainName(line)).replace(/^(\p{L}{2,})(?: \p{Lu}\.?)+ (?=\p{Lu})/u, '$1 ');

/** The lines below the sender's name, or below their sign-off. */
function signatureLines(body: string, givenName: string): string[] {
  const name = shortName(givenName);
  // As plain text, some mail programs write what is bold between asterisks.
  const lines = ownLines(withoutNotice(body))
    .slice(-longestSignature)
    .map((line) => line.replaceAll('*', '').trim());
  const key = plainLetters(name);
  // "Ann Lee will join" is no signature, nor is "Ann Lee's assistant".
  const isName = (line: string): boolean =>
    line.length < 100 && plainLetters(line).startsWith(key) && /^\s*(?:$|[^\p{L}\s'’]|\p{Lu}{2,5}(?!\p{L}))/u.test(line.slice(name.length));
  const named = name ? lines.findLastIndex((line) => isName(shortName(line))) : -1;
  if (named >= 0) return [shortName(lines[named]!).slice(name.length), ...lines.slice(named + 1)];
  const signed = lines.findLastIndex((line) => _CAP_SIGNOFF_RE.test(line) || /^--$/.test(line));
  const below = signed < 0 ? [] : lines.slice(signed + 1);
  // An assistant may have written it, and signed with their own name.
  const isTheirs = !key || key.split(/\s+/).some((part) => plainLetters(below[0] ?? '').includes(part));
  return isTheirs ? below : [];
}

/** Numbers that are no telephone's. */
const otherNumber = new RegExp(
  rawLines`
    fax|^f\b|https?:|
    \b(?:
      id|pin|vat|ust\S*|iban|hrb|siret|reg\S*|company n\S+|licen[sc]e|lic|order|invoice|customer|account|case|ticket|ref\S*|
      kunden\S*|auftrag\S*
    )\b
  `,
  'i',
);
/** A firm's or department's name, and its slogan, hold the words of titles too. */
const noTitle = /^[^,|]*\b(?:inc|llc|ltd|gmbh|corp|plc|department|dept)\b|^(?:we|our|your|i|the|call|book|meet|visit|ask)\b|:|[.!?]$/i;

export function _sigHarvest(body: string, html: string, email: string, name: string): Signature {
  const pieces = signatureLines(body, name).flatMap((line) => line.replace(/^[\s,]+/, '').split(/\s*[|·•]\s*/));
  const profile = /linkedin\.com\/in\/[\w%-]+/gi;
  const names = name.toLowerCase().match(/[a-z]{3,}/g) ?? [];
  // The HTML holds the quoted mails too, so a profile there must bear the person's name.
  const own =
    pieces.join(' ').match(profile)?.[0] ??
    html.match(profile)?.find((link) => names.some((part) => link.toLowerCase().includes(part, 16)));
  const domain = email.toLowerCase().replace(/^.*@/, '');
  const sites = pieces.flatMap((piece) => piece.match(/(?<![@\w.-])(?:https?:\/\/)?[\w-]+(?:\.[\w-]+)+/gi) ?? []).map(domOf);
  return {
    linkedIn: own ? `https://www.${own}` : '',
    phone: anyPhoneIn(pieces.filter((piece) => !otherNumber.test(piece)).join('\n')),
    title: pieces.slice(0, 4).find((piece) => _sigTitleLine(piece) && !noTitle.test(piece) && !_titleNotTheirs(piece, { name })) ?? '',
    companyUrl: !isFreeMail(domain) && sites.includes(domain) ? `https://${domain}` : '',
  };
}
