import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { convertRecord } from '../shared/convert.ts';
import { saveField } from '../shared/record-routes.ts';

test('a company becomes a partner with its people, notes, deals and filing rules', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  const customer = { customerOverride: 'on', inboxGroup: 'grp-1', customerBucketAuto: true };
  const logo = { companyLogo: 'data:image/png;base64,AA' };
  await store.put('company', { id: 'sea', companyName: 'Marsvik', companyUrl: 'marsvik.example', ...logo, ...customer });
  await store.put('contact', { id: 'ann', email: 'ann@marsvik.example', companyId: 'sea' });
  await store.put('opportunity', { id: 'deal', companyId: 'sea' });
  await store.put('note', { id: 'note', entityType: 'company', entityId: 'sea', companyId: 'sea' });
  await store.put('email_rule', { id: 'rule', domain: 'marsvik.example', companyId: 'sea' });
  await app.saveConfig({ starredCompanies: ['Marsvik'] });
  const convert = (toType: string) => app.api(convertRecord, { fromType: tableName('company'), id: 'sea', toType });
  expect(await convert('automation')).toMatchObject({ ok: false });
  expect(await convert(' Partner ')).toEqual({ ok: true, type: 'partner', id: 'sea' });

  expect(store.count('company')).toBe(0);
  expect(store.get('partner', 'sea')).toMatchObject({
    name: 'Marsvik',
    url: expect.stringContaining('marsvik.example'),
    logo: expect.any(String),
  });
  // Nor does its mail stand among the customers'.
  for (const mark of Object.keys(customer)) expect(store.get('partner', 'sea')).not.toHaveProperty(mark);
  for (const moved of [store.get('contact', 'ann'), store.get('opportunity', 'deal')])
    expect([moved?.partnerId, moved?.partnerName, moved?.companyId]).toEqual(['sea', 'Marsvik', undefined]);
  expect([store.get('note', 'note')?.entityType, store.get('email_rule', 'rule')?.kind]).toEqual(['partner', 'partner']);
  expect(store.getLinked('sea').toSorted()).toEqual(['ann', 'deal']);

  // Its page calls the fields otherwise than an account's.
  const type = (field: string, value: string) => app.api(saveField, { entityType: tableName('partner'), entityId: 'sea', field, value });
  await type('name', 'Marsvik Cooling');
  await type('website', 'https://cooling.example');
  expect(store.get('partner', 'sea')).toMatchObject({ companyName: 'Marsvik Cooling', url: 'https://cooling.example' });
  const renamed = { partnerName: 'Marsvik Cooling', company: 'Marsvik Cooling' };
  await expect.poll(() => store.get('contact', 'ann')).toMatchObject(renamed);
  await expect.poll(() => app.loadConfig().starredCompanies).toEqual(['Marsvik Cooling']);

  // And back: a deal that it brought to a customer stays that customer's.
  await store.put('opportunity', { id: 'brought', companyId: 'quill', ...renamed, partnerId: 'sea' });
  const back = { fromType: tableName('partner'), id: 'sea', toType: 'company' };
  expect(await app.api(convertRecord, back)).toEqual({ ok: true, type: 'company', id: 'sea' });
  for (const moved of [store.get('contact', 'ann'), store.get('opportunity', 'deal')])
    expect([moved?.partnerId, moved?.partnerName, moved?.companyId, moved?.company]).toEqual([
      undefined,
      undefined,
      'sea',
      'Marsvik Cooling',
    ]);
  expect(store.get('opportunity', 'brought')).toMatchObject({ companyId: 'quill', partnerName: 'Marsvik Cooling' });
  expect([store.get('note', 'note')?.entityType, store.get('email_rule', 'rule')?.kind]).toEqual(['company', undefined]);
  await app.close();
});

test('what names a record by its type follows, and whoever was on a company stays linked to it', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await store.put('company', { id: 'Comp-0a1b2c3d', companyName: 'Marsvik', syncedFromInstall: 'theirs' });
  await store.put('company', { id: 'child', companyName: 'Marsvik Ice', parentCompanyId: 'Comp-0a1b2c3d' });
  await store.put('contact', { id: 'ann', companyId: 'Comp-0a1b2c3d' });
  const note = { entityType: 'company', entityId: 'child', mentions: [{ type: 'company', id: 'Comp-0a1b2c3d', label: 'Marsvik' }] };
  await store.put('note', { id: 'note', ...note });
  await store.put(tableName('quote'), { id: 'quote', clientRef: 'company:Comp-0a1b2c3d' } as { id: string });
  expect(await app.api(convertRecord, { fromType: tableName('company'), id: 'Comp-0a1b2c3d', toType: 'vendor' })).toMatchObject({
    ok: true,
  });
  expect(store.get('vendor', 'Comp-0a1b2c3d')).not.toHaveProperty('syncedFromInstall');
  expect([store.get('company', 'child')?.parentCompanyId, store.getLinked('Comp-0a1b2c3d')]).toEqual(['', ['ann']]);
  expect([store.get('note', 'note')?.mentions, store.get(tableName('quote'), 'quote')]).toMatchObject([
    [{ type: 'vendor' }],
    { clientRef: 'vendor:Comp-0a1b2c3d' },
  ]);
  await app.close();
});
