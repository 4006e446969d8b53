import { capital } from './capital.ts';
import { titlesAhead } from './name-titles.ts';
import { rawLines } from './raw-lines.ts';

export interface HeaderAddress {
  email: string;
  name: string;
}

/** Letters of the scripts that set their words apart: in the others, an address would swallow the sentence around it. */
const letters = String.raw`\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Greek}\p{M}`;
const word = `[${letters}0-9._%+-]`;
/** Begins only where a run of its letters begins, so that a long run without an @ costs one look. */
const inText = `(?<!${word}['&]?)${word}+(?:['&]${word}+)*@[${letters}0-9.-]+\\.(?:xn--[a-z0-9-]+|[${letters}]{2,})`;
/** Where angle brackets or the ends of the text say how far it reaches, an address may hold whatever mail allows. */
const whole = String.raw`(?:[^\s<>@",;:()[\]]+|"[^"<>\n]{1,64}")@[\p{L}\p{M}\p{N}.-]+\.\p{L}[\p{L}\p{M}\p{N}-]+`;
const one = new RegExp(`(?<=<)${whole}(?=>)|^${whole}$|${inText}`, 'iu');
export const everyAddress: RegExp = new RegExp(one, 'giu');

/** The first address that stands in a text, in lower case; empty when there is none. */
export function firstAddress(text: string): string {
  return one.exec(text)?.[0].toLowerCase() ?? '';
}

/** The "Ann Lee" of `ann.lee@…`; empty where an address tells no whole name. */
export function nameFromAddress(email: string): string {
  const words = email
    .slice(0, email.indexOf('@'))
    .split(/[._-]/)
    .filter((word) => /^[a-z]{2,}$/i.test(word));
  return words.length > 1 ? words.map(capital).join(' ') : '';
}

/** Whether a text is one whole address, as far as its form tells. With the full stop that phones set behind it, it leads nowhere. */
export function isFullAddress(text: string): boolean {
  return /^[^\s@<>,;:()[\]]+@[^\s@<>,;]+\.[^\s@<>,;.]+$/.test(text);
}

/** The pieces between commas and semicolons that don't stand in double quotes. */
export function pieces(line: string): string[] {
  const found = [''];
  let quoted = false;
  for (const mark of line) {
    if (mark === '"') quoted = !quoted;
    if (!quoted && (mark === ',' || mark === ';')) found.push('');
    else found[found.length - 1] += mark;
  }
  return found;
}

/** What stands behind the whole name of a person or a firm, and is no first name. */
const behindName = new RegExp(
  rawLines`
    ^(?:
      jr|sr|ii|iii|iv|ph\.? ?d|m\.?d|r\.?n|j\.?d|dds|dvm|cpa|cfa|cfp|esq|mba|ll\.? ?m|msc|bsc|p\.?e|pmp|dr|ceo|cfo|coo|cto|realtor|broker|
      (?:.* )?(?:inc|llc|llp|ltd|plc|corp|co\.|gmbh(?: & co\.? kg)?|s\.(?:a|l|r\.l|a\. de c\.v))|
      .* & (?:co|sons|partners?|associates|söhne|cie|fils)
    )[.®™]*$
  `,
  'i',
);
/** Credentials are too many to list: "CCIM", "PsyD" and "M.Sc." are some behind a whole name that isn't in capitals itself. */
const credential = /^(?:\p{Lu}\p{L}[\p{L}-]*\p{Lu}|(?:\p{Lu}\.)+\p{Lu}\p{Ll}+\.?|[BM]\.[AS]\.?)[®™]*$/u;
export function isCredentialBehind(name: string, behind: string): boolean {
  return /^\p{Lu}\S*\p{Ll}\S* .*\p{Ll}/u.test(name) && credential.test(behind);
}
/** What directories and mailing lists put behind a name: "(Berlin)", "[External]", "- Berlin", "| Acme", "/DE", "via Sales". */
const whereabouts = /^(.*?\S)(\s*[([].*|\s+(?:via\s|[-–—|/]).*)$/s;

/** The address tells that "Ann Lee, Tarn Ice" works there, and is no Ms Ann Lee whose first name is Tarn Ice. */
function isFirmBehind(name: string, address: string): boolean {
  const behind = name
    .slice(name.lastIndexOf(',') + 1)
    .toLowerCase()
    .replace(/[^\p{L}\d]/gu, '');
  const labels = address.slice(address.lastIndexOf('@') + 1).split('.');
  return labels.some((label) => label.length > 3 && behind.startsWith(label.replaceAll('-', '')));
}

/** "Last, First" as it is said, with what stands behind it: "Lee, Ann (Berlin)" is "Ann Lee (Berlin)". "Ann Lee, PhD" stays. */
export function inOrder(name: string, address: string = ''): string {
  if (!name.includes(',') || isFirmBehind(name, address)) return name;
  const [, whole = name, place = ''] = whereabouts.exec(name) ?? [];
  const [last = '', first = '', ...more] = whole.split(',').map((part) => part.trim());
  const isTwo = !more.length && [last, first].every((part) => part && part.length <= 40 && !part.includes('@'));
  if (!isTwo || behindName.test(first) || isCredentialBehind(last, first)) return name;
  const [, given = first, suffix = ''] = /^(.*\S)(\s(?:jr|sr|ii|iii|iv)\.?)$/i.exec(first) ?? [];
  const [titles = ''] = titlesAhead.exec(last) ?? [];
  return `${titles}${given} ${last.slice(titles.length)}${suffix}${place}`;
}

/** A name without the quotes around it; the apostrophe of "O'Hara" is none, nor that of "O' Hara". */
export const unquoted = (name: string): string =>
  name
    .replace(/[";]|(?<!\p{L})'|'(?!\p{L})(?<!\b(?:[OD]|Dell)')/gu, '')
    .replace(/\s+/g, ' ')
    .trim();

function nameIn(piece: string): string {
  if (piece.length > 1000) return '';
  const written = unquoted(
    piece
      .trim()
      .replace(/\[mailto:[^\]]*\]|^mailto:/gi, '')
      .replace(/<[^>]*>/g, '')
      .replace(everyAddress, '')
      // "Ann Lee (ann@…)" has its address once more.
      .replace(/\(\s*\)|\[\s*\]/g, '')
      // Mail programs quote a nickname within a name: "Robert \"Bob\" Smith".
      .replace(/\\(?=["\\])/g, '')
      // As scanners and older programs write it: "ann@… (Ann Lee)".
      .replace(/^\s*\(([^()]*)\)\s*$/, '$1'),
  );
  const name = inOrder(written, addressIn(piece));
  // The full stop behind "Write to ann@…." is nobody's name.
  return name.length > 60 || /^[\p{P}\s]*$/u.test(name) ? '' : name;
}

/** The one in angle brackets: a display name may hold an address too, of its writer's choosing. */
export function addressIn(piece: string): string | undefined {
  const bracketed = piece
    .slice(Math.max(0, piece.lastIndexOf('<')))
    .trim()
    .match(everyAddress);
  return (bracketed ?? piece.match(everyAddress))?.[0].toLowerCase();
}

/** The "Lee" of "Lee, Ann <ann@…>", which Outlook copies without quotes, is half a name. */
const isHalfName = (piece = '', next = ''): boolean => /^[^@<]+$/.test(piece) && /^\s*[^@<]+<[^<>]+@/.test(next);

/** What in a header line is meant for somebody and names no address. */
export function withoutAddress(line: string): string[] {
  const written = pieces(line).map((piece) => piece.trim());
  return written.filter((piece, at) => piece && !/[^\s@<]@[^\s@>]/.test(piece) && !isHalfName(piece, written[at + 1]));
}

/** The people of a header line such as From, To or Cc, in their order. */
export function _emailHeaderAddrs(line: unknown): HeaderAddress[] {
  return pieces(String(line ?? '')).flatMap((piece, at, all) => {
    const email = addressIn(piece);
    const isGivenName = /^\s*\S+(?: \p{Lu}\.?)?\s*</u.test(piece) && isHalfName(all[at - 1], piece);
    return email ? [{ email, name: nameIn(isGivenName ? `${all[at - 1]},${piece}` : piece) }] : [];
  });
}
