import { findable, searched } from '#core/shared/searched.ts';

export const wordsIn = (text: string): string[] => searched(text).match(/[\p{L}\p{N}]+/gu) ?? [];

/** Those of a text in each of its spellings: "Müller" is "mueller" as well. */
export const wordsHeld = (text: string): string[] => wordsIn(findable(text));

/** Whether a name has each of these words, whole. */
export function holdsWords(name: string, words: readonly string[]): boolean {
  const held = new Set(wordsHeld(name));
  return words.every((word) => held.has(word));
}
