import { expect, onTestFinished, test } from 'vitest';
import { type Asked, assistant, type Said } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { type Apollo, startApollo } from '../../../../../services/stand-ins/apollo.ts';
import { undoEnrich } from '../../shared/enrich-undo.ts';
import { apolloCompany, enrichCompany } from '../../shared/enrich.ts';
import type { EnrichProvider } from '../../shared/enrich-provider.ts';
import { companyPages, enrichment } from '../door.ts';
import { _apolloPersonLocations } from './person-locations.ts';

const organization = {
  name: 'Marsvik',
  industry: ' Seafood ',
  estimated_num_employees: 0,
  annual_revenue: 38_000_000,
  state: 'OR',
  website_url: 'http://sea.example',
};

async function startBook(): Promise<{ app: TestApp; apollo: Apollo; provider(): EnrichProvider }> {
  const apollo = await startApollo();
  const app = await startTestApp(features);
  onTestFinished(async () => {
    await apollo.close();
    await app.close();
  });
  await app.saveConfig({ apolloApiKey: apollo.key, apolloUrl: apollo.url });
  return { app, apollo, provider: () => app.use(enrichment).enrichProvider()! };
}
const sentTo = (apollo: Apollo): object => JSON.parse(apollo.received.at(-1)?.body || '{}') as object;

test('what Apollo knows goes into empty fields alone, each time with a note', async () => {
  const { app, apollo } = await startBook();
  apollo.organizations.push(organization);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyIndustry: 'Fish' });
  await app.saveConfig({ apolloApiKey: '' });
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('No Apollo API key'),
  });
  expect(app.use(enrichment).enrichProvider()).toBeUndefined();
  await app.saveConfig({ apolloApiKey: apollo.key });

  const filled = { companyRevenue: 38_000_000, companyState: 'Oregon', companyUrl: 'http://sea.example' };
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toEqual({ ok: true, matched: true, filled, org: { name: 'Marsvik' } });
  expect(apollo.received[0]?.query.get('name')).toBe('Marsvik');
  expect(app.store.get('company', 'sea')?.companyIndustry).toBe('Fish');
  expect(await app.store.find('note', { entityId: 'sea' })).toMatchObject([
    { title: 'Enriched from Apollo', text: expect.stringContaining('Revenue: $38,000,000\n') },
  ]);
  await app.store.patch('company', 'sea', { companyState: 'Maine' });
  expect(await app.api(undoEnrich, { companyId: 'sea', filled })).toMatchObject({
    cleared: ['companyRevenue', 'companyUrl'],
    kept: ['companyState'],
  });

  apollo.organizations.length = 0;
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toEqual({ ok: true, matched: false, filled: {} });
  await app.saveConfig({ apolloApiKey: 'old' });
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toEqual({
    ok: false,
    error: 'Apollo answered 401: Invalid access credentials.',
  });
});

test('a firm is taken neither for the site that holds its page nor for one of a like name', async () => {
  const { apollo, provider } = await startBook();
  const facebook = { name: 'Facebook', industry: 'Media', primary_domain: 'facebook.com' };
  apollo.organizations.push({ name: 'Marsvik Shipping AS', industry: 'Ships' }, facebook);
  const none = { ok: true, matched: false, fields: {} };
  expect(await provider().enrichCompany({ companyName: 'Marsvik' })).toEqual(none);
  expect(await provider().enrichCompany({ companyName: 'Marsvik', companyUrl: 'facebook.com/marsvik' })).toEqual(none);
  expect(await provider().enrichCompany({ companyName: 'Facebook', companyUrl: 'facebook.com' })).toMatchObject({ orgName: 'Facebook' });
  expect(await provider().enrichCompany({ companyName: 'Marsvik Shipping' })).toMatchObject({ fields: { companyIndustry: 'Ships' } });
});

test('people are searched at a company page by page, in its country, and revealed for a credit each', async () => {
  const { apollo, provider } = await startBook();
  const domain = 'sea.example';
  apollo.organizations.push({ ...organization, primary_domain: domain });
  for (const [at, last_name] of ['Lund', 'Berg', 'Hale', 'Moe', 'Vik', 'Dahl'].entries())
    apollo.people.push({
      id: `p${at}`,
      first_name: 'Ann',
      last_name,
      title: 'Buyer',
      domain,
      email: at ? `ann${at}@${domain}` : 'email_not_unlocked@domain.com',
    });
  const company = { companyUrl: `https://www.${domain}/about`, companyAddress: '12 Quay St, Astoria, OR 97103' };
  const titles = Array.from({ length: 14 }, (_, at) => (at ? `Title ${at}` : ' Buyer '));
  const first = await provider().findPeople(company, titles, 1, 2, { seniorities: [' VP ', 'boss'] });
  expect(first).toMatchObject({
    ok: true,
    people: { length: 5, 0: { apolloId: 'p0', name: 'Ann', partial: true, last_name: '' } },
    pagination: { total_pages: 2 },
  });
  expect(sentTo(apollo)).toEqual({
    q_organization_domains_list: [domain],
    page: 1,
    per_page: 5,
    person_titles: ['Buyer', ...titles.slice(1, 10)],
    person_locations: ['United States'],
    person_seniorities: ['vp'],
  });
  expect(await provider().findPeople(company, [], 2, 500, { locations: [] })).toMatchObject({ people: [], locations: [] });
  expect(sentTo(apollo)).toEqual({ q_organization_domains_list: [domain], page: 2, per_page: 100 });
  apollo.brokenPage = 3;
  expect(await provider().findPeople(company, [], 3)).toEqual({ ok: false, error: 'Apollo answered 500: Internal server error' });
  expect(await provider().findPeople({ companyName: 'Sea' })).toMatchObject({ error: 'the company needs a website on file' });

  expect(await provider().revealPerson('p0')).toMatchObject({ matched: true, name: 'Ann Lund', email: '', orgName: 'Marsvik' });
  expect(await provider().enrichContact({ email: `ann1@${domain}` })).toMatchObject({
    matched: true,
    personName: 'Ann Berg',
    fields: { jobTitle: 'Buyer' },
  });
  expect(await provider().enrichContact({ firstName: 'Ann' }, company)).toMatchObject({ matched: false });
  expect(await provider().enrichContact({ firstName: 'Ann', lastName: 'Moe' }, company)).toMatchObject({ personName: 'Ann Moe' });
  // A contact's name may be one field, or bear a title; and what a credit was spent on is not thrown away for an accent.
  for (const contact of [{ name: 'Dr. Ann Moe' }, { firstName: 'Ann', lastName: 'Moë, MBA' }])
    expect(await provider().enrichContact(contact, company), JSON.stringify(contact)).toMatchObject({ personName: 'Ann Moe' });
  expect([apollo.credits, await provider().enrichContact({ lastName: 'Berg' })]).toEqual([
    95,
    { ok: false, error: 'contact needs a name, email, or LinkedIn URL' },
  ]);
});

test('companies are searched by what describes them', async () => {
  const { apollo, provider } = await startBook();
  apollo.organizations.push(organization, { name: 'Orme', industry: 'Steel', primary_domain: 'orme.example' });
  const found = await provider().searchCompanies({ keywords: ['steel', ' '], maxEmployees: 50, minRevenue: 0, perPage: 25 });
  expect(found).toMatchObject({ companies: [{ name: 'Orme', domain: 'orme.example', employees: null }] });
  expect(sentTo(apollo)).toEqual({
    page: 1,
    per_page: 25,
    q_organization_keyword_tags: ['steel'],
    organization_num_employees_ranges: ['1,50'],
  });
});

test('the country of a company is read from its fields, its address or its domain', () => {
  const companies = {
    Norway: { companyCountry: 'Norway', companyAddress: 'London, England' },
    'United Kingdom': { location: 'Leeds, England' },
    'United States': { address: '1 Main St, Boise, ID 83702-1234' },
    Germany: { url: 'https://de.sea.example' },
    Sweden: { website: 'sea.se' },
    '': { url: 'my.sea.io', city: 'Identity' },
  };
  for (const [country, company] of Object.entries(companies))
    expect(_apolloPersonLocations(company), country).toEqual(country ? [country] : []);
});

test('a company’s empty fields are read from its website by an AI', async () => {
  let [page, said]: [string, Said] = [
    'Freezes the catch of eleven boats',
    { ok: true, text: '{"companyIndustry":"Seafood","companyEmployees":240,"companyName":"Other","companyCity":null}' },
  ];
  const asked: Asked[] = [];
  const answers = provide(assistant, () => ({ answer: (question: Asked) => (asked.push(question), said) }));
  const app = await startTestApp([...features, { services: [answers, provide(companyPages, () => ({ grab: async () => page }))] }]);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyUrl: 'sea.example' });
  const run = (): Promise<unknown> => app.api(enrichCompany, { companyId: 'sea' });
  expect(await run()).toEqual({ ok: true, filled: { companyIndustry: 'Seafood', companyEmployees: 240 }, fetched: true });
  expect(asked[0]?.text).toContain('eleven boats');
  // Each fact says where it is from.
  const text = 'Filled in by enrichment\nIndustry: Seafood (from the website sea.example)\nEmployees: 240 (from the website sea.example)';
  expect(await app.store.find('note', { entityId: 'sea' })).toMatchObject([{ text }]);
  // Models answer in words, too.
  await app.store.patch('company', 'sea', { companyEmployees: '' });
  const words = { companyEmployees: 'about 1,200 employees (2025)', companyPhone: 'Not available', companyLinkedinUrl: 'N/A' };
  said = { ok: true, text: `Here you are:\n\`\`\`json\n${JSON.stringify(words)}\n\`\`\`` };
  expect(await run()).toEqual({ ok: true, filled: { companyEmployees: 1200 }, fetched: true });
  page = '';
  expect(await run()).toEqual({ ok: true, filled: {}, fetched: false });

  // A rule spends no credit on a company that came from the provider.
  const apollo = await startApollo();
  onTestFinished(() => apollo.close());
  apollo.organizations.push({ ...organization, primary_domain: 'sea.example' });
  await app.saveConfig({ apolloApiKey: apollo.key, apolloUrl: apollo.url });
  await app.store.patch('company', 'sea', { source: 'Apollo' });
  expect(await app.api(enrichCompany, { companyId: 'sea', unasked: true })).toMatchObject({ filled: {} });
  expect(await run()).toMatchObject({ filled: { companyRevenue: 38_000_000 } });
  await app.saveConfig({ apolloApiKey: '' });

  said = { ok: false, error: 'No AI is set up yet.' };
  expect(await run()).toEqual(said);
  await app.close();
});
