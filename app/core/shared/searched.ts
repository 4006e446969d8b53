/**
 * Letters that Unicode takes for ones of their own, each before what people type who don't have it; behind them old forms in
 * Japanese names.
 */
const plain = new Map(
  'øo łl đd ðd ßss æae œoe þth ıi 髙高 﨑崎 邊辺 邉辺 澤沢 濱浜 濵浜 齋斎 齊斎 斉斎 廣広 嶋島'
    .split(' ')
    .map(([letter = '', ...typed]) => [letter, typed.join('')] as const),
);
const writtenPlain = new RegExp(`[${[...plain.keys()].join('')}]`, 'g');

/** The same Japanese name in its old forms: who looks for "高橋" means "髙橋", too. */
export const inOldForms = (name: string): string[] =>
  [...plain].flatMap(([old, now]) => (/\p{sc=Han}/u.test(old) && name.includes(now) ? name.replaceAll(now, old) : []));

/**
 * Letters, digits and marks in the one width that others write them in: Japanese and Chinese keyboards also give "ＡＢＣ１２３", and
 * old lists hold katakana of half the width.
 */
export const inOneWidth = (text: string): string => text.replace(/[\u3000\uff01-\uffe6]+/g, (wide) => wide.normalize('NFKC'));

/** Without the signs that have no shape, which come along from phones, web pages and chats: with one of them an address is another one. */
export const withoutUnseen = (text: string): string => text.replace(/[\u00ad\u200b-\u200f\u202a-\u202e\u2060\u2066-\u2069\ufeff]/g, '');

/** A text in small letters, each where it stood: of the Turkish `İ` alone `toLowerCase` makes two. */
export const smallInPlace = (text: string): string => text.replaceAll('İ', 'i').toLowerCase();

/** Apostrophes and hyphens as keys give them. */
export const asTyped = (text: string): string => text.replace(/[‘’ʼ]/g, "'").replace(/[‐‑]/g, '-');

/**
 * A name as it is compared with another: in small letters, without the accents that some leave out, its apostrophes and
 * hyphens as keys give them. The marks of other scripts stay, for there they make another word.
 */
export function unaccented(text: string): string {
  const small = text.toLowerCase();
  if (!/[^\0-\x7f]/.test(small)) return small;
  const bare = inOneWidth(small)
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(writtenPlain, (letter) => plain.get(letter)!);
  return asTyped(bare).normalize();
}

/** All but the marks that make another sound of a kana, which everybody types: パン is no ハン. */
const fewType = /(?![\u3099\u309a])\p{M}/gu;

/** A text as searches compare it: in small letters, without the accents that few people type, its apostrophes and hyphens as keys give them. */
export function searched(text: string): string {
  const small = text.toLowerCase();
  if (!/[^\0-\x7f]/.test(small)) return small;
  const bare = inOneWidth(small)
    .normalize('NFD')
    .replace(fewType, '')
    .replace(writtenPlain, (letter) => plain.get(letter)!);
  return asTyped(bare);
}

/** How people write letters that their keyboard lacks: "Mueller", "Soerensen", "Aarhus". */
const long: { readonly [letter: string]: string } = { ä: 'ae', ö: 'oe', ü: 'ue', ø: 'oe', å: 'aa' };

/** A text in small letters, with those written out that some keyboards lack: "Müller" is "mueller". */
export const writtenOut = (text: string): string =>
  text
    .toLowerCase()
    .normalize()
    .replace(/[äöüøå]/g, (letter) => long[letter]!);

const apostrophes = /['‘’ʼ]/g;

/** Whether a text has one spelling alone: of ASCII, only an apostrophe may be left out, and "&" be written "and". */
export const isPlain = (text: string): boolean => !/[^\0-%(-\x7f]/.test(text);

/** A text in its other spellings, as searches compare them, such as "mueller" and "obrien"; empty where it has none. */
export function spelledOut(text: string): string {
  if (isPlain(text)) return '';
  const small = text.toLowerCase().normalize();
  const other = writtenOut(text);
  const others = new Set([other, other.replace(apostrophes, ''), small.replace(apostrophes, '')]);
  for (const one of others) others.add(one.replace(/(?<=\s)&(?=\s)/g, 'and'));
  others.delete(small);
  return [...others].map(searched).join('\n');
}

/** A text in which words are looked for: each of its spellings, as `searched` gives what was typed. */
export function findable(text: string): string {
  const other = spelledOut(text);
  return other ? `${searched(text)}\n${other}` : searched(text);
}

/** Whether the words that somebody looks for stand in a text. */
export function holds(text: string, words: string): boolean {
  return findable(text).includes(searched(words));
}

/** The words that somebody types, in whatever order a text has them: hyphens part them, and the marks around them are left out. */
export function wordsTyped(typed: string): string[] {
  const text = searched(typed).trim();
  return text.match(/[\p{L}\p{N}](?:[^\s,;<>()[\]|"“”„-]*[\p{L}\p{N}])?/gu) ?? (text ? [text] : []);
}

/** A word behind a minus, or a minus that is about to get one: neither "Harlow - Berlin" nor "Jo-Ann". */
const minus = /\s-(?:\p{L}\S*|$)/gu;
const inWords = (text: string): string => ` ${(text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).join(' ')} `;

/** What somebody looks for, and what they leave out: "harlow -ann" is Harlow without Ann. */
export function lookedFor(typed: string): { term: string; without: readonly string[] } {
  const without = (typed.match(minus) ?? []).map((word) => inWords(searched(word))).filter((word) => word.trim());
  return { term: typed.replace(minus, ''), without };
}

/** Whether a text has one of the words that were left out, as a whole word. */
export function hasLeftOut(text: string, without: readonly string[]): boolean {
  if (!without.length) return false;
  const words = inWords(findable(text));
  return without.some((word) => words.includes(word));
}
