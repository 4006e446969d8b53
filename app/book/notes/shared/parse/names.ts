// Whom a note is about. A name that fits two records gives none: the user is asked, never guessed for.
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { norm } from './card.ts';

export interface KnownCompany {
  id: string;
  companyName?: string;
  name?: string;
}
export interface KnownContact {
  id: string;
  firstName?: string;
  lastName?: string;
  name?: string;
  companyId?: string;
}
type Listed<Known> = readonly Known[] | null | undefined;

export const companyName = (company: KnownCompany): string => firstText(company, 'companyName', 'name');
export const contactName = (contact: KnownContact): string => personName(contact) || firstText(contact, 'name');
/** As a note writes somebody who is on file as "Dr. Jürgen Müller, MBA". */
export const spokenName = (contact: KnownContact): string => _personNameStrip(withoutTitle(contactName(contact)));

const longest = <Found>(found: readonly Found[], nameOf: (one: Found) => string): Found | null =>
  found.reduce<Found | null>((best, one) => (best && nameOf(best).length >= nameOf(one).length ? best : one), null);

/** The company that goes by a typed name, or by the beginning of it; none where several names begin with what was typed. */
export function matchCompany<Company extends KnownCompany>(name: string | null | undefined, companies: Listed<Company>): Company | null {
  const typed = norm(name);
  const named = (companies ?? []).map((company) => ({ company, key: norm(companyName(company)) })).filter(({ key }) => key);
  if (!typed) return null;
  const same = named.find(({ key }) => key === typed);
  const [longer, another] = named.filter(({ key }) => key.startsWith(`${typed} `));
  if (!same && another) return null;
  const shorter = named.filter(({ key }) => typed.startsWith(`${key} `));
  return (same ?? longer ?? longest(shorter, ({ key }) => key))?.company ?? null;
}

/** Where a name stands in a text as whole words, as the text has it. */
function placesOf(name: string, text: string, flags: '' | 'i'): string[] {
  return text.match(new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(name)}(?![\\p{L}\\p{N}])`, `gu${flags}`)) ?? [];
}

/** The company that a text names; one called like a common word only where it is written with a capital. */
export function findCompanyInText<Company extends KnownCompany>(
  text: string | null | undefined,
  companies: Listed<Company>,
): Company | null {
  const hits = (companies ?? []).filter((company) => {
    const name = companyName(company);
    const isStrict = !/\d/.test(name) && name !== name.toLowerCase();
    return name.length >= 2 && placesOf(name, text ?? '', 'i').some((place) => !isStrict || place !== place.toLowerCase());
  });
  return longest(hits, companyName);
}

const NAME_ALSO_A_WORD: ReadonlySet<string> = new Set(
  `will mark may grace hope faith joy rose april june august art bill grant chase frank rich pat sue drew dawn summer autumn penny holly ivy
  jack victor dean earl duke king page reed rob skip miles wade ward max gene ray guy sterling hunter mason cliff glen rusty sandy
  sunny amber ruby pearl crystal iris lily daisy violet ginger olive clay brook brooke west angel christian long young an do he my so`.split(
    /\s+/,
  ),
);

/** Whether a first name says nothing by itself: "Will call" names nobody. */
export const isAlsoAWord = (firstName: string): boolean => NAME_ALSO_A_WORD.has(firstName.toLowerCase());

/** The only one among several, on the account where that is known. */
function onlyOne<Contact extends KnownContact>(hits: readonly Contact[], companyId: string | undefined): Contact | null {
  const there = companyId ? hits.filter((contact) => contact.companyId === companyId) : [];
  const [first, ...others] = there.length ? there : hits;
  return first && !others.length ? first : null;
}

/** The contact that a text names: by the whole name, else by a first name that nobody else could be meant by. */
export function findContactInText<Contact extends KnownContact>(
  text: string | null | undefined,
  contacts: Listed<Contact>,
  companyId?: string,
): Contact | null {
  const stands = (name: string): boolean => name.length >= 2 && placesOf(name, text ?? '', '').some((place) => !/^\p{Ll}/u.test(place));
  const named = (contacts ?? []).map((contact) => ({ contact, name: spokenName(contact) })).filter(({ name }) => name);
  const whole = named.filter(({ name }) => stands(name));
  if (whole.length) return whole.length === 1 ? whole[0]!.contact : null;
  const byFirst = named.filter(({ name }) => {
    const [first = ''] = name.split(/\s+/);
    return !isAlsoAWord(first) && stands(first);
  });
  return onlyOne(
    byFirst.map(({ contact }) => contact),
    companyId,
  );
}

/** A name as it is compared where accents don't count. */
export const plain = (name: string | null | undefined): string => norm((name ?? '').normalize('NFD').replace(/\p{M}/gu, ''));

/** The contact that a typed name means; a first name is enough where one alone bears it. */
export function matchContact<Contact extends KnownContact>(
  name: string | null | undefined,
  contacts: Listed<Contact>,
  companyId?: string,
): Contact | null {
  const typed = norm(name);
  if (!typed) return null;
  const begins = (name: string, start: string): boolean => `${name} `.startsWith(`${start} `);
  const fits = (contacts ?? []).filter((contact) => begins(norm(spokenName(contact)), typed));
  // On a phone "José García" is soon "Jose Garcia".
  const alike = fits.length ? fits : (contacts ?? []).filter((contact) => begins(plain(spokenName(contact)), plain(name)));
  return onlyOne(alike, companyId);
}
