import { beginsAs } from '#book/companies/shared/named-by-site.ts';
import { nameFromAddress } from '#core/shared/header-addresses.ts';
import type { Captured, CapturedContact, ClippedText } from '../../shared/capture.ts';
import { withoutNotice, withoutWarning } from '#mail/mailbox/shared/reading/added.ts';
import { typedIn } from '#mail/mailbox/shared/reading/form-fields.ts';
import { _ebDeMailto } from '#mail/mailbox/shared/reading/names.ts';
import { plainName } from '../../shared/person-in-text.ts';
import { contactCards } from './contact-cards.ts';
import { eventsIn } from './events.ts';
import {
  betweenStrokes,
  calledBy,
  endsAs,
  isFirm,
  isNamedAfter,
  isPerson,
  isShortFor,
  listedOn,
  nameElsewhere,
  numbersIn,
  peopleIn,
  workDomain,
} from './people.ts';
import { employerOf, companiesOf, companyAt, listedFirm, factsIn } from './firms.ts';
import { fromTable } from './tables.ts';

/** Finds the companies, people, notes and dates in a text that somebody pasted or clipped; `own` are the user's addresses: a mail names them and colleagues, too. */
export function extract({ text: given, sourceUrl = '' }: ClippedText, now: Date, own: readonly string[] = []): Captured {
  const cards = contactCards(given);
  if (cards.length) {
    const people = cards.filter(({ name, company }) => name !== company);
    return { companies: companiesOf(cards.map(employerOf)), contacts: oneEach(people), notes: [], events: [] };
  }
  const text = withoutStars(withoutCopies(given));
  const table = fromTable(text);
  if (table) return table;
  const blocks = text.split(/\n\s*\n/).map((block) =>
    block
      .split('\n')
      .map((line) => plainName(line.trim()))
      .filter(Boolean),
  );
  const ownDomains = own.map(workDomain).filter(Boolean);
  const isColleague = ({ email = '' }: CapturedContact): boolean => own.includes(email) || ownDomains.includes(workDomain(email));
  const isOwnFirm = (line: string): boolean => beginsAs(line, ...ownDomains);
  const met = everybodyIn(text, blocks);
  const [contacts, colleagues] = [met.filter((one) => !isColleague(one)), met.filter(isColleague)];
  const rows = blocks.flat().map(listedOn);
  const named = rows.flatMap((row) => row ?? []);
  // One alone may be a sentence with a link.
  const listed = named.filter(({ name, domain }) => named.length > 1 || beginsAs(name, domain));
  const sites = contacts.map(({ email }) => workDomain(email)).filter(Boolean);
  const lines = blocks
    .flat()
    .filter((_, at) => !rows[at])
    .flatMap(betweenStrokes);
  const firms = [...new Set(lines)]
    .filter((line) => !contacts.some(({ company, name }) => (company && line.includes(company)) || line.startsWith(name)))
    .filter((line) => (isFirm(line) && !isOwnFirm(line)) || isNamedAfter(line, ...sites));
  const written = blocks
    .filter(isProse)
    .map((lines) => lines.join('\n'))
    .filter((block) => !isAdded(block));
  const prose = !met.length && !listed.length && isMinutes(text) ? [text.trim()] : written;
  const events = eventsIn(text, now);
  const companies = companiesOf([...contacts.map(employerOf), ...listed, ...firms.map((name) => ({ name, domain: '' }))]);
  if (!companies.length) companies.push(...listedFirm(blocks.flat()));
  if (!companies.length && !met.length && !prose.length) {
    contacts.push(...blocks.flatMap(calledBy));
    companies.push(...companiesOf(contacts.filter(({ company }) => company).map(employerOf)));
  }
  const isFound = contacts.length + companies.length + prose.length + events.length > 0;
  if (!companies.length && isFound) companies.push(...companyAt(sourceUrl));
  const [only, another] = companies;
  // The numbers and the address under the user's own mail, or a colleague's, are not the other side's.
  const isOwnBlock = (lines: string[]): boolean => lines.some((line) => isOwnFirm(line) || colleagues.some(({ name }) => name === line));
  const said = colleagues.length ? blocks.flatMap((lines) => (isOwnBlock(lines) ? [] : lines.join('\n'))).join('\n\n') : text;
  if (only && !another) Object.assign(only, factsIn(said, contacts));
  return { companies, contacts, notes: prose.length ? [{ text: prose.join('\n\n') }] : [], events };
}

/** Mail programs leave a copy behind each address and link: "ann@lee.example <ann@lee.example>", "lee.example<https://lee.example/>". */
function withoutCopies(text: string): string {
  return _ebDeMailto(text)
    .replace(/(?<![^\s:|])([^\s<>@]+@[^\s<>@]+)\s?<\1>/gi, '$1')
    .replace(/(?<=[\p{L}\d/])[ \t]?<https?:\/\/[^<>\s]*>/giu, '');
}

/** Bold words stand between asterisks in the plain text of a mail. */
const withoutStars = (text: string): string => text.replace(/(?<![\p{L}\d*])(\*{1,2})(?=[^\s*])([^*\n]*[^\s*])\1(?![\p{L}\d*])/gu, '$2');

/** What a firm's gateway says above each mail, and its lawyers below. */
const isAdded = (block: string): boolean => withoutNotice(`.\n${block}`).trim() === '.' || withoutWarning(`${block}\n\n.`).trim() === '.';

/** The names in blocks without an address, each with the numbers beside it. */
function namesApart(blocks: readonly string[][]): CapturedContact[] {
  const without = blocks.filter((lines) => !lines.some((line) => line.includes('@')));
  return without.flatMap((lines) => lines.filter(isPerson).map((name) => ({ name, ...numbersIn(lines.join('\n')) })));
}

/** Who writes of more people gives a list of them, whose names stand with their addresses. */
const mostNamed = 5;

function everybodyIn(text: string, blocks: readonly string[][]): CapturedContact[] {
  const apart = namesApart(blocks);
  const found = oneEach(blocks.flatMap(peopleIn)).map((one) => asWritten(one, apart));
  if (found.length > mostNamed) return found;
  const typed = typedIn(text);
  const nameOf = (email: string): string => (email === typed.email && typed.name) || nameElsewhere(text, email) || email;
  return found.map((one) => (one.name === one.email ? { ...one, name: nameOf(one.email) } : one));
}

/** Where a name stands above the firm and the address below it, the address alone doesn't tell how the name is written. */
function asWritten(one: CapturedContact, apart: readonly CapturedContact[]): CapturedContact {
  const { name, phone, mobile } = apart.find((other) => isAddressOf(one, other)) ?? {};
  return name ? { ...one, name, ...(phone && { phone }), ...(mobile && { mobile }) } : one;
}

/** Whose address it is that stands alone: "t.weber@…" is Tom Weber's, and "emma.th@…" Emma Thompson's. */
function isAddressOf({ name, email }: CapturedContact, person: CapturedContact): boolean {
  if (!email || person.email) return false;
  const isRead = name === email || name === nameFromAddress(email);
  const local = email.replace(/@.*/, '');
  return isRead && (endsAs(local, person.name.split(' ').at(-1) ?? '') || isShortFor(local, person.name));
}

/** A signature may stand in several blocks, with the name in one and the address in another. */
function oneEach(found: readonly CapturedContact[]): CapturedContact[] {
  const kept: CapturedContact[] = [];
  for (const one of found) {
    const same = kept.find(
      (other) =>
        isAddressOf(one, other) ||
        isAddressOf(other, one) ||
        (other.name === one.name && (!other.email || !one.email || other.email === one.email)),
    );
    if (same) Object.assign(same, { ...one, ...same, name: isAddressOf(same, one) ? one.name : same.name });
    else kept.push({ ...one });
  }
  return kept;
}

/** Notes in points are kept whole: many of their lines are as short as those of an address. */
const isMinutes = (text: string): boolean => (text.match(/^\s*[•*–-]\s+\S+ \S/gm) ?? []).length > 1;

/** Sentences, and no address card or list of links. */
function isProse(lines: readonly string[]): boolean {
  return lines.some((line) => (line.match(/(?<!\S)\p{Ll}\S*/gu) ?? []).length >= 4) && !lines.some((line) => /^\S+@\S+$/.test(line));
}
