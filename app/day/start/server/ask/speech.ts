/** A typed request, and what is needed to read it. */
import type { Understood } from '../../shared/ask.ts';
import type { HowTo } from '../../shared/home.ts';
import type { TypeWords } from './types.ts';

export interface Speech {
  /** `YYYY-MM-DD`. */
  today: string;
  types: readonly TypeWords[];
  /** The record types that nouns of the user's line of work name. */
  hints: { readonly [noun: string]: string };
  /** The walkthroughs that the start page offers. */
  howto: readonly Pick<HowTo, 'id' | 'title'>[];
  /** This install has homes that somebody sells. */
  listings: boolean;
  /** Names of fields that an update may change, in lower case. */
  fields: ReadonlySet<string>;
}
export type Reader = (text: string, speech: Speech, typed: string) => Understood | undefined;

export const plain = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/[\s ]+/g, ' ')
    .replace(/^(?:(?:please|hey|hi|ok|okay|can you|could you|i want to|i'd like to|let's),? +)+/, '')
    .replace(/(?:,? *(?:please|for me))*[ ?!.]*$/, '')
    .trim();

export const wordsOf = (text: string): string[] => text.split(/[ ,]+/).filter(Boolean);

/** The words at the end of what was typed, with the capitals they had. */
export const asTyped = (typed: string, words: string): string => {
  const at = typed.toLowerCase().replaceAll('’', "'").lastIndexOf(words);
  return at < 0 ? words : typed.slice(at, at + words.length);
};
