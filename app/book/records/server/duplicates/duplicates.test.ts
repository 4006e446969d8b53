import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { dupes, type DuplicateGroup } from '../../shared/duplicates.ts';
import { saveType } from '../../shared/type-routes.ts';
import { duplicates } from '../door.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await put('contact', {
    id: 'Cont-1',
    firstName: 'Katherine',
    lastName: 'Varn',
    email: 'k@varn.io',
    company: 'Varn Ltd',
    jobTitle: 'Owner',
  });
  await put('contact', { id: 'Cont-2', firstName: 'Otto', lastName: 'Lee', company: 'Lee', mobile: '(555) 123-4567' });
  await put('contact', { id: 'Cont-staged', firstName: 'Katherine', lastName: 'Varn', email: 'k@varn.io', _pendingConfirm: true });
  await put('company', { id: 'Comp-1', companyName: 'Harlow & Sons, Inc.', companyUrl: 'https://www.harlow.com/home' });
  await put('company', { id: 'Comp-2', companyName: 'Orlick', companyUrl: 'linkedin.com/company/orlick/' });
});
afterAll(() => app.close());

const put = (type: string, record: AnyRecord): Promise<unknown> => app.store.put(tableName(type), record);
const find = async (type: Table, record: object): Promise<unknown[]> =>
  (await app.use(duplicates)._findDuplicates(type, { ...record })).map(({ id, score }) => [id, score]);
async function groupsOf(type: string): Promise<DuplicateGroup[]> {
  const answer = await app.api(dupes, { type: tableName(type) });
  return answer.ok ? answer.groups : [];
}

test('a new record is told from those it may repeat', async () => {
  expect(await find('contact', { firstName: 'Kate', lastName: 'Varn' })).toEqual([['Cont-1', 97]]);
  expect(await find('contact', { firstName: 'Catherine', lastName: 'Varnn' })).toEqual([['Cont-1', 90]]);
  expect(await find('contact', { email: 'K@varn.io ' })).toEqual([['Cont-1', 98]]);
  expect(await find('contact', { firstName: 'Otto', lastName: 'Leo', url: 'varn.io' })).toEqual([]);
  expect(await find('company', { companyName: 'Harlow and Sons' })).toEqual([['Comp-1', expect.any(Number)]]);
  await put('company', { id: 'Comp-3', companyName: 'Öhler GmbH & Co. KG' });
  for (const name of ['Oehler', 'Ohler GmbH', 'The Öhler Company']) expect(await find('company', { name })).toEqual([['Comp-3', 97]]);
  expect(await find('company', { name: 'Something else', url: 'http://harlow.com' })).toEqual([['Comp-1', 92]]);
  expect(await find('company', { name: 'Something else', url: 'https://linkedin.com/company/other' })).toEqual([]);
});

test('what is renamed or added after the first check is found by the next', async () => {
  await put('contact', { id: 'Cont-3', firstName: 'Ilsa', lastName: 'Brandt' });
  expect(await find('contact', { firstName: 'Ilsa', lastName: 'Brandt' })).toEqual([['Cont-3', 99]]);
  await put('contact', { id: 'Cont-3', firstName: 'Ilsa', lastName: 'Moreau' });
  expect(await find('contact', { firstName: 'Ilsa', lastName: 'Brandt' })).toEqual([]);
  expect(await find('contact', { firstName: 'Ilsa', lastName: 'Moreau' })).toEqual([['Cont-3', 99]]);
});

test('deals of one name at two companies, and products with two numbers, warn of nothing', async () => {
  await put('opportunity', { id: 'Renewal', name: 'Renewal', companyId: 'Comp-1', company: 'Harlow & Sons, Inc.' });
  await put('product', { id: 'Bolt', name: 'Bolt', sku: 'B-1' });
  const known = [['Renewal', 100]];
  expect(await find('opportunity', { name: 'Renewal', companyId: 'Comp-2', company: 'Orlick' })).toEqual([]);
  expect(await find('opportunity', { name: 'Renewal', company: 'Harlow and Sons' })).toEqual(known);
  expect(await find('product', { name: 'Bolt', sku: 'B-2' })).toEqual([]);
  expect(await find('product', { name: 'Bolt' })).toEqual([['Bolt', 100]]);
  for (const [type, id] of [
    ['opportunity', 'Renewal'],
    ['product', 'Bolt'],
  ] as const)
    await app.store.remove(type, id);
});

test('what differs by its number is another record', async () => {
  const home = tableName('home');
  await put(home, { id: 'h18', name: '18 Juniper Lane' });
  expect(await find(home, { name: '104 Juniper Lane' })).toEqual([]);
  expect(await find(home, { name: '18 Juniper Lane, 97103' })).toEqual([['h18', expect.any(Number)]]);
});

test('a lead whose whole name came in one field is found by its parts, and the other way about', async () => {
  await put('lead', { id: 'Lead-fair', name: 'Zoe van der Park' });
  expect(await find('lead', { firstName: 'Zoe', lastName: 'van der Park' })).toEqual([['Lead-fair', 99]]);
  expect(await find('lead', { name: 'Zoë van der Park' })).toEqual([['Lead-fair', 99]]);
  await app.store.remove('lead', 'Lead-fair');
});

test('a person who comes without an e-mail repeats the one with the same name and company', async () => {
  const { findRepeated } = app.use(duplicates);
  expect(await findRepeated('contact', { first_name: ' otto', last_name: 'LEE', company: 'lee' })).toMatchObject({ id: 'Cont-2' });
  for (const record of [
    { firstName: 'Otto', lastName: 'Lee', company: 'Other' },
    { firstName: 'Otto', lastName: 'Lee', company: 'Lee', email: 'o@lee.io' },
    { company: 'Lee' },
  ]) {
    expect(await findRepeated('contact', record)).toBeNull();
  }
});

test('records that share any key are one group, and the fullest is the one to keep', async () => {
  await put('lead', { id: 'Lead-1', firstName: 'Bob', lastName: 'Orlick (via mail)', company: 'Orlick Inc', email: 'b@orlick.io' });
  await put('lead', {
    id: 'Lead-2',
    firstName: 'Robert',
    lastName: 'Orlick, CPA',
    company: 'Orlick',
    phone: '+1 555 222 3333',
    title: 'Owner',
  });
  await put('lead', { id: 'Lead-3', firstName: 'Rob', lastName: 'O.', phone: '555-222-3333', status: 'new', notes: 'x', source: 'web' });
  await put('lead', { id: 'Lead-4', firstName: 'Ann', lastName: 'Orlick', phone: '555-222-3333' });
  // Another Bob at the same switchboard.
  await put('lead', { id: 'Lead-5', firstName: 'Bob', lastName: 'Olsen', phone: '555-222-3333' });
  const groups = await groupsOf('lead');
  expect(groups).toMatchObject([
    {
      reason: 'name, phone',
      suggestId: 'Lead-3',
      records: [{ id: 'Lead-1', name: 'Bob Orlick (via mail)', email: 'b@orlick.io' }, { id: 'Lead-2' }, { id: 'Lead-3' }],
    },
  ]);
  expect((await groupsOf('lead'))[0]?.key).toBe(groups[0]?.key);
});

test('two deals with one name are two deals at two companies, and equal records keep the older', async () => {
  await put('opportunity', { id: 'Opp-1', name: 'Roof', companyId: 'Comp-1', createdAt: '2026-02-01' });
  await put('opportunity', { id: 'Opp-2', name: 'Roof', companyId: 'Comp-2' });
  await put('opportunity', { id: 'Opp-3', name: 'ROOF.', companyId: 'Comp-1', createdAt: '2026-01-01' });
  expect(await groupsOf('opportunity')).toMatchObject([{ suggestId: 'Opp-3', records: [{ id: 'Opp-1' }, { id: 'Opp-3' }] }]);
  expect(await app.request('/api/dupes?type=No%20Type').then((answer) => answer.status)).toBe(400);
});

test('who registered for two events is a guest of both; one who did so twice for the same event is there once', async () => {
  const guest = { firstName: 'Ana', lastName: 'Berg', email: 'ana@norr.example' };
  await put('lead', { id: 'Guest-1', ...guest, eventId: 'spring' });
  await put('lead', { id: 'Guest-2', ...guest, eventId: 'autumn' });
  await put('lead', { id: 'Guest-3', ...guest, eventId: 'autumn' });
  const alike = (await groupsOf('lead')).map(({ records }) => records.map(({ id }) => id));
  expect(alike.filter((ids) => ids.some((id) => id.startsWith('Guest-')))).toEqual([['Guest-2', 'Guest-3']]);
});

test('a couple with one address are two people, under whatever form of their names they are on file again', async () => {
  const email = 'berg@home.example';
  for (const [id, firstName, lastName] of [
    ['Berg-1', 'Katherine', 'Berg'],
    ['Berg-2', 'Otto', 'Berg'],
    ['Berg-3', 'Kate', 'Lund'],
    ['Berg-4', 'Berg', 'Otto'],
    ['Berg-5', 'O.', ''],
  ] as const)
    await put('contact', { id, firstName, lastName, email });
  const alike = (await groupsOf('contact')).map(({ records }) => records.map(({ id }) => id));
  expect(alike).toEqual([
    ['Berg-1', 'Berg-3'],
    ['Berg-2', 'Berg-4', 'Berg-5'],
  ]);
});

test('what lists write for want of an address, a number or a name makes nobody the same', async () => {
  const nothing = { email: 'n/a', phone: '000-000-0000' };
  await put('contact', { id: 'Anna-1', firstName: 'Anna', ...nothing });
  await put('contact', { id: 'Anna-2', firstName: 'Anna', ...nothing });
  await put('contact', { id: 'None-1', firstName: 'Unknown', lastName: 'Unknown', company: 'Norr' });
  await put('contact', { id: 'None-2', firstName: 'Unknown', lastName: 'Unknown', company: 'Norr' });
  for (const lastName of ['Holm Sr.', 'Holm', 'Holm Jr.'])
    await put('contact', { id: lastName, firstName: 'Jon', lastName, company: 'Holm' });
  const alike = (await groupsOf('contact')).map(({ records }) => records.map(({ id }) => id));
  expect(alike.filter(([id]) => /^(?:Anna|None|Holm)/.test(id!))).toEqual([['Holm Sr.', 'Holm']]);
});

test('an account that was split for work and for life is no duplicate of itself', async () => {
  const site = { companyName: 'Corvane', companyUrl: 'corvane.com' };
  await put('company', { id: 'Comp-work', ...site, space: 'work' });
  await put('company', { id: 'Comp-life', ...site, space: 'life' });
  expect(await groupsOf('company')).toEqual([]);
  await put('company', { id: 'Comp-again', ...site });
  expect((await groupsOf('company')).map(({ records }) => records.map(({ id }) => id))).toEqual([['Comp-work', 'Comp-again']]);
});

test('a company and its divisions share a website and are several', async () => {
  const companyUrl = 'https://norr.example';
  await put('company', { id: 'Norr', companyName: 'Norr', companyUrl });
  await put('company', { id: 'Norr-1', companyName: 'Norr Marine', companyUrl, parentCompanyId: 'Norr' });
  await put('company', { id: 'Norr-2', companyName: 'Norr Labs', companyUrl, parentCompanyId: 'Norr' });
  await put('company', { id: 'Norr-3', companyName: 'Norr Labs', companyUrl, parentCompanyId: 'Norr' });
  const alike = (await groupsOf('company')).map(({ records }) => records.map(({ id }) => id));
  expect(alike.filter(([id = '']) => id.startsWith('Norr'))).toEqual([['Norr-2', 'Norr-3']]);
});

test('firms of one name are several where their legal forms and their websites differ', async () => {
  for (const [id, companyName, companyUrl] of [
    ['Adria-1', 'Adria S.p.A.', 'adria.example'],
    ['Adria-2', 'Adria AB', 'adria-ab.example'],
    ['Adria-3', 'ADRIA S.P.A.', 'adria-italia.example'],
    ['Adria-4', 'Adria Aktiebolag', 'adria-ab.example'],
  ] as const)
    await put('company', { id, companyName, companyUrl });
  const alike = (await groupsOf('company')).map(({ records }) => records.map(({ id }) => id));
  expect(alike.filter(([id]) => id!.startsWith('Adria'))).toEqual([
    ['Adria-1', 'Adria-3'],
    ['Adria-2', 'Adria-4'],
  ]);
});

test('a number is the same with and without its country', async () => {
  for (const [id, lastName, phone] of [
    ['Paris-1', 'Morel', '+33 1 23 45 67 81'],
    ['Paris-2', 'M.', '01 23 45 67 81'],
    ['Omaha-1', 'Kl.', '(305) 555-0158'],
    ['Omaha-2', 'Klein', '+1 515 555 0158'],
    ['Omaha-3', 'K.', '515.555.0158'],
    ['Berlin-1', 'Hahn', '+49 (0)30 1234568'],
    ['Berlin-2', 'H.', '030/123 45 68'],
  ] as const)
    await put('contact', { id, firstName: 'Claire', lastName, phone });
  const alike = (await groupsOf('contact')).map(({ records }) => records.map(({ id }) => id));
  expect(alike.filter(([id]) => /^(?:Paris|Berlin|Omaha)/.test(id!))).toEqual([
    ['Paris-1', 'Paris-2'],
    ['Omaha-2', 'Omaha-3'],
    ['Berlin-1', 'Berlin-2'],
  ]);
});

test('records are alike in another spelling and by a second address, but not under two numbers', async () => {
  for (const [type, id, record] of [
    ['company', 'Alike-1', { companyName: 'Müller-Holm GmbH' }],
    ['company', 'Alike-2', { companyName: 'The Mueller Holm SE' }],
    ['contact', 'Alike-3', { firstName: 'Jörg', lastName: 'Müller', company: 'Holm + Sohn' }],
    ['contact', 'Alike-4', { name: 'Joerg Mueller', company: 'Holm & Sohn' }],
    ['contact', 'Alike-5', { firstName: 'Ada', lastName: 'Rask', email: 'ada@rask.example', altEmail: 'ada@old.example' }],
    ['contact', 'Alike-6', { firstName: 'Ada', lastName: 'Lind', email: 'ada@old.example' }],
    ['product', 'Alike-7', { name: 'Pump', sku: 'P-1' }],
    ['product', 'Alike-8', { name: 'Pump', sku: 'P-2' }],
    ['product', 'Alike-9', { name: 'PUMP', sku: 'p-2' }],
    ['opportunity', 'Alike-10', { name: 'Renewal', companyId: 'Alike-1', startedAt: '2025-10-01' }],
    ['opportunity', 'Alike-11', { name: 'Renewal', companyId: 'Alike-1', startedAt: '2026-10-01' }],
    ['marketing_event', 'Alike-12', { name: 'Business lunch', date: '2027-01-14' }],
    ['marketing_event', 'Alike-13', { name: 'Business lunch', date: '2027-02-11' }],
    ['marketing_event', 'Alike-14', { name: 'Business Lunch', date: '2027-02-11' }],
  ] as const)
    await put(type, { id, ...record });
  const groups = (await Promise.all(['company', 'contact', 'product', 'opportunity', 'marketing_event'].map(groupsOf))).flat();
  const alike = groups.map(({ records }) => records.map(({ id }) => id)).filter(([id]) => id!.startsWith('Alike'));
  expect(alike.map((ids) => ids.join().replaceAll('Alike-', ''))).toEqual(['1,2', '3,4', '5,6', '8,9', '13,14']);
});

test('machines entered twice are found by their serial number, and by a name with another blank before its unit', async () => {
  const machine = tableName('machine');
  const type = { type: 'machine', label: 'Machines', fields: ['name', 'serialNumber'], matchKey: 'serialNumber' };
  expect(await app.api(saveType, type)).toMatchObject({ ok: true });
  for (const [id, name, serialNumber] of [
    ['Mach-1', 'Digger 12 t', ''],
    ['Mach-2', 'Digger 12t', ''],
    ['Mach-3', 'Loader', 'DL-8'],
    ['Mach-4', 'Wheel loader, yellow', 'dl-8'],
    ['Mach-5', 'Crane', 'n/a'],
    ['Mach-6', 'Pump', 'N/A'],
    ['Mach-7', 'Loader', 'DL-9'],
  ])
    await put(machine, { id: id!, name, serialNumber, owner: 'Orlick', ownerRef: 'company:Comp-2' });
  // Whose each is helps to choose the one to keep.
  expect((await groupsOf(machine))[0]?.records.map(({ company }) => company)).toEqual(['Orlick', 'Orlick']);
  expect((await groupsOf(machine)).map(({ reason, records }) => [reason, ...records.map(({ id }) => id)])).toEqual([
    ['name', 'Mach-1', 'Mach-2'],
    ['serial number', 'Mach-3', 'Mach-4'],
  ]);
});
