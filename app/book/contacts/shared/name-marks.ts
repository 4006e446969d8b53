/** What people and programs write around a name: titles, credentials, brackets, quotes and flowers. */
import { isCredentialBehind } from '#core/shared/header-addresses.ts';
import { titlesAhead } from '#core/shared/name-titles.ts';

/** A word that is a generational suffix or a credential: no given name. */
export const _NAME_SUFFIX_RE: RegExp =
  /^(?:jr|sr|ii|iii|iv|ph\.?d|mba|cpa|pmp|esq|cfa|dds|cissp|csm|mph|msc|bsc|llb|llm|cscp|cfp|cma|shrm-s?cp)\.?$/i;

/** Short ones are a name as often as a credential: they count only as they are written here, and after a comma. */
const listedCredential = /^(?:MD|M\.D\.|RN|PE|P\.E\.|[BM]\.(?:A|Sc|Eng|Ed)\.|LL\.[BM]\.)$/;
export const isCredential = (word: string): boolean => _NAME_SUFFIX_RE.test(word) || listedCredential.test(word);

/** The name before the credentials that follow it after commas: "Mike Whitlock, MBA, PhD". */
export function beforeCredentials(name: string): string {
  const parts = name.split(',');
  const isOne = (word: string): boolean => isCredential(word) || isCredentialBehind(parts[0]!, word);
  while (parts.length > 1 && wordsOf(parts.at(-1)!).every(isOne)) parts.pop();
  return parts.join(',');
}

export function wordsOf(text: string): string[] {
  return text.split(/\s+/).filter(Boolean);
}

/** A first name without the titles before it. */
export const withoutTitle = (first: string): string => first.replace(titlesAhead, '');

/** Of "Frau Müller" and "Herr van der Berg" only the surname is known. */
export function isTitledFamily(name: string): boolean {
  const rest = withoutTitle(name);
  return rest !== name && (!rest.includes(' ') || /^(?:v[ao]n|de[nr]?|te[nr]?|zu[mr]?) /.test(rest));
}

/** What stands before many surnames: "van der Berg", "de la Cruz". */
export const particle = '(?:v[ao]n|de[nrls]?|d[aiou]|dos|das|della|la|le|te[nr]?|zu[mr]?|a[fv]|bin|el|al)';

const ornaments = /(?:[\p{Extended_Pictographic}\p{Emoji_Modifier}]|\u200d|\ufe0f)+/gu;
/** What mail programs and people put behind a name: "Ann Lee via Calendly", "Ann Lee | Harlow Foods". */
const behindName = /(?<=\S)\s+(?:\||\(?via\s).*$/su;
/** What follows a Japanese name in letters and lists. */
const honorific = /(?<=[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}])\s*(?:様|さま|殿)$/u;
/** "M." is an initial as often as Monsieur; before "Jean-François" and "Luc DUPONT" it is no initial. */
const monsieur = /^M\. (?=\p{Lu}\p{Ll}+(?:-\p{Lu}\p{Ll}| \p{Lu}{2}))/u;
/** A name without the flowers and hearts around it, and without where its owner works or writes from. */
export function unadorned(name: string): string {
  const plain = name.replace(ornaments, ' ').replace(behindName, '').trim().replace(honorific, '').replace(monsieur, '');
  return /\p{L}/u.test(plain) ? plain : name.trim();
}

export const inQuotes: RegExp = /^(["'])(.*)\1$/s;
export const inBrackets: RegExp = /\s*(?:\([^()]*\)|\[[^[\]]*\])/g;
