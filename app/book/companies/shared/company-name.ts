import { unaccented } from '#core/shared/searched.ts';

/** Words of a company's legal form; "and" is what "& Co" leaves behind. */
const legalWords = new Set(
  'ab ag and as bv co company corp corporation gmbh inc incorporated kg kgaa limited llc llp lp ltd nv oy oyj plc pllc pte pty sa sarl sas spa srl ug'.split(
    ' ',
  ),
);

/** A name as the papers write it, without "Inc." and the like; one word alone would name too many others. */
export function withoutLegalForm(name: string): string {
  const words = name.trim().split(/\s+/);
  while (words.length > 2 && legalWords.has((words.at(-1) ?? '').toLowerCase().replace(/[.,()]/g, ''))) words.pop();
  return words.join(' ').replace(/,$/, '');
}

/** The form under which two spellings of one company's name are equal, with and without accents: "Harlow & Sons, Inc." is "harlow and sons". */
export function _coNameCanon(name: string): string {
  const text = unaccented(name)
    .replace(/['’‘]/g, '')
    .replace(/[.,"“”()]/g, ' ')
    .replaceAll('&', ' and ');
  const words = text.split(/\s+/).filter(Boolean);
  while (words.length > 1 && legalWords.has(words.at(-1) ?? '')) words.pop();
  return words.join(' ');
}
