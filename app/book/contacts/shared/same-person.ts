import { unaccented } from '#core/shared/searched.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { isOneEditApart } from '#book/records/shared/similarity.ts';
import { _firstNameCanon } from './first-names.ts';
import { _NAME_SUFFIX_RE, inBrackets, withoutTitle } from './name-marks.ts';
import { namesOf, splitName, type PersonParts } from './person-name.ts';

export interface Person {
  firstName?: string;
  lastName?: string;
  email?: string;
}

/** A name's letters, of any script; one who leaves the accents out means the same name. */
const letters = (text = ''): string => unaccented(text).replace(/[^\p{L}\p{M}]/gu, '');
/** A last name's words, without credentials and what people note behind it in brackets: "Huber (Berlin)", "Varn, PhD". */
const familyWords = (name = ''): string[] =>
  name
    .replace(/\([^()]*\)/g, ' ')
    .split(/[\s,]+/)
    .filter((word) => word && !_NAME_SUFFIX_RE.test(word));
const withoutSuffix = (name?: string): string => familyWords(name).join('');
/** Whether two last names are one, with accents and credentials or without. */
export const isSameLastName = (a: string, b: string): boolean => letters(withoutSuffix(a)) === letters(withoutSuffix(b));
/** Lists say "n/a" or "none" of whoever has no address: that is nothing to share. */
export const plainEmail = (email = ''): string => (email.includes('@') ? email.toLowerCase().trim() : '');
/** "Dr. Robert (Bob)" is Robert. */
const withoutMarks = (firstName: string): string => withoutTitle(firstName).replace(inBrackets, '').trim() || firstName;
const given = (firstName = ''): string => letters(withoutMarks(firstName));

/** Two people with the same key are the same person; empty when either name is missing. */
export function _ctNameKey(firstName: string, lastName: string): string {
  const first = _firstNameCanon(withoutMarks(firstName));
  const last = familyWords(unaccented(lastName)).join(' ');
  return first && last ? `${first}|${last}` : '';
}

/** The same of a whole name: "Dr. Bob Reed" is Robert Reed. Empty for "Mr. Reed", who may be any of them. */
export function wholeNameKey(name: string): string {
  const { first, last } = splitName(name);
  return _ctNameKey(first, last);
}

/** By which somebody who was found or typed is a contact; of one who has a single name, that name. */
export const writtenNameKey = (name: string): string => wholeNameKey(name) || comparableName(name);

/** Japanese, Chinese and Korean names as many write them, without a blank: "佐藤健二". Empty for all others. */
function inOneWord({ firstName, lastName }: Person): string {
  const name = letters(withoutSuffix(lastName)) + given(firstName);
  return /^[\p{scx=Han}\p{scx=Hangul}\p{scx=Hiragana}\p{scx=Katakana}]{3,}$/u.test(name) ? name : '';
}

/** How surely two records are one person, from 0 to 1. */
export function _contactDupScore(a: Person, b: Person): number {
  const email = plainEmail(a.email);
  if (email && email === plainEmail(b.email)) return 0.98;
  const word = inOneWord(a);
  if (word && word === inOneWord(b)) return 0.99;
  const last = [letters(withoutSuffix(a.lastName)), letters(withoutSuffix(b.lastName))] as const;
  const first = [given(a.firstName), given(b.firstName)] as const;
  if (![...first, ...last].every(Boolean)) return 0;
  const sameFirst = firstNameScore(...first);
  if (last[0] === last[1]) return sameFirst === 1 ? 0.99 : sameFirst;
  return isSlip(...last) ? Math.min(0.9, sameFirst) : 0;
}

/** Whether two first names may be one person's, as "Ana & Marcus" may be Marcus, and "M." too. */
export function mayBeSameFirstName(a: string, b: string): boolean {
  const wordsOf = (name: string): string[] =>
    name
      .split(/[\s&+,/]+/)
      .map(letters)
      .filter(Boolean);
  const [ours, theirs] = [wordsOf(a), wordsOf(b)];
  const isInitial = (one: string, of: string): boolean => one.length === 1 && of.startsWith(one);
  const isSame = (one: string, other: string): boolean => firstNameScore(one, other) > 0 || isInitial(one, other) || isInitial(other, one);
  return !ours.length || !theirs.length || ours.some((one) => theirs.some((other) => isSame(one, other)));
}

/**
 * Whether two people of one address may be one person: a couple or a whole office may share it, while somebody whose two names stand
 * the other way round is still themselves.
 */
export function mayShareName(one: PersonParts, other: PersonParts): boolean {
  const isTurned =
    one.last !== '' && other.last !== '' && mayBeSameFirstName(one.first, other.last) && mayBeSameFirstName(one.last, other.first);
  return isTurned || mayBeSameFirstName(one.first, other.first);
}

const isLatin = ({ first }: PersonParts): boolean => /\p{Script=Latin}/u.test(first);

/** Whether whoever has the same address is somebody else. Who gave one name alone, or wrote it in another script, may be either. */
export function areOthers(one: object, other: object): boolean {
  const [mine, theirs] = [namesOf(one), namesOf(other)];
  const isWhole = [mine.first, mine.last, theirs.first, theirs.last].every(Boolean);
  return isWhole && isLatin(mine) === isLatin(theirs) && !mayShareName(mine, theirs);
}

function firstNameScore(a: string, b: string): number {
  if (a === b) return 1;
  if (_firstNameCanon(a) === _firstNameCanon(b)) return 0.97;
  if (Math.min(a.length, b.length) >= 3 && (a.startsWith(b) || b.startsWith(a))) return 0.93;
  return isSlip(a, b) ? 0.92 : 0;
}

/** Shorter names one letter apart are different names. */
function isSlip(a: string, b: string): boolean {
  return a.length >= 4 && b.length >= 4 && isOneEditApart(a, b);
}

/**
 * The keys under which a person is kept. Whoever `_contactDupScore`, `_ctNameKey` or an equal name takes for the same
 * person has at least one of the keys that `keysToAsk` gives.
 */
export function keysToKeep(person: Person): string[] {
  return [...surestKeys(person), ...keysOf(person, [0])];
}

/** Names one letter apart have either equal first halves or equal second halves, their lengths being at most one apart. */
export function keysToAsk(person: Person): string[] {
  return [...surestKeys(person), ...keysOf(person, [-1, 0, 1])];
}

/** Nobody matches better than who has one of these. */
export function surestKeys(person: Person): string[] {
  const name = [given(person.firstName), letters(withoutSuffix(person.lastName))];
  return [plainEmail(person.email), inOneWord(person) || (name.every(Boolean) ? name.join('=') : '')].filter(Boolean);
}

function keysOf({ firstName = '', lastName = '' }: Person, slips: number[]): string[] {
  const first = given(firstName);
  const last = letters(withoutSuffix(lastName));
  const whole = firstName || lastName ? [`${_firstNameCanon(withoutMarks(firstName))}|${withoutSuffix(unaccented(lastName))}`] : [];
  if (!first || !last) return whole;
  const partsOf = (name: string): string[] => (name.length < 4 ? [name] : slips.flatMap((slip) => halvesOf(name, name.length + slip)));
  const firstKeys = new Set([_firstNameCanon(first), `${first.slice(0, 3)}*`, ...partsOf(first)]);
  return [...whole, ...partsOf(last).flatMap((part) => [...firstKeys].map((key) => `${part} ${key}`))];
}

function halvesOf(name: string, length: number): string[] {
  const half = Math.floor(length / 2);
  return length < 4 ? [] : [`${name.slice(0, half)}-${length}`, `${length}-${name.slice(half - length)}`];
}
