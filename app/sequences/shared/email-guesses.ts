import type { EmailCandidate } from '#contacts/shared/contact.ts';
import { domOf } from '#core/shared/domain.ts';
import { isFreeMail } from '#mail/shared/free-mail.ts';

export interface EmailConvention {
  key: string;
  label: string;
  /** The part before the at sign, from plain names of which one may be empty; empty when it can't be written from them. */
  build(first: string, last: string): string;
}

const both = (write: (first: string, last: string) => string) => (first: string, last: string): string => (first && last ? write(first, last) : '');

/** How companies write their people's addresses, the commonest way first. */
export const EMAIL_CONVENTIONS: readonly EmailConvention[] = [
  { key: 'first.last', label: 'First name, dot, last name', build: both((first, last) => `${first}.${last}`) },
  { key: 'flast', label: 'First letter and last name', build: both((first, last) => `${first.charAt(0)}${last}`) },
  { key: 'first', label: 'First name', build: (first) => first },
  { key: 'firstlast', label: 'First and last name in one', build: both((first, last) => `${first}${last}`) },
  { key: 'firstl', label: 'First name and last letter', build: both((first, last) => `${first}${last.charAt(0)}`) },
  { key: 'f.last', label: 'First letter, dot, last name', build: both((first, last) => `${first.charAt(0)}.${last}`) },
  { key: 'first_last', label: 'First name, underscore, last name', build: both((first, last) => `${first}_${last}`) },
  { key: 'last.first', label: 'Last name, dot, first name', build: both((first, last) => `${last}.${first}`) },
  { key: 'lastf', label: 'Last name and first letter', build: both((first, last) => `${last}${first.charAt(0)}`) },
  { key: 'last', label: 'Last name', build: (_, last) => last },
];

/** Letters that no accent can be taken from, as addresses write them. */
const letters: { readonly [letter: string]: string } = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', đ: 'd', ð: 'd', þ: 'th', ł: 'l', ı: 'i' };

/** A name as it stands in addresses: plain small letters, without accents, blanks and hyphens. */
export function _emNorm(name = ''): string {
  const plain = name.toLowerCase().normalize('NFD').replace(/[ßæœøđðþłı]/g, (letter) => letters[letter] ?? letter);
  return plain.replace(/[^a-z0-9]/g, '');
}

/** The domain that a company's web address stands for; empty when it names none. */
export function _emDomainFromUrl(url: unknown): string {
  const host = domOf(url).replace(/:\d+$/, '');
  return /^[^\s@]+\.[^\s@.]+$/.test(host) ? host : '';
}

/** The addresses that a person may have at a domain; `orderFirst` is the way in which the company writes its own. */
export function _buildEmailCandidates(first: string | undefined, last: string | undefined, domain: string, orderFirst?: string): EmailCandidate[] {
  const [given, family] = [_emNorm(first), _emNorm(last)];
  if (!domain || !(given || family)) return [];
  const ordered = EMAIL_CONVENTIONS.toSorted((a, b) => Number(b.key === orderFirst) - Number(a.key === orderFirst));
  const made = new Map<string, EmailCandidate>();
  for (const { key, label, build } of ordered) {
    const name = build(given, family);
    const address = `${name}@${domain}`;
    if (name && !made.has(address)) made.set(address, { address, convention: key, label, deliverable: 'unknown' });
  }
  return [...made.values()];
}

export interface Person {
  firstName?: string | undefined;
  lastName?: string | undefined;
  email?: string | undefined;
}

/** What was counted most; the first one of several. */
function mostCounted(values: Iterable<string>): string {
  const counts = new Map<string, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), ['', 0])[0];
}

function partsOf({ email = '' }: Person): [name: string, domain: string] | undefined {
  const [, name, domain] = /^([^@]+)@([^@]+)$/.exec(email.trim().toLowerCase()) ?? [];
  return name && domain ? [name, domain] : undefined;
}

function conventionOf(person: Person): string | undefined {
  const [given, family] = [_emNorm(person.firstName), _emNorm(person.lastName)];
  const [name] = partsOf(person) ?? [];
  return name && (given || family) ? EMAIL_CONVENTIONS.find(({ build }) => build(given, family) === name)?.key : undefined;
}

/** At which domain an account's people have their addresses, and how these are written; empty where nothing tells. */
export function _inferAccountEmailProfile(people: readonly Person[]): { domain: string; convention: string } {
  return {
    domain: mostCounted(people.flatMap((person) => partsOf(person)?.[1] ?? [])),
    convention: mostCounted(people.flatMap((person) => conventionOf(person) ?? [])),
  };
}

/** The domain that most of these people share; one at which anybody can have an address tells nothing. */
export function sharedDomain(people: readonly Person[]): string {
  return mostCounted(people.flatMap((person) => partsOf(person)?.[1] ?? []).filter((domain) => !isFreeMail(domain)));
}
