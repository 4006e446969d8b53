import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { startApollo } from '../../../../../services/stand-ins/apollo.ts';
import { updateDeal } from '#book/deals/shared/deal-routes.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { customTypes } from '#book/records/server/door.ts';
import { battleCards } from '../../shared/competitor.ts';
import { addToOrg, orgMap, researchOrg } from '../../shared/org-map.ts';
import { addCompetitor } from '../../shared/setup.ts';

test('a research seats the contacts and keeps its findings on the account; only the user adds somebody', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const deal = { type: 'opportunity', id: 'd1' };
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', lastName: 'Berg', jobTitle: 'CFO', companyId: 'c1' });
  await app.store.put('opportunity', { id: 'd1', company: 'MARSVIK seafood' });
  const contacts = [
    { id: 'p1', role: 'economic buyer' },
    { id: 'stranger', role: 'User' },
  ];
  await scriptAi(app, { json: { contacts, people: [{ name: 'Made Up', role: 'Legal' }], needed: ['Economic buyer', 'Legal', 'Mascot'] } });
  expect(await app.api(researchOrg, { ...deal, web: false })).toMatchObject({ enrichStatus: 'missing', filled: 1, named: 0, seats: 1 });
  expect(app.store.get('company', 'c1')?.orgMap).toMatchObject({ roles: { p1: 'Economic buyer' }, needed: ['Economic buyer', 'Legal'] });

  expect(await app.api(addToOrg, { ...deal, name: 'ada berg' })).toMatchObject({ existed: true, name: 'Ada Berg' });
  expect(await app.api(addToOrg, { type: 'company', id: 'c1', name: 'Bo Lund', role: 'Legal' })).toMatchObject({ existed: false });
  expect(await app.api(orgMap, deal)).toMatchObject({
    contacts: [
      { id: 'p1', onDeal: true },
      { name: 'Bo Lund', role: 'Legal', onDeal: false },
    ],
  });

  await app.store.put('partner', { id: 'x1', name: 'Harbor Refrigeration' });
  await app.store.put('opportunity', { id: 'd2', partnerId: 'x1', partnerName: 'Harbor Refrigeration' });
  await app.api(addToOrg, { type: 'opportunity', id: 'd2', name: 'Pia Harbor' });
  expect(app.store.getAll('contact').find(({ lastName }) => lastName === 'Harbor')).toMatchObject({ partnerId: 'x1' });
  expect(await app.api(orgMap, { type: 'opportunity', id: 'd2' })).toMatchObject({ contacts: [{ name: 'Pia Harbor', onDeal: true }] });
});

test('of two people of one name, the one on the deal is marked on its map', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  for (const id of ['p1', 'p2']) await app.store.put('contact', { id, firstName: 'Ada', lastName: 'Berg', companyId: 'c1' });
  await app.store.put('opportunity', { id: 'd1', companyId: 'c1', contactId: 'p1', contactName: 'Ada Berg' });
  await app.store.put('opportunity', { id: 'd2', companyId: 'c1', contactName: 'Ada Berg' });
  const onDeal = async (id: string): Promise<unknown> => {
    const map = await app.api(orgMap, { type: 'opportunity', id });
    return map.ok && map.contacts.filter((one) => one.onDeal).map((one) => one.id);
  };
  expect([await onDeal('d1'), await onDeal('d2')]).toEqual([['p1'], ['p1', 'p2']]);
});

test('a contact whom the web names with a title is no second person', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const people = [{ name: 'Dr. Jürgen Müller, MBA', title: 'CFO', role: 'Legal' }];
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', orgMap: { at: '', roles: {}, needed: [], people } });
  await app.store.put('contact', { id: 'p1', firstName: 'Jürgen', lastName: 'Müller', companyId: 'c1' });
  const account = { type: 'company', id: 'c1' };
  expect(await app.api(orgMap, account)).toMatchObject({ found: [] });
  expect(await app.api(addToOrg, { ...account, name: people[0]!.name })).toMatchObject({ existed: true, name: 'Jürgen Müller' });
  expect(app.store.getAll('contact')).toHaveLength(1);
});

test('people whose surnames Apollo hides are told apart, and whoever was added is not found again', async () => {
  const app = await startTestApp(features);
  const person = { first_name: 'Jane', domain: 'marsvik.example' };
  const people = [
    { ...person, id: 'a1', last_name: 'Aas', title: 'CFO' },
    { ...person, id: 'a2', last_name: 'Bakke', title: 'CTO' },
  ];
  const apollo = await startApollo({ people });
  onTestFinished(() => Promise.all([app.close(), apollo.close()]).then(() => undefined));
  await app.saveConfig({ apolloUrl: apollo.url, apolloApiKey: apollo.key });
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', companyUrl: 'https://marsvik.example' });
  const account = { type: 'company', id: 'c1' };
  const seated = { people: [{ name: 'Jane', title: 'CTO', role: 'Technical evaluator' }], needed: [] };
  await scriptAi(app, { json: seated }, { json: seated });
  await app.api(researchOrg, { ...account, web: false });
  expect(await app.api(orgMap, account)).toMatchObject({
    found: [
      { title: 'CFO', role: '' },
      { title: 'CTO', role: 'Technical evaluator' },
    ],
  });

  expect(await app.api(addToOrg, { ...account, name: 'Jane', apolloId: 'a1' })).toMatchObject({ name: 'Jane Aas', revealed: true });
  await app.api(researchOrg, { ...account, web: false });
  expect(await app.api(orgMap, account)).toMatchObject({ contacts: [{ name: 'Jane Aas' }], found: [{ title: 'CTO' }] });
});

test('a deal’s battle cards are of the competitors that it links or names, and its close counts for them', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const rivals = tableName('rival');
  await app.store.put('opportunity', { id: 'd1', stage: 'Proposal', competition: 'Coldline' });
  expect(await app.api(battleCards, { oppId: 'd1' })).toMatchObject({ noType: true });
  await app
    .use(customTypes)
    .change((types) => void types.set('rival', { type: 'rival', label: 'Rivals', fields: ['name', 'researchedDate'] }));
  for (const name of ['Coldline', 'Frostbyte', 'Cold']) await app.store.put(rivals, { id: name, name });
  await app.store.link('d1', 'Frostbyte');
  expect(await app.api(battleCards, { oppId: 'd1' })).toMatchObject({ competitors: [{ isLinked: false }, { isLinked: true }] });
  await app.api(updateDeal, { action: 'update', oppId: 'd1', updates: { stage: 'Closed Won' } });
  await expect.poll(() => app.store.getAll(rivals).map((rival) => rival['dealsWon'])).toEqual([1, 1, 0]);
});

test('the first competitor brings the record type by which deals find it', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('opportunity', { id: 'd1', stage: 'Proposal', competition: 'Coldline' });
  expect(await app.api(addCompetitor, { name: 'Coldline' })).toMatchObject({ ok: true, existed: false });
  expect(await app.api(battleCards, { oppId: 'd1' })).toMatchObject({ noType: false, competitors: [{ record: { name: 'Coldline' } }] });
  // Else its page shows none of what is gathered about it.
  expect(app.use(customTypes).all().get('competitor')?.capabilities).toEqual(expect.arrayContaining(['documents', 'related_records']));
});

test('a merge of two accounts keeps the seats and the people that were found for either', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const found = { at: '2026-12-02', needed: ['Champion'] };
  await app.store.put('company', { id: 'Comp-1', orgMap: { ...found, roles: { 'Cont-ada': 'Legal' }, people: [] } });
  const olav = { name: 'Olav Dahl', title: 'CFO', role: 'Champion' };
  await app.store.put('company', { id: 'Comp-2', orgMap: { ...found, roles: { 'Cont-bo': 'User' }, people: [olav] } });
  await app.store.put('contact', { id: 'Cont-ada', firstName: 'Ada', lastName: 'Berg', companyId: 'Comp-1' });
  await app.store.put('contact', { id: 'Cont-bo', firstName: 'Bo', lastName: 'Lund', companyId: 'Comp-2' });
  await app.api(dupesMerge, { type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-2'] });
  expect(await app.api(orgMap, { type: 'company', id: 'Comp-1' })).toMatchObject({
    contacts: [{ role: 'Legal' }, { role: 'User' }],
    found: [olav],
  });
});
