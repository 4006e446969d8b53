// Apollo's database of companies and people, asked with the user's own key.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { namesOf } from '#book/contacts/shared/person-name.ts';
import { isSameLastName } from '#book/contacts/shared/same-person.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { _coNameCanon } from '../../shared/company-name.ts';
import type { Filled } from '../../shared/enrich.ts';
import type { EnrichProvider, FoundCompany, FoundPerson, Pagination } from '../../shared/enrich-provider.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _apolloDomain } from './apollo-domain.ts';
import { _apolloPersonLocations } from './person-locations.ts';

const patienceMs = 30_000;

type Answer = { ok: true; data: Fields } | Refused;

export const noApolloKey = { ok: false, error: 'No Apollo API key is set yet. Add yours in Settings → Integrations.' } as const;

/** A refusal carries the status of Apollo's answer. A key that was typed is tried in the place of the saved one. */
export async function _apolloCall(
  app: App,
  method: 'GET' | 'POST',
  path: string,
  body?: object,
  query: { [name: string]: string } = {},
  typedKey = '',
): Promise<Answer> {
  const config = app.loadConfig();
  const key = typedKey || config.apolloApiKey;
  if (!key) return noApolloKey;
  const asked = Object.keys(query).length ? `?${new URLSearchParams(query)}` : '';
  try {
    const reply = await app.fetch('Looking companies and people up in Apollo', `${address(config, 'apolloUrl')}${path}${asked}`, {
      method,
      headers: { 'x-api-key': key, accept: 'application/json', ...(body && { 'content-type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
      signal: AbortSignal.timeout(patienceMs),
    });
    if (!reply.ok) return { ok: false, error: refusalOf(reply.status, await reply.text().catch(() => '')) };
    return { ok: true, data: Object(await reply.json()) as Fields };
  } catch (error) {
    return { ok: false, error: `Apollo could not be reached: ${reasonOf(error)}` };
  }
}

/** Apollo gives its reason as text or as JSON. */
function refusalOf(status: number, body: string): string {
  let reason = body;
  try {
    const told = JSON.parse(body) as { error?: unknown; message?: unknown };
    reason = text(told.error) || text(told.message);
  } catch {
    // It was plain text, or a page of some proxy.
  }
  const said = /^[^<{]{3,200}$/.test(reason.trim()) ? `: ${reason.trim()}` : '';
  return `Apollo answered ${status}${said}`;
}

/** The digits of a figure, however it is written; nothing for none or zero. */
function whole(value: unknown): number | undefined {
  const digits = Number((typeof value === 'number' ? String(Math.trunc(value)) : text(value)).replace(/\D/g, ''));
  return digits > 0 ? digits : undefined;
}

const known = <Value>(fields: { [field: string]: Value | undefined }): { [field: string]: Value } =>
  Object.fromEntries(Object.entries(fields).filter((entry): entry is [string, Value] => Boolean(entry[1])));

const companyFields = (found: Fields): Filled =>
  known<string | number>({
    companyIndustry: text(found['industry']),
    companyEmployees: whole(found['estimated_num_employees']),
    companyRevenue: whole(found['annual_revenue']),
    companyDescription: text(found['short_description']),
    companyCity: text(found['city']),
    companyState: text(found['state']),
    companyCountry: text(found['country']),
    companyLinkedinUrl: text(found['linkedin_url']),
    companyUrl: text(found['website_url']),
  });

/** Apollo fills an address that it keeps to itself with one that leads nowhere. */
export function _apolloRealEmail(email: unknown): string {
  const given = text(email).toLowerCase();
  return isFullAddress(given) && !/^(?:email_)?not_unlocked|@domain\.com$/.test(given) ? given : '';
}

const objectIn = (data: Fields, key: string): Fields | null =>
  data[key] && typeof data[key] === 'object' && !Array.isArray(data[key]) ? (data[key] as Fields) : null;
const listIn = (data: Fields, ...keys: string[]): Fields[] => (keys.map((key) => data[key]).find(Array.isArray) ?? []).map(Object);
const filled = (texts: readonly string[] = [], most: number): string[] => texts.flatMap((one) => one.trim() || []).slice(0, most);

/** `page` and `per_page` as Apollo takes them. */
function pageOf(page = 1, perPage = 25): { page: number; per_page: number } {
  return { page: Math.max(1, Math.trunc(page) || 1), per_page: Math.min(100, Math.max(5, Math.trunc(perPage) || 25)) };
}

function personRow(person: Fields): FoundPerson {
  const [first_name, last_name] = [text(person['first_name']), text(person['last_name'])];
  return {
    apolloId: text(person['id']),
    first_name,
    last_name,
    name: text(person['name']) || `${first_name} ${last_name}`.trim(),
    partial: !last_name,
    title: text(person['title']),
    linkedin_url: text(person['linkedin_url']),
    city: text(person['city']),
    state: text(person['state']),
    email_status: text(person['email_status']),
  };
}

function companyRow(company: Fields): FoundCompany {
  return {
    name: text(company['name']),
    domain: firstText(company, 'primary_domain', 'domain'),
    employees: whole(company['estimated_num_employees']) ?? null,
    annual_revenue: whole(company['annual_revenue']) ?? whole(company['organization_revenue']) ?? null,
    industry: text(company['industry']),
    city: text(company['city']),
    state: text(company['state']),
    country: text(company['country']),
    linkedin_url: text(company['linkedin_url']),
    website_url: text(company['website_url']),
  };
}

const paginationIn = (data: Fields): Pagination => (objectIn(data, 'pagination') ?? {}) as Pagination;

const _APOLLO_SENIORITIES: ReadonlySet<string> = new Set(
  'owner founder c_suite partner vp head director manager senior entry intern'.split(' '),
);

const notMatched = { ok: true, matched: false, fields: {} } as const;

export function makeApollo(app: App): EnrichProvider {
  return {
    key: 'apollo',
    label: 'Apollo',

    async enrichCompany(company) {
      const domain = _apolloDomain(company);
      const name = firstText(company, 'companyName', 'name');
      if (!domain && !name) return { ok: false, error: 'no domain or name' };
      const answer = await _apolloCall(app, 'GET', '/organizations/enrich', undefined, domain ? { domain } : { name });
      if (!answer.ok) return answer;
      const found = objectIn(answer.data, 'organization');
      // By its name alone Apollo gives whoever comes nearest.
      if (!found || (!domain && _coNameCanon(text(found['name'])) !== _coNameCanon(name))) return notMatched;
      const { companyIndustry: industry, companyEmployees: employees, companyRevenue: annual_revenue } = companyFields(found);
      const { companyCity: city, companyState: state, companyCountry: country, companyLinkedinUrl: linkedin } = companyFields(found);
      const told = { name: text(found['name']), industry, employees, annual_revenue, city, state, country, linkedin };
      const raw = known<string | number>({ ...told, description: text(found['short_description']).slice(0, 800) });
      return { ok: true, matched: true, fields: companyFields(found), orgName: told.name || domain, raw };
    },

    async enrichContact(contact, company) {
      const email = _apolloRealEmail(contact.email);
      const { first, last: last_name } = namesOf(contact);
      const [first_name, linkedin_url] = [withoutTitle(first), firstText(contact, 'linkedIn')];
      if (!first_name && !email && !linkedin_url) return { ok: false, error: 'contact needs a name, email, or LinkedIn URL' };
      // Without an address of theirs Apollo gives whoever at the company comes nearest by name, for a credit.
      if (!email && !linkedin_url && !last_name) return notMatched;
      const organization_name = company ? firstText(company, 'companyName', 'name') : '';
      const asked = {
        first_name,
        last_name,
        email,
        domain: company ? _apolloDomain(company) : email && _apolloDomain({ domain: _domainFromEmail(email) }),
        organization_name: organization_name || firstText(contact, 'company'),
        linkedin_url,
      };
      const answer = await _apolloCall(app, 'POST', '/people/match', { ...known(asked), reveal_personal_emails: false });
      if (!answer.ok) return answer;
      const person = objectIn(answer.data, 'person');
      const isThem = email || linkedin_url || isSameLastName(last_name, text(person?.['last_name']));
      if (!person || !isThem) return notMatched;
      const fields = known({
        jobTitle: text(person['title']),
        linkedIn: text(person['linkedin_url']),
        city: text(person['city']),
        state: text(person['state']),
        email: _apolloRealEmail(person['email']),
      });
      const raw = known({
        title: text(person['title']),
        linkedin: text(person['linkedin_url']),
        email_status: text(person['email_status']),
      });
      return { ok: true, matched: true, fields: fields as Partial<Contact>, personName: personRow(person).name, raw };
    },

    async findPeople(company, titles, page, perPage, { locations: given, seniorities = [] } = {}) {
      const domain = _apolloDomain(company);
      if (!domain) return { ok: false, error: 'the company needs a website on file' };
      const locations = filled(given ?? _apolloPersonLocations(company), 5);
      const paging = pageOf(page, perPage);
      const lists = {
        person_titles: filled(titles, 10),
        person_locations: locations,
        person_seniorities: filled(seniorities, 100)
          .map((one) => one.toLowerCase())
          .filter((one) => _APOLLO_SENIORITIES.has(one))
          .slice(0, 11),
      };
      const answer = await _apolloCall(app, 'POST', '/mixed_people/api_search', {
        q_organization_domains_list: [domain],
        ...paging,
        ...Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length)),
      });
      if (!answer.ok) return answer;
      const people = listIn(answer.data, 'people', 'contacts').slice(0, paging.per_page).map(personRow);
      return { ok: true, people, locations, pagination: paginationIn(answer.data) };
    },

    async revealPerson(apolloId) {
      if (!apolloId) return { ok: false, error: 'no Apollo id' };
      const answer = await _apolloCall(app, 'POST', '/people/match', { id: apolloId, reveal_personal_emails: false });
      if (!answer.ok) return answer;
      const person = objectIn(answer.data, 'person');
      if (!person) return { ok: true, matched: false };
      const { first_name: firstName, last_name: lastName, name, title, linkedin_url: linkedin, city, state } = personRow(person);
      const orgName = text(objectIn(person, 'organization')?.['name']);
      return {
        ok: true,
        matched: true,
        firstName,
        lastName,
        name,
        title,
        email: _apolloRealEmail(person['email']),
        linkedin,
        city,
        state,
        orgName,
      };
    },

    async searchCompanies({ name = '', keywords, locations, minEmployees, maxEmployees, minRevenue, maxRevenue, page, perPage }) {
      const paging = pageOf(page, perPage);
      const isNumber = (value: number | undefined): value is number => Number.isFinite(value);
      const lists = {
        q_organization_keyword_tags: filled(keywords, 10),
        organization_locations: filled(locations, 10),
        organization_num_employees_ranges:
          isNumber(minEmployees) || isNumber(maxEmployees) ? [`${minEmployees ?? 1},${maxEmployees ?? 10_000_000}`] : [],
      };
      const revenue_range = known({ min: minRevenue, max: maxRevenue });
      const answer = await _apolloCall(app, 'POST', '/mixed_companies/search', {
        ...paging,
        ...(name.trim() && { q_organization_name: name.trim() }),
        ...Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length)),
        ...(Object.keys(revenue_range).length && { revenue_range }),
      });
      if (!answer.ok) return answer;
      const companies = listIn(answer.data, 'organizations', 'accounts').slice(0, paging.per_page).map(companyRow);
      return { ok: true, companies, pagination: paginationIn(answer.data) };
    },
  };
}
