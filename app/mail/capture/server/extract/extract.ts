/** Finds the companies, people, notes and dates in a text that somebody pasted or clipped. */
import { beginsAs } from '#book/companies/shared/named-by-site.ts';
import type { Captured, CapturedCompany, CapturedContact, ClippedText } from '../../shared/capture.ts';
import { withoutNotice, withoutWarning } from '#mail/mailbox/shared/reading/added.ts';
import { _ebDeMailto } from '#mail/mailbox/shared/reading/names.ts';
import { plainName } from '../../shared/person-in-text.ts';
import { contactCards } from './contact-cards.ts';
import { eventsIn } from './events.ts';
import { everybodyIn, oneEach } from './everybody.ts';
import { employerOf, companiesOf, companyAt, listedFirm, factsIn } from './firms.ts';
import { betweenStrokes, isFirm, listedOn } from './lines.ts';
import { calledBy } from './people.ts';
import { fromTable } from './tables.ts';
import { isNamedAfter, workDomain } from './whose-address.ts';

/** `own` are the user's addresses: a mail names them and colleagues, too. */
export function extract({ text: given, sourceUrl = '' }: ClippedText, now: Date, own: readonly string[] = []): Captured {
  const cards = contactCards(given);
  if (cards.length) return fromCards(cards);
  const text = withoutStars(withoutCopies(given));
  return fromTable(text) ?? fromText(text, now, sourceUrl, own);
}

/** The card of a firm is named as the firm is, and nobody. */
function fromCards(cards: readonly CapturedContact[]): Captured {
  const people = cards.filter(({ name, company }) => name !== company);
  return { companies: companiesOf(cards.map(employerOf)), contacts: oneEach(people), notes: [], events: [] };
}

function fromText(text: string, now: Date, sourceUrl: string, own: readonly string[]): Captured {
  const blocks = blocksOf(text);
  const ownDomains = own.map(workDomain).filter(Boolean);
  const isColleague = ({ email = '' }: CapturedContact): boolean => own.includes(email) || ownDomains.includes(workDomain(email));
  const met = everybodyIn(text, blocks);
  const [contacts, colleagues] = [met.filter((one) => !isColleague(one)), met.filter(isColleague)];
  const listed = listedIn(blocks);
  const prose = !met.length && !listed.length && isMinutes(text) ? [text.trim()] : blocks.filter(isProse).map(asText).filter(isWritten);
  const events = eventsIn(text, now);

  const isOwnFirm = (line: string): boolean => beginsAs(line, ...ownDomains);
  const firms = firmsNamed(blocks, contacts, isOwnFirm);
  const companies = companiesOf([...contacts.map(employerOf), ...listed, ...firms.map((name) => ({ name, domain: '' }))]);
  if (!companies.length) companies.push(...listedFirm(blocks.flat()));
  if (!companies.length && !met.length && !prose.length) {
    contacts.push(...blocks.flatMap(calledBy));
    companies.push(...companiesOf(contacts.filter(({ company }) => company).map(employerOf)));
  }
  const isFound = contacts.length + companies.length + prose.length + events.length > 0;
  if (!companies.length && isFound) companies.push(...companyAt(sourceUrl));

  const [only, another] = companies;
  if (only && !another) {
    // The numbers and the address under the user's own mail, or a colleague's, are not the other side's.
    const isOwn = (line: string): boolean => isOwnFirm(line) || colleagues.some(({ name }) => name === line);
    const theirs = blocks.filter((lines) => !lines.some(isOwn));
    Object.assign(only, factsIn(colleagues.length ? theirs.map(asText).join('\n\n') : text, contacts));
  }
  return { companies, contacts, notes: prose.length ? [{ text: prose.join('\n\n') }] : [], events };
}

/** A text's lines, block by block, without the empty ones between. */
function blocksOf(text: string): string[][] {
  const linesOf = (block: string): string[] => block.split('\n').map((line) => plainName(line.trim()));
  return text.split(/\n\s*\n/).map((block) => linesOf(block).filter(Boolean));
}
const asText = (lines: readonly string[]): string => lines.join('\n');

/** The firms of a list; one alone may be a sentence with a link. */
function listedIn(blocks: readonly string[][]): CapturedCompany[] {
  const rows = blocks.flat().flatMap((line) => listedOn(line) ?? []);
  return rows.filter(({ name, domain }) => rows.length > 1 || beginsAs(name, domain));
}

/** The lines that name a firm by its legal form or as its people's addresses do, beside what is known of these people already. */
function firmsNamed(blocks: readonly string[][], people: readonly CapturedContact[], isOwnFirm: (line: string) => boolean): string[] {
  const sites = people.map(({ email }) => workDomain(email)).filter(Boolean);
  const lines = blocks
    .flat()
    .filter((line) => !listedOn(line))
    .flatMap(betweenStrokes);
  const isKnown = (line: string): boolean =>
    people.some(({ company, name }) => (company && line.includes(company)) || line.startsWith(name));
  return [...new Set(lines)].filter((line) => !isKnown(line) && ((isFirm(line) && !isOwnFirm(line)) || isNamedAfter(line, ...sites)));
}

/** Mail programs leave a copy behind each address and link: "ann@lee.example <ann@lee.example>", "lee.example<https://lee.example/>". */
function withoutCopies(text: string): string {
  return _ebDeMailto(text)
    .replace(/(?<![^\s:|])([^\s<>@]{1,64}@[^\s<>@]{1,253})\s?<\1>/gi, '$1')
    .replace(/(?<=[\p{L}\d/])[ \t]?<https?:\/\/[^<>\s]*>/giu, '');
}

/** Bold words stand between asterisks in the plain text of a mail. */
const withoutStars = (text: string): string => text.replace(/(?<![\p{L}\d*])(\*{1,2})(?=[^\s*])([^*\n]*[^\s*])\1(?![\p{L}\d*])/gu, '$2');

/** Not what a firm's gateway says above each mail, or its lawyers below. */
const isWritten = (block: string): boolean => withoutNotice(`.\n${block}`).trim() !== '.' && withoutWarning(`${block}\n\n.`).trim() !== '.';

/** Notes in points are kept whole: many of their lines are as short as those of an address. */
const isMinutes = (text: string): boolean => (text.match(/^\s*[•*–-]\s+\S+ \S/gm) ?? []).length > 1;

/** Sentences, and no address card or list of links. */
function isProse(lines: readonly string[]): boolean {
  return lines.some((line) => (line.match(/(?<!\S)\p{Ll}\S*/gu) ?? []).length >= 4) && !lines.some((line) => /^\S+@\S+$/.test(line));
}
