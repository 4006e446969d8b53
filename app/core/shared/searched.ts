/** Letters that Unicode takes for ones of their own, as people type them who don't have them. */
const plain: { readonly [letter: string]: string } = { ø: 'o', ł: 'l', đ: 'd', ð: 'd', ß: 'ss', æ: 'ae', œ: 'oe', þ: 'th', ı: 'i' };

/** A text as searches compare it: in small letters, and without the accents that few people type. */
export function searched(text: string): string {
  const small = text.toLowerCase();
  if (!/[^\0-\x7f]/.test(small)) return small;
  return small
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[øłđðßæœþı]/g, (letter) => plain[letter]!);
}

/** Whether the words that somebody looks for stand in a text. */
export function holds(text: string, words: string): boolean {
  return searched(text).includes(searched(words));
}
