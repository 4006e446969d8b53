import { unaccented } from '#core/shared/searched.ts';
import { startStandIn, type Received, type StandIn } from './stand-in.ts';

export interface ApolloOrganization {
  name: string;
  primary_domain?: string;
  industry?: string;
  estimated_num_employees?: number;
  annual_revenue?: number;
  short_description?: string;
  city?: string;
  state?: string;
  country?: string;
  linkedin_url?: string;
  website_url?: string;
}
export interface ApolloPerson {
  id: string;
  first_name: string;
  last_name: string;
  title?: string;
  email?: string;
  email_status?: string;
  linkedin_url?: string;
  city?: string;
  state?: string;
  /** The domain of the organization that they work for. */
  domain: string;
}

/** Apollo with a few organizations and people. A search hides surnames; a match shows them, and costs a credit. */
export interface Apollo extends StandIn {
  key: string;
  organizations: ApolloOrganization[];
  people: ApolloPerson[];
  credits: number;
  /** Fails the searches for this page. */
  brokenPage: number;
}

interface Asked {
  id?: string;
  email?: string;
  linkedin_url?: string;
  first_name?: string;
  last_name?: string;
  domain?: string;
  page?: number;
  per_page?: number;
  q_organization_domains_list?: string[];
  person_titles?: string[];
  q_organization_name?: string;
  q_organization_keyword_tags?: string[];
  organization_locations?: string[];
}
const readBody = ({ body }: Received): Asked => JSON.parse(body || '{}') as Asked;
const has = (text = '', words: readonly string[] = []): boolean =>
  !words.length || words.some((word) => text.toLowerCase().includes(word.toLowerCase()));

/** Its url stands in the place of `apolloUrl`. */
export async function startApollo(given: Partial<Pick<Apollo, 'key' | 'organizations' | 'people'>> = {}): Promise<Apollo> {
  function paged<Row>(rows: readonly Row[], { page = 1, per_page = 25 }: Asked) {
    if (page === apollo.brokenPage) return undefined;
    const pagination = { page, per_page, total_entries: rows.length, total_pages: Math.ceil(rows.length / per_page) };
    return { rows: rows.slice((page - 1) * per_page, page * per_page), pagination };
  }
  const broken = { status: 500, json: { error: 'Internal server error' } };
  const organizationAt = (domain?: string): ApolloOrganization | undefined =>
    apollo.organizations.find(({ primary_domain }) => domain && primary_domain === domain);

  const standIn = await startStandIn(
    [
      [/^GET \/auth\/health$/, () => ({ json: { healthy: true, is_logged_in: true } })],
      [
        /^GET \/organizations\/enrich$/,
        ({ query }) => {
          const name = query.get('name')?.toLowerCase();
          const found =
            organizationAt(query.get('domain') ?? '') ?? apollo.organizations.find((one) => name && one.name.toLowerCase().includes(name));
          if (found) apollo.credits -= 1;
          return { json: { organization: found ?? null } };
        },
      ],
      [
        /^POST \/people\/match$/,
        (asked) => {
          const wanted = readBody(asked);
          const isThem = (one: ApolloPerson): boolean =>
            wanted.id
              ? one.id === wanted.id
              : (Boolean(wanted.email) && one.email === wanted.email) ||
                (Boolean(wanted.linkedin_url) && one.linkedin_url === wanted.linkedin_url) ||
                (one.first_name === wanted.first_name &&
                  (!wanted.last_name || unaccented(wanted.last_name).startsWith(unaccented(one.last_name))) &&
                  one.domain === wanted.domain);
          const found = apollo.people.find(isThem);
          if (!found) return { json: { person: null } };
          apollo.credits -= 1;
          const { domain, ...person } = found;
          return { json: { person: { ...person, organization: organizationAt(domain) ?? null } } };
        },
      ],
      [
        /^POST \/mixed_people\/api_search$/,
        (asked) => {
          const wanted = readBody(asked);
          const fits = ({ domain, title }: ApolloPerson): boolean =>
            (wanted.q_organization_domains_list ?? []).includes(domain) && has(title, wanted.person_titles);
          const found = paged(apollo.people.filter(fits), wanted);
          const people = found?.rows.map(({ id, first_name, title }) => ({ id, first_name, title, has_email: true }));
          return found ? { json: { people, pagination: found.pagination } } : broken;
        },
      ],
      [
        /^POST \/mixed_companies\/search$/,
        (asked) => {
          const wanted = readBody(asked);
          const fits = ({ name, industry, city = '', state = '', country = '' }: ApolloOrganization): boolean =>
            has(name, wanted.q_organization_name ? [wanted.q_organization_name] : []) &&
            has(industry, wanted.q_organization_keyword_tags) &&
            has([city, state, country].filter(Boolean).join(', '), wanted.organization_locations);
          const found = paged(apollo.organizations.filter(fits), wanted);
          return found ? { json: { organizations: found.rows, pagination: found.pagination } } : broken;
        },
      ],
    ],
    ({ headers }) => (headers['x-api-key'] === apollo.key ? undefined : { status: 401, json: { error: 'Invalid access credentials.' } }),
  );
  const apollo: Apollo = Object.assign(standIn, {
    key: 'apollo-key',
    organizations: [],
    people: [],
    credits: 100,
    brokenPage: 0,
    ...given,
  });
  return apollo;
}
