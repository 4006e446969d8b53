import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { convertRecord } from '#book/records/shared/convert.ts';
import { features } from '#features.server.ts';
import { startSalesforce } from '../../../../../services/stand-ins/salesforce.ts';
import { salesforcePull, salesforceStatus } from '../../shared/salesforce-fields.ts';

test('a second pull brings only what changed, into the field that the map names; a failed one is not counted as made', async () => {
  const orme = { Id: 'A2', Name: 'Orme', Tier__c: 'Silver', LastModifiedDate: '2026-03-01T10:00:00.000+0000' };
  const accounts = [
    { ...orme, Id: 'A1', Name: 'Harlow', LastModifiedDate: '2026-03-02T10:00:00.000+0000' },
    orme,
    { ...orme, Id: 'A3', Name: 'Tern' },
  ];
  const object = { label: '', labelPlural: '', fields: [] };
  const org = await startSalesforce({
    Account: { ...object, records: accounts },
    Contact: { ...object, records: [{ ...orme, Id: 'C1', LastName: 'Lee', AccountId: 'A2' }] },
  });
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), org.close()])));
  const sfFieldMap = {
    account: [
      { sf: 'Name', zv: 'companyName' },
      { sf: 'Tier__c', zv: 'tier' },
      { sf: 'Id FROM User --', zv: 'x' },
    ],
  };
  await app.saveConfig({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'refresh' }, sfFieldMap });
  const proposed = { id: 'own', companyName: 'Orme', _pendingConfirm: true };
  await app.store.put('company', proposed);

  expect(await app.api(salesforcePull, { objects: ['contact', 'account'] })).toMatchObject({
    objects: { account: { created: 2, updated: 1 }, contact: { created: 1 } },
  });
  expect(app.store.getAll('contact')).toMatchObject([{ lastName: 'Lee', companyId: 'own' }]);
  expect(app.store.getAll('import_log')).toMatchObject([{ label: 'Salesforce import', summary: { created: 3, updated: 1 } }]);
  Object.assign(orme, { Tier__c: 'Gold', LastModifiedDate: '2026-03-03T10:00:00.000+0000' });
  expect(await app.api(salesforcePull, { objects: ['account'] })).toMatchObject({
    objects: { account: { created: 0, updated: 1, errors: [] } },
  });
  expect(app.store.get('company', 'own')).toMatchObject({ tier: 'Gold' });
  expect(app.store.get('company', 'own')).not.toHaveProperty('_pendingConfirm');
  expect(org.received.at(-1)?.query.get('q')).toBe(
    'SELECT Id, LastModifiedDate, Name, Tier__c FROM Account WHERE LastModifiedDate >= 2026-03-02T10:00:00.000Z',
  );

  org.isDown = true;
  expect(await app.api(salesforcePull, { objects: ['opportunity'] })).toMatchObject({
    objects: { opportunity: { errors: [expect.stringContaining('503')] } },
  });
  const status = await app.api(salesforceStatus, {});
  expect(status.ok && Object.keys(status.lastSync)).toEqual(['account', 'contact']);
});

test('an account that is a partner here makes no company, and its people and deals stand under the partner', async () => {
  const at = { LastModifiedDate: '2026-03-01T10:00:00.000+0000' };
  const object = { label: '', labelPlural: '', fields: [] };
  const accounts = [
    { Id: 'A1', Name: 'Kaya Freight', ...at },
    { Id: 'A2', Name: 'Orr Trading', ...at },
  ];
  const org = await startSalesforce({
    Account: { ...object, records: accounts },
    Contact: { ...object, records: [{ Id: 'C1', LastName: 'Kaya', AccountId: 'A1', ...at }] },
    Opportunity: { ...object, records: [{ Id: 'O1', Name: 'Lorries', AccountId: 'A2', ...at }] },
  });
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), org.close()])));
  await app.saveConfig({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'refresh' } });
  await app.store.put('partner', { id: 'k', name: 'Kaya Freight' });
  // This one came as a company, and the user made it a partner.
  await app.api(salesforcePull, { objects: ['account'] });
  const [orr] = app.store.getAll('company');
  await app.api(convertRecord, { fromType: tableName('company'), id: orr!.id, toType: 'partner' });

  await app.api(salesforcePull, { objects: ['account', 'contact', 'opportunity'], full: true });
  expect(app.store.getAll('company')).toEqual([]);
  expect(app.store.getAll('contact')).toMatchObject([{ lastName: 'Kaya', partnerId: 'k', company: 'Kaya Freight' }]);
  expect(app.store.getAll('opportunity')).toMatchObject([{ name: 'Lorries', partnerId: orr!.id }]);
});

test('of two accounts of one name, one is the partner of that name, and a company of that name takes no partner’s place', async () => {
  const at = { LastModifiedDate: '2026-03-01T10:00:00.000+0000' };
  const object = { label: '', labelPlural: '', fields: [] };
  const org = await startSalesforce({
    Account: { ...object, records: ['A1', 'A2'].map((Id) => ({ Id, Name: 'Kaya Freight', ...at })) },
    Contact: { ...object, records: ['A1', 'A2'].map((AccountId) => ({ Id: `of ${AccountId}`, LastName: AccountId, AccountId, ...at })) },
  });
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), org.close()])));
  await app.saveConfig({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'refresh' } });
  await app.store.put('partner', { id: 'k', name: 'Kaya Freight' });
  for (let run = 0; run < 2; run += 1) {
    await app.api(salesforcePull, { objects: ['account', 'contact'], full: true });
    const [company, ...others] = app.store.getAll('company');
    expect([company, others]).toMatchObject([{ companyName: 'Kaya Freight', sfId: 'A2' }, []]);
    const people = app.store.getAll('contact').toSorted((a, b) => a.lastName!.localeCompare(b.lastName!));
    expect(people).toMatchObject([{ partnerId: 'k' }, { companyId: company!.id }]);
  }
});

test('people and deals that are on file already come in no second time, and nobody gets another’s name', async () => {
  const at = { LastModifiedDate: '2026-03-01T10:00:00.000+0000', AccountId: 'A1' };
  const object = { label: '', labelPlural: '', fields: [] };
  const ended = { StageName: 'Auftrag erteilt', IsClosed: true, IsWon: true, CloseDate: '2025-02-01' };
  const org = await startSalesforce({
    Account: { ...object, records: [{ ...at, Id: 'A1', Name: 'Harlow' }] },
    Contact: {
      ...object,
      records: [
        { ...at, Id: 'C1', FirstName: 'Ben', LastName: 'Orr', Email: 'info@harlow.example' },
        { ...at, Id: 'C2', FirstName: 'Eva', LastName: 'Weiß' },
      ],
    },
    Opportunity: {
      ...object,
      records: [
        { ...at, Id: 'O1', Name: 'Renewal', ...ended },
        { ...at, Id: 'O2', Name: 'Renewal', StageName: 'Proposal/Price Quote' },
      ],
    },
  });
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), org.close()])));
  await app.saveConfig({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'refresh' } });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'info@harlow.example', companyId: 'harlow' });
  await app.store.put('contact', { id: 'eva', firstName: 'Dr. Eva', lastName: 'Weiss', email: 'eva@harlow.example', companyId: 'harlow' });
  await app.store.put('opportunity', { id: 'own', name: 'Renewal', stage: 'Qualified', companyId: 'harlow' });
  expect(await app.api(salesforcePull, { objects: ['account', 'contact', 'opportunity'] })).toMatchObject({
    objects: { contact: { created: 1, updated: 1 }, opportunity: { created: 1, updated: 1 } },
  });
  expect(app.store.get('contact', 'ann')).toMatchObject({ lastName: 'Lee' });
  expect(app.store.getAll('opportunity')).toMatchObject([
    { id: 'own', stage: 'Proposal' },
    { name: 'Renewal', stage: 'Closed Won' },
  ]);
});

test('a later pull leaves what only the user knows or has changed since, and takes what changed there', async () => {
  const harlow: Record<string, unknown> = { Id: 'A1', Name: 'Harlow', Phone: '5035550101', Industry: 'Ice', Website: 'harlow.example' };
  harlow['LastModifiedDate'] = '2026-03-01T10:00:00.000+0000';
  const org = await startSalesforce({ Account: { label: '', labelPlural: '', fields: [], records: [harlow] } });
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), org.close()])));
  await app.saveConfig({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'refresh' } });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyEmployees: 240 });
  const pull = (full = false) => app.api(salesforcePull, { objects: ['account'], full });
  await pull();
  await app.store.patch('company', 'harlow', { companyPhone: '(503) 555-0199' });
  expect(await pull()).toMatchObject({ objects: { account: { updated: 0 } } });
  Object.assign(harlow, { Industry: 'Cold storage', Website: null });
  expect(await pull()).toMatchObject({ objects: { account: { updated: 1 } } });
  const now = { companyEmployees: 240, companyIndustry: 'Cold storage', companyUrl: '' };
  expect(app.store.get('company', 'harlow')).toMatchObject({ ...now, companyPhone: '(503) 555-0199' });
  await pull(true);
  expect(app.store.get('company', 'harlow')).toMatchObject({ ...now, companyPhone: '(503) 555-0101' });

  const shared = { syncedFromInstall: 'inst-ben', companyPhone: '(503) 555-0177', _sfTold: undefined };
  await app.store.patch('company', 'harlow', shared, { actor: 'sync' });
  await pull();
  expect(app.store.get('company', 'harlow')).toMatchObject({ companyPhone: '(503) 555-0177' });
  harlow['Phone'] = '5035550188';
  await pull();
  expect(app.store.get('company', 'harlow')).toMatchObject({ companyPhone: '(503) 555-0188' });
});
