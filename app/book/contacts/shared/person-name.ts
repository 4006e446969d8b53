import { capital } from '#core/shared/capital.ts';
import { isCredentialBehind } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';

/** A word that is a generational suffix or a credential: no given name. */
export const _NAME_SUFFIX_RE: RegExp =
  /^(?:jr|sr|ii|iii|iv|ph\.?d|mba|cpa|pmp|esq|cfa|dds|cissp|csm|mph|msc|bsc|llb|llm|cscp|cfp|cma|shrm-s?cp)\.?$/i;

export interface PersonParts {
  first: string;
  last: string;
}

const namePart = String.raw`(?:\p{Ll}{1,4}['’])?\p{Lu}[\p{L}'’.\-]+`;
/** What stands before many surnames: "van der Berg", "de la Cruz". */
const particle = '(?:v[ao]n|de[nrls]?|d[aiou]|dos|das|della|la|le|te[nr]?|zu[mr]?|a[fv]|bin|el|al)';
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

/** What stands before a name: "Prof. Dr. med.", "Herr", "Dipl.-Ing.". */
const title = rawLines`
  (?:
    (?:
      dr\.?(?:\s?(?:med|rer|nat|jur|phil|dent|vet|oec|pol|h|c)\.)*|dr\.?-ing|dipl\.?-\p{L}+|prof|mrs?|ms|mx|miss|sir|rev|herrn?|
      frau|familie|mme|mlle
    )\.?\s+(?:(?:&|and|und|et)\s+(?=mrs|frau|mme))?
  )
`;
const wholeName = new RegExp(String.raw`^(${title}*(?!${title}|(?:&|and|und|et)\s)[^\s,]+)\s+([^,]+)$`, 'iu');
const titlesAhead = new RegExp(`^${title}+`, 'iu');

/** A first name without the titles before it. */
export const withoutTitle = (first: string): string => first.replace(titlesAhead, '');

/** French and German lists write the surname first and in capitals: "DUPONT Claire". What a firm's mailbox is called looks alike. */
const capitalFamily = /^(\p{Lu}{3,}(?:[-'’ ]\p{Lu}{2,})*)\s+(\p{Lu}\p{Ll}+(?:[- ]\p{Lu}\p{Ll}+)?)$/u;
const ofFirm = new RegExp(
  rawLines`
    (?<!\p{L})(?:
      team|support|services?|sales|info|news\p{L}*|office|billing|accounts?|customers?|orders?|online|shop|store|group|hotels?|
      bank|foods?|gmbh|inc|ltd|today|events?|marketing|kundenservice|vertrieb|einkauf
    )$
  `,
  'iu',
);

function fromCapitals(whole: string): PersonParts | undefined {
  const [, last, first] = (!ofFirm.test(whole) && capitalFamily.exec(whole)) || [];
  return first && last ? { first, last } : undefined;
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
const coupleIn = (name: string): RegExpExecArray | null => (/ Y /.test(name) ? null : coupleNames.exec(name));

const ornaments = /(?:[\p{Extended_Pictographic}\p{Emoji_Modifier}]|\u200d|\ufe0f)+/gu;
/** A name without the flowers and hearts around it. */
function unadorned(name: string): string {
  const plain = name.replace(ornaments, ' ').trim();
  return /\p{L}/u.test(plain) ? plain : name.trim();
}

const inQuotes = /^(["'])(.*)\1$/s;
const inBrackets = /\s*(?:\([^()]*\)|\[[^[\]]*\])/g;

/**
 * A whole name as lists have it in one column; a single word is a first name. A title alone is none, so it stays with the
 * next word. Credentials and what stands in brackets follow the last name: "Huber, Anna (Berlin)" is Anna "Huber (Berlin)".
 */
export function splitName(whole: string): PersonParts {
  const written = unadorned(whole).replace(inQuotes, '$2');
  const plain = written.replace(inBrackets, ' ').replace(/\s+/g, ' ').trim();
  const name = beforeAdded(beforeCredentials(plain));
  const [, both, family = ''] = coupleIn(name) ?? [];
  const parts = both ? { first: both, last: family } : (fromCapitals(name) ?? _normPersonParts(name, ''));
  const [, first = parts.first, last = parts.last] = (!both && !parts.last && wholeName.exec(parts.first)) || [];
  if (!last && !both) return _normPersonParts(written, '');
  const notes = (written.match(inBrackets) ?? []).map((note) => ` ${note.trim()}`);
  return { first, last: [last, plain.slice(name.length), ...notes].join('') };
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

/** Short ones are a name as often as a credential: they count only as they are written here, and after a comma. */
const listedCredential = /^(?:MD|M\.D\.|RN|PE|P\.E\.|[BM]\.(?:A|Sc|Eng|Ed)\.|LL\.[BM]\.)$/;
export const isCredential = (word: string): boolean => _NAME_SUFFIX_RE.test(word) || listedCredential.test(word);

const titled = new RegExp(String.raw`^(${title}+)(\S+)(\s+\S.*)?$`, 'iu');

/** Two words before a comma are as often a whole name with what its bearer does: "Jane Smith, Realtor". */
const oneFamily = new RegExp(String.raw`^(?:${particle}\s+){0,3}\S+, *(\S.*)$`, 'iu');

/** "Dr. Huber, Anna" is greeted as "Huber, Anna" is. */
const titledFamily = new RegExp(String.raw`^${title}+(?=[^\s,]+,\s*\p{Lu})`, 'iu');

const nickname = /\s+["'“”„‘’][^"“”]+["'“”‘’]$/;
const middleInitials = /(?<=\p{L}{2}\S*)(?:\s+\p{L}\.?)+$/u;
/** A first name without the initials that follow it: "John Q.". */
export const withoutInitials = (first: string): string => first.replace(middleInitials, '');

/** A first name without what lists write beside it, and nobody is called: "Robert (Bob)", "Ann 🌸". */
const calledBy = (first: string): string => withoutInitials(unadorned(first).replace(inBrackets, '').replace(nickname, '')) || first;

/** What stands where a first name is asked for and not known: an address, "-" or "n/a". */
const noName = /@|:\/\/|^\P{L}*$|^n\/a$/iu;

/** Longer than two letters, which may be initials. */
const capitalsAlone = /^(?=.{3})\p{Lu}[\p{Lu}\s'’-]*\p{Lu}$/u;
const inSmallLetters = (name: string): string => name.replace(/(?<=\p{L})\p{L}+/gu, (rest) => rest.toLowerCase());

/** A first name as a letter has it, which doesn't shout: in forms and lists many write themselves "FINN MOE" or "finn moe". */
export function asGreeted(given: string, last: string): string {
  if (noName.test(given)) return '';
  // Some lists have the whole name in the column of the first.
  const first = calledBy(last && given.toLowerCase().endsWith(` ${last.toLowerCase()}`) ? given.slice(0, -last.length).trim() : given);
  return capital(capitalsAlone.test(first) && last === last.toUpperCase() ? inSmallLetters(first) : first);
}

/** A last name as a letter has it, without what follows it in lists: "Huber, MBA", "Lind (Berlin)". "Claire DUPONT" is as she writes it. */
function familyName(last: string, first: string): string {
  const name = noName.test(last) ? '' : last.replace(inBrackets, '').split(',')[0]!.trim();
  return capitalsAlone.test(first) && capitalsAlone.test(name) ? inSmallLetters(name) : name;
}

/** What a person is called in a greeting; empty where only the address is known, or what stands there is no name. */
export function firstNameOf(written: string): string {
  return asGreeted(givenName(written), written);
}

/** "Müller", "van der Berg". */
const familyAlone = new RegExp(String.raw`^(?:${particle}\s+)*\S+$`, 'iu');

/** The same of a contact, whose first name may be "Dr. Anna" or "ANNA"; the last may hold the whole name, or be all that is known. */
export function greetedAs(contact: object): string {
  const [first = '', last = '', name = ''] = ['firstName', 'lastName', 'name'].map((field) => firstText(contact, field));
  return asGreeted(withoutTitle(first), last) || (name === last && familyAlone.test(last) ? '' : firstNameOf(name));
}

/** Both names of a contact or a lead as a letter has them. */
export function namesInLetter(person: object): PersonParts {
  const { first, last } = namesOf(person);
  return { first: greetedAs(person), last: familyName(last, first) };
}

function givenName(written: string): string {
  const plain = unadorned(written);
  if (!/^(?!.*(?:[@<>]|:\/\/)).*\p{L}/su.test(plain)) return '';
  const name = plain.replace(inQuotes, '$2').replace(titledFamily, '');
  const capitals = fromCapitals(name);
  if (capitals) return capitals.first.split(' ')[0]!;
  const [, both] = coupleIn(name) ?? [];
  if (both) return both;
  const [family = ''] = name.split(',');
  const person = _coNameCanon(name) === _coNameCanon(family) ? family : beforeCredentials(name);
  // Directories write "Müller, Dr. Jürgen": what follows the comma is no last name.
  const given = withoutTitle(oneFamily.exec(person.trim())?.[1] ?? '') || person;
  const [, titles, first = given.trim().split(/\s+/)[0] ?? '', last] = titled.exec(given.trim()) ?? [];
  return titles && !last ? given.trim() : first.replace(/,$/, '');
}

/** The name before the credentials that follow it after commas: "Mike Whitlock, MBA, PhD". */
export function beforeCredentials(name: string): string {
  const parts = name.split(',');
  const isOne = (word: string): boolean => isCredential(word) || isCredentialBehind(parts[0]!, word);
  while (parts.length > 1 && wordsOf(parts.at(-1)!).every(isOne)) parts.pop();
  return parts.join(',');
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

function wordsOf(text: string): string[] {
  return text.split(/\s+/).filter(Boolean);
}
