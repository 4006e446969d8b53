import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { apolloPeople, importApolloPeople } from '#book/contacts/shared/apollo-people.ts';
import { startApollo, type Apollo } from '../../../../../services/stand-ins/apollo.ts';
import { enrichContacts, testApolloKey } from '../../shared/apollo-runs.ts';

let [app, apollo]: [TestApp, Apollo] = [] as never;
const person = (id: string, first_name: string, last_name: string) => ({
  id,
  first_name,
  last_name,
  title: 'Buyer',
  email: `${first_name.toLowerCase()}@harlow.example`,
  city: 'Astoria',
  domain: 'harlow.example',
});
beforeEach(async () => {
  [app, apollo] = await Promise.all([
    startTestApp(features),
    startApollo({ people: [person('p1', 'Dana', 'Lee'), person('p2', 'Bo', 'Orr')] }),
  ]);
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Lee', jobTitle: 'Owner', companyId: 'harlow' });
  await app.store.put('contact', { id: 'cy', firstName: 'Cy', lastName: 'Ash', companyId: 'harlow' });
  await app.saveConfig({ apolloUrl: apollo.url });
});
afterEach(() => Promise.all([app.close(), apollo.close()]));
const company = { companyId: 'harlow' };

test('a key is tried before it is saved, and without one nothing is asked', async () => {
  for (const asked of [app.api(enrichContacts, company), app.api(importApolloPeople, { ...company, people: [{ id: 'p1' }] })])
    expect(await asked).toMatchObject({ ok: false, error: expect.stringContaining('No Apollo API key') });
  expect(apollo.received).toEqual([]);
  expect(await app.api(testApolloKey, { key: 'wrong' })).toMatchObject({ ok: false, error: expect.stringContaining('401') });
  expect(await app.api(testApolloKey, { key: ' apollo-key ' })).toEqual({ ok: true });
  expect(app.loadConfig().apolloApiKey ?? '').toBe('');
});

test('contacts get what they lack, and only people who are not on file are added', async () => {
  await app.saveConfig({ apolloApiKey: 'apollo-key' });
  expect(await app.api(enrichContacts, company)).toEqual({ ok: true, enriched: 1, total: 2 });
  expect(app.store.get('contact', 'dana')).toMatchObject({ jobTitle: 'Owner', email: 'dana@harlow.example', personCity: 'Astoria' });

  const found = await app.api(apolloPeople, company);
  if (!found.ok) throw new Error(found.error);
  expect(found.people).toMatchObject([
    { id: 'p1', name: 'Dana' },
    { id: 'p2', name: 'Bo' },
  ]);
  // Who is on file without an account, or at another, is nobody new.
  apollo.people.push(person('p3', 'Ida', 'Moe'), person('p4', 'Eva', 'Lund'));
  await app.store.put('contact', { id: 'ida', firstName: 'Ida', lastName: 'Moe', email: 'ida@harlow.example' });
  await app.store.put('contact', { id: 'eva', firstName: 'Eva', lastName: 'Lund', email: 'Eva@harlow.example', companyId: 'corvane' });
  const people = [...found.people, { id: 'p3', name: 'Ida' }, { id: 'p4', name: 'Eva' }, { id: 'gone', name: 'Nobody' }];
  expect(await app.api(importApolloPeople, { ...company, people })).toMatchObject({
    created: [{ firstName: 'Bo', lastName: 'Orr', companyId: 'harlow' }],
    skipped: [{ id: 'dana' }, { id: 'ida', companyId: 'harlow' }, { id: 'eva', companyId: 'corvane' }],
    notRevealed: [{ id: 'gone' }],
  });
  await app.saveConfig({ apolloApiKey: 'old' });
  expect(await app.api(enrichContacts, company)).toMatchObject({ ok: false, error: expect.stringContaining('401') });
  // One refusal stands for all who were picked.
  const more = ['Ida', 'Ole', 'Eva'].map((name) => ({ id: name, name }));
  expect(await app.api(importApolloPeople, { ...company, people: more })).toMatchObject({
    notRevealed: more,
    revealError: expect.stringContaining('401'),
  });
});
