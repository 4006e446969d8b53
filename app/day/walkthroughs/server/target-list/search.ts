/** Finds companies that fit, and people at them, and marks who is on file. */
import type { App } from '#core/server/app.ts';
import { domOf } from '#core/shared/domain.ts';
import type { Refused } from '#core/shared/route.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { assistant } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { accountWith, enrichment, peopleAt } from '#book/companies/server/door.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import type { FoundCompany } from '#book/companies/shared/enrich-provider.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { countInWords } from '#book/records/shared/typed-number.ts';
import { hasOwnSite } from '#book/records/shared/website.ts';
import { personName } from '#book/records/shared/record-name.ts';
import {
  askForTargets,
  cleanList,
  type CompanySearch,
  type FoundCompanies,
  type Limits,
  type PeopleGroup,
  placesIn,
  searchPeople,
  type TargetCompany,
  type TargetPerson,
} from '../../shared/target-list.ts';
import { accountsOnFile } from './on-file.ts';

/** The most companies that one search without a key of one's own, or an AI, names; and over how many people are looked up. */
const SIZE_CAP = 100;
const PEOPLE_COMPANIES_CAP = 60;
const mostFromAi = 40;
const perPage = 25;

export function limitsOf({ loadConfig }: App): Limits {
  if (loadConfig().apolloApiKey) return { own: true, wizCompanies: 0, wizPerCompany: 0, wizPeopleCompanies: 0 };
  return { own: false, wizCompanies: SIZE_CAP, wizPerCompany: 5, wizPeopleCompanies: PEOPLE_COMPANIES_CAP };
}
const capped = (wanted: number, limit: number): number => (limit > 0 ? Math.min(wanted, limit) : wanted);

/** Of a firm that has a page on Facebook alone, there is none. */
const domainIn = (...given: string[]): string =>
  given
    .filter(hasOwnSite)
    .map(domOf)
    .find((domain) => domain.indexOf('.') > 0) ?? '';
const keyOf = ({ domain, name }: { domain: string; name: string }): string => domain || _coNameCanon(name);

/** Marks what is on file already. */
async function marker(app: App): Promise<(company: TargetCompany) => TargetCompany> {
  const onFile = await accountsOnFile(app);
  return (company) => {
    const existingId = onFile.idOf(company);
    return { ...company, existingId, existingName: accountWith(app.store, existingId)?.name ?? '' };
  };
}

function rowOf({
  name,
  domain,
  website_url,
  industry,
  employees,
  annual_revenue,
  city,
  state,
  country,
  linkedin_url,
}: FoundCompany): TargetCompany {
  const place = { city, state, country, linkedin: linkedin_url };
  return {
    name,
    domain: domainIn(domain, website_url),
    industry,
    employees,
    revenue: annual_revenue,
    ...place,
    existingId: '',
    existingName: '',
  };
}

/** Keeps each company once, up to a number. */
function taker(
  most: number,
  mark: (company: TargetCompany) => TargetCompany,
): { kept: TargetCompany[]; take(company: TargetCompany): void } {
  const [kept, keys] = [[] as TargetCompany[], new Set<string>()];
  return {
    kept,
    take(company) {
      const key = keyOf(company);
      if (!key || keys.has(key) || kept.length >= most) return;
      keys.add(key);
      kept.push(mark(company));
    },
  };
}

const refused = (error: string): Refused => ({ ok: false, error });

export async function findCompanies(app: App, asked: CompanySearch): Promise<FoundCompanies | Refused> {
  const provider = app.use(enrichment).enrichProvider();
  if (!provider) return refused('No data provider is connected. Add one (an Apollo API key) in Settings → Integrations.');
  const { minEmployees, maxEmployees, minRevenue, maxRevenue } = asked;
  const want = Math.max(5, capped(asked.want || perPage, limitsOf(app).wizCompanies));
  const [keywords, locations, name] = [cleanList(asked.keywords), placesIn(asked.locations), asked.name?.trim()];
  const bounds = Object.entries({ minEmployees, maxEmployees, minRevenue, maxRevenue }).filter(([, value]) => value !== undefined);
  if (!keywords.length && !locations.length && !bounds.length && !name)
    return refused('Give it something to search for: an industry, a place, a size.');
  const criteria = { keywords, locations, ...Object.fromEntries(bounds), perPage, ...(name && { name }) };
  const { kept, take } = taker(want, await marker(app));
  let [pages, error] = [0, ''];
  while (kept.length < want && pages < Math.ceil(want / perPage)) {
    pages += 1;
    const answer = await provider.searchCompanies({ ...criteria, page: pages });
    if (!answer.ok) {
      error = answer.error || 'search failed';
      break;
    }
    for (const company of answer.companies) take({ ...rowOf(company), from: provider.label });
    if (answer.companies.length < perPage) break;
  }
  if (!kept.length && error) return refused(`${provider.label || 'The provider'}: ${error}`);
  return { ok: true, companies: kept, pages, provider: provider.label, error };
}

function request(asked: NonNullable<(typeof askForTargets)['sent']>, want: number): string {
  const wishes = [
    ['What they do', cleanList(asked.keywords).join(', ')],
    ['Where', placesIn(asked.locations).join('; ')],
    ['Size', asked.size],
    ['Revenue', asked.revenue],
  ].flatMap(([label, said]) => (said ? `${label}: ${said}` : []));
  return `Name up to ${want} real companies that a seller could win as new customers.
${wishes.join('\n')}
Search the web where you can. Leave out any that you are not sure exists, and leave a field empty that you don't know.
Answer with one JSON object and nothing else:
{"companies": [{"name": "", "domain": "its website's domain", "industry": "", "employees": 0, "city": "", "state": "", "country": "", "why": "why it fits, in one sentence"}]}`;
}

export async function aiCompanies(app: App, asked: NonNullable<(typeof askForTargets)['sent']>): Promise<FoundCompanies | Refused> {
  const want = Math.min(asked.want || perPage, mostFromAi);
  const { targetCustomer = '' } = personaOf(app);
  const said = await app.use(assistant).answer({
    task: 'analyze',
    kind: 'json',
    text: request(asked, want),
    history: [],
    context: targetCustomer && `The seller's customers: ${targetCustomer}`,
    webSearch: true,
    maxTokens: 4000,
  });
  if (!said.ok) return refused(said.needsSetup ? 'No AI provider is set up yet. Settings → AI.' : said.error);
  const list = answerObject(said.text)?.['companies'];
  if (!Array.isArray(list)) return refused('The AI’s answer could not be read. Try again.');
  const { kept, take } = taker(want, await marker(app));
  for (const given of list as unknown[]) {
    const one = Object(given) as object;
    const [name, industry, city, state, country, why] = ['name', 'industry', 'city', 'state', 'country', 'why'].map((key) =>
      firstText(one, key),
    ) as [string, string, string, string, string, string];
    // Of "50-100" nobody knows how many they are.
    const employees = countInWords(firstText(one, 'employees')) || null;
    const domain = domainIn(firstText(one, 'domain', 'website'));
    if (name)
      take({ name, domain, industry, employees, revenue: null, city, state, country, linkedin: '', existingId: '', existingName: '', why });
  }
  return { ok: true, companies: kept, pages: 1, searched: said.searched === true, provider: 'AI', error: '' };
}

/** What the user told the AI about whom they sell to. */
export function personaOf({ loadConfig }: App): { [key: string]: string } {
  const persona = Object(loadConfig().aiPersona) as object;
  return Object.fromEntries(['targetCustomer', 'industry', 'contacts', 'valueProp'].map((key) => [key, text(Reflect.get(persona, key))]));
}

const linkedInKey = (address: string): string => domless(address).replace(/\/+$/, '');
const domless = (address: string): string =>
  address
    .toLowerCase()
    .trim()
    .replace(/^https?:\/\//, '')
    .replace(/^www\./, '');

function isOnFile(person: { partial: boolean; linkedin_url: string; name: string }, contacts: readonly Contact[]): boolean {
  const profile = linkedInKey(person.linkedin_url);
  return contacts.some(
    (one) =>
      (profile !== '' && linkedInKey(firstText(one, 'linkedIn', 'linkedin_url', 'linkedinProfile')) === profile) ||
      // A first name alone says nothing of who it is.
      (!person.partial && comparableName(personName(one)) === comparableName(person.name)),
  );
}

type PeopleAsked = NonNullable<(typeof searchPeople)['sent']>;

export async function findPeople(app: App, asked: PeopleAsked): Promise<NonNullable<(typeof searchPeople)['answer']> | Refused> {
  const provider = app.use(enrichment).enrichProvider();
  if (!provider) return refused('No data provider is connected.');
  const limits = limitsOf(app);
  const titles = cleanList(asked.titles);
  const perCompany = Math.max(1, capped(asked.perCompany || 2, limits.wizPerCompany));
  const wanted = limits.wizPeopleCompanies ? asked.companies.slice(0, limits.wizPeopleCompanies) : asked.companies;

  async function groupOf({ name, domain, existingId }: PeopleAsked['companies'][number]): Promise<PeopleGroup> {
    const group = { company: name || domain, domain, existingId, people: [] as TargetPerson[], error: '' };
    if (!domain) return { ...group, error: 'no website on file' };
    const company = { companyUrl: `https://${domain}`, companyName: name, id: existingId };
    const answer = await provider!
      .findPeople(company, titles, 1, Math.min(100, 3 * perCompany), { locations: [] })
      .catch((error: unknown) => refused(reasonOf(error)));
    if (!answer.ok) return { ...group, error: answer.error || 'search failed' };
    const account = accountWith(app.store, existingId);
    const contacts = account ? await peopleAt(app.store, account) : [];
    const people = new Map(answer.people.map((person) => [person.apolloId || comparableName(person.name), person]));
    return { ...group, people: [...people.values()].slice(0, perCompany).map((one) => ({ ...one, inCrm: isOnFile(one, contacts) })) };
  }

  const groups: PeopleGroup[] = [];
  for (const company of wanted) groups.push(await groupOf(company));
  return { ok: true, groups, titles, perCompany, provider: provider.label };
}
