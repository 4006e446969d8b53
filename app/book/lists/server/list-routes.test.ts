import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { readWorkbook } from '#core/server/workbook/workbook.ts';
import { tableName } from '#core/shared/records.ts';
import { growCounted } from './answer-rules.ts';
import { addOwnership } from '#book/deals/shared/deal-routes.ts';
import { relatedIds } from '#book/records/shared/related-ids.ts';
import { features } from '#features.server.ts';
import { allLists, deleteList, filledLists, markInsert, parseLinks, saveList, type FilledList } from '../shared/list-routes.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { changeMembers, importMembers, listMembers, listRecipients, nearbyContacts } from '../shared/member-routes.ts';
import { evaluateList, exportList, importList, saveListRules, syncList, type ListBundle, type ListFile } from '../shared/rule-routes.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}
const list = tableName('list');

test('a list is kept with its links or with the filters of a view, and is read with all that it holds', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyCity: 'Salem' });
  const { items } = (await app.api(parseLinks, { text: 'corvane.example — Cold storage' })) as { items: FilledList['items'] };
  const made = ((await app.api(saveList, { name: 'Sites', items })) as { list: FilledList }).list;
  const colFilters = { companyCity: { op: 'eq', val: 'salem' } };
  await app.api(saveList, { kind: 'rules', name: 'Salem', entityType: 'company', colFilters });
  await app.api(saveList, { id: made.id, name: 'My sites' });
  for (const _ of [1, 2]) await app.api(markInsert, { id: made.id });
  expect(await app.api(filledLists, {})).toMatchObject({
    lists: [
      { name: 'My sites', insertCount: 2, items: [{ name: 'Cold storage', domain: 'corvane.example' }] },
      { name: 'Salem', items: [{ name: 'Harlow' }] },
    ],
    views: [],
  });
  expect([await app.api(deleteList, { id: made.id }), await app.api(deleteList, { id: made.id })]).toMatchObject([
    { ok: true },
    { ok: false },
  ]);
  expect(await app.api(allLists, {})).toMatchObject({ lists: [{ type: 'list', name: 'Salem' }] });
});

test('clearing a list leaves its people and its events', async () => {
  const app = await startApp();
  await app.store.put(list, {
    id: 'l1',
    name: 'Invites',
    _wanted: [
      { key: 'k1', name: 'Cem' },
      { key: 'k2', name: 'Dia' },
    ],
  });
  for (const id of ['p1', 'p2']) await app.store.put('contact', { id, firstName: id, email: `${id}@x.example` });
  await app.store.put(tableName('marketing_event'), { id: 'e1', name: 'Fair' });
  await app.store.link('l1', 'e1');
  const read = (): Promise<object> => app.api(listMembers, { recordId: 'l1' });
  await app.api(changeMembers, { recordId: 'l1', add: ['p1', 'p2'], removeWanted: ['k1'] });
  expect(await read()).toMatchObject({
    members: [{ id: 'p1', name: 'p1' }, { id: 'p2' }],
    wanted: [{ key: 'k2' }],
    events: [{ id: 'e1', name: 'Fair' }],
  });
  await app.api(changeMembers, { recordId: 'l1', clearAll: true, clearWanted: true });
  expect(await read()).toEqual({
    ok: true,
    members: [],
    wanted: [],
    events: [{ id: 'e1', name: 'Fair', entityType: 'marketing_event' }],
    others: 0,
    othersByView: 0,
  });
  expect(app.store.count('contact')).toBe(2);
});

test('a mail to a list goes to each address once, and to nobody who opted out', async () => {
  const app = await startApp();
  await app.store.put(list, { id: 'l1', name: 'Families' });
  const people = [
    { id: 'ada', email: 'Home@okafor.example' },
    { id: 'ben', email: 'home@okafor.example' },
    { id: 'cem', email: 'cem@x.example', status: 'opt-out' },
    { id: 'dia' },
  ];
  for (const person of people) await app.store.put('contact', { firstName: person.id, ...person });
  await app.api(changeMembers, { recordId: 'l1', add: people.map(({ id }) => id) });
  const leftOut = expect.arrayContaining([
    { name: 'cem', why: 'opted out of email' },
    { name: 'dia', why: 'no email address' },
  ]);
  expect(await app.api(listRecipients, { recordId: 'l1' })).toEqual({ ok: true, addresses: ['home@okafor.example'], leftOut });
});

test('whom the saved view of a list shows are on its page and get its mails', async () => {
  const app = await startApp();
  const colFilters = { jobTitle: { op: 'contains', val: 'buyer' } };
  await app.store.put(list, { id: 'l1', kind: 'rules', entityType: 'contact', colFilters });
  await app.store.put(list, { id: 'l2', kind: 'rules', entityType: 'company', colFilters: { companyCity: { op: 'eq', val: 'Bath' } } });
  for (const [id, jobTitle] of [
    ['ada', 'Buyer'],
    ['ben', 'Head buyer'],
    ['cem', 'Cook'],
  ] as const)
    await app.store.put('contact', { id, firstName: id, email: `${id}@x.example`, jobTitle });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyCity: 'Bath' });
  await app.store.link('l1', 'ada');
  expect(await app.api(listMembers, { recordId: 'l1' })).toMatchObject({
    members: [{ id: 'ada' }, { id: 'ben', byView: true }],
    othersByView: 0,
  });
  expect(await app.api(listRecipients, { recordId: 'l1' })).toMatchObject({ addresses: ['ada@x.example', 'ben@x.example'] });
  expect(await app.api(listMembers, { recordId: 'l2' })).toMatchObject({ members: [], others: 0, othersByView: 1 });
  // Grids can show only who is on a list.
  const onList = (type: 'contact' | 'company'): Promise<object> => app.api(relatedIds, { targetId: 'l2', type });
  expect([await onList('company'), await onList('contact')]).toEqual([['c1'], []].map((ids) => ({ ok: true, ids })));
});

test('people near a place are found by their own city or by that of their company', async () => {
  const app = await startApp();
  await app.store.put(list, { id: 'l1' });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyCity: 'Austin', companyState: 'Texas' });
  await app.store.put('company', { id: 'c2', companyName: 'Elm Street', space: 'life' });
  const people = [
    { id: 'own', personCity: 'austin', personState: 'TX' },
    { id: 'works', companyId: 'c1', personCity: 'Oslo' },
    { id: 'state', personCity: 'Dallas', personState: 'TX' },
    { id: 'out', personCity: 'Austin', status: 'opt-out' },
    { id: 'member', personCity: 'Austin' },
    { id: 'dentist', companyId: 'c2', personCity: 'Austin' },
  ];
  for (const person of people) await app.store.put('contact', { email: `${person.id}@x.example`, ...person });
  await app.store.link('l1', 'member');
  expect(await app.api(nearbyContacts, { recordId: 'l1' })).toMatchObject({ noGeo: true });
  const near = async (q: string): Promise<string[]> => {
    const found = (await app.api(nearbyContacts, { recordId: 'l1', q })) as { contacts: { id: string; src: string }[] };
    return found.contacts.map(({ id, src }) => `${id} ${src}`);
  };
  expect(await near('Austin, TX')).toEqual(['own contact', 'works company', 'state contact']);
  // Somebody who types a city alone means it.
  expect(await near('Austin')).toEqual(['own contact', 'works company']);
});

test('rules find records, put them on the list, and go on doing so when they should', async () => {
  const app = await startApp();
  await app.store.put(list, { id: 'l1' });
  for (const [id, rating] of [
    ['c1', '4'],
    ['c2', '2'],
    ['c3', '5'],
  ] as const)
    await app.store.put('company', { id, companyName: id, rating });
  // The user's dentist is on no list that they write to.
  await app.store.put('company', { id: 'dentist', companyName: 'Elm Street', rating: '5', space: 'life' });
  // Nor is anyone whom an AI put up for review, before the user says yes.
  await app.store.put(tableName('company'), { id: 'found', companyName: 'Found', rating: '5', _pendingConfirm: true });
  const place = { listId: 'l1', listType: list };
  const rules = {
    entityType: 'company',
    match: 'all',
    autoGrow: true,
    conditions: [{ field: 'rating', op: 'gte', value: '4' }, { field: ' ' }],
  };
  expect(await app.api(saveListRules, { ...place, rules })).toEqual({ ok: true });
  expect(await app.api(evaluateList, place)).toMatchObject({ count: 2, matched: [{ id: 'c1', entityType: 'company' }, { id: 'c3' }] });
  // What the rules match can be taken along before it stands on the list.
  // The page says what parts the columns on the user's system.
  const file = await app.api(exportList, { ...place, format: 'csv', mark: ';' });
  expect(file).toMatchObject({ count: 2 });
  expect(file.ok && Buffer.from(file.dataB64 ?? '', 'base64').toString()).toMatch(/^\uFEFF[^,;\r]+;/);
  expect([await app.api(syncList, place), await app.api(syncList, place)]).toMatchObject([
    { added: 2, total: 2 },
    { added: 0, total: 2 },
  ]);
  await app.store.patch('company', 'dentist', { rating: '1' });
  await app.store.patch('company', 'dentist', { rating: '4' });
  await app.store.patch('company', 'c2', { rating: '4' });
  await expect.poll(() => app.store.getLinked('l1')).toEqual(['c1', 'c2', 'c3']);
  // Whoever was taken off stays off, whatever is written of them, until they match anew.
  await app.api(changeMembers, { recordId: 'l1', remove: ['c1', 'c3'] });
  await app.store.patch('company', 'c1', { companyCity: 'Salem' });
  await app.store.patch('company', 'c3', { rating: '1' });
  await app.store.patch('company', 'c3', { rating: '5' });
  await app.store.patch('company', 'found', { _pendingConfirm: undefined } as object);
  await expect.poll(() => app.store.getLinked('l1')).toEqual(['c2', 'c3', 'found']);

  const customers = { ...rules, conditions: [{ field: 'accountType', op: 'eq', value: 'customer' }] };
  await app.store.put(list, { id: 'l2', rules: customers });
  await app.store.put('opportunity', { id: 'd1', companyId: 'c2', stage: 'Closed Won' });
  await app.api(addOwnership, { companyId: 'c2', companyName: 'c2', oppId: 'd1', oppName: '', add: [{ productId: 'p', name: 'Logger' }] });
  await growCounted(app);
  expect(app.store.getLinked('l2')).toEqual(['c2']);
  // A company that was taken off stays off here, too.
  await app.store.unlink('l2', 'c2');
  await expect.poll(() => app.store.get(list, 'l2')).toMatchObject({ _takenOff: ['c2'] });
  await growCounted(app);
  expect(app.store.getLinked('l2')).toEqual([]);
  // A list that is made from the view "Customers".
  const colFilters = { accountType: { op: 'eq', val: 'customer' } };
  const made = await app.api(saveList, { kind: 'rules', name: 'Customers', entityType: 'company', colFilters });
  expect(made).toMatchObject({ list: { items: [{ name: 'c2' }] } });
});

test('a list goes to another install as a bundle that makes no company twice, and to a spreadsheet', async () => {
  const app = await startApp();
  await app.store.put(list, {
    id: 'l1',
    name: 'Q3 (West)',
    listItems: [{ name: 'Corvane', url: 'https://corvane.example', domain: 'corvane.example', note: '' }],
  });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow, Sons', companyUrl: 'https://harlow.example', companyCity: 'Salem' });
  await app.store.put('contact', { id: 'p1', companyId: 'c1' });
  // Of a lead, often no more is known than what its company is called.
  for (const [id, company] of [
    ['s1', 'Brightwater'],
    ['s2', 'BRIGHTWATER Inc.'],
    ['s3', 'harlow, sons'],
    ['s4', 'n/a'],
  ] as const) {
    await app.store.put('lead', { id, name: id, company });
    await app.store.link('l1', id);
  }
  await app.store.link('l1', 'p1');
  const place = { listId: 'l1', listType: list };
  const { bundle } = (await app.api(exportList, place)) as { bundle: ListBundle };
  const accounts = [
    { companyName: 'Harlow, Sons', companyUrl: 'https://harlow.example', companyCity: 'Salem' },
    { companyName: 'Brightwater' },
    { companyName: 'Corvane', companyUrl: 'https://corvane.example' },
  ];
  expect(bundle).toEqual({ name: 'Q3 (West)', accounts });

  const file = (await app.api(exportList, { ...place, format: 'xlsx' })) as Required<ListFile>;
  writeFileSync(join(app.dataDir, file.filename), Buffer.from(file.dataB64, 'base64'));
  const [sheet] = await readWorkbook(join(app.dataDir, file.filename));
  expect([file.filename, file.count]).toEqual(['Q3 West.xlsx', 3]);
  expect(sheet?.rows.map((row) => row.slice(0, 2))).toEqual([
    ['Company', 'Website'],
    ...accounts.map(({ companyName, companyUrl }) => [companyName, ...(companyUrl ? [companyUrl] : [])]),
  ]);

  bundle.accounts.push({ companyName: 'CORVANE Inc.' }, {});
  expect(await app.api(importList, { bundle })).toMatchObject({ created: 2, matched: 2, failed: 1 });
  expect(await app.api(importList, { bundle })).toMatchObject({ created: 0, matched: 4, failed: 1 });
  expect(app.store.count('company')).toBe(3);
  expect(app.store.getAll('import_log').map(({ kind, summary }) => [kind, summary?.created, summary?.duplicate])).toEqual([
    ['list', 2, 2],
    ['list', 0, 4],
  ]);
});

test('a partner that a shared list names stands on the list, goes along with its file, and leaves it with the others', async () => {
  const app = await startApp();
  await app.store.put('partner', { id: 'kaya', name: 'Kaya Freight' });
  const bundle = { name: 'Fair', accounts: [{ companyName: 'Kaya Freight' }, { companyName: 'Orme' }] };
  const taken = await app.api(importList, { bundle });
  const recordId = taken.ok ? taken.listId : '';
  expect([taken, await app.api(listMembers, { recordId })]).toMatchObject([{ created: 1, matched: 1 }, { others: 2 }]);
  const file = (await app.api(exportList, { listId: recordId, listType: list })) as { bundle: ListBundle };
  expect(file.bundle.accounts.map(({ companyName }) => companyName)).toEqual(['Orme', 'Kaya Freight']);
  await app.api(changeMembers, { recordId, clearAll: true });
  expect(app.store.getLinked(recordId)).toEqual([]);
});

test('the people of a file come onto a list once, with the companies they name', async () => {
  const app = await startApp();
  await app.store.put(list, { id: 'l1', name: 'Fair' });
  await app.store.put('contact', { id: 'p1', email: 'Ana@x.example', jobTitle: 'Buyer' });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow Inc.', companyUrl: 'https://harlow.example' });
  const rows = [
    'Name,E-mail,Company,Job title,City',
    'Ana Berg,ana@x.example,,Clerk',
    'Ben Okafor,ben@harlow.example,,',
    '"Dia Lund",dia@gmail.com,"Corvane, Ltd",,Oslo',
    'Eli Moss,eli@corvane.example,Corvane,',
    'Cem Aydin,,Corvane,',
    ',,Nobody,',
  ];
  const file = { recordId: 'l1', filename: 'fair.csv', base64: Buffer.from(rows.join('\n')).toString('base64') };
  expect(await app.api(importMembers, file)).toEqual({ ok: true, added: 4, wanted: 1, newContacts: 3, newCompanies: 1, skipped: 1 });
  expect(await app.api(importMembers, file)).toEqual({ ok: true, added: 0, wanted: 0, newContacts: 0, newCompanies: 0, skipped: 1 });
  expect(app.store.get('contact', 'p1')).toMatchObject({ jobTitle: 'Buyer' });
  const ben = app.store.getAll('contact').find(({ email }) => email === 'ben@harlow.example');
  expect(ben).toMatchObject({ firstName: 'Ben', lastName: 'Okafor', companyId: 'c1', company: 'Harlow Inc.' });
  expect(app.store.getAll('company').find(({ id }) => id !== 'c1')).toMatchObject({ companyName: 'Corvane, Ltd', companyCity: 'Oslo' });
  expect(app.store.getAll('import_log').map(({ source, summary }) => [source, summary?.created, summary?.duplicate])).toEqual([
    ['fair.csv', 3, 1],
    ['fair.csv', 0, 4],
  ]);
  expect(await app.api(listMembers, { recordId: 'l1' })).toMatchObject({
    members: { length: 4 },
    wanted: [{ name: 'Cem Aydin', company: 'Corvane' }],
  });
  // A partner stays one, and is no customer beside that.
  await app.store.put('partner', { id: 'kaya', name: 'Kaya Freight' });
  const other = (text: string) => app.api(importMembers, { ...file, base64: Buffer.from(text).toString('base64') });
  expect(await other('Company,Title\nFjordline,Head of Purchasing')).toMatchObject({ added: 0, wanted: 1 });
  expect(await other('Price\n3')).toMatchObject({ ok: false });
  // Whoever is on file needs no address in the file.
  await app.store.put('contact', { id: 'p2', name: 'Seán O’Brien', companyId: 'c1', company: 'Harlow Inc.' });
  expect(await other("Name,Company\nDr. Seán O'Brien,Harlow\nGil Harlow,Harlow")).toMatchObject({ added: 1, wanted: 1 });
  expect(app.store.getLinked('l1')).toContain('p2');
  expect(await other("Name,Company,Email\nSeán O'Brien,Harlow,sean@harlow.example")).toMatchObject({ added: 0, newContacts: 0 });
  expect(app.store.get('contact', 'p2')).toMatchObject({ email: 'sean@harlow.example' });
  expect(await other('E-mail,Company\nidris@kaya.example,Kaya Freight')).toMatchObject({ newContacts: 1, newCompanies: 0 });
  expect(await app.store.find('contact', { email: 'idris@kaya.example' })).toMatchObject([{ partnerId: 'kaya', company: 'Kaya Freight' }]);
  await other('"Name, Vorname";E-Mail\n"Lund, Åse";ase@gmail.com');
  expect(await app.store.find('contact', { email: 'ase@gmail.com' })).toMatchObject([{ firstName: 'Åse', lastName: 'Lund' }]);
  expect(await other('Ida Holm <ida@gmail.com>\nole@gmail.com')).toMatchObject({ newContacts: 2 });
  expect(await app.store.find('contact', { email: 'ida@gmail.com' })).toMatchObject([{ firstName: 'Ida', lastName: 'Holm' }]);
  // Colleagues who share the office's address are as many as the file has.
  expect(await other('Name,E-mail\nHans Vik,info@vik.example\nEva Dahl,info@vik.example')).toMatchObject({ added: 2, newContacts: 2 });
  expect(await other('Name,E-mail\nEva Dahl,info@vik.example\nHans Vik,info@vik.example')).toMatchObject({ added: 0, newContacts: 0 });
  await other('E-mail,City\ngus@gmail.com,Salem');
  expect(await app.store.find('contact', { email: 'gus@gmail.com' })).toMatchObject([{ personCity: 'Salem' }]);
  await other('E-mail,Unsubscribed\nana@x.example,yes\nfay@x.example,2026-01-02\nben@harlow.example,no');
  const out = app.store.getAll('contact').filter(hasOptedOut);
  expect(out.map(({ email }) => email)).toEqual(['Ana@x.example', 'fay@x.example']);
});
