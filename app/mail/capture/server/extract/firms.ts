/** Companies that a text names, and what it tells of them. */
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { nameOfSite } from '#book/records/shared/website.ts';
import type { CapturedCompany, CapturedContact } from '../../shared/capture.ts';
import { _clipFieldSuggestions } from '../../shared/clip-fields.ts';
import { anyPhoneIn } from '../../shared/person-in-text.ts';
import { addressIn } from '../../shared/street-address.ts';
import { carriers } from '../discovery/company-scan.ts';
import { beginsAs } from '#book/companies/shared/named-by-site.ts';
import { siteOn } from './lines.ts';
import { ofMobile } from './people.ts';
import { isNamedAfter, workDomain } from './whose-address.ts';

export function employerOf({ company = '', email }: CapturedContact): CapturedCompany {
  return { name: company, domain: workDomain(email) };
}

/** Each company once; one that is only known by its domain is called after it. */
export function companiesOf(named: readonly CapturedCompany[]): CapturedCompany[] {
  const found = new Map<string, Required<Pick<CapturedCompany, 'name' | 'domain'>>>();
  for (const { name, domain = '' } of named) {
    const called = _coNameCanon(name || nameOfSite(domain)).replaceAll(' ', '');
    const keys = [domain && `at ${domain}`, called && `called ${called}`].filter(Boolean);
    const known = keys.map((key) => found.get(key)).find(Boolean) ?? { name: '', domain: '' };
    Object.assign(known, { name: known.name || name, domain: known.domain || domain });
    for (const key of keys) if (!found.has(key)) found.set(key, known);
  }
  const all = [...new Set(found.values())];
  // A page whose address is info@fernhaus.example names its firm elsewhere: Fernhaus Technik GmbH.
  for (const site of all.filter(({ name }) => !name)) {
    const meant = all.filter(({ name, domain }) => name && !domain && beginsAs(name, site.domain));
    if (meant.length !== 1) continue;
    site.name = meant[0]!.name;
    all.splice(all.indexOf(meant[0]!), 1);
  }
  return all.map(({ name, domain }) => ({ name: name || nameOfSite(domain), ...(domain && { domain }) }));
}

const networks = /(?:^|\.)(?:linkedin|facebook|instagram|twitter|x|youtube|google|wikipedia|github)\.\w+$/;

/** The company whose page the text is from. */
export function companyAt(sourceUrl: string): CapturedCompany[] {
  const host = domOf(sourceUrl);
  const { dom, brand } = _domainBrand(host);
  return dom.includes('.') && /[a-z]/.test(dom) && !networks.test(dom) && !carriers.test(host) ? [{ name: brand, domain: dom }] : [];
}

/** The firm of a listing, as maps and directories have it: its one website beside an address or a number. */
export function listedFirm(lines: readonly string[]): CapturedCompany[] {
  const sites = [...new Set(lines.map(siteOn).filter(Boolean))].flatMap(companyAt);
  const [site] = sites;
  const text = lines.join('\n');
  if (!site || sites.length > 1 || !(anyPhoneIn(text) || addressIn(text).address)) return [];
  return [{ ...site, name: lines.find((line) => isNamedAfter(line, site.domain!)) ?? site.name }];
}

/** A page on a firm's team has the numbers of its people before the firm's own, and none answers for the firm on a mobile. */
function withoutTheirs(text: string, people: readonly CapturedContact[]): string {
  const theirs = people.flatMap(({ name, email, phone }) => (phone && name !== email ? phone : []));
  const atDesks = text.replace(ofMobile, ' ');
  const left = theirs.reduce((rest, phone) => rest.replaceAll(phone, ''), atDesks);
  return anyPhoneIn(left) ? left : atDesks;
}

export function factsIn(given: string, people: readonly CapturedContact[]): Partial<CapturedCompany> {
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
