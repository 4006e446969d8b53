import { _firstNameCanon } from './first-names.ts';
import { _NAME_SUFFIX_RE } from './person-name.ts';

/** Two letters that are a surname as often as a credential: they count only in a list after a comma. */
const listedCredential = /^(?:md|rn|pe)\.?$/i;

const words = (text: string): string[] => text.split(/\s+/).filter(Boolean);

/** A person's name without the counters, brackets, emoji and credentials that people and programs hang on it. */
export function _personNameStrip(name: string): string {
  const plain = name
    .replace(/^\s*\(\d+\)/, '')
    .replace(/\([^()]*\)/g, ' ')
    .replace(/[\u{1F300}-\u{1FAFF}\u2600-\u27BF]/gu, ' ')
    .trim();
  const comma = plain.indexOf(',');
  const tail = comma < 0 ? [] : words(plain.slice(comma + 1).replaceAll(',', ' '));
  const isCredential = (word: string): boolean => _NAME_SUFFIX_RE.test(word) || listedCredential.test(word);
  const all = words(tail.length && tail.every(isCredential) ? plain.slice(0, comma) : plain);
  const kept = all.filter((word, at) => at === 0 || !_NAME_SUFFIX_RE.test(word));
  return (kept.length > 1 ? kept : all).join(' ');
}

/** Two people with the same key are the same person; empty when either name is missing. */
export function _ctNameKey(firstName: string, lastName: string): string {
  const first = _firstNameCanon(firstName);
  const last = words(lastName.toLowerCase()).filter((word) => !_NAME_SUFFIX_RE.test(word)).join(' ');
  return first && last ? `${first}|${last}` : '';
}
