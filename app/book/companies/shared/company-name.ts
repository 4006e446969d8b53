import { japaneseForm } from '#core/shared/name-titles.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { unaccented, writtenOut } from '#core/shared/searched.ts';

/** Words of a company's legal form; "and" is what "& Co" leaves behind. */
const legalWords = new Set(
  `ab ag and aps as asa bv bvba co company corp corporation eg eurl gbr gesmbh ggmbh gmbh haftungsbeschrankt haftungsbeschränkt inc
  incorporated kg kgaa kft lda limited llc llp lp ltd ltda mbh nv ohg oy oyj plc pllc pte pty sa sarl sas sasu se spa srl ug`.split(/\s+/),
);

/** A name as the papers write it, without "Inc." and the like; in a newspaper one word alone would name too many others. */
export function withoutLegalForm(name: string, leastWords = 2): string {
  const words = name.trim().split(/\s+/);
  let end = words.length;
  while (end > leastWords && legalWords.has(words[end - 1]!.toLowerCase().replace(/[.,()]/g, ''))) {
    // "& Co." goes as a whole.
    const before = /^(?:&|\+|and|und|et)$/i.test(words[end - 2]!) ? end - 2 : end - 1;
    if (before < leastWords) break;
    end = before;
  }
  return words.slice(0, end).join(' ').replace(/,$/, '');
}

/** Legal forms as they read once their points are blanks: "S.à r.l.", "S.p.A.", "GmbH und Co. KG". */
const spacedForms = new RegExp(rawLines`
  (?<=\S\S) (?:
    s a r l|s a s|s p a|s r l|s r o|s l(?: u)?|s a(?: de c v)?|s de r l de c v|b v|n v|a s|a/s|d o o|k k|l l c|l l p|l p|p c|e k|e v|
    e g|sp z o o|p(?:ty|vt|rivate) l(?:td|imited)|gmbh und co kg|g(?:es)? m b h
  )$
`);
/** "600 Maryland Ave SE" is a street, and "SAP SE" a firm. */
const isStreet = /\d/;
/** Of the many that treat guests; the legal form is written "S.p.A." or "SpA". */
const isSpa = /(?<!\p{L})(?:Spa|spa|SPA)(?!\p{L})/u;

const noFirm = new RegExp(
  rawLines`
    ^(?:
      [^\p{L}\p{N}]*|(?:n|k)\W?a\W?|none|no(?: (?:company|business))?|nil|null|not applicable|private?|
      privat(?:e )?(?:person|individual)|personal|individual|(?:my)?self|me|home ?owner|retired|student|self[- ]?employed|
      free[- ]?lancer?|unemployed|unknown|tbd|selbst(?:st)?ändig|freiberufler(?:in)?|keine?|aucune?|particulier|ningun[ao]|nessun[oa]|geen
    )[^\p{L}\p{N}]*$
  `,
  'iu',
);

/** The firm that a visitor or a list names; empty for "n/a", "-" and "private", which many leave where a form asks for one. */
export function firmNamed(text: string = ''): string {
  const name = text.trim();
  return noFirm.test(name) ? '' : name;
}

const withoutMarks = (name: string): string =>
  unaccented(name.trim().replace(japaneseForm, ''))
    .replace(/['’‘]/g, '')
    .replace(/[.,"“”()®™]/g, ' ')
    .replaceAll('&', ' and ')
    .trim()
    .replace(/\s+/g, ' ');

/** The form under which two spellings of one company's name are equal, with and without accents: "Harlow & Sons, Inc." is "harlow and sons". */
export function _coNameCanon(name: string): string {
  const words = withoutMarks(name).replace(spacedForms, '').split(' ').filter(Boolean);
  const isLegal = (word = ''): boolean =>
    legalWords.has(word) && !(word === 'spa' && isSpa.test(name)) && !(word === 'se' && isStreet.test(name));
  while (words.length > 1 && isLegal(words.at(-1))) words.pop();
  return words.join(' ');
}

const legalForm = (name: string): string =>
  withoutMarks(name).slice(_coNameCanon(name).length).replaceAll(' ', '').replace('limited', 'ltd');

/** Whether two names end in legal forms that no one firm has, as "Adria S.p.A." and "Adria AB"; "Inc." is short for "Incorporated". */
export function haveOtherForms(one: string, other: string): boolean {
  const [ours, theirs] = [legalForm(one), legalForm(other)];
  return ours !== '' && theirs !== '' && !ours.startsWith(theirs) && !theirs.startsWith(ours);
}

/** What is written in more than one way: letters with accents, hyphens, initials and the words between two names. Most names have none of it. */
const isSpelledTwice = /[^a-z ,.&']|\b(?:[a-z]|the|und|et)\b/i;
export const hasOtherSpelling = (name: string): boolean => isSpelledTwice.test(name);

/**
 * A name as others write it, to be compared beside `_coNameCanon`: "Mueller" for Müller, "JP Harlow" for "J.P. Harlow", "Coca Cola"
 * for Coca-Cola, "Harlow & Fils" for "Harlow et Fils", "Boeing" for "The Boeing Company", and "Digger 12t" for "Digger 12 t".
 */
export function otherSpelling(name: string): string {
  const plain = writtenOut(name)
    .replace(/[-‐‑–—]/g, ' ')
    .replace(/ (?:\+|und|et|y) /g, ' & ');
  return _coNameCanon(plain)
    .replace(/^the (?=\S)/, '')
    .replace(/(?<![\p{L}\p{N}])(\p{L}) (?=\p{L}(?![\p{L}\p{N}]))/gu, '$1')
    .replace(/(?<=\p{N}) (?=\p{L}{1,2}(?![\p{L}\p{N}]))/gu, '');
}
