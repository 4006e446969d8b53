import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { searchAll } from '../shared/search-all.ts';
import { addTypeField, saveType } from '#book/records/shared/type-routes.ts';
import { accountTypes, recordSearch, type RecordHit, type RecordQuery } from '../shared/record-search.ts';

test('records are found by their names and addresses, the near ones first', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const search = async (query: RecordQuery): Promise<RecordHit[]> =>
    ((await app.api(recordSearch, query)) as { results: RecordHit[] }).results;
  const ids = async (query: RecordQuery): Promise<string[]> => (await search(query)).map(({ id }) => id);

  await app.store.put('company', { id: 'c1', companyName: 'Harlow & Sons', companyIndustry: 'Tools' });
  await app.store.put('company', { id: 'c2', companyName: 'Harlow', space: 'life' });
  await app.store.put('company', { id: 'c3', companyName: 'New Harlow Trading' });
  await app.store.put('contact', {
    id: 'p1',
    firstName: 'Ana',
    lastName: 'Berg',
    email: 'ana@harlow.example',
    companyId: 'c1',
    company: 'Harlow & Sons',
  });
  await app.store.put('opportunity', { id: 'o1', name: 'Anaheim rollout', companyId: 'c1' });

  expect(await ids({ q: 'harlow' })).toEqual(['c2', 'c1', 'c3', 'p1']);
  expect(await ids({ q: 'harl', type: 'company', exclude: 'c3' })).toEqual(['c2', 'c1']);
  for (const [id, date] of Object.entries({ e1: '2020-01-16', e2: '2020-02-13' }))
    await app.store.put(tableName('marketing_event'), { id, name: 'Monthly lunch', date });
  expect((await search({ q: 'monthly' })).map(({ sub }) => sub).toSorted()).toEqual(['Feb 13, 2020', 'Jan 16, 2020']);
  await app.store.put('partner', { id: 'r1', name: 'Harlow Partners' });
  expect(await ids({ q: 'harl', type: accountTypes, exclude: 'c3' })).toEqual(['c2', 'c1', 'r1']);
  await app.store.remove('partner', 'r1');
  await app.store.put('product', { id: 'a1', name: 'Crane scale', sku: 'KW-5' });
  expect([await ids({ q: 'KW-5' }), await ids({ q: 'kw', type: 'product' })]).toEqual([['a1'], ['a1']]);
  expect(await search({ q: 'ana@har' })).toEqual([
    {
      id: 'p1',
      entityType: 'contact',
      entityLabel: 'Contact',
      name: 'Ana Berg',
      label: 'Ana Berg',
      sub: 'Harlow & Sons',
      email: 'ana@harlow.example',
      firstName: 'Ana',
      lastName: 'Berg',
      company: 'Harlow & Sons',
    },
  ]);
  expect((await search({ q: 'harlow', mode: 'work' })).filter(({ otherSide }) => otherSide).map(({ id }) => id)).toEqual(['c2']);

  // So she stands in a signature or on a list.
  expect([await ids({ q: 'Frau Dr. Ana Berg, MBA' }), await ids({ q: 'Dr. Ben Berg' })]).toEqual([['p1'], []]);

  await app.store.patch('company', 'c1', { companyPhone: '+49 221 555 0148' });
  await app.store.put('lead', { id: 'l1', name: 'Cleo Moe', mobile: '0221 5550148' } as { id: string });
  expect([await ids({ q: '0221/555-0148' }), await ids({ q: '0221 5550148', type: 'company' })]).toEqual([['c1', 'l1'], ['c1']]);

  expect(await search({ scope: 'contact:p1' })).toMatchObject([
    { id: 'c1', scoped: true, via: 'Ana Berg' },
    { id: 'o1', scoped: true, via: 'Harlow & Sons' },
  ]);
  expect(await ids({ q: 'harlow', scope: 'contact:p1' })).toEqual(['c1', 'c2', 'c3', 'p1']);
  expect(await ids({ q: 'h' })).toEqual([]);
  await app.store.remove('company', 'c2');
  expect(await ids({ q: '"harlow* OR title:' })).toEqual([]);
  expect(await ids({ q: 'Harlow', type: 'company' })).toEqual(['c1', 'c3']);
});

test('what is a user’s own is found by its number, too', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const fieldTypes = { Customer: 'ref:company', 'Number of axles': 'number' };
  const fields = ['name', 'Serial no.', 'Customer', 'Number of axles', 'Driver’s "code"'];
  await app.api(saveType, { type: 'machine', label: 'Machines', matchKey: 'name', fields, fieldTypes });
  const digger = { id: 'm1', name: 'Digger', 'Serial no.': 'SN-2043', Customer: 'Harlow', 'Number of axles': 7701 };
  await app.store.put(tableName('machine'), digger);
  const search = async (q: string): Promise<RecordHit[]> => ((await app.api(recordSearch, { q })) as { results: RecordHit[] }).results;
  const found = async (q: string): Promise<number> => (await search(q)).length;
  expect([await found('sn-2043'), await found('digger'), await found('harlow'), await found('7701')]).toEqual([1, 1, 0, 0]);

  // Of several with one name, it tells which one this is.
  expect(await search('digger')).toMatchObject([{ name: 'Digger', sub: 'SN-2043' }]);

  // What is on file already is found by a field that becomes one of the type's later.
  await app.store.patch(tableName('machine'), 'm1', { Plate: 'B-KW 88' } as object);
  expect(await found('kw 88')).toBe(0);
  await app.api(addTypeField, { type: 'machine', field: 'Plate' });
  expect(await found('kw 88')).toBe(1);
});

test('a name is found by a word within it, and however its marks are typed', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const names = [
    '株式会社日本製鋼',
    'J.P. Morgan',
    'L’Oréal',
    'McDonalds',
    'Łódź Straße',
    'Müller & Sørensen',
    '㈱髙島屋',
    'ﾔﾏﾄ運輸',
    'ＡＢＣ商事',
  ];
  for (const [at, companyName] of names.entries()) await app.store.put('company', { id: `c${at}`, companyName });
  const found = async (q: string): Promise<string[]> =>
    ((await app.api(recordSearch, { q, type: 'company' })) as { results: RecordHit[] }).results.map(({ name }) => name);
  await app.store.put('contact', { id: 'p1', firstName: '太郎', lastName: '田中' });
  expect(((await app.api(recordSearch, { q: '田中太郎' })) as { results: RecordHit[] }).results).toMatchObject([{ id: 'p1' }]);
  const typed = ['日本', 'jp morgan', 'loreal', 'McDonald’s', 'lodz strasse', 'mueller soerensen', '高島屋', 'ヤマト運輸', 'abc商事'];
  expect(await Promise.all(typed.map(found))).toEqual(names.map((name) => [name]));

  await app.store.put('company', { id: 'c9', companyName: 'Harlow & Sons', companyUrl: 'harlow.example' });
  const pasted = ['Harlow & Sons, Inc.', 'https://www.harlow.example/about', 'Harlow Inc.'];
  expect(await Promise.all(pasted.map(found))).toEqual([['Harlow & Sons'], ['Harlow & Sons'], []]);
});

test('what is on the other side of the wall takes no place among the texts', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'shop', companyName: 'Bakery', space: 'life' });
  await app.store.put('contact', { id: 'baker', firstName: 'Bo', companyId: 'shop' });
  await app.store.put('note', { id: 'work', text: 'harbour', date: '2026-01-01' });
  const owner = { entityType: 'contact', entityId: 'baker' };
  for (let at = 0; at < 25; at++) await app.store.put('note', { id: `n${at}`, text: 'harbour', date: '2026-02-01', ...owner });
  const found = async (mode: string): Promise<string[]> =>
    ((await app.api(searchAll, { q: 'harbour', mode })) as { results: { id: string }[] }).results.map(({ id }) => id);
  await expect.poll(() => found('work')).toEqual(['work']);
  expect(await found('life')).toHaveLength(20);
});

test('an account that is put on file while the index is being read on is found at once', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const found = async (q: string): Promise<number> => ((await app.api(recordSearch, { q })) as { results: RecordHit[] }).results.length;
  const people = Array.from({ length: 1500 }, (_, at) => ({ id: `p${at}`, firstName: 'Ana', lastName: `Berg ${at}` }));
  for (const person of people) await app.store.put('contact', person);
  const reading = found('nobody');
  // By now the accounts were passed, and the people are being read.
  await new Promise((resolve) => setTimeout(resolve, 40));
  await app.store.put('company', { id: 'c1', companyName: 'Harlow Foods' });
  expect(await found('harlow')).toBe(1);
  await reading;
});
