import { expect, test } from 'vitest';
import { type Asked, assistant, type Said } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startStandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { undoEnrich } from '../../shared/enrich-undo.ts';
import { apolloCompany, enrichCompany } from '../../shared/enrich.ts';
import { companyPages } from '../door.ts';

const organization = {
  name: 'Marsvik',
  industry: ' Seafood ',
  estimated_num_employees: 0,
  annual_revenue: '$38,000,000',
  state: 'OR',
  website_url: 'http://sea.example',
};

test('what Apollo knows goes into empty fields alone, each time with a note', async () => {
  let answer: { status?: number; json: object } = { json: { organization } };
  const apollo = await startStandIn([[/^GET \/organizations\/enrich$/, () => answer]]);
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyIndustry: 'Fish' });
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('No Apollo API key'),
  });
  await app.saveConfig({ apolloApiKey: 'k', apolloUrl: apollo.url });

  const filled = { companyRevenue: 38_000_000, companyState: 'Oregon', companyUrl: 'http://sea.example' };
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toEqual({ ok: true, matched: true, filled, org: { name: 'Marsvik' } });
  expect(apollo.received[0]?.query.get('name')).toBe('Marsvik');
  expect(app.store.get('company', 'sea')?.companyIndustry).toBe('Fish');
  expect(await app.store.find('note', { entityId: 'sea' })).toMatchObject([{ title: 'Enriched from Apollo' }]);
  expect(await app.api(undoEnrich, { companyId: 'sea', filled })).toMatchObject({ cleared: Object.keys(filled) });

  answer = { json: { organization: null } };
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toEqual({ ok: true, matched: false, filled: {} });
  answer = { status: 401, json: {} };
  expect(await app.api(apolloCompany, { companyId: 'sea' })).toMatchObject({ ok: false, error: expect.stringContaining('401') });
  await apollo.close();
  await app.close();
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
  page = '';
  expect(await run()).toEqual({ ok: true, filled: {}, fetched: false });
  said = { ok: false, error: 'No AI is set up yet.' };
  expect(await run()).toEqual(said);
  await app.close();
});
