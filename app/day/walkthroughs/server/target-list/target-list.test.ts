import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startAi, type AiStandIn } from '../../../../../services/stand-ins/ai.ts';
import { startApollo, type Apollo } from '../../../../../services/stand-ins/apollo.ts';
import { askForTargets, saveTargetList, searchPeople, searchTargets, targetSetup } from '../../shared/target-list.ts';

let [app, apollo, ai]: [TestApp, Apollo, AiStandIn] = [] as never;
beforeAll(async () => {
  const many = Array.from({ length: 30 }, (_, at) => ({
    name: `Cold ${at}`,
    primary_domain: `cold${at}.example`,
    industry: 'Dairy',
    city: 'Troy',
  }));
  apollo = await startApollo({
    organizations: [...many, { name: 'Cold 1, Inc.', primary_domain: 'cold1.example', industry: 'Dairy' }],
    people: [
      { id: 'p1', first_name: 'Ida', last_name: 'Holm', title: 'Owner', email: 'ida@cold0.example', domain: 'cold0.example' },
      { id: 'p2', first_name: 'Ole', last_name: 'Berg', title: 'Owner', email: 'ole@cold2.example', domain: 'cold2.example' },
    ],
  });
  ai = await startAi();
  app = await startTestApp(features);
  await app.saveConfig({ ...ai.config('openai'), apolloUrl: apollo.url });
  await app.store.put('company', { id: 'known', companyName: 'Cold Three', companyUrl: 'www.cold3.example' });
  await app.store.put('partner', { id: 'friend', companyName: 'Cold Two', companyUrl: 'https://cold2.example' });
});
afterAll(() => Promise.all([app.close(), apollo.close(), ai.close()]));

test('without a provider the search says so, and an AI can name companies in its place', async () => {
  expect(await app.api(targetSetup, {})).toMatchObject({ provider: { ok: false }, ai: true, last: null });
  expect(await app.api(searchTargets, { keywords: 'dairy' })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^No data provider/),
  });
  ai.say({
    json: {
      companies: [
        { name: 'Cold Three', domain: 'https://cold3.example/', why: 'Dairy' },
        { name: 'New', domain: 'facebook.com/new', employees: '50-100' },
        { name: 'Old', domain: 'unknown', employees: '1.200' },
        {},
      ],
    },
  });
  expect(await app.api(askForTargets, { keywords: ['dairy'], want: 5 })).toMatchObject({
    companies: [
      { name: 'Cold Three', domain: 'cold3.example', existingId: 'known', why: 'Dairy' },
      { name: 'New', domain: '', existingId: '', employees: null },
      { name: 'Old', domain: '', employees: 1200 },
    ],
  });
});

test('what was found is saved once, with its people on their accounts, and a failing page loses nothing', async () => {
  await app.saveConfig({ apolloApiKey: apollo.key });
  expect(await app.api(searchTargets, { keywords: ' , ' })).toMatchObject({
    error: 'Give it something to search for: an industry, a place, a size.',
  });
  const all = await app.api(searchTargets, { keywords: 'dairy; dairy', want: 60 });
  if (!all.ok) throw new Error(all.error);
  expect([all.companies.length, all.pages, all.error]).toEqual([30, 2, '']);
  expect(all.companies[3]).toMatchObject({ domain: 'cold3.example', existingId: 'known', existingName: 'Cold Three' });
  apollo.brokenPage = 2;
  expect(await app.api(searchTargets, { keywords: 'dairy', want: 60 })).toMatchObject({
    companies: { length: 25 },
    error: 'Apollo answered 500: Internal server error',
  });
  apollo.brokenPage = 0;

  const companies = [...all.companies.slice(0, 4), { ...all.companies[4]!, name: 'No site', domain: '' }];
  const found = await app.api(searchPeople, { companies, titles: 'owner' });
  if (!found.ok) throw new Error(found.error);
  expect(found.groups.map(({ people, error }) => error || people.map(({ name, partial }) => [name, partial]))).toEqual([
    [['Ida', true]],
    [],
    [['Ole', true]],
    [],
    'no website on file',
  ]);
  const people = found.groups.flatMap(({ domain, company, people: some }) => some.map((one) => ({ ...one, domain, company })));
  const remember = { keywords: 'dairy', locations: '', sizes: [], revMin: '', revMax: '', titles: 'owner', perCompany: 2, want: 25 };
  const run = { listName: 'Dairies', companies: all.companies.slice(0, 4), people, remember };
  const hidden = await app.api(saveTargetList, run);
  expect(hidden).toMatchObject({
    parts: [
      { key: 'companies', text: '2 new companies added, 2 on file already.' },
      { key: 'people', ok: null, text: '2 people left out: their surname is hidden until they are revealed.' },
      { key: 'list', ok: true },
    ],
    newCompanyIds: { length: 2 },
  });
  expect(apollo.credits).toBe(100);

  const again = await app.api(saveTargetList, { ...run, reveal: true });
  if (!again.ok) throw new Error(again.error);
  expect([again.newCompanyIds, again.companyIds.length, again.contactIds.length]).toEqual([[], 4, 2]);
  expect(app.store.getLinked(again.listId).toSorted()).toEqual([...again.companyIds, ...again.contactIds].toSorted());
  const [ida] = await app.store.find('contact', { email: 'ida@cold0.example' });
  expect(app.store.get('company', ida?.companyId ?? '')).toMatchObject({ companyName: 'Cold 0', companyUrl: 'https://cold0.example' });
  // A partner that was found is no new company, and its people are the partner's.
  expect(await app.store.find('contact', { partnerId: 'friend' })).toMatchObject([{ firstName: 'Ole', company: 'Cold Two' }]);
  // Some providers give full names at once; who is sent twice is on file once.
  const [shown] = people.map((one) => ({ ...one, first_name: 'Åsa', last_name: 'Lund', apolloId: '' }));
  for (const text of ['1 person added, each on their account.', '1 person on file already.'])
    expect(await app.api(saveTargetList, { ...run, people: [shown!] })).toMatchObject({
      parts: expect.arrayContaining([expect.objectContaining({ key: 'people', text })]),
    });
  expect(await app.api(targetSetup, {})).toMatchObject({ last: { titles: 'owner' }, limits: { own: true } });
  expect(await app.api(saveTargetList, { listName: 'Nothing' })).toMatchObject({ ok: false, error: 'Nothing was picked.' });
});
