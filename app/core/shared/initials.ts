import { japaneseForm } from './name-titles.ts';

const degrees = String.raw`(?:(?:(?:prof|dr)\.?|(?:med|dent|rer|nat|jur|phil)\.|dipl\.-\p{L}+\.?)\s+)`;
/** "Dr. med. Ann Lee" is AL, and "Frau Dr. Lee" L; "Dr. Oetker" may be a firm. */
const titles = new RegExp(String.raw`^(?:(?:herrn?|frau|mme|mrs?\.?|ms\.?)\s+${degrees}*(?=\S)|${degrees}+(?=\S+\s+\S))`, 'iu');

/**
 * The first letters of the first and the last word; of an address, those before the @, and of "Ann Lee, PhD" those before
 * the comma. Only what is one word goes by its parts: "Coca-Cola" is CC, and "Ann Lee-Reyes" AL.
 */
export function initials(given: string): string {
  const name = given.replace(titles, '');
  const told = (/^[^\s@]+(?=@\S)|^\S+ [^,]+(?=,)/.exec(name)?.[0] ?? name).trim();
  const parts = told.split(/\s/.test(told) ? /\s+/ : /[@._-]+/).filter((part) => /^[\p{L}\p{N}]/u.test(part));
  const words = parts.some((part) => /^\p{L}/u.test(part)) ? parts.filter((part) => /^\p{L}/u.test(part)) : parts;
  const letters = [words[0], words.length > 1 ? words.at(-1) : ''].map((word) => [...(word ?? '')][0] ?? '');
  return letters.join('').toUpperCase();
}

/** A firm goes by its first two words, whatever stands between them: "Smith & Sons Ltd" is SS. */
export function firmInitials(whole: string): string {
  const name = whole.trim().replace(japaneseForm, '');
  const letters = name.split(/\s+/).flatMap((word) => /[\p{L}\p{N}]/u.exec(word)?.[0] ?? []);
  return letters.length > 1 ? letters.slice(0, 2).join('').toUpperCase() : initials(name);
}
