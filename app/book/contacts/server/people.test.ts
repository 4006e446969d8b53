import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { companyContacts, moveContact, primaryContact } from '../shared/people-routes.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'c1', companyName: 'Harlow' });
  await app.store.put('company', { id: 'c2', companyName: 'Birch' });
  await app.store.put('contact', { id: 'p1', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.example', companyId: 'c1' });
  return app;
}

test('an account’s people name it by its id, or by its name alone', async () => {
  const app = await startApp();
  await app.store.put('contact', { id: 'p2', name: 'Bo', company: 'Harlow' });
  await app.store.put('contact', { id: 'p3', name: 'Cy', company: 'Harlow', companyId: 'c2' });
  const answer = await app.api(companyContacts, { companyId: 'c1', name: '', url: '' });
  expect(answer).toMatchObject({
    links: [
      { entityId: 'p1', name: 'Ann Lee' },
      { entityId: 'p2', name: 'Bo' },
    ],
  });
  expect(await app.api(companyContacts, {})).toMatchObject({ links: [] });
  await app.close();
});

test('a person moves to another account with the notes about them, and is not its old account’s primary contact any more', async () => {
  const app = await startApp();
  await app.store.put('note', { id: 'n1', entityType: 'company', entityId: 'c1', companyId: 'c1', contactId: 'p1', text: 'Likes boats' });
  await app.store.put('note', { id: 'n2', entityType: 'company', entityId: 'c1', companyId: 'c1', text: 'About Harlow' });
  await app.api(primaryContact, { companyId: 'c1', contactId: 'p1' });
  expect(await app.api(moveContact, { contactId: 'p1', toCompanyId: 'c2' })).toEqual({
    ok: true,
    company: { id: 'c2', name: 'Birch' },
    notesMoved: 1,
  });
  expect(app.store.get('contact', 'p1')).toMatchObject({ companyId: 'c2', company: 'Birch' });
  expect([app.store.get('note', 'n1'), app.store.get('note', 'n2')]).toMatchObject([
    { entityId: 'c2', companyId: 'c2' },
    { entityId: 'c1' },
  ]);
  expect(app.store.get('company', 'c1')?.primaryContactId).toBe('');
  expect(app.store.getLinked('p1')).toEqual(['c2']);
  expect(await app.api(moveContact, { contactId: 'p1', toCompanyId: 'gone' })).toMatchObject({ ok: false });
  await app.close();
});

test('a person moves to a partner, and from there to a company', async () => {
  const app = await startApp();
  await app.store.put('partner', { id: 'q1', name: 'Harbor Refrigeration' });
  await app.store.put('note', { id: 'n1', entityType: 'company', entityId: 'c1', companyId: 'c1', contactId: 'p1', text: 'Likes boats' });
  expect(await app.api(moveContact, { contactId: 'p1', toCompanyId: 'q1' })).toMatchObject({
    company: { name: 'Harbor Refrigeration' },
    notesMoved: 1,
  });
  const atPartner = app.store.get('contact', 'p1');
  expect([atPartner?.companyId, atPartner?.partnerId, atPartner?.company]).toEqual([undefined, 'q1', 'Harbor Refrigeration']);
  expect(app.store.get('note', 'n1')).toMatchObject({ entityType: 'partner', entityId: 'q1', companyId: 'q1' });
  await app.api(moveContact, { contactId: 'p1', toCompanyId: 'c2' });
  const atCompany = app.store.get('contact', 'p1');
  expect([atCompany?.companyId, atCompany?.partnerId, atCompany?.company]).toEqual(['c2', undefined, 'Birch']);
  expect(app.store.get('note', 'n1')).toMatchObject({ entityType: 'company', entityId: 'c2', companyId: 'c2' });
  await app.close();
});

test('another company that is typed on a person’s page moves them as a press does', async () => {
  const app = await startApp();
  await app.store.put('note', { id: 'n1', entityType: 'company', entityId: 'c1', companyId: 'c1', contactId: 'p1', text: 'Likes boats' });
  await app.api(primaryContact, { companyId: 'c1', contactId: 'p1' });
  await app.api(saveFieldValue, { entityType: 'contact', entityId: 'p1', key: 'company', value: 'Birch' });
  expect([app.store.get('contact', 'p1'), app.store.get('note', 'n1')]).toMatchObject([{ companyId: 'c2' }, { companyId: 'c2' }]);
  expect(app.store.get('company', 'c1')?.primaryContactId).toBe('');
  await app.close();
});
