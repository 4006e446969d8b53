import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { monthsByName } from '#book/records/shared/read-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { nameIndex } from '#book/search/server/door.ts';

/** Hides people from a vendor for the length of one call. */
export interface Mask {
  hide(text: string): string;
  reveal(text: string): string;
  /** What a model can't tell from one token: by which others the people are called whom the text names in full. */
  names(): string;
  /** Whether anything was hidden. */
  isUsed(): boolean;
}

const email = String.raw`(?<![\p{L}\p{N}._%+-])[\p{L}\p{N}._%+-]+@[\p{L}\p{N}.-]+\.\p{L}{2,}`;
const phone = String.raw`(?<![\w+])(?:\+?1[ .-]?)?(?:\([2-9]\d\d\)|[2-9]\d\d)[ .-]?\d{3}[ .-]?\d{4}\b`;
const word = String.raw`[\p{L}\p{M}]+`;

const capitalized = String.raw`\p{Lu}[\p{L}\p{M}'’-]{1,30}`;
const fullName = String.raw`(?<![\p{L}\p{M}])${capitalized}(?: ${capitalized}){1,2}`;
/** Companies' mail programs write "Whitfield, Dana" and "de Vries, Jan"; in "Ann Lee, Bo Kim" stand two people. */
const familyFirst = rawLines`
  (?:\p{Ll}{1,3} ){0,2}${capitalized}(?:, ${capitalized} ${capitalized}| ${capitalized}, ${capitalized}|, ${capitalized})
  (?! ${capitalized})
`;
const header = '(?:From|To|Cc|CC|Von|An|De|À): ';
/** Large firms write "Stone, Sharon (External)" there. */
const beforeAddress = String.raw`(?=(?: [([][^()[\]<>@]{1,40}[)\]])?"? ?<[^\s<>@]{1,64}@)`;
/** Strangers are not in the book: they are known by where they stand, before an address or in the list after a label. */
const placedName = new RegExp(
  [
    String.raw`(?<=(?:^|[:;"]) ?)${familyFirst}${beforeAddress}`,
    String.raw`(?<=${header}(?:${familyFirst}; )*)${familyFirst}(?=;|\s*$)`,
    `${fullName}${beforeAddress}`,
    `(?<=(?:[Oo]wner: |[Aa]ssignee: |[Aa]ttendees: |with: |${header})(?:${fullName}[,;] )*)${fullName}`,
  ].join('|'),
  'gmu',
);
const pieceSize = 3000;
const longestName = 200;
const mostNames = 40;

/**
 * The people whom a text is about: those of the book whom it names in full or by their address, and those whose place tells
 * that they are people.
 */
export async function peopleIn(app: App, text: string): Promise<Set<string>> {
  const names = await app.use(nameIndex)();
  const people = new Set<string>();
  for (const address of new Set(text.toLowerCase().match(new RegExp(email, 'gu'))))
    for (const { type, id } of names.withAddress(address)) {
      const [person] = app.store.findLiteIds(type, ['name', 'firstName', 'lastName'], [id]);
      if (person) people.add(displayName(type, person));
    }
  const starts = Array.from({ length: Math.ceil(text.length / pieceSize) }, (_, place) => place * pieceSize);
  await eachInSteps(starts, (start) => {
    // The pieces overlap, so that each name is whole in one of them.
    const piece = text.slice(start, start + pieceSize + longestName);
    const firms = new Set<string>();
    for (const { text: name, records } of names.mentionedIn(piece))
      (records.some(({ type }) => type !== 'company') ? people : firms).add(name);
    for (const [name] of piece.matchAll(placedName)) if (!firms.has(name)) people.add(name);
  });
  return people;
}

const eastern = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\s]{2,}$/u;

/** In the East Asian scripts a name stands in the text without a space: within it, around it, and with the family first. */
function unspaced(name: string): string[] {
  const words = name.split(/\s+/).filter(Boolean);
  return eastern.test(name) ? [words.toReversed().join(''), words.join('')] : [];
}

function pattern(names: readonly string[]): RegExp {
  const literal = (name: string): string => name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&').replace(/\s+/g, '\\s+');
  const longestFirst = [...new Set(names)].sort((a, b) => b.length - a.length).map(literal);
  const person = longestFirst.length ? String.raw`(?<![\p{L}\p{N}])(?:${longestFirst.join('|')})(?![\p{L}\p{N}])` : '(?!)';
  const within = [...new Set(names.flatMap(unspaced))].filter(({ length }) => length > 1).map(literal);
  return new RegExp([`(${email})|(${phone})`, person, ...within].join('|'), 'giu');
}

const isOneCase = (name: string): boolean => name === name.toLowerCase() || name === name.toUpperCase();

/** Names and their words as people write them: mail programs also have "DANA LEE", and nobody is greeted so. */
function wellWritten(people: readonly string[]): ReadonlyMap<string, string> {
  const names = people.flatMap((name) => [name, ...(name.match(new RegExp(word, 'gu')) ?? [])]);
  return new Map(names.flatMap((name) => (isOneCase(name) ? [] : [[name.toLowerCase(), name]])));
}

/** The words that stand for a person by themselves: in "Jan de Vries" the second one does not, and opens many a Dutch sentence. */
function wordsAlone(name: string): string[] {
  const words = name.match(new RegExp(word, 'gu')) ?? [];
  return words.filter((part) => part.length > 1 && (isOneCase(name) || !/^\p{Ll}/u.test(part))).map((part) => part.toLowerCase());
}

/** Jan is a person, and a month in "Jan 14" and "14 Jan": a model must be able to read the day. */
function isMonth(name: string, before: string, after: string): boolean {
  if (!monthsByName.has(name.toLowerCase())) return false;
  return /^\.?[ -](?:\d\d?|20\d\d)(?!\d)/.test(after) || /(?<!\d)\d\d?(?:st|nd|rd|th|\.)?[ -](?:of |de )?$/.test(before);
}

/**
 * Replaces addresses, phone numbers and the given people by tokens, the same value by the same token. A first or last name
 * alone is replaced where it is written with a capital, for Will is a person and will is not.
 */
export function makeMask(people: readonly string[]): Mask {
  const alone = new Set(people.flatMap(wordsAlone));
  const [found, better] = [pattern([...people, ...alone]), wellWritten(people)];
  const tokens = new Map<string, string>();
  const values = new Map<string, string>();
  const counts = { PERSON: 0, EMAIL: 0, PHONE: 0 };

  function tokenFor(kind: keyof typeof counts, written: string): string {
    // A name may stand across two lines, or with a quoted nickname inside JSON.
    const value = written.replace(/\\+"/g, '"').replace(/\s+/g, ' ');
    const key = value.toLowerCase();
    if (!tokens.has(key)) {
      const token = `${kind}_${(counts[kind] += 1)}`;
      tokens.set(key, token);
      values.set(token, (kind === 'PERSON' && isOneCase(value) && better.get(key)) || value);
    }
    return `[${tokens.get(key)}]`;
  }
  return {
    hide: (text) =>
      text.replace(found, (value: string, isEmail: string | undefined, isPhone: string | undefined, place: number) => {
        if (isEmail || isPhone) return tokenFor(isEmail ? 'EMAIL' : 'PHONE', value);
        if (alone.has(value) && /^\p{Ll}/u.test(value)) return value;
        const end = place + value.length;
        return isMonth(value, text.slice(Math.max(0, place - 8), place), text.slice(end, end + 7)) ? value : tokenFor('PERSON', value);
      }),
    reveal(text) {
      const isJson = /[[{]\s*"/.test(text);
      // Models sometimes drop the brackets.
      return text.replace(/\[((?:PERSON|EMAIL|PHONE)_\d+)\]|\b((?:PERSON|EMAIL|PHONE)_\d+)\b/g, (all, whole?: string, bare?: string) => {
        const value = values.get(whole ?? bare ?? '') ?? all;
        return isJson ? JSON.stringify(value).slice(1, -1) : value;
      });
    },
    names() {
      const called = [...values].flatMap(([token, value]) => {
        const { first, last } = token.startsWith('PERSON') ? splitName(value) : { first: '', last: '' };
        return first && last ? `[${token}] is ${tokenFor('PERSON', withoutTitle(first))} ${tokenFor('PERSON', last)}` : [];
      });
      return called.slice(0, mostNames).join(', ');
    },
    isUsed: () => values.size > 0,
  };
}
