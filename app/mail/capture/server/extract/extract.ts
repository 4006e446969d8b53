import { _parseCsvBuffer } from '#core/server/csv.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { _listShape, type ListShape } from '#book/imports/shared/list-shape.ts';
import { peopleRows } from '#book/imports/shared/people-rows.ts';
import type { Captured, CapturedCompany, CapturedContact, ClippedText } from '../../shared/capture.ts';
import { _clipFieldSuggestions } from '../../shared/clip-fields.ts';
import { withoutNotice, withoutWarning } from '#mail/mailbox/shared/reading/added.ts';
import { _ebDeMailto } from '#mail/mailbox/shared/reading/names.ts';
import { anyPhoneIn, plainName } from '../../shared/person-in-text.ts';
import { withoutEnds } from '../../shared/selection.ts';
import { readAddress } from '../../shared/street-address.ts';
import { contactCards } from './contact-cards.ts';
import { eventsIn } from './events.ts';
import {
  beginsAs,
  calledBy,
  endsAs,
  isFirm,
  isNamedAfter,
  isShortFor,
  listedOn,
  nameFromAddress,
  peopleIn,
  siteOn,
  workDomain,
} from './people.ts';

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
  const isOwnFirm = (line: string): boolean => ownDomains.some((domain) => beginsAs(line, domain.slice(0, domain.indexOf('.'))));
  const met = oneEach(blocks.flatMap(peopleIn));
  const [contacts, colleagues] = [met.filter((one) => !isColleague(one)), met.filter(isColleague)];
  const rows = blocks.flat().map(listedOn);
  const named = rows.flatMap((row) => row ?? []);
  // One alone may be a sentence with a link.
  const listed = named.filter(({ name, domain }) => named.length > 1 || beginsAs(name, domain.slice(0, domain.indexOf('.'))));
  const sites = contacts.map(({ email }) => workDomain(email)).filter(Boolean);
  const firms = blocks
    .flat()
    .filter((_, at) => !rows[at])
    .filter((line) => (isFirm(line) && !isOwnFirm(line)) || sites.some((site) => isNamedAfter(line, site)))
    .filter((line) => !contacts.some(({ company, name }) => (company && line.includes(company)) || line.startsWith(name)));
  const prose = blocks
    .filter(isProse)
    .map((lines) => lines.join('\n'))
    .filter((block) => !isAdded(block));
  const events = eventsIn(text, now);
  const companies = companiesOf([...contacts.map(employerOf), ...listed, ...firms.map((name) => ({ name, domain: '' }))]);
  if (!companies.length) companies.push(...listedFirm(blocks.flat()));
  if (!companies.length && !met.length && !prose.length) contacts.push(...blocks.flatMap(calledBy));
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

/** Whose address it is that stands alone: "t.weber@…" is Tom Weber's, and "emma.th@…" Emma Thompson's. */
function isAddressOf({ name, email = '' }: CapturedContact, person: CapturedContact): boolean {
  const isRead = name === email || name === nameFromAddress(email);
  const local = email.replace(/@.*/, '');
  return isRead && !person.email && (endsAs(local, person.name.split(' ').at(-1) ?? '') || isShortFor(local, person.name));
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

/** Sentences, and no address card or list of links. */
function isProse(lines: readonly string[]): boolean {
  return lines.some((line) => (line.match(/(?<!\S)\p{Ll}\S*/gu) ?? []).length >= 4) && !lines.some((line) => /^\S+@\S+$/.test(line));
}

function employerOf({ company = '', email }: CapturedContact): CapturedCompany {
  return { name: company, domain: workDomain(email) };
}

/** Each company once; one that is only known by its domain is called after it. */
function companiesOf(named: readonly CapturedCompany[]): CapturedCompany[] {
  const found = new Map<string, Required<Pick<CapturedCompany, 'name' | 'domain'>>>();
  for (const { name, domain = '' } of named) {
    const called = _coNameCanon(name || _domainBrand(domain).brand).replaceAll(' ', '');
    const keys = [domain && `at ${domain}`, called && `called ${called}`].filter(Boolean);
    const known = keys.map((key) => found.get(key)).find(Boolean) ?? { name: '', domain: '' };
    Object.assign(known, { name: known.name || name, domain: known.domain || domain });
    for (const key of keys) if (!found.has(key)) found.set(key, known);
  }
  const all = [...new Set(found.values())];
  // A page whose address is info@fernhaus.example names its firm elsewhere: Fernhaus Technik GmbH.
  for (const site of all.filter(({ name }) => !name)) {
    const start = site.domain.slice(0, site.domain.indexOf('.'));
    const meant = all.filter(({ name, domain }) => name && !domain && beginsAs(name, start));
    if (meant.length !== 1) continue;
    site.name = meant[0]!.name;
    all.splice(all.indexOf(meant[0]!), 1);
  }
  return all.map(({ name, domain }) => ({ name: name || _domainBrand(domain).brand, ...(domain && { domain }) }));
}

const networks = /(?:^|\.)(?:linkedin|facebook|instagram|twitter|x|youtube|google|wikipedia|github)\.\w+$/;

/** The company whose page the text is from. */
function companyAt(sourceUrl: string): CapturedCompany[] {
  const { dom, brand } = _domainBrand(domOf(sourceUrl));
  return dom.includes('.') && /[a-z]/.test(dom) && !networks.test(dom) ? [{ name: brand, domain: dom }] : [];
}

/** The firm of a listing, as maps and directories have it: its one website beside an address or a number. */
function listedFirm(lines: readonly string[]): CapturedCompany[] {
  const sites = [...new Set(lines.map(siteOn).filter(Boolean))].flatMap(companyAt);
  const [site] = sites;
  const text = lines.join('\n');
  if (!site || sites.length > 1 || !(anyPhoneIn(text) || addressIn(text).address)) return [];
  return [{ ...site, name: lines.find((line) => isNamedAfter(line, site.domain!)) ?? site.name }];
}

const endOfAddress = /\b(?:[A-Z]{2}|[A-Z][a-z]+),?\s+\d{5}(?:-\d{4})?(?![\d-])/;

/** An address as signatures have it: with a suite, over two lines, or between strokes. */
function addressIn(text: string): Partial<CapturedCompany> {
  const lines = text.replace(/[ \t]*[|·•][ \t]*/g, ', ').split('\n');
  for (const [at, line] of lines.entries()) {
    const end = endOfAddress.exec(line);
    // Abroad the town ends the line: "12 rue de la Paix, 75002 Paris".
    const own = end ? [line.slice(0, end.index + end[0].length), line] : [line];
    for (const written of own.flatMap((one) => [one, `${lines[at - 1] ?? ''}\n${one}`])) {
      const { street = '', unit = '', city = '', state = '', zip = '' } = readAddress(written, true) ?? {};
      if (city && zip && (state || !end || line.indexOf(zip) < line.indexOf(city)))
        return { address: [street, unit && `#${unit}`].filter(Boolean).join(' '), city, ...(state && { state }), zip };
    }
  }
  return {};
}

const mobile = /(?<!\p{L})(?:m|c|cell|mobile?|mobil|handy|portable|móvil)[ .:]*(?=[+(\d])[\d ()+./-]+/giu;

/** A page on a firm's team has the numbers of its people before the firm's own, and none answers for the firm on a mobile. */
function withoutTheirs(text: string, people: readonly CapturedContact[]): string {
  const theirs = people.flatMap(({ name, email, phone }) => (phone && name !== email ? phone : []));
  const atDesks = text.replace(mobile, ' ');
  const left = theirs.reduce((rest, phone) => rest.replaceAll(phone, ''), atDesks);
  return anyPhoneIn(left) ? left : atDesks;
}

function factsIn(given: string, people: readonly CapturedContact[]): Partial<CapturedCompany> {
  const text = withoutTheirs(given, people);
  const short = {
    companyAddress: 'address',
    companyCity: 'city',
    companyState: 'state',
    companyZip: 'zip',
    companyPhone: 'phone',
  } as const;
  const facts = _clipFieldSuggestions({ text }, { id: '' });
  const told: Partial<CapturedCompany> = Object.fromEntries(
    facts.map(({ field, value }) => [short[field as keyof typeof short] ?? field, value]),
  );
  // Those facts know the numbers of North America alone.
  const phone = told.phone || anyPhoneIn(text);
  return { ...told, ...(!told.address && addressIn(text)), ...(phone && { phone }) };
}

const dashes = /^\s*\|?\s*:?-{2,}:?\s*(?:\|\s*:?-{2,}:?\s*)+\|?\s*$/;

/** A table as AI models write it: strokes between the cells, dashes below the headings, and often a sentence before. */
function strokedTable(lines: readonly string[]): { headers: string[]; rows: string[][] } | undefined {
  const at = lines.findIndex((line) => dashes.test(line));
  const below = lines.slice(at + 1);
  const end = below.findIndex((line) => !line.includes('|'));
  const filled = end < 0 ? below : below.slice(0, end);
  if (at < 1 || lines.filter((line) => line.trim()).length > 2 * (filled.length + 2)) return undefined;
  const cells = (line: string): string[] =>
    line
      .replace(/^\s*\||\|\s*$/g, '')
      .split('|')
      .map((cell) =>
        cell
          .replace(/\*\*|`/g, '')
          .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
          .trim(),
      );
  return { headers: cells(lines[at - 1]!), rows: filled.map(cells) };
}

/** The table of people or companies that a text is, copied from a sheet or a page; null for any other text. */
export function tableIn(text: string): ListShape | null {
  const lines = withoutEnds(text).split(/\r?\n/);
  const stroked = strokedTable(lines);
  if (stroked) return _listShape(stroked);
  const isTable = /[\t,;]/.test(lines[0]!);
  // In a single column, a comma is part of the name.
  const [headers = [], ...rows] = isTable ? [] : lines.map((line) => [line.trim()]);
  return _listShape(isTable ? _parseCsvBuffer(new TextEncoder().encode(lines.join('\n')), Infinity) : { headers, rows });
}

/** A table copied from a sheet or a page. */
function fromTable(text: string): Captured | null {
  const shape = tableIn(text);
  if (!shape) return null;
  const rows = peopleRows(shape);
  const contacts = shape.people ? rows.map(personOf) : [];
  const named = rows.map(({ company = '', companyUrl = '', email = '' }) => ({
    name: company,
    domain: domOf(companyUrl) || workDomain(email),
  }));
  return { companies: companiesOf(named), contacts, notes: [], events: [] };
}

function personOf({
  firstName = '',
  lastName = '',
  name = '',
  email = '',
  phone = '',
  jobTitle = '',
  company = '',
  unsubscribed = '',
}: {
  [field: string]: string;
}): CapturedContact {
  const given = { name: `${firstName} ${lastName}`.trim() || name || email, email, phone, jobTitle, company, unsubscribed };
  return Object.fromEntries(Object.entries(given).filter(([, value]) => value)) as unknown as CapturedContact;
}
