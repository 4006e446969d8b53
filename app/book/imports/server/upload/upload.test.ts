import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import type { TableFile } from '#core/shared/table-file.ts';
import { features } from '#features.server.ts';
import { _ET_PRESETS } from '#book/records/shared/type-presets.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { deals } from '#book/deals/server/door.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { customers } from '#mail/filing/server/door.ts';
import { importLogs, type ImportSummary } from '../../shared/import-log.ts';

let app: TestApp;
beforeAll(async () => void (app = await startTestApp(features)));
afterAll(() => app.close());

type Fields = { [field: string]: string };

async function upload(type: string, rows: Fields[], source = 'book.csv'): Promise<ImportSummary> {
  const body = rows.map((row) => JSON.stringify(row)).join('\n');
  const answer = await app.request(`/api/save-upload?type=${type}&source=${source}&total=${rows.length}`, { method: 'POST', body });
  const { summary } = (await answer.json()) as { summary: ImportSummary };
  return summary;
}
const stored = (type: string): object[] => app.store.getAll(tableName(type));

test('a sheet of 5,000 mixed rows comes in twice with the same result as once, whatever its encoding', async () => {
  const names = ['Harlow, Sons & Co', 'Café “Zoé”', 'Line\nbreak', 'Ærø Færge'];
  const lines = Array.from(
    { length: 5000 },
    (_, at) => `"${names[at % 4]} ${at % 4800}","${at % 7 ? 'NY' : ''}","$${at}.50","say ""hi""\r\n, then go",site${at % 4800}.example`,
  );
  const text = `Account,State,Turnover,Notes,Web\r\n${lines.join('\r\n')}\r\n`;
  const summaries: ImportSummary[] = [];
  let before: object[] = [];
  for (const bytes of [Buffer.from(text), Buffer.from(`\ufeff${text}`, 'utf16le')]) {
    const read = await app.request('/api/table-file?name=book.csv', { method: 'POST', body: bytes });
    const { headers, rows, total } = (await read.json()) as TableFile;
    expect([headers.length, rows.length, total]).toEqual([5, 5000, 5000]);
    const fields = ['companyName', 'companyState', 'companyRevenue', 'Notes', 'companyUrl'];
    before = stored('company');
    summaries.push(
      await upload(
        'company',
        rows.map((row) => Object.fromEntries(fields.map((field, at) => [field, row[at]!]))),
      ),
    );
  }
  expect(summaries).toEqual([
    { created: 4800, updated: 0, duplicate: 200, failed: 0, total: 5000 },
    { created: 0, updated: 0, duplicate: 5000, failed: 0, total: 5000 },
  ]);
  expect(stored('company')).toEqual(before);
  expect(before[1]).toMatchObject({ companyName: 'Café “Zoé” 1', companyState: 'New York', Notes: 'say "hi"\r\n, then go' });
});

test('a sheet of twenty columns becomes a type with its records, and changes nothing when it comes again', async () => {
  const fields = Array.from({ length: 19 }, (_, at) => `field ${at}`);
  await app.api(saveType, { type: 'vessel', label: 'Vessels', fields: ['name', ...fields] });
  const rows = Array.from({ length: 60 }, (_, at) => ({
    name: `Vessel ${at % 50}`,
    ...Object.fromEntries(fields.map((field) => [field, `${field}: ${at}`])),
  }));
  expect(await upload('vessel', [...rows, rows[0]!])).toMatchObject({ created: 60, duplicate: 1 });
  const first = stored('vessel');
  expect(await upload('vessel', [...rows, rows[0]!])).toMatchObject({ created: 0, updated: 0, duplicate: 61 });
  expect(stored('vessel')).toEqual(first);

  expect(await upload('vessel', [{ name: 'vessel  49', 'field 3': 'new' }])).toMatchObject({ updated: 1 });
  expect(first).toHaveLength(60);
});

test('a field that names a company is joined to it, unless two have the name', async () => {
  await app.api(saveType, { type: 'berth', label: 'Berths', fields: ['name', 'owner'], fieldTypes: { owner: 'ref:company' } });
  for (const [id, companyName] of Object.entries({ 'Co-1': 'Søren Fisk', 'Co-2': 'Twin', 'Co-3': 'Twin' }))
    await app.store.put('company', { id, companyName });
  const rows = ['Søren Fisk', 'Twin', 'Nobody'].map((owner, at) => ({ name: `Berth ${at}`, owner }));
  await upload('berth', rows);
  expect(stored('berth')).toMatchObject([{ owner: 'Søren Fisk', ownerRef: 'company:Co-1' }, { owner: 'Twin' }, { owner: 'Nobody' }]);
  expect(app.store.getLinked('Co-1')).toHaveLength(1);
  expect(await upload('berth', rows)).toMatchObject({ duplicate: 3 });
  for (const id of ['Co-1', 'Co-2', 'Co-3']) await app.store.remove('company', id);
});

test('records of one name are known by the field that their type says, such as a serial number', async () => {
  const type = tableName('pump');
  await app.api(saveType, { type, fields: ['serial', 'status'], matchKey: 'serial' });
  const rows = ['S-1', 'S-2'].map((serial) => ({ name: 'P1', serial, status: 'Running' }));
  await upload(type, rows);
  expect(await upload(type, [{ ...rows[0]!, status: 'Stopped' }, rows[1]!, { ...rows[1]!, serial: 'S-3' }])).toMatchObject({
    created: 1,
    updated: 1,
    duplicate: 1,
  });
  expect(stored(type)).toMatchObject([{ serial: 'S-1', status: 'Stopped' }, { serial: 'S-2' }, { serial: 'S-3' }]);
});

test('a new price list changes each size of a product by its number', async () => {
  await upload('product', [{ name: 'Bolt M8' }]);
  const list = (...prices: string[]): Fields[] => prices.map((price, at) => ({ name: 'Bolt M8', sku: `M8-${at}`, price }));
  expect(await upload('product', list('1.10', '1.20'))).toMatchObject({ created: 1, updated: 1 });
  expect(await upload('product', list('1.30', '1.40', '1.50'))).toMatchObject({ created: 1, updated: 2 });
  expect(stored('product')).toMatchObject([{ price: 1.3 }, { price: 1.4 }, { price: 1.5 }]);
});

test('an event that is held again is another, and the list that has it may come twice', async () => {
  await upload('marketing_event', [{ name: 'Summer party', date: '2026-06-18', location: 'Hall 7' }]);
  const party = { name: 'Summer party', date: '2027-06-17' };
  expect(await upload('marketing_event', [party, { name: 'Gala' }])).toMatchObject({ created: 2, updated: 0 });
  const again = [
    { ...party, location: 'Quay' },
    { name: 'Gala', date: '2027-09-01' },
  ];
  expect(await upload('marketing_event', again)).toMatchObject({ created: 0, updated: 2 });
  expect(stored('marketing_event')).toMatchObject([
    { date: '2026-06-18', location: 'Hall 7' },
    { date: '2027-06-17', location: 'Quay' },
    { name: 'Gala', date: '2027-09-01' },
  ]);
});

test('a place without a name is called by its address, and known by it when its list comes again', async () => {
  await app.api(saveType, { type: 'home', label: 'Homes', fields: ['name', 'address', 'beds'] });
  const homes = ['77 Fern Way', '5 Orchard Row'].map((address) => ({ address, beds: '3' }));
  expect(await upload('home', homes)).toMatchObject({ created: 2 });
  expect(stored('home')).toMatchObject([{ name: '77 Fern Way', address: '77 Fern Way' }, { name: '5 Orchard Row' }]);
  expect(await upload('home', homes)).toMatchObject({ created: 0, duplicate: 2 });
});

test('companies of which a list has the page on a shared site alone are called after that page, and are as many', async () => {
  const pages = ['https://www.facebook.com/harlow-bakery/', 'facebook.com/orlick.tiles?ref=page', 'marsh.wixsite.com/home'];
  expect(
    await upload(
      'company',
      pages.map((companyUrl) => ({ companyUrl })),
    ),
  ).toMatchObject({ created: 3 });
  const named = (companyName: string): object => expect.objectContaining({ companyName });
  expect(stored('company')).toEqual(expect.arrayContaining(['Harlow Bakery', 'Orlick Tiles', 'Marsh'].map(named)));
});

test('people are known by their e-mail, and by name and company where one side has none', async () => {
  await upload('contact', [
    { firstName: 'Ann', lastName: 'Lee', company: 'Harlow Inc' },
    { firstName: 'Ann', lastName: 'Lee', company: 'Harlow', email: 'ann@harlow.example' },
    { email: 'Ann@Harlow.example', phone: '1', id: 'mine', _pendingConfirm: 'yes' },
    { name: 'Lee, Ann', company: 'Marsh' },
    { name: 'Lee, Ann', email: 'other@marsh.example' },
  ]);
  const people = stored('contact');
  expect(people).toHaveLength(3);
  expect(people[0]).toMatchObject({ firstName: 'Ann', email: 'ann@harlow.example', phone: '1', company: 'Harlow', _autoCFired: ['*'] });
  expect(people[0]).not.toHaveProperty('_pendingConfirm');
  expect(
    await upload('contact', [
      { name: 'Lee, Ann', company: 'Marsh' },
      { email: 'ann@harlow.example', phone: '2' },
    ]),
  ).toMatchObject({ duplicate: 1, updated: 1 });
  expect(stored('contact')[0]).toMatchObject({ phone: '2' });
});

test('a list of names alone gets its addresses by the next one, and two people of one name stay two', async () => {
  expect(await upload('contact', [{ name: 'Tom Bryce' }, { name: 'Lena Ortiz' }, { name: 'Sam' }])).toMatchObject({ created: 3 });
  const rows = [
    { name: 'Bryce, Tom', email: 'tom@harbor.example' },
    { name: 'Lena Ortiz', email: 'lena@harbor.example' },
    { name: 'Lena Ortiz', email: 'lena@tideline.example' },
    { name: 'Sam', email: 'sam@tideline.example' },
  ];
  expect(await upload('contact', rows)).toMatchObject({ updated: 2, created: 2 });
  expect(await upload('contact', rows)).toMatchObject({ duplicate: 4 });
});

test.each([
  ['mailto:ann@quay.example', 'ann@quay.example', undefined],
  ['Ben Orr <ben@quay.example>', 'ben@quay.example', undefined],
  ['cy@quay.example; cy@home.example', 'cy@quay.example', 'cy@home.example'],
  ['\u200bdee@quay.example (work)', 'dee@quay.example', undefined],
])('the address in “%s” is %s', async (email, own, other) => {
  await upload('contact', [{ firstName: 'Quay', lastName: own, email }]);
  expect(stored('contact').at(-1)).toMatchObject({ email: own, ...(other && { altEmail: other }) });
});

test('people without an address stay themselves, whatever their list says in its place', async () => {
  const company = 'Polar Dairy';
  const rows = ['Arne Vik', 'Berit Sund'].map((name) => ({ name, company, email: 'n/a' }));
  expect(await upload('contact', rows)).toMatchObject({ created: 2, duplicate: 0 });
  expect(await upload('lead', rows)).toMatchObject({ created: 2 });
  const people = (): object[] => app.store.getAll('contact').filter((one) => one.company === company);
  expect(people().map((one) => Reflect.get(one, 'email') ?? '')).toEqual(['', '']);
  // One who came in before such words were told from addresses.
  await app.store.put('contact', { id: 'carl', firstName: 'Carl', lastName: 'Dahl', company, email: 'none' });
  expect(await upload('contact', [{ name: 'Carl Dahl', company, email: 'carl@polar.example' }])).toMatchObject({ updated: 1 });
  expect(app.store.get('contact', 'carl')?.email).toBe('carl@polar.example');
});

test('people who share an address are as many as their list has, also when it comes again', async () => {
  const rows = ['Bob Moe', 'Cat Moe', 'Moe, Robert'].map((name) => ({ name, email: 'office@moe.example' }));
  expect(await upload('contact', rows)).toMatchObject({ created: 2, duplicate: 1 });
  expect(await upload('contact', rows)).toMatchObject({ created: 0, updated: 0, duplicate: 3 });
  expect(await upload('contact', [{ ...rows[1]!, jobTitle: 'Buyer' }])).toMatchObject({ updated: 1 });
  expect(stored('contact').slice(-2)).toMatchObject([{ lastName: 'Moe' }, { firstName: 'Cat', jobTitle: 'Buyer' }]);
});

test('somebody else with the address of a contact is another contact', async () => {
  await upload('contact', [{ name: 'Ann Sund', email: 'info@sund.example' }]);
  expect(await upload('contact', [{ name: 'Ben Orr', email: 'info@sund.example' }])).toMatchObject({ created: 1 });
  expect(await upload('contact', [{ name: 'Dr. Anna Vik', email: 'info@sund.example' }])).toMatchObject({ updated: 1 });
  expect(stored('contact').slice(-2)).toMatchObject([{ lastName: 'Vik' }, { lastName: 'Orr' }]);
});

test('a lead whose list writes the last name first is on file', async () => {
  await upload('lead', [{ name: 'Zoe Park', company: 'Moe' }]);
  expect(await upload('lead', [{ name: 'Park, Zoe', company: 'Moe', phone: '503-555-0101' }])).toMatchObject({ updated: 1 });
  expect(stored('lead').at(-1)).toMatchObject({ name: 'Zoe Park' });
});

test('whom an AI proposed is on file once the user’s own list has them', async () => {
  await app.store.put('contact', { id: 'Cont-ai', email: 'ida@marsh.example', _pendingConfirm: true } as { id: string });
  expect(await upload('contact', [{ email: 'ida@marsh.example' }])).toMatchObject({ updated: 1 });
  expect(app.store.get('contact', 'Cont-ai')).not.toHaveProperty('_pendingConfirm');
  await app.store.remove('contact', 'Cont-ai');
});

test('a list that calls somebody active has nobody written to who asked not to be', async () => {
  await upload('contact', [{ email: 'ann@harlow.example', status: 'opt-out' }]);
  await upload('contact', [{ email: 'ann@harlow.example', status: 'active', phone: '3' }]);
  expect(stored('contact')[0]).toMatchObject({ status: 'opt-out', phone: '3' });
});

test('a list that calls somebody new has nobody written to at an address from which mail came back', async () => {
  await app.store.put('contact', { id: 'Cont-dead', email: 'di@moe.example', status: 'undeliverable' });
  const statusAfter = async (row: Fields): Promise<unknown> => {
    await upload('contact', [{ email: 'di@moe.example', ...row }]);
    return app.store.get('contact', 'Cont-dead')?.status;
  };
  expect(await statusAfter({ status: 'New' })).toBe('undeliverable');
  expect(await statusAfter({ status: 'opt-out' })).toBe('opt-out');
  await app.store.remove('contact', 'Cont-dead');
});

test('who wants no mail by the list’s own column gets none, and a later “no” there changes nothing', async () => {
  const rows: Fields[] = [
    { email: 'out@list.example', 'Email Opt Out': 'TRUE' },
    { email: 'day@list.example', UNSUB_TIME: '2026-01-03 10:00' },
    { email: 'in@list.example', 'Email Opt Out': 'FALSE', unsubscribed: 'No' },
    { email: 'aus@list.example', 'Newsletter abbestellt': 'ja' },
    { email: 'ein@list.example', 'Newsletter abbestellt': 'nein' },
    { email: 'le@list.example', 'Désabonné le': '12.11.2026' },
    { email: 'non@list.example', 'Consentement newsletter': 'non' },
    { email: 'oui@list.example', 'Consentement newsletter': 'oui' },
    { email: 'blank@list.example', 'Email marketing consent': '', textConsent: 'no' },
  ];
  for (const type of ['contact', 'lead'] as const) {
    await upload(type, rows);
    await upload(type, [{ email: 'out@list.example', 'Email Opt Out': 'no', unsubscribed: 'no' }]);
    expect(app.store.getAll(type).slice(-9).map(hasOptedOut)).toEqual([true, true, false, true, false, true, true, false, false]);
  }
});

test.each([
  ['Coca-Cola GmbH', 'Coca Cola'],
  ['The Boeing Company', 'Boeing'],
  ['Dupont & Fils', 'Dupont et Fils'],
  ['Allianz SE', 'Allianz'],
])('%s is %s of another list', async (onFile, listed) => {
  await upload('company', [{ companyName: onFile }]);
  expect(await upload('company', [{ companyName: listed, companyCity: 'Lund' }])).toMatchObject({ created: 0, updated: 1 });
});

test('two firms whose names differ by the legal form are one, unless their websites say otherwise', async () => {
  expect(
    await upload('company', [
      { companyName: 'Orme GmbH', companyUrl: 'orme.example' },
      { companyName: 'Orme Ltd' },
      { companyName: 'Orme Inc', companyUrl: 'orme-usa.example' },
    ]),
  ).toMatchObject({ created: 2, duplicate: 1 });
  expect(await upload('company', [{ companyUrl: 'https://www.tolland-ice.example/about' }])).toMatchObject({ created: 1 });
  expect(stored('company').at(-1)).toMatchObject({ companyName: 'Tolland Ice' });
});

test('two firms of one name and two websites in a list stay two when it comes again, each with its own people', async () => {
  const firms = [
    { companyName: 'Selby Glass SE', companyUrl: 'selby-york.example', companyCity: 'York' },
    { companyName: 'Selby Glass SE', companyUrl: 'www.selby-hull.example', companyCity: 'Hull' },
  ];
  expect(await upload('company', firms)).toMatchObject({ created: 2 });
  expect(await upload('company', firms)).toMatchObject({ created: 0, updated: 0, duplicate: 2 });
  const people = ['york', 'hull'].map((town) => ({ name: `Ann ${town}`, email: `ann@selby-${town}.example`, company: 'Selby Glass SE' }));
  await upload('contact', people);
  const cities = people.map(({ email }) => {
    const person = app.store.getAll('contact').find((one) => one.email === email);
    return app.store.get('company', person?.companyId ?? '')?.companyCity;
  });
  expect(cities).toEqual(['York', 'Hull']);
});

test('a seller whom a list writes with the last name first finds what is theirs', async () => {
  await upload('company', [
    { companyName: 'Vance Rope', accountOwner: 'Müller, Peter' },
    { companyName: 'Vance Tar', accountOwner: 'Ann Lee, Ben Orr' },
  ]);
  const owners = app.store
    .getAll('company')
    .flatMap(({ companyName, accountOwner }) => (companyName?.startsWith('Vance') ? accountOwner : []));
  expect(owners).toEqual(['Peter Müller', 'Ann Lee, Ben Orr']);
});

test('sheets that hang together by an id of their system do so here, whichever comes first', async () => {
  const link = 'Account-ID';
  const placed = (name: string): unknown => app.store.getAll('contact').find((one) => one.name === name)?.company;
  await upload('contact', [{ name: 'Ada Wren', [link]: 'A-7' }]);
  await upload('company', [
    { companyName: 'Wren Mills', [link]: 'A-7' },
    { companyName: 'Wren Dairy', [link]: 'A-8' },
  ]);
  const people = [
    { name: 'Ada Wren', [link]: 'A-7' },
    { name: 'Eli Wren', [link]: 'A-8' },
  ];
  expect(await upload('contact', people)).toMatchObject({ created: 1, duplicate: 1 });
  expect([placed('Ada Wren'), placed('Eli Wren')]).toEqual(['Wren Mills', 'Wren Dairy']);
  expect(await upload('contact', people)).toMatchObject({ duplicate: 2 });
  await app.api(saveType, { type: 'visit', label: 'Visits', fields: ['name', link, 'Company'], fieldTypes: { Company: 'ref:company' } });
  const visits = [{ name: 'The cold room', [link]: 'A-8' }];
  await upload('visit', visits);
  const [dairy] = app.store.getAll('company').filter(({ companyName }) => companyName === 'Wren Dairy');
  expect(stored('visit')).toMatchObject([{ Company: 'Wren Dairy', CompanyRef: `company:${dairy?.id}` }]);
  expect(await upload('visit', visits)).toMatchObject({ duplicate: 1 });
});

test('amounts and days are read as their column writes them; what is unreadable or nameless is left out, and counted', async () => {
  const rows = [
    {
      name: 'Roof',
      amount: '1.500,00',
      closeDate: '03/04/2027',
      startDate: '03/04/2027',
      Budget: 'approved',
      Length: '1.012,50',
      Sizes: '12,5 m',
    },
    { name: 'Yard', amount: '2.500', closeDate: '31/01/2027 10:00' },
    { name: 'Bolt', amount: '1,125' },
    { name: 'Gate', amount: 'twelve', closeDate: 'soon' },
    { name: 'Mill', amount: '£850,000' },
    { amount: '7' },
  ];
  const body = rows.map((row) => JSON.stringify(row)).join('\n');
  const answer = await app.request('/api/save-upload?type=opportunity&source=deals.csv&total=6', { method: 'POST', body });
  expect(await answer.json()).toMatchObject({
    summary: { created: 5 },
    doubts: { nameless: 1, unread: 2, unclearAmount: 1 },
  });
  expect(await app.api(importLogs, { limit: 1 })).toMatchObject({
    logs: [{ summary: { created: 5, failed: 1, total: 6 }, items: [{ outcome: 'failed', name: '7' }, { name: 'Roof' }, {}, {}, {}, {}] }],
  });
  expect(stored('opportunity')).toMatchObject([
    { amount: 1500, closeDate: '2027-04-03', startDate: '2027-04-03', Budget: 'approved', Length: '1012.5', Sizes: '12,5 m' },
    { amount: 2500, closeDate: '2027-01-31' },
    { amount: 1.125 },
    expect.not.objectContaining({ amount: expect.anything() }),
    { amount: 850_000 },
  ]);
});

test('people whose company is not on file yet are counted, so that it can come in too', async () => {
  await app.store.put('company', { id: 'kelso', companyName: 'Kelso Grain' });
  const rows = ['Kelso Grain', 'Pine Mill', ''].map((company, at) => ({ email: `p${at}@mills.example`, firstName: `P${at}`, company }));
  const body = rows.map((row) => JSON.stringify(row)).join('\n');
  const answer = await app.request('/api/save-upload?type=contact&source=people.csv&total=3', { method: 'POST', body });
  expect(await answer.json()).toMatchObject({ summary: { created: 3 }, withoutAccount: 1 });
});

test('a number that a spreadsheet cut short takes the place of none on file', async () => {
  const person = { firstName: 'Mia', lastName: 'Rask', email: 'mia@rask.example' };
  await upload('contact', [{ ...person, phone: '4915112345678' }]);
  expect(await upload('contact', [{ ...person, phone: '4.91511E+12', jobTitle: 'Buyer' }])).toMatchObject({ updated: 1 });
  expect(stored('contact').at(-1)).toMatchObject({ phone: '4915112345678', jobTitle: 'Buyer' });
});

test.each([
  ['nothing tells', { closeDate: '03/04/2027' }, '2027-03-04', { unclear: 1 }],
  ['a comma parts the decimals', { closeDate: '03/04/2027', amount: '1.250,50' }, '2027-04-03', {}],
])('of a day that may be two, where %s', async (name, row: Fields, closeDate, doubts) => {
  const body = JSON.stringify({ name, ...row, owner: 'NULL' });
  const answer = await app.request('/api/save-upload?type=opportunity&source=days.csv&total=1', { method: 'POST', body });
  expect(await answer.json()).toMatchObject({ doubts });
  expect(stored('opportunity').at(-1)).toMatchObject({ name, closeDate });
  expect(stored('opportunity').at(-1)).not.toHaveProperty('owner');
});

test('a German list brings its thousands, and deals that are won or lost as such', async () => {
  await upload('company', [{ companyName: 'Groß KG', companyRevenue: '1.250.000,00 €', companyEmployees: '1.200' }]);
  expect(stored('company')).toContainEqual(expect.objectContaining({ companyRevenue: 1_250_000, companyEmployees: 1200 }));
  await upload('opportunity', [
    { name: 'Regale', stage: 'Gewonnen' },
    { name: 'Kühlhaus', stage: 'Abgeschlossen und verloren' },
    { name: 'Rampe', stage: 'Angebot', 'Deal - Status': 'Lost' },
    { name: 'Tor', stage: 'Angebot', 'Deal - Status': 'Open' },
  ]);
  const stages = ['Closed Won', 'Closed Lost', 'Closed Lost', 'Proposal'];
  expect(stored('opportunity').slice(-4)).toMatchObject(stages.map((stage) => ({ stage })));
});

test('deals of one name are told apart by the day on which they began', async () => {
  const row = (startedAt: string, stage: string, amount = '5'): Fields => ({ name: 'Renewal', company: 'Tarn', startedAt, stage, amount });
  await upload('opportunity', [row('2025-10-01', 'Closed Won')]);
  expect(await upload('opportunity', [row('2026-10-01', 'Proposal'), row('2026-11-01', 'Proposal')])).toMatchObject({ created: 2 });
  const later = [row('2026-11-01', 'Proposal', '7'), row('2026-10-01', 'Closed Won'), row('2025-10-01', 'Closed Won')];
  expect(await upload('opportunity', later)).toMatchObject({ created: 0, updated: 2, duplicate: 1 });
  // The day was corrected in the list.
  expect(await upload('opportunity', [row('2026-11-05', 'Proposal', '7')])).toMatchObject({ created: 0, updated: 1 });
  expect((await app.store.find('opportunity', { company: 'Tarn' })).map(({ startedAt }) => startedAt)).toEqual([
    '2025-10-01',
    '2026-10-01',
    '2026-11-05',
  ]);
});

test('a closed deal that comes back with the day that lists show keeps its planned one', async () => {
  const closed = { id: 'Op-quay', name: 'Quay', stage: 'Closed Won', stageEnteredAt: '2026-03-10', closeDate: '2026-06-01' };
  await app.store.put('opportunity', closed);
  for (const closeDate of ['2026-03-10', '2026-05-02']) {
    await upload('opportunity', [{ name: 'Quay', closeDate }]);
    expect(app.store.get('opportunity', 'Op-quay')?.closeDate).toBe(closeDate === '2026-03-10' ? '2026-06-01' : closeDate);
  }
});

test('one import at a time; what was read tells of each in the history', async () => {
  const sheet = new TransformStream<Uint8Array>();
  const rows = sheet.writable.getWriter();
  const first = app.request('/api/save-upload?type=product&source=a.csv&total=1', { method: 'POST', body: sheet.readable, duplex: 'half' });
  await rows.write(Buffer.from('{"name":"Crate"}'));
  await expect.poll(async () => (await app.request('/api/import/progress')).json()).toMatchObject({ running: true });
  expect((await app.request('/api/save-upload?type=product&source=a.csv&total=1', { method: 'POST', body: '{}' })).status).toBe(409);
  await rows.close();
  expect((await first).status).toBe(200);
  for (const body of ['{"name":', `{"name":\n${'{}\n'.repeat(200_000)}`]) {
    expect((await app.request('/api/save-upload?type=product&source=a.csv&total=1', { method: 'POST', body })).status).toBe(400);
  }
  expect(await app.request('/api/import/progress').then((answer) => answer.json())).toEqual({ running: false });
  const answer = await app.api(importLogs, { limit: 1 });
  expect(answer).toMatchObject({
    logs: [
      {
        kind: 'upload',
        source: 'a.csv',
        entityType: 'product',
        summary: { created: 1, total: 1 },
        items: [{ outcome: 'created', name: 'Crate' }],
      },
    ],
  });
  expect((await app.request('/api/table-file?name=offer.pdf', { method: 'POST', body: 'x' })).status).toBe(400);
});

test('rows that find no room on the disk are no import', async () => {
  const [{ page_count: pages }] = app.store.rawAll<{ page_count: number }>('PRAGMA page_count') as [{ page_count: number }];
  app.store.rawAll(`PRAGMA max_page_count = ${pages}`);
  const rows = ['One', 'Two'].map((name) => JSON.stringify({ companyName: name, Notes: 'x'.repeat(4_000_000) }));
  const answer = await app.request('/api/save-upload?type=company&source=book.csv&total=2', { method: 'POST', body: rows.join('\n') });
  app.store.rawAll('PRAGMA max_page_count = 1000000');
  expect(await answer.json()).toEqual({ ok: false, error: expect.stringContaining('because the disk is full') });
  expect(stored('company').filter((company) => 'Notes' in company && String(company.Notes).startsWith('xx'))).toEqual([]);
});

test('a deal has the person whom its row names at its company, whichever list came first', async () => {
  const rows: Fields[] = [
    { name: 'Cold room', company: 'Calder Ltd', contactName: 'maya calder' },
    { name: 'Dock', company: 'Calder Ltd', contactEmail: 'Rupert@calder.example' },
    { name: 'Yard lights', company: 'Calder Ltd', contactName: 'Maya Calder (maya@calder.example); Rupert (rupert@calder.example)' },
    { name: 'Archive', company: 'Finch & Sons', contactName: 'Maya Calder' },
    { name: 'Cellar', company: 'Calder Ltd', contactName: 'Ann Lee' },
    // From the list of another computer, where people and products have other ids.
    { name: 'Roof', contactId: 'contact-1', contactEmail: 'rupert@calder.example', productIds: 'product-1', product: 'Probe' },
    { name: 'Gate', contactId: 'contact-2', contactEmail: 'maya@calder.example' },
  ];
  await upload('company', [{ companyName: 'Calder Ltd' }, { companyName: 'Finch & Sons' }]);
  await upload('contact', [{ firstName: 'Rupert', email: 'rupert@calder.example', company: 'Calder Ltd' }]);
  await upload('opportunity', rows);
  await upload('contact', [
    { firstName: 'Maya', lastName: 'Calder', email: 'maya@calder.example', company: 'Calder Ltd' },
    { firstName: 'Ann', lastName: 'Lee', email: 'ann@calder.example', company: 'Calder Ltd' },
    { firstName: 'Ann', lastName: 'Lee', email: 'ann.lee@calder.example', company: 'Calder Ltd' },
  ]);
  const people = app.store.getAll('opportunity').map((deal) => [
    deal.name,
    app
      .use(deals)
      .peopleOn(deal)
      .map(({ email }) => email),
  ]);
  expect(Object.fromEntries(people)).toMatchObject({
    'Cold room': ['maya@calder.example'],
    Dock: ['rupert@calder.example'],
    'Yard lights': ['maya@calder.example'],
    Archive: [],
    Cellar: [],
    Roof: ['rupert@calder.example'],
    Gate: ['maya@calder.example'],
  });
  expect(app.store.getAll('opportunity').find(({ name }) => name === 'Roof')).toEqual(
    expect.not.objectContaining({ productIds: 'product-1' }),
  );
});

test('a company that mail made gets its name from the list that knows it, and its neighbour on the same site stays one of its own', async () => {
  const made = { companyName: 'Tessel', companyUrl: 'https://tessel.example', _namedBySite: true };
  await app.store.put('company', { id: 'from-mail', ...made });
  await app.store.put('company', { id: 'renamed', ...made, companyName: 'Obrador', companyUrl: 'https://pastisseria.example' });
  const rows: Fields[] = [
    { companyName: 'Tessel Logistics', companyUrl: 'www.tessel.example', companyCity: 'Amsterdam' },
    { companyName: 'Tessel Logistics North', companyUrl: 'tessel.example' },
    { companyName: 'Pastisseria Puig', companyUrl: 'pastisseria.example' },
  ];
  expect(await upload('company', rows)).toMatchObject({ created: 2, updated: 1 });
  expect(app.store.get('company', 'from-mail')).toMatchObject({
    companyName: 'Tessel Logistics',
    name: 'Tessel Logistics',
    companyCity: 'Amsterdam',
  });
  expect(app.store.get('company', 'renamed')).toMatchObject({ companyName: 'Obrador' });
  expect(await upload('company', rows)).toMatchObject({ duplicate: 3 });
});

test('a company that mail made of bakerfoods.example is “Baker Foods” of a list without websites', async () => {
  const made = { companyName: 'Bakerfoods', companyUrl: 'bakerfoods.example', _namedBySite: true };
  await app.store.put('company', { id: 'from-mail', ...made });
  await app.store.put('company', { id: 'by-hand', companyName: 'Harborlight', companyUrl: 'harborlight.example' });
  const rows: Fields[] = [{ companyName: 'Baker Foods Ltd.' }, { companyName: 'Harbor Light' }];
  expect(await upload('company', rows)).toMatchObject({ created: 1, updated: 1 });
  expect(app.store.get('company', 'from-mail')).toMatchObject({ companyName: 'Baker Foods Ltd.', companyUrl: 'bakerfoods.example' });
  expect(await upload('company', rows)).toMatchObject({ duplicate: 2 });
});

test('whom a newer list has at another company is found there', async () => {
  await upload('company', [{ companyName: 'Alder Mills' }, { companyName: 'Birch Yard' }]);
  const person = { firstName: 'Nils', lastName: 'Aas', email: 'nils@alder.example' };
  const at = async (company: string): Promise<string | undefined> => {
    await upload('contact', [{ ...person, company }]);
    const [{ companyId } = {}] = await app.store.find('contact', { email: person.email });
    return app.store.get('company', companyId ?? '')?.companyName;
  };
  expect([await at('Alder Mills'), await at('Birch Yard'), await at('BIRCH YARD Ltd'), await at('Nowhere')]).toEqual([
    'Alder Mills',
    'Birch Yard',
    'Birch Yard',
    'Birch Yard',
  ]);
});

test('whoever deletes a wrong list of companies and brings in the right one finds their people and deals there again', async () => {
  const list = [{ companyName: 'Lindgren Boats' }];
  await upload('company', list);
  await upload('contact', [{ firstName: 'Ida', lastName: 'Roos', email: 'ida@lindgren.example', company: 'Lindgren Boats' }]);
  await upload('opportunity', [{ name: 'Slipway', company: 'Lindgren Boats' }]);
  const onFile = () => app.store.getAll('company').find(({ companyName }) => companyName === 'Lindgren Boats')!.id;
  const before = onFile();
  await app.store.remove('company', before);
  await upload('company', list);
  expect(onFile()).not.toBe(before);
  expect(await app.store.find('contact', { email: 'ida@lindgren.example' })).toMatchObject([{ companyId: onFile() }]);
  expect(await app.store.find('opportunity', { name: 'Slipway' })).toMatchObject([{ companyId: onFile() }]);
});

test('beside one half of a person’s name, “Name” is the other half, unless it is the whole', async () => {
  const people: Fields[] = [
    { name: 'Groß', firstName: 'Uwe', email: 'uwe@parts.example' },
    { name: 'Hermann', firstName: 'Ann', email: 'ann@parts.example' },
    { name: 'Ida Orr', firstName: 'Ida', email: 'ida@parts.example' },
    { name: 'Eva', lastName: 'Quist', email: 'eva@parts.example' },
    { name: 'Mary Ann Lee', lastName: 'Lee', email: 'mary@parts.example' },
  ];
  await upload('contact', people);
  for (const [email, firstName, lastName] of [
    ['uwe@parts.example', 'Uwe', 'Groß'],
    ['ann@parts.example', 'Ann', 'Hermann'],
    ['ida@parts.example', 'Ida', 'Orr'],
    ['eva@parts.example', 'Eva', 'Quist'],
    ['mary@parts.example', 'Mary Ann', 'Lee'],
  ] as const)
    expect(await app.store.find('contact', { email })).toMatchObject([{ firstName, lastName }]);
});

test('a company that was merged into another does not come back with the list that it came from', async () => {
  const list = [{ companyName: 'Orme Castings LLC', companyUrl: 'orme.example' }];
  await upload('company', list);
  const merged = app.store.getAll('company').find(({ companyName }) => companyName === 'Orme Castings LLC')!;
  await app.store.put('company', { id: 'plant', companyName: 'Orme Toledo plant', companyUrl: 'orme.example' });
  await app.api(dupesMerge, { type: 'company', keepId: 'plant', mergeIds: [merged.id] });
  expect(await upload('company', list)).toMatchObject({ created: 0, total: 1 });
  await upload('contact', [{ firstName: 'Ann', lastName: 'Tolle', company: 'Orme Castings' }]);
  expect((await app.store.find('contact', { lastName: 'Tolle' })).map(({ companyId }) => companyId)).toEqual(['plant']);
});

test('a partner that was merged into another does not come back either', async () => {
  const list = [{ companyName: 'Tarn Logistics' }];
  await upload('partner', list);
  const merged = app.store.getAll('partner').find(({ companyName, name }) => [companyName, name].includes('Tarn Logistics'))!;
  await app.store.put('partner', { id: 'tarn', companyName: 'Tarn Freight' });
  await app.api(dupesMerge, { type: 'partner', keepId: 'tarn', mergeIds: [merged.id] });
  expect(await upload('partner', list)).toMatchObject({ created: 0, total: 1 });
});

test.each([
  ['Müller Pumpen GmbH', 'Mueller Pumpen'],
  ['Soerensen Shipping', 'Sørensen Shipping'],
])('%s is the %s of a keyboard without its letters, for accounts and for their people', async (name, other) => {
  await upload('company', [{ companyName: name }]);
  expect(await upload('company', [{ companyName: other }])).toMatchObject({ created: 0, total: 1 });
  await upload('contact', [{ firstName: 'Ida', lastName: name, company: other }]);
  const account = app.store.getAll('company').find(({ companyName }) => companyName === name)!;
  expect((await app.store.find('contact', { lastName: name })).map(({ companyId }) => companyId)).toEqual([account.id]);
});

test('a list that comes again may leave what was corrected since, and fill only what is empty', async () => {
  const row = { companyName: 'Tern Cold', companyCity: 'Toledo', companyUrl: 'tern-cold.example' };
  await upload('company', [row]);
  const [tern] = await app.store.find('company', { companyName: 'Tern Cold' });
  await app.store.patch('company', tern!.id, { companyCity: 'Gary' });
  const body = JSON.stringify({ ...row, companyPhone: '555 0100' });
  await app.request('/api/save-upload?type=company&source=book.csv&total=1&fill=1', { method: 'POST', body });
  expect(app.store.get('company', tern!.id)).toMatchObject({ companyCity: 'Gary', companyPhone: '555 0100' });
});

test('tags of a list join those that a record has, also from two of its rows', async () => {
  const row = { companyName: 'Heron Tags' };
  await upload('company', [{ ...row, tags: 'vip; Fair' }]);
  await upload('company', [{ ...row, tags: 'fair, hot' }, { ...row, tags: 'south' }, row]);
  const [heron] = await app.store.find('company', row);
  expect(heron).toHaveProperty('tags', ['vip', 'Fair', 'hot', 'south']);
  expect(await upload('company', [{ ...row, tags: 'hot' }])).toMatchObject({ duplicate: 1 });
});

test('a sheet of contracts that names the customers puts each on its account, which is a customer by it', async () => {
  const { type, fields, ...contracts } = _ET_PRESETS.find((preset) => preset.type === 'contract')!;
  await app.api(saveType, { ...contracts, type, fields: [...fields] });
  await app.store.put('company', { id: 'Comp-quay', companyName: 'North Quay Foods' });
  await upload('contract', [{ name: 'Maintenance', company: 'north quay foods', status: 'Active', endDate: '2999-06-15' }]);
  expect(stored('contract')).toMatchObject([{ companyId: 'Comp-quay', endDate: '2999-06-15' }]);
  expect(await app.use(customers).ids()).toEqual(new Set(['Comp-quay']));
});
