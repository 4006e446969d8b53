/** What somebody is called in a letter. */
import { capital } from '#core/shared/capital.ts';
import { title } from '#core/shared/name-titles.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isDoubleName, isGivenName } from './first-names.ts';
import { beforeCredentials, inBrackets, inQuotes, isTitledFamily, particle, unadorned, withoutTitle } from './name-marks.ts';
import { coupleIn, familyAhead, namesOf, splitName, type PersonParts } from './person-name.ts';

/** Two words before a comma are as often a whole name with what its bearer does: "Jane Smith, Realtor". */
const oneFamily = new RegExp(String.raw`^(?:${particle}\s+){0,3}\S+, *(\S.*)$`, 'iu');

/** After two surnames only a name that is known tells them from a whole name: "Núñez García, María José". */
const twoFamilies = new RegExp(String.raw`^(?:${particle}\s+){0,3}\S+ [^,]+, *((\S+).*)$`, 'iu');

/** "Dr. Huber, Anna" is greeted as "Huber, Anna" is. */
const titledFamily = new RegExp(String.raw`^${title}+(?=[^\s,]+,\s*\p{Lu})`, 'iu');

const nickname = /\s+["'“”„‘’][^"“”]+["'“”‘’]$/;
const middleInitials = /(?<=\p{L}{2}\S*)(?:\s+\p{L}\.?)+$/u;
/** What is longer is no name, and the pattern would look through it for minutes. */
const longestName = 200;
/** A first name without the initials that follow it: "John Q.". */
export const withoutInitials = (first: string): string => (first.length > longestName ? first : first.replace(middleInitials, ''));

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

const initialAlone = /^\p{Lu}\.?$/u;
/** Nobody is greeted by one letter, which may also be a title: "M. Dupont" is Marie as often as Monsieur. */
export const withFamily = (given: string, family: string): string => (initialAlone.test(given) ? `${given} ${family}`.trim() : given);

/** What a person is called in a greeting; empty where only the address is known, or what stands there is no name. */
export function firstNameOf(written: string): string {
  return withFamily(asGreeted(givenName(written), written), splitName(written).last);
}

/** "Müller", "van der Berg". */
const familyAlone = new RegExp(String.raw`^(?:${particle}\s+)*\S+$`, 'iu');

/** The same of a contact. */
export function greetedAs(contact: object): string {
  return withFamily(givenNameOf(contact), familyName(firstText(contact, 'lastName'), ''));
}

/** The first name may be "Dr. Anna" or "ANNA"; the last may hold the whole name, or be all that is known. */
function givenNameOf(contact: object): string {
  const [first = '', last = '', name = ''] = ['firstName', 'lastName', 'name'].map((field) => firstText(contact, field));
  if (noPerson.test(`${first} ${last}`.trim())) return '';
  if (!last && isTitledFamily(first)) return first;
  return asGreeted(withoutTitle(first), last) || (name === last && familyAlone.test(last) ? '' : firstNameOf(name));
}

/** Both names of a contact or a lead as a letter has them. */
export function namesInLetter(person: object): PersonParts {
  const { first, last } = namesOf(person);
  return { first: givenNameOf(person), last: familyName(last, first) };
}

/** Homes belong to trusts, estates and holdings, too, and nobody greets one by its first word. */
const noPerson = new RegExp(
  rawLines`
    ^(?:estate of|eheleute|erbengemeinschaft)\s|^the\s.*(?:family|s)$|
    \b(?:(?:family|living|revocable|irrevocable|land) trust\b|(?:trust|family|holdings|properties|llc)$)
  `,
  'iu',
);

/** Directories write "Müller, Dr. Jürgen": what follows the comma is no last name. */
function givenOf(person: string): string {
  const [, behindTwo = '', first = ''] = twoFamilies.exec(person) ?? [];
  const behind = withoutTitle(oneFamily.exec(person)?.[1] ?? (isGivenName(first) ? behindTwo : ''));
  const whole = behind || person;
  if (isTitledFamily(whole)) return whole;
  const [given = '', second = '', ...family] = withoutTitle(whole).split(/\s+/);
  const isDouble = (behind || family.length) && isDoubleName(given, second);
  return isDouble ? `${given} ${second}` : given.replace(/,$/, '');
}

function givenName(written: string): string {
  const plain = unadorned(written);
  if (noPerson.test(plain)) return '';
  if (!/^(?!.*(?:[@<>]|:\/\/)).*\p{L}/su.test(plain)) return '';
  const name = plain.replace(inQuotes, '$2').replace(titledFamily, '');
  const turned = familyAhead(name);
  if (turned) return givenOf(withoutTitle(turned.first));
  const [, both] = coupleIn(name) ?? [];
  if (both) return both;
  const [family = ''] = name.split(',');
  const person = _coNameCanon(name) === _coNameCanon(family) ? family : beforeCredentials(name);
  return givenOf(person.trim());
}
