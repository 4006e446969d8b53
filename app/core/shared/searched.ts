/** A text as searches compare it: in small letters, and without the accents that few people type. */
export function searched(text: string): string {
  const small = text.toLowerCase();
  return /[^\0-\x7f]/.test(small) ? small.normalize('NFD').replace(/\p{M}/gu, '') : small;
}

/** Whether the words that somebody looks for stand in a text. */
export function holds(text: string, words: string): boolean {
  return searched(text).includes(searched(words));
}
