/** Words of a company's legal form; "and" is what "& Co" leaves behind. */
const legalWords = new Set(
  'ab ag and as bv co company corp corporation gmbh inc incorporated kg kgaa limited llc llp lp ltd nv oy oyj plc pllc pte pty sa sarl sas spa srl ug'.split(
    ' ',
  ),
);

/** The form under which two spellings of one company's name are equal: "Harlow & Sons, Inc." is "harlow and sons". */
export function _coNameCanon(name: string): string {
  const text = name
    .toLowerCase()
    .replace(/['’‘]/g, '')
    .replace(/[.,"“”()]/g, ' ')
    .replaceAll('&', ' and ');
  const words = text.split(/\s+/).filter(Boolean);
  while (words.length > 1 && legalWords.has(words.at(-1) ?? '')) words.pop();
  return words.join(' ');
}
