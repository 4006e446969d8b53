import type { SubjectPerson } from '../shared/privacy.ts';
import type { ErasedPerson } from './door.ts';
import type { Person } from './people.ts';
import { spaced as inDigits, wholeNumber } from './phones.ts';

/** What one request is about: the records of a person, and all by which rows name them. */
export interface Subject extends ErasedPerson {
  /** Of their records, bare and as a reference: `Con-1` and `contact:Con-1`. */
  ids: ReadonlySet<string>;
  people: SubjectPerson[];
  /** Whether a stored text may mention the subject: a quick look before it is parsed. */
  mayMention(text: string, byName: boolean): boolean;
  hasAddress(text: string): boolean;
  /** Also whether their phone number stands there, by which people write of them as well. */
  hasName(text: string): boolean;
}

/** Stands in a text where the person was named. */
export const REMOVED = '[removed]';
const mostNames = 3;

const literal = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);
/** Links carry an address as `ann%40acme.com`. */
const literalAddress = (address: string): string => literal(address).replace('@', '(?:@|%40)');
/** Phones and mail programs write O’Brien for who is on file as O'Brien. */
const literalName = (word: string): string => literal(word).replace(/['’‘ʼ`]/g, "['’‘ʼ`]");
const either = (patterns: Iterable<string>): string => [...patterns].join('|');
/** Of `joann@acme.com` and `ann@acme.com.au`, no part is the address `ann@acme.com`. */
const wholeAddress = (patterns: string): string =>
  String.raw`(?<![\p{L}\p{N}][.+'_\-]{0,2})(?:${patterns})(?![\p{L}\p{N}]|[.\-]+[\p{L}\p{N}])`;
const wholeName = (patterns: string): string => String.raw`(?<![\p{L}\p{N}])(?:${patterns})(?![\p{L}\p{N}])`;

function tester(pattern: string, flags = 'iu'): (text: string) => boolean {
  if (!pattern) return () => false;
  const expression = new RegExp(pattern, flags);
  return (text) => expression.test(text);
}

/** Null when there is nothing to look for. */
export function subjectOf(people: readonly Person[], asked: Iterable<string> = [], lines: readonly string[] = []): Subject | null {
  const ids = new Set(people.flatMap(({ type, id }) => [id, `${type}:${id}`]));
  const emails = new Set(people.flatMap((person) => person.emails));
  for (const address of asked) if (address.indexOf('@') > 0) emails.add(address.toLowerCase());
  if (!ids.size && !emails.size) return null;

  const long = new Set(people.map(({ name }) => name).filter((name) => name.length >= 5 && name.trim().includes(' ')));
  // A batch of people is never matched by name.
  const names = long.size > mostNames ? [] : [...long];
  const spaced = (name: string, space: string): string => name.trim().split(/\s+/).map(literalName).join(space);
  const nameRe = names.length ? new RegExp(wholeName(either(names.map((name) => spaced(name, String.raw`\s+`)))), 'iu') : undefined;
  const numbers = long.size > mostNames ? [] : lines.map(inDigits);
  const numberRe = numbers.length ? new RegExp(wholeNumber(either(numbers)), 'iu') : undefined;
  const addressed = wholeAddress(either([...emails].map(literalAddress)));
  const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);

  const mayHold = tester(either([...people.map(({ id }) => id), ...emails].map((one) => literal(inJson(one)))), 'i');
  const mayName = tester(either([...names.map((name) => spaced(inJson(name), String.raw`(?:\s|\\[nrtu]\w*)+`)), ...numbers]));
  const mayHoldAddress = tester(either([...emails].map(literal)), 'i');
  const isAddressed = emails.size ? tester(addressed) : () => false;
  const all = [emails.size && addressed, nameRe?.source, numberRe?.source].filter(Boolean).join('|');
  const scrubRe = all ? new RegExp(all, 'giu') : undefined;

  return {
    ids,
    emails,
    names,
    people: people.map(({ type, id, name, emails: [email = ''], company }) => ({ type, id, name, email, company })),
    mayMention: (text, byName) => mayHold(text) || (byName && mayName(text)),
    hasAddress: (text) => mayHoldAddress(text) && isAddressed(text),
    hasName: (text) => nameRe?.test(text) === true || numberRe?.test(text) === true,
    without: (text) => (scrubRe ? text.replace(scrubRe, REMOVED) : text),
  };
}
