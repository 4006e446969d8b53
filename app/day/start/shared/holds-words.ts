import { searched } from '#core/shared/searched.ts';

export const wordsIn = (text: string): string[] => searched(text).match(/[\p{L}\p{N}]+/gu) ?? [];

/** Whether a name has each of these words, whole. */
export function holdsWords(name: string, words: readonly string[]): boolean {
  const held = new Set(wordsIn(name));
  return words.every((word) => held.has(word));
}
