import { expect, onTestFinished, test } from 'vitest';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startHubspot, type Hubspot, type HubspotObject } from '../../../../../services/stand-ins/hubspot.ts';
import { hubspotImport, hubspotTest } from '../../shared/hubspot.ts';
import { makeHubspot } from './client.ts';

async function connect(objects: Record<string, HubspotObject[]>): Promise<{ app: TestApp; hubspot: Hubspot }> {
  const hubspot = await startHubspot('pat-1', objects);
  const app = await startTestApp(features);
  onTestFinished(() => Promise.all([app.close(), hubspot.close()]).then(() => {}));
  await app.saveConfig({ hubspotUrl: hubspot.url, hubspotToken: 'pat-1' });
  return { app, hubspot };
}
const link = (type: string, id: string): HubspotObject['associations'] => ({ [type]: { results: [{ id }] } });

test('an account comes in once, its people and deals under their companies; what is on file stays', async () => {
  const { app } = await connect({
    companies: [
      { id: '1', properties: { name: 'Harlow', domain: 'harlow.example', city: null } },
      { id: '2', properties: { name: 'Orme', city: 'Lund' } },
    ],
    contacts: [
      { id: '5', properties: { firstname: 'Ann', lastname: 'Lee', email: 'ann@harlow.example' }, associations: link('companies', '1') },
    ],
    deals: [
      {
        id: '8',
        properties: { dealname: 'Loggers', amount: '1200.50', dealstage: '11', closedate: new Date('2027-02-01T10:00').toISOString() },
        associations: { ...link('companies', '1'), ...link('contacts', '5') },
      },
      { id: '9', properties: { dealname: 'Loggers', dealstage: '12' }, associations: link('companies', '1') },
    ],
  });
  // An AI had proposed this one.
  const proposed = { id: 'Comp-1', companyName: 'Orme', companyCity: 'Malmö', _pendingConfirm: true };
  await app.store.put('company', proposed);
  const what = { companies: true, contacts: true, deals: true };
  expect(await app.api(hubspotImport, { what })).toEqual({
    ok: true,
    report: { companies: { created: 1, matched: 1 }, contacts: { created: 1, matched: 0 }, deals: { created: 2, matched: 0 } },
  });
  const [harlow] = (await app.store.find('company', { companyName: 'Harlow' })).map(({ id }) => id);
  const [ann] = app.store.getAll('contact');
  expect(ann).toMatchObject({ companyId: harlow, company: 'Harlow' });
  expect(app.store.getAll('opportunity')).toMatchObject([
    { name: 'Loggers', amount: 1200.5, stage: 'Qualified', closeDate: '2027-02-01', companyId: harlow, contactId: ann?.id },
    { name: 'Loggers', stage: 'Closed Won' },
  ]);
  expect(app.store.get('company', 'Comp-1')).toMatchObject({ companyCity: 'Malmö' });
  expect(app.store.get('company', 'Comp-1')).not.toHaveProperty('_pendingConfirm');
  expect(await app.api(hubspotImport, { what })).toMatchObject({
    report: { companies: { created: 0 }, contacts: { created: 0 }, deals: { created: 0, matched: 2 } },
  });
  expect(await app.api(hubspotImport, { what: {} })).toMatchObject({ report: { deals: { created: 0, matched: 0 } } });
});

test('two firms of one name are two where each has a website, and keep their people', async () => {
  const { app } = await connect({
    companies: ['mueller.example', 'mueller-bau.example'].map((domain, at) => ({
      id: `${at}`,
      properties: { name: 'Müller GmbH', domain },
    })),
    contacts: [{ id: '5', properties: { firstname: 'Uwe', email: 'uwe@mueller.example' }, associations: link('companies', '0') }],
  });
  for (const created of [2, 0]) {
    expect(await app.api(hubspotImport, { what: { companies: true, contacts: true } })).toMatchObject({
      report: { companies: { created } },
    });
  }
  expect(app.store.getAll('company').map(({ companyUrl }) => companyUrl)).toEqual(['mueller.example', 'mueller-bau.example']);
  expect(app.store.getAll('contact')).toMatchObject([{ companyId: app.store.getAll('company')[0]?.id }]);
});

test('deals that come in a run of their own find the accounts and people of an earlier one', async () => {
  const { app, hubspot } = await connect({
    companies: [{ id: '1', properties: { name: 'Harlow' } }],
    contacts: [{ id: '5', properties: { email: 'ann@harlow.example', hs_email_optout: 'true' } }],
    deals: [
      {
        id: '8',
        properties: { dealname: 'Loggers', dealstage: '11' },
        associations: { ...link('companies', '1'), ...link('contacts', '5') },
      },
    ],
  });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow', companyCity: 'Bath' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.example' });
  await app.api(hubspotImport, { what: { companies: true, contacts: true } });
  await app.api(hubspotImport, { what: { deals: true } });
  expect(app.store.getAll('opportunity')).toMatchObject([{ companyId: 'Comp-1', company: 'Harlow', contactId: 'Cont-1' }]);
  // Who wants no mail from there gets none from here.
  expect(app.store.getAll('contact')).toMatchObject([{ firstName: 'Ann', unsubscribed: true }]);
  // Once the user lifts that, HubSpot goes on saying so, and nobody has asked anew.
  await app.store.patch('contact', 'Cont-1', { unsubscribed: false } as object);
  await app.api(hubspotImport, { what: { contacts: true } });
  expect(hasOptedOut(app.store.get('contact', 'Cont-1')!)).toBe(false);
  // Whatever it is called in the book by now, it is no second company.
  await app.store.patch('company', 'Comp-1', { companyName: 'Harlow Timber' });
  expect(await app.api(hubspotImport, { what: { companies: true } })).toMatchObject({ report: { companies: { created: 0, matched: 1 } } });

  hubspot.objects['companies']!.push({ id: '2', properties: { name: 'Orme' } });
  hubspot.refused = 'contacts';
  expect(await app.api(hubspotImport, { what: { companies: true, contacts: true } })).toEqual({
    ok: false,
    error: expect.stringMatching(/^This token may not read that.* New before that: companies \(1\)\.$/),
  });
  expect(app.store.getAll('import_log').at(-1)).toMatchObject({ summary: { created: 1 } });
});

test('what HubSpot tells in codes comes in as words, a company without a name by its website, and a deal with all its people', async () => {
  const { app, hubspot } = await connect({
    companies: [
      { id: '1', properties: { name: 'Harlow', industry: 'HOSPITAL_HEALTH_CARE' } },
      { id: '2', properties: { name: 'Orme', industry: 'COMPUTER_SOFTWARE' } },
      { id: '3', properties: { name: null, domain: 'pelican-cove.example' } },
      { id: '4', properties: { name: null, domain: 'www.tarn.example' } },
      { id: '5', properties: { name: null, domain: null } },
    ],
    contacts: ['Ann', 'Ben'].map((firstname, at) => ({
      id: `${at}`,
      properties: { firstname, email: `${firstname.toLowerCase()}@harlow.example` },
    })),
    deals: [{ id: '8', properties: { dealname: 'Loggers' }, associations: { contacts: { results: [{ id: '1' }, { id: '0' }] } } }],
  });
  hubspot.properties['companies'] = [{ name: 'industry', options: [{ label: 'Hospital & Health Care', value: 'HOSPITAL_HEALTH_CARE' }] }];
  await app.store.put('company', { id: 'Comp-1', companyName: 'Tarn Ice', companyUrl: 'https://tarn.example' });
  await app.api(hubspotImport, { what: { companies: true, contacts: true, deals: true } });
  expect(app.store.getAll('company').map(({ companyName, companyIndustry }) => [companyName, companyIndustry])).toEqual([
    ['Tarn Ice', undefined],
    ['Harlow', 'Hospital & Health Care'],
    ['Orme', 'Computer Software'],
    ['Pelican Cove', undefined],
  ]);
  const [ann, ben] = app.store.getAll('contact');
  expect(app.store.getAll('opportunity')).toMatchObject([
    { contactId: ben?.id, contactName: 'Ben', contactEmail: 'ben@harlow.example', people: expect.arrayContaining([ann?.id, ben?.id]) },
  ]);
});

test('an account that is a partner here makes no company, and its people come in under the partner', async () => {
  const { app } = await connect({
    companies: ['1', '2'].map((id) => ({ id, properties: { name: 'Kaya Freight' } })),
    contacts: [{ id: '5', properties: { firstname: 'Idris', email: 'idris@kaya.example' }, associations: link('companies', '1') }],
  });
  await app.store.put('partner', { id: 'k', name: 'Kaya Freight' });
  const what = { companies: true, contacts: true };
  expect(await app.api(hubspotImport, { what })).toMatchObject({ report: { companies: { created: 0, matched: 2 } } });
  expect(app.store.getAll('company')).toEqual([]);
  expect(app.store.get('partner', 'k')).toMatchObject({ hubspotId: '1' });
  expect(app.store.getAll('contact')).toMatchObject([{ company: 'Kaya Freight', partnerId: 'k' }]);
});

test('somebody with several addresses there comes with a second one, and is who writes from it here', async () => {
  const person = (id: string, firstname: string): HubspotObject => {
    const name = firstname.toLowerCase();
    const properties = { firstname, email: `${name}@harlow.example`, hs_additional_emails: `${name}@old.example;${name}@home.example` };
    return { id, properties };
  };
  const { app } = await connect({ contacts: [person('1', 'Ann'), person('2', 'Ben')] });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Ann', email: 'ann@old.example' });
  expect(await app.api(hubspotImport, { what: { contacts: true } })).toMatchObject({ report: { contacts: { created: 1, matched: 1 } } });
  expect(app.store.getAll('contact')).toMatchObject([
    { email: 'ann@old.example', hubspotId: '1' },
    { email: 'ben@harlow.example', altEmail: 'ben@old.example' },
  ]);
});

test('who presses again while an import runs brings nothing in twice', async () => {
  const { app } = await connect({
    companies: Array.from({ length: 150 }, (_, at) => ({ id: `${at}`, properties: { name: `Harlow ${at}` } })),
  });
  const what = { companies: true };
  const answers = await Promise.all([app.api(hubspotImport, { what }), app.api(hubspotImport, { what })]);
  expect(answers).toMatchObject([{ ok: true }, { ok: false, error: 'An import from HubSpot is under way already.' }]);
  expect(app.store.count('company')).toBe(150);
  expect(await app.api(hubspotImport, { what })).toMatchObject({ report: { companies: { created: 0, matched: 150 } } });
});

test('a run reads thirty pages, and a token that is refused is told in a sentence', async () => {
  const { app, hubspot } = await connect({ contacts: Array.from({ length: 3050 }, (_, at) => ({ id: String(at), properties: {} })) });
  const { found, cut } = await makeHubspot(app).page('contacts', 'email', 'companies');
  expect([found.length, cut]).toEqual([3000, true]);
  expect(hubspot.received.at(-1)?.query.toString()).toBe('limit=100&properties=email&associations=companies&after=2900');
  expect(await app.api(hubspotTest, {})).toEqual({ ok: true });
  await app.saveConfig({ hubspotToken: 'old' });
  expect(await app.api(hubspotTest, {})).toEqual({
    ok: false,
    error: 'HubSpot does not accept this token. Copy it again from your private app.',
  });
  expect(await app.api(hubspotImport, { what: { deals: true } })).toMatchObject({
    ok: false,
    error: expect.stringContaining('does not accept'),
  });
});
