import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { firstAddress, isFullAddress } from '#core/shared/header-addresses.ts';
import { phrase } from '#core/shared/phrase.ts';
import { tableName } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { enrichment } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { apolloCompany } from '#book/companies/shared/enrich.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { notes } from '#book/notes/server/door.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { aFlag, aText, inputOf, someTexts, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool } from '../door.ts';
import { findCompany, listOf, textsOf } from './arguments.ts';
import { storedKeys, valueMeant } from './field-rules.ts';
import { audit } from './audit.ts';

const NO_PROVIDER = 'No enrichment provider is connected. Add one (e.g. an Apollo API key) in Config, Integrations.';
const CO_FILLS = ['companyIndustry', 'companyEmployees', 'companyRevenue', 'companyCity', 'companyLinkedinUrl'];
const CT_FILLS = ['email', 'jobTitle', 'linkedIn'];
const most = { people: 200, companies: 50 };

const enrichContacts: Route<{ companyId: string }, { ok: true; enriched: number }> = route('POST', '/api/apollo/contacts-enrich');

const hasProvider = (app: App): boolean => app.use(enrichment).enrichProvider() !== undefined;
const lacksAny = (record: object, fields: readonly string[]): boolean => fields.some((field) => !firstText(record, field));
const some = (names: readonly string[]): string =>
  names.slice(0, 15).join(', ') + (names.length > 15 ? ` and ${names.length - 15} more` : '');

/** A company by its id or its name. */
async function resolveCompany(app: App, ref: string): Promise<Company | null> {
  return (await app.use(enrichment)._apolloCo(ref)) ?? app.store.get('company', await findCompany(app, ref));
}

/** "Dee Fox (CFO) <dee@harlow.test>" as its parts. What follows a single word and a comma is no title but the first name: "Fox, Dee". */
function personIn(text: string): Fields {
  const email = firstAddress(text);
  const words = email ? text.replace(new RegExp(`[<(]?(?:mailto:)?${RegExp.escape(email)}[>)]?`, 'i'), ' ') : text;
  const [, name = '', title = ''] = /^([^\s,(|]+,[^,(|]*|[^,(|]*)(?:[,(|]\s*([^,()|]*))?/.exec(words.trim()) ?? [];
  return { name: name.trim(), title: title.trim(), email };
}

/** A person under the names that contacts have for their fields, without those that say nothing. */
function asContact(app: App, given: unknown): object {
  const keyOf = storedKeys(app, 'contact');
  const fields = Object.entries(typeof given === 'string' ? personIn(given) : (Object(given) as Fields));
  return Object.fromEntries(fields.map(([name, value]) => [keyOf(name), valueMeant(app, 'contact', keyOf(name), value)]));
}

/** Adds one person, unless they are on file; gives the reason when it did not. */
async function addPerson(
  app: App,
  person: object,
  account: Company | null,
  companyName: string,
): Promise<'' | 'known' | { error: string }> {
  const named = splitName(firstText(person, 'name'));
  const email = firstText(person, 'email').toLowerCase();
  if (email && !isFullAddress(email)) return { error: `${email} is no address` };
  if (email && app.use(notes).getContactIdByEmail(email)) return 'known';
  const fields = {
    firstName: firstText(person, 'firstName') || named.first,
    lastName: firstText(person, 'lastName') || named.last,
    email,
    jobTitle: firstText(person, 'jobTitle'),
    linkedIn: firstText(person, 'linkedIn'),
    phone: firstText(person, 'phone'),
    company: account ? displayName('company', account) : companyName,
    companyId: account?.id,
    source: 'AI chat',
  };
  const label = displayName('contact', fields);
  if (!label) return { error: 'no name' };
  const saved = await app.api(saveRecord, {
    type: 'contact',
    record: onlyFilled(fields),
  });
  if (!saved.ok) return 'dupe' in saved ? 'known' : { error: saved.error };
  audit(app, 'create', { type: tableName('contact'), record: saved.record, label });
  return '';
}

async function addPeople(input: ToolInput, app: App): Promise<string> {
  const people = listOf(input['people']).map((person) => asContact(app, person));
  if (!people.length) throw new ToolRefusal('Give people: a list, each with a name and a company.');
  const accounts = new Map<string, Company | null>();
  const [added, known, failed]: [string[], string[], string[]] = [[], [], []];
  for (const person of people.slice(0, most.people)) {
    const company = firstText(person, 'company') || firstText(input, 'company');
    if (!accounts.has(company)) accounts.set(company, await resolveCompany(app, company));
    const outcome = await addPerson(app, person, accounts.get(company) ?? null, company);
    const name = displayName('contact', person) || '(unnamed)';
    if (typeof outcome === 'object') failed.push(`${name} (${outcome.error})`);
    else (outcome ? known : added).push(name);
  }
  const partners = (await app.store.findLiteSoon('partner', ['name', 'companyName'])).map((one) =>
    comparableName(displayName('partner', one)),
  );
  const strangers = [...accounts].flatMap(([name, account]) => (name && !account && !partners.includes(comparableName(name)) ? name : []));
  const said = [
    `${added.length ? '✓ ' : ''}Added ${added.length} of ${counted(people.length, 'person', 'people')}${phrase(': ', some(added))}.`,
    phrase(`${known.length} on file already: `, some(known), '.'),
    phrase(`${failed.length} not added: `, some(failed), '.'),
    phrase('No account on file, or several, for: ', some(strangers), '.'),
    people.length > most.people ? `Only the first ${most.people} were taken: call again with the rest.` : '',
  ];
  return said.filter(Boolean).join(' ');
}

interface Enriched {
  /** Whether the provider knows the company; nothing where it lacked nothing and was not asked about. */
  isKnown?: boolean;
  isFilled: boolean;
  people: number;
  /** Why the provider answers no more: one that refuses a company refuses all. */
  stopped: string;
}

/** Every match costs credits, so only what lacks something is asked about. */
async function enrichOne(app: App, { id: companyId, ...facts }: Company, withPeople: boolean): Promise<Enriched> {
  const answer = lacksAny(facts, CO_FILLS) ? await app.api(apolloCompany, { companyId }) : undefined;
  if (answer && !answer.ok) return { isFilled: false, people: 0, stopped: answer.error };
  const company = { ...(answer && { isKnown: answer.matched }), isFilled: answer !== undefined && Object.keys(answer.filled).length > 0 };
  const isWanted = withPeople && (await app.store.find('contact', { companyId })).some((one) => lacksAny(one, CT_FILLS));
  const theirs = isWanted ? await app.api(enrichContacts, { companyId }) : { ok: true as const, enriched: 0 };
  return { ...company, people: theirs.ok ? theirs.enriched : 0, stopped: theirs.ok ? '' : theirs.error };
}

async function enrichMany(input: ToolInput, app: App): Promise<string> {
  if (!hasProvider(app)) throw new ToolRefusal(NO_PROVIDER);
  const refs = textsOf(listOf(input['companies']));
  if (!refs.length) throw new ToolRefusal('Give companies: their ids or names, from query_records.');
  const asksPeople = input['include_contacts'] === true;
  const [filled, unknown, unmatched]: [string[], string[], string[]] = [[], [], []];
  let [people, stopped] = [0, ''];
  for (const ref of refs.slice(0, most.companies)) {
    const company = await resolveCompany(app, ref);
    if (!company) {
      unknown.push(ref);
      continue;
    }
    const done = await enrichOne(app, company, asksPeople && app.answers(enrichContacts));
    if (done.isKnown === false) unmatched.push(displayName('company', company));
    if (done.isFilled) filled.push(displayName('company', company));
    people += done.people;
    ({ stopped } = done);
    if (stopped) break;
  }
  if (stopped && !filled.length && !people) throw new Error(stopped);
  const said = [
    `${filled.length || people ? '✓ ' : ''}Filled in ${filled.length} of ${counted(refs.length, 'company', 'companies')}${phrase(': ', some(filled))}.`,
    asksPeople && (app.answers(enrichContacts) ? `${counted(people, 'contact')} filled in.` : 'Contacts can’t be enriched in this app.'),
    phrase('The provider does not know: ', some(unmatched), '.'),
    phrase('Not on file: ', some(unknown), '.'),
    phrase('The run stopped early: ', stopped),
    refs.length > most.companies && `Only the first ${most.companies} were taken: call again with the rest.`,
  ];
  return said.filter(Boolean).join(' ');
}

function inBulk(work: (input: ToolInput, app: App) => Promise<string>): AiTool['run'] {
  return (input, { app }) =>
    work(input, app).catch((error) => {
      throw error instanceof ToolRefusal ? error : new ToolRefusal(`The bulk run failed: ${reasonOf(error)}`);
    });
}

const person = {
  type: 'object',
  properties: {
    name: aText('First and last name.'),
    title: aText('The job.'),
    email: aText('Never a guess.'),
    linkedin: aText('The profile.'),
    company: aText('The account’s name or id.'),
  },
  required: ['name'],
};

export const prospectingTools: AiTool[] = [
  {
    name: 'prospect_add_people',
    description:
      'Adds many people as contacts in one call, at once and without a review card. People who are on file are passed over. For one or two, use create_record.',
    input_schema: inputOf({ people: { type: 'array', items: person }, company: aText('The account of those who name none.') }, 'people'),
    run: inBulk(addPeople),
  },
  {
    name: 'prospect_enrich_many',
    description:
      'Fills the empty facts of many companies, and of their contacts, from the connected enrichment provider. Each match spends the user’s credits there.',
    input_schema: inputOf(
      { companies: someTexts('Ids or names; 50 at most.'), include_contacts: aFlag('Also their contacts’ address, title and LinkedIn.') },
      'companies',
    ),
    hint: (app) =>
      hasProvider(app)
        ? 'An enrichment provider is connected: fill in missing facts with one call of prospect_enrich_many, never from memory.'
        : '',
    run: inBulk(enrichMany),
  },
];
