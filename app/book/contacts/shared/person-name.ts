import { isCredentialBehind } from '#core/shared/header-addresses.ts';
import { title } from '#core/shared/name-titles.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isDoubleName } from './first-names.ts';
import {
  _NAME_SUFFIX_RE,
  beforeCredentials,
  inBrackets,
  inQuotes,
  isCredential,
  isTitledFamily,
  particle,
  unadorned,
  withoutTitle,
  wordsOf,
} from './name-marks.ts';

export interface PersonParts {
  first: string;
  last: string;
}

const namePart = String.raw`(?:\p{Ll}{1,4}['’])?\p{Lu}[\p{L}'’.\-]+`;
const familyFirst = new RegExp(
  String.raw`^\s*((?:${particle}\s+){0,3}${namePart}(?:\s+${namePart})?)\s*,\s*(${namePart}(?:\s+(?:${namePart}|\p{Lu})){0,2})\s*$`,
  'u',
);

/** A first and last name set right: mail programs and address books also write "Last, First" and "Last\First". */
export function _normPersonParts(first: unknown, last: unknown): PersonParts {
  const [one, two] = [first, last].map((part) => String(part ?? '').trim()) as [string, string];
  const parts = fromBackslashes(`${one} ${two}`) ?? fromSplit(one, two) ?? fromWhole(one, two) ?? { first: one, last: two };
  return { first: trimCommas(parts.first), last: trimCommas(parts.last) };
}

const wholeName = new RegExp(String.raw`^(${title}*(?!${title}|(?:&|and|und|et)\s)[^\s,]+)\s+([^,]+)$`, 'iu');
/** French and German lists write the surname first and in capitals: "DUPONT Claire", "LE GOFF Anne". What a firm's mailbox is called looks alike. */
const capitalFamily = /^((?:(?:LE|LA|DE|DU|D['’]) ?)*\p{Lu}{3,}(?:[-'’ ]\p{Lu}{2,})*)\s+(\p{Lu}\p{Ll}+(?:[- ]\p{Lu}\p{Ll}+)?)$/u;
const ofFirm = new RegExp(
  rawLines`
    (?<!\p{L})(?:
      team|support|services?|sales|info|news\p{L}*|office|billing|accounts?|customers?|orders?|online|shop|store|group|hotels?|
      bank|foods?|gmbh|inc|ltd|today|events?|marketing|kundenservice|vertrieb|einkauf
    )$
  `,
  'iu',
);

/** So are Chinese, Japanese and Korean names: "佐藤 健二". In Katakana alone stands a foreign one, in its own order. */
const eastAsian =
  /^(?!\p{scx=Katakana}+\s+\p{scx=Katakana}+$)([\p{scx=Han}\p{scx=Hangul}\p{scx=Hiragana}]+)\s+([\p{scx=Han}\p{scx=Hangul}\p{scx=Hiragana}\p{scx=Katakana}]+)$/u;

/** The parts of a name whose surname shows by itself that it stands first. */
export function familyAhead(whole: string): PersonParts | undefined {
  const name = withoutTitle(whole);
  const [, last, first] = (!ofFirm.test(name) && (capitalFamily.exec(name) ?? eastAsian.exec(name))) || [];
  return first && last ? { first: whole.slice(0, -name.length) + first, last } : undefined;
}

/** What people add after a comma that is no given name: "Jane Smith, Realtor", "Anna Lee, vegetarian". */
const added = new RegExp(
  rawLines`
    (?<!\p{L})(?:
      realtor|broker|agent|manager|director|owner|founder|president|engineer|consultant|buyer|architect|attorney|c[efot]o|vp|
      \p{L}*leiter(?:in)?|geschäftsführer(?:in)?|direct(?:eur|rice)|gérante?|vegetarian|vegan|gluten|inc|llc|ltd|gmbh
    )(?!\p{L})
  `,
  'iu',
);

function beforeAdded(name: string): string {
  const [, person = '', more = ''] = /^(\S+ [^,]*[^\s,]),\s*(.+)$/.exec(name) ?? [];
  return added.test(more) || ofFirm.test(more) ? person : name;
}

/** "Tom & Sarah Miller": couples sign up, write and buy as one. */
const coupleNames = new RegExp(String.raw`^(?!${title})(\p{L}[\p{L}'’.-]* +(?:&|\+|and|und|et|y) +\p{L}[\p{L}'’.-]*)(?: +(.+))?$`, 'iu');
/** In "Susan Y Kim" stands an initial. */
export const coupleIn = (name: string): RegExpExecArray | null => (/ Y /.test(name) ? null : coupleNames.exec(name));

/**
 * A whole name as lists have it in one column; a single word is a first name. A title alone is none, so it stays with the
 * next word. Credentials and what stands in brackets follow the last name: "Huber, Anna (Berlin)" is Anna "Huber (Berlin)".
 */
export function splitName(whole: string): PersonParts {
  const written = unadorned(whole).replace(inQuotes, '$2');
  const plain = written.replace(inBrackets, ' ').replace(/\s+/g, ' ').trim();
  const name = beforeAdded(beforeCredentials(plain));
  const [, both, family = ''] = coupleIn(name) ?? [];
  const parts = both ? { first: both, last: family } : (familyAhead(name) ?? _normPersonParts(name, ''));
  const [, first = parts.first, last = parts.last] = (!both && !parts.last && !isTitledFamily(name) && wholeName.exec(parts.first)) || [];
  if (!last && !both) return _normPersonParts(written, '');
  const notes = (written.match(inBrackets) ?? []).map((note) => ` ${note.trim()}`);
  const [given, surname] = withSecondGiven(first, last);
  return { first: given, last: [surname, plain.slice(name.length), ...notes].join('') };
}

/** Of "Juan Carlos Pérez" the first word alone is no whole first name. */
function withSecondGiven(first: string, last: string): [first: string, last: string] {
  const [second = '', ...surnames] = last.split(' ');
  const isDouble = surnames.length > 0 && isDoubleName(withoutTitle(first), second);
  return isDouble ? [`${first} ${second}`, surnames.join(' ')] : [first, last];
}

/** "JOHN & MARY SMITH" is John Smith, and "JOHN DOE & MARY ROE" John Doe. */
export function firstOfCouple(names: string): string {
  const [first = '', second] = names.split(/\s+(?:&|and)\s+/i);
  return second && !first.includes(' ') ? `${first} ${splitName(second).last}`.trim() : first;
}

/** The names of a record in whose parts a comma or a backslash stands: the first may hold the whole name, "Jane Smith, Realtor". */
export function mendedParts(first: string, last: string): PersonParts {
  const parts = last.trim() ? { first, last } : splitName(first);
  return _normPersonParts(parts.first, parts.last);
}

/** A person's two names; of one who has only a whole name, its parts. */
export function namesOf(person: object): PersonParts {
  const [first, last, whole] = ['firstName', 'lastName', 'name'].map((field) => firstText(person, field)) as [string, string, string];
  return first || last || whole.includes('@') ? { first, last } : splitName(whole);
}

function fromBackslashes(whole: string): PersonParts | undefined {
  const [last, ...first] = whole
    .split('\\')
    .map((piece) => piece.trim())
    .filter(Boolean);
  return last && first.length && whole.includes('\\') ? { first: first.join(' '), last } : undefined;
}

function fromSplit(first: string, last: string): PersonParts | undefined {
  return first.endsWith(',') && last ? { first: last, last: first } : undefined;
}

function fromWhole(whole: string, last: string): PersonParts | undefined {
  const [, family, given] = (!last && familyFirst.exec(whole)) || [];
  if (!family || !given || isCredential(given.split(/\s+/)[0]!) || isCredentialBehind(family, given)) return undefined;
  const isFirm = _coNameCanon(whole) === _coNameCanon(family);
  return isFirm ? undefined : { first: given, last: family };
}

function trimCommas(part: string): string {
  return part.replace(/^[,\s]+/, '').replace(/[,\s]+$/, '');
}

/** A person's name without the counters, brackets, emoji and credentials that people and programs hang on it. */
export function _personNameStrip(name: string): string {
  const plain = name
    .replace(/^\s*\(\d+\)/, '')
    .replace(/\([^()]*\)/g, ' ')
    .replace(/[\u{1F300}-\u{1FAFF}\u2600-\u27BF]/gu, ' ');
  const all = wordsOf(beforeCredentials(plain));
  const kept = all.filter((word, at) => at === 0 || !_NAME_SUFFIX_RE.test(word));
  return (kept.length > 1 ? kept : all).join(' ');
}
