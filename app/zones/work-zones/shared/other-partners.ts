/** Two partners on one account learn nothing of each other from their pages. */
import { domOf } from '#core/shared/domain.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { AccountPartner } from '#book/companies/shared/account-partners.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { personKey, readersOf } from './rules.ts';

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];

/** A pattern for a text in large and small letters. One `(?i:…)` for it fails in a process that has compiled many patterns. */
const inAnyCase = (text: string): string =>
  [...text]
    .map((one) => (one.toLowerCase() === one.toUpperCase() ? RegExp.escape(one) : `[${one.toLowerCase()}${one.toUpperCase()}]`))
    .join('');

const articles = ['the', 'a', 'an', 'this', 'that', 'each', 'every', 'no', 'their', 'our', 'your', 'its'];
const article = String.raw`(?<![\p{L}\p{N}])(?:${articles.map(inAnyCase).join('|')})`;
const goesOn = rawLines`
  (?:
    [.,;:!?)"\\]|
    \s+(?:and|or|is|was|are|has|had|will|must|may|can|needs?|to|for|from|of|in|on|at|by|with|that|which)(?![\p{L}\p{N}])
  )
`;

/**
 * Whether a text has a name as an ordinary word: `the bridge must hold 20 t`. A name of one word stands without an article; one of
 * several may have it, as in `the northwind group`.
 */
function isWordIn(text: string, name: string): boolean {
  if (wordsOf(name).length !== 1) return false;
  return new RegExp(`${article}\\s+${RegExp.escape(name.toLowerCase())}(?:$|${goesOn})`, 'u').test(text);
}

/** What is known of an account. */
export interface AboutAccount {
  account: string;
  /** Its business in words. */
  about: string;
  /** What people wrote on it. */
  written(): string;
}

/**
 * Finds what tells of the account's other partners: their names, by which people call them for short too, and those who work
 * there. A first word that stands in another name says nothing, nor does one that `about` has in lower case: `Cold` may begin any
 * sentence. A whole name that people write there as an ordinary word counts only where it has its capitals.
 */
export function othersThan(
  zone: WorkZone,
  partners: readonly AccountPartner[],
  { account, about, written }: AboutAccount,
): RegExp | undefined {
  const readers = new Set([zone, ...readersOf(zone)].map(({ email }) => personKey(email)));
  const ownNames = [zone.partnerName, zone.org].map(personKey).filter(Boolean);
  // Not everybody who works at a partner is on file there.
  const domains = new Set([...readers].map(_domainFromEmail).filter((domain) => domain && !isFreeMail(domain)));
  const isOwn = ({ id, name, url, people }: AccountPartner): boolean =>
    (id !== '' && id === zone.partnerId) ||
    ownNames.includes(personKey(name)) ||
    domains.has(domOf(url)) ||
    people.some(({ email }) => readers.has(personKey(email)) || domains.has(_domainFromEmail(email)));
  const others = partners.filter((one) => !isOwn(one));
  if (!others.length) return undefined;
  const names = [account, ...ownNames, ...partners.filter(isOwn).map(({ name }) => name)].join(' ').toLowerCase();
  const taken = new Set(wordsOf(`${names} ${about}`));
  const short = others.flatMap(({ name }) => wordsOf(name)[0] ?? []).filter((word) => word.length > 3 && !taken.has(word.toLowerCase()));
  const text = `${about}\n${written()}`;
  const words = others.flatMap(({ name }) => (name && isWordIn(text, name) ? name : []));
  const whole = others.flatMap(({ id, name, people }) => [
    id,
    words.includes(name) ? '' : name,
    ...people.flatMap((one) => [one.email, one.name.includes(' ') ? one.name : '']),
  ]);
  const capitals = words.flatMap((name) => [
    name.replaceAll(/(?<![\p{L}\p{N}])\p{L}/gu, (first) => first.toUpperCase()),
    name.toUpperCase(),
  ]);
  const forms = [...whole.filter(Boolean).map(inAnyCase), ...[...capitals, ...short].map(RegExp.escape)];
  return new RegExp(`(?<![\\p{L}\\p{N}])(?:${forms.join('|')})(?![\\p{L}\\p{N}])`, 'u');
}

/** The value without what tells of them: of a text its sentences, of a list its entries. */
export function without<Value>(value: Value, others: RegExp): Value {
  if (typeof value === 'string')
    return (others.test(value) ? value.replace(/[^.!?\n]+[.!?]*/g, (one) => (others.test(one) ? '' : one)).trim() : value) as Value;
  if (Array.isArray(value)) return value.filter((one) => !tells(one, others)) as Value;
  if (value === null || typeof value !== 'object') return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, without(inner as unknown, others)])) as Value;
}

export function tells(value: unknown, others: RegExp | undefined): boolean {
  if (!others) return false;
  if (typeof value === 'string') return others.test(value);
  return value !== null && typeof value === 'object' && Object.values(value).some((inner) => tells(inner, others));
}
