import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { applyEnrichment, scanForFacts } from '../shared/enrichment.ts';

const text = `Dana Castell, Head of Purchasing, 503-555-0148
Tomas Whitlock <tomas@marsvik.example>, Plant engineer. We run Fishbooks. Elin Hale, elin@quorvel.example, www.quorvel.example`;

test('a scan proposes what the text bears out and the records lack, and an apply stores it once', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userName: 'Elin Hale', userEmail: 'elin@quorvel.example' });
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyIndustry: 'Seafood', companyTechStack: { CRM: 'Netbook' } });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Castell', companyId: 'sea', phone: '5035550148' });
  const tomas = { firstName: 'Tomas', lastName: 'Whitlock', email: 'tomas@marsvik.example', jobTitle: 'Plant engineer' };
  const json = {
    fields: {
      companyName: 'Evil Corp',
      companyIndustry: 'seafood',
      companyCity: 'Astoria',
      companyPhone: '212 555 0000',
      companyUrl: 'https://www.quorvel.example/',
    },
    tech: { CRM: 'Netbook', 'Finance and ERP': 'Fishbooks' },
    people: [
      { firstName: 'Dana', lastName: 'Castell', jobTitle: 'Head of Purchasing', phone: '503-555-0148' },
      tomas,
      { firstName: 'Elin', lastName: 'Hale', email: 'elin@quorvel.example' },
      { firstName: 'Made', lastName: 'Upperson' },
    ],
  };
  await scriptAi(app, { json });
  const stack = { CRM: 'Netbook', 'Finance and ERP': 'Fishbooks' };
  expect(await app.api(scanForFacts, { companyId: 'sea', text })).toMatchObject({
    proposals: [
      { field: 'companyCity', value: 'Astoria' },
      { field: 'companyTechStack', value: stack, shown: 'Fishbooks' },
    ],
    contactProposals: [
      { contactId: 'dana', field: 'jobTitle', value: 'Head of Purchasing' },
      { create: true, person: tomas },
    ],
  });

  const ticked = { companyId: 'sea', fields: { companyCity: 'Astoria' }, contacts: { dana: { jobTitle: 'Buyer' } }, creates: [tomas] };
  for (const fields of [
    { companyCity: 'Astoria', id: 'other' },
    { companyCity: 'Astoria', companyRevenue: 'plenty' },
  ] as Record<string, string>[]) {
    expect(await app.api(applyEnrichment, { ...ticked, fields })).toMatchObject({ ok: false });
  }
  expect([app.store.get('company', 'sea')?.companyCity, app.store.get('contact', 'dana')?.jobTitle].filter(Boolean)).toEqual([]);
  expect(await app.api(applyEnrichment, ticked)).toEqual({ ok: true, applied: ['companyCity', '1 contact updated', '1 new contact'] });
  await app.api(applyEnrichment, ticked);
  const people = await app.store.find('contact', { companyId: 'sea' });
  expect(people.map(({ name, jobTitle }) => `${name}, ${jobTitle}`).sort()).toEqual([
    'Dana Castell, Buyer',
    'Tomas Whitlock, Plant engineer',
  ]);
  await app.close();
});

test('a document also brings deals and tasks, rewrites no sentence and asks nothing twice', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyUrl: 'marsvik.example', companyDescription: 'Fish.' });
  await app.store.put('opportunity', { id: 'ours', companyId: 'sea' });
  await app.store.put('opportunity', { id: 'theirs', companyId: 'other' });
  const deals = ['ours', 'theirs'].map((id) => ({ id, nextStep: 'Pilot', closeDate: 'in spring' }));
  const found = (due: string) => ({
    json: { fields: { companyDescription: 'Seafood.' }, deals, tasks: [{ subject: 'Send the bid', due }] },
  });
  await scriptAi(app, found('January 2, 2030'), found(''));
  const read = { companyId: 'sea', source: 'document: rfp.pdf' };
  expect(await app.api(scanForFacts, { ...read, text })).toMatchObject({
    proposals: [{ field: 'opp:ours:nextStep' }, { field: 'task:0', value: 'Send the bid (by 2030-01-02)' }],
    kept: [{ current: 'Fish.' }],
  });
  expect(await app.api(scanForFacts, { ...read, text })).toMatchObject({ proposals: [] });

  const fields = {
    companyUrl: 'evil.example',
    'opp:ours:nextStep': 'Pilot',
    'opp:ours:closeDate': 'in spring',
    'opp:theirs:nextStep': 'Pilot',
    'task:0': 'Send the bid (by 2030-01-02)',
    'task:1': 'Go',
  };
  expect(await app.api(applyEnrichment, { ...read, fields })).toEqual({ ok: true, applied: ['deal next step', 'task: Send the bid'] });
  expect(app.store.getAll('activity')).toMatchObject([
    { subject: 'Send the bid', dueDate: '2030-01-02', notes: 'From document: rfp.pdf.' },
  ]);
  await app.close();
});

test('numbers of a German signature are kept, however the model writes them', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Castell', companyId: 'sea' });
  await app.store.put('contact', { id: 'kim', firstName: 'Kim', lastName: 'Berg', companyId: 'sea', phone: '030 1234568' });
  const peter = { firstName: 'Peter', lastName: 'Krüger', mobile: '+49 172 3456789' };
  const dana = { firstName: 'Dana', lastName: 'Castell', phone: '+49 30 1234567', mobile: '+49 171 9999999' };
  await scriptAi(app, { json: { people: [dana, peter, { firstName: 'Kim', lastName: 'Berg', phone: '+49 30 1234568' }] } });
  const signature = 'Dana Castell\nTel. +49 (0)30 / 1234567\nMobil: 0171 2345678\n\nPeter Krüger, 0172-3456789\nKim Berg, 030 1234568';
  const found = await app.api(scanForFacts, { companyId: 'sea', text: signature });
  expect(found).toMatchObject({
    contactProposals: [
      { field: 'phone', value: '+49 30 1234567' },
      { create: true, person: peter },
    ],
  });
  await app.api(applyEnrichment, { companyId: 'sea', creates: [peter] });
  expect(await app.store.find('contact', { mobile: '+49 172 3456789' })).toHaveLength(1);
  await app.close();
});
