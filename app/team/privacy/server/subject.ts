import { eachInSteps } from '#core/server/pause.ts';
import { unaccented, writtenOut } from '#core/shared/searched.ts';
import { withoutInitials } from '#book/contacts/shared/called-name.ts';
import { beforeCredentials, inBrackets, withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import type { SubjectPerson } from '../shared/privacy.ts';
import type { ErasedPerson } from './door.ts';
import type { Person } from './people.ts';
import { spaced as inDigits, wholeNumber } from './phones.ts';

/** What one request is about: the records of a person, and all by which rows name them. */
export interface Subject extends ErasedPerson {
  /** Of their records, bare and as a reference: `Con-1` and `contact:Con-1`. */
  ids: ReadonlySet<string>;
  people: SubjectPerson[];
  /** The records, and the companies, of others who bear the same name: what is written there calls them by it. */
  ofNamesakes: Set<string>;
  /** Addresses of theirs that are not theirs alone, each with somebody else who has it; nothing is judged by these. */
  shared: ReadonlyMap<string, string>;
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
/** Müller is also written Mueller and Muller, and by some programs with the dots as a letter of their own. */
const spellings = (letter: string): string =>
  `(?:${either(new Set([letter, letter.normalize('NFD'), writtenOut(letter), unaccented(letter)]))})`;
/** Phones and mail programs write O’Brien for who is on file as O'Brien. */
const literalName = (word: string): string =>
  literal(word.normalize())
    .replace(/(?!['’‘ʼ`])[^\0-\x7f]/gu, spellings)
    .replace(/['’‘ʼ`]/g, "['’‘ʼ`]");
/** Anna van Berg is also "van Berg, Anna" and "Berg, Anna van": so address books write her, and the mail of whoever uses one. */
function orders(name: string, blank: string): string[] {
  const words = name.trim().split(/\s+/).map(literalName);
  const joined = (some: readonly string[]): string => some.join(`(?:${blank})+`);
  // What has more words, such as a line that was pasted for a name, stands nowhere the other way round.
  const turned = words.slice(1, 6).map((_, at) => `${joined(words.slice(at + 1))},(?:${blank})*${joined(words.slice(0, at + 1))}`);
  return [joined(words), ...turned];
}
const either = (patterns: Iterable<string>): string => [...patterns].join('|');
/** Of `joann@acme.com` and `ann@acme.com.au`, no part is the address `ann@acme.com`. */
const wholeAddress = (patterns: string): string =>
  String.raw`(?<![\p{L}\p{N}][.+'_\-]{0,2})(?:${patterns})(?![\p{L}\p{N}]|[.\-]+[\p{L}\p{N}])`;
const wholeName = (patterns: string): string => String.raw`(?<![\p{L}\p{N}])(?:${patterns})(?![\p{L}\p{N}])`;

/** By a shorter one, or a first name alone, texts may mean many. */
const isLong = (name: string): boolean => name.length >= 5 && name.trim().includes(' ');
/** Who is on file as "Dr. Anna M. Berg, MBA" or as "Anna Berg | Hof AG" is called Anna Berg. */
function calledName(name: string): string {
  const { first, last } = splitName(name);
  const family = beforeCredentials(last).replace(/^(?:\p{Lu}\.? )+/u, '');
  const called = `${withoutInitials(withoutTitle(first))} ${family}`;
  return called.replace(inBrackets, '').replace(/\s+/g, ' ').trim();
}

/**
 * The records of others of the same name, or of a longer one such as Ann Lee Baker for Ann Lee. Their companies belong to them,
 * but for those where the subject is at home as well.
 */
export async function namesakesOf(found: readonly Person[], all: readonly Person[]): Promise<Set<string>> {
  const ids = new Set(found.map(({ id }) => id));
  const whole = (name: string): string => ` ${unaccented(calledName(name))} `;
  const names = found.flatMap(({ name }) => (isLong(calledName(name)) ? whole(name) : []));
  const accountsOf = ({ row }: Person): string[] => [row['companyId'], row['partnerId']].flatMap((id) => (id ? String(id) : []));
  const others = new Set<string>();
  await eachInSteps(all, (person) => {
    const called = whole(person.name);
    if (!ids.has(person.id) && names.some((name) => called.includes(name)))
      for (const id of [person.id, ...accountsOf(person)]) others.add(id);
  });
  for (const id of found.flatMap(accountsOf)) others.delete(id);
  return others;
}

function tester(pattern: string, flags = 'iu'): (text: string) => boolean {
  if (!pattern) return () => false;
  const expression = new RegExp(pattern, flags);
  return (text) => expression.test(text);
}

/** Null when there is nothing to look for. */
export function subjectOf(
  people: readonly Person[],
  asked: Iterable<string> = [],
  lines: readonly string[] = [],
  ofNamesakes: Set<string> = new Set(),
  shared: ReadonlyMap<string, string> = new Map(),
): Subject | null {
  const ids = new Set(people.flatMap(({ type, id }) => [id, `${type}:${id}`]));
  const emails = new Set(people.flatMap((person) => person.emails));
  for (const address of asked) if (address.indexOf('@') > 0) emails.add(address.toLowerCase());
  if (!ids.size && !emails.size) return null;

  const long = new Set(people.map(({ name }) => name).filter(isLong));
  // A batch of people is never matched by name.
  const names = long.size > mostNames ? [] : [...new Set([...long, ...[...long].map(calledName).filter(isLong)])];
  const nameRe = names.length
    ? new RegExp(wholeName(either(names.flatMap((name) => orders(name, String.raw`\s|&nbsp;`)))), 'iu')
    : undefined;
  const numbers = long.size > mostNames ? [] : lines.map(inDigits);
  const numberRe = numbers.length ? new RegExp(wholeNumber(either(numbers)), 'iu') : undefined;
  const addressed = wholeAddress(either([...emails].map(literalAddress)));
  const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);

  const mayHold = tester(either([...people.map(({ id }) => id), ...emails].map((one) => literal(inJson(one)))), 'i');
  const mayName = tester(either([...names.flatMap((name) => orders(inJson(name), String.raw`\s|&nbsp;|\\[nrtu]\w*`)), ...numbers]));
  const mayHoldAddress = tester(either([...emails].map(literal)), 'i');
  const isAddressed = emails.size ? tester(addressed) : () => false;
  const all = [emails.size && addressed, nameRe?.source, numberRe?.source].filter(Boolean).join('|');
  const scrubRe = all ? new RegExp(all, 'giu') : undefined;

  return {
    ids,
    emails,
    names,
    people: people.map(({ type, id, name, emails: [email = ''], company }) => ({ type, id, name, email, company })),
    ofNamesakes,
    shared,
    mayMention: (text, byName) => mayHold(text) || (byName && mayName(text)),
    hasAddress: (text) => mayHoldAddress(text) && isAddressed(text),
    hasName: (text) => nameRe?.test(text) === true || numberRe?.test(text) === true,
    without: (text) => (scrubRe ? text.replace(scrubRe, REMOVED) : text),
  };
}
