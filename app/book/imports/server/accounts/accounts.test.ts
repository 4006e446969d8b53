import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { accountsImport, accountsPreview, type AccountsPreview } from '../../shared/accounts.ts';
import { makeRowCompanies } from './company-for-row.ts';
import { nearNames } from './near-name.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test.each([
  ['Harlow', ['harlow foods', 'orme'], 'harlow foods'],
  ['Harlow', ['harlow foods', 'harlow marine'], null],
  ['Harlow Inc', ['harlow'], null],
  ['Orme', ['orme foods'], null],
  ['Marsh', ['marsh holdings group'], 'marsh holdings group'],
  ['Marsh', ['marsh foods'], null],
  ['Harlow marine supply north', ['harlow'], null],
  ['', ['harlow'], null],
])('%s is close to one of %o: %s', async (name, known, near) => expect((await nearNames(known))(name)).toBe(near));

test('each row finds the account that it names, or makes it once', async () => {
  const app = await startApp();
  const trigger = { type: 'record.created', entity: 'company' };
  await app.store.put('automation', { id: 'welcome', enabled: true, trigger, actions: [{ type: 'task', subject: 'Look at {name}' }] });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow, Inc.', companyUrl: 'https://www.harlow.example/about' });
  const { coFor, counts } = await makeRowCompanies(app, { source: 'fair', mayCreate: true });
  expect(await coFor({ company: 'harlow' })).toMatchObject({ id: 'Comp-1', source: 'fair' });
  expect(await coFor({ company: 'Harlow Marine', email: 'ann@harlow.example' })).toMatchObject({ id: 'Comp-1' });
  expect(await coFor({ email: 'ann@orme.example' })).toBeNull();
  const made = await coFor({ companyUrl: 'http://tolland-ice.example/x' });
  expect(made).toMatchObject({
    companyName: 'Tolland Ice',
    companyUrl: 'https://tolland-ice.example',
    source: 'fair',
    cardId: `Card-${made?.id}`,
  });
  expect((await coFor({ company: 'Tolland Ice Ltd' }))?.id).toBe(made?.id);
  expect(await coFor({ company: 'Marsh', email: 'm@gmail.com' })).not.toHaveProperty('companyUrl');
  const bakery = 'https://www.facebook.com/harlow-bakery';
  expect(await coFor({ companyUrl: bakery })).toMatchObject({ companyName: 'Harlow Bakery', companyUrl: bakery });
  expect(counts).toEqual({
    companiesMatched: 2,
    matchedIds: new Set(['Comp-1']),
    sourced: 1,
    companiesCreated: 3,
    companyIds: expect.any(Set),
  });

  // Nobody looks at a thousand accounts at once; what the user picks by hand is new.
  const { coFor: picked } = await makeRowCompanies(app, { mayCreate: true, oneByOne: true });
  await picked({ company: 'Wick' });
  await vi.waitFor(() =>
    expect(app.store.getAll('activity').map(({ subject }) => subject)).toEqual(['Look at Harlow, Inc.', 'Look at Wick']),
  );

  for (const name of ['Bakerfoods', 'Harborlight'])
    await app.store.put('company', { id: name, companyName: name, companyUrl: `${name}.example`, _namedBySite: name === 'Bakerfoods' });
  const { coFor: later } = await makeRowCompanies(app, { mayCreate: true });
  expect(await later({ company: 'Baker Foods Ltd.' })).toMatchObject({ id: 'Bakerfoods', companyName: 'Baker Foods Ltd.' });
  expect(await later({ company: 'Harbor Light' })).not.toMatchObject({ id: 'Harborlight' });

  await app.store.put('company', { id: 'Comp-3', companyName: 'Sund', companyUrl: 'sund-marine.example' });
  await app.store.put('company', { id: 'Comp-4', companyName: 'Sund Foods', companyUrl: 'sund.example' });
  const closed = await makeRowCompanies(app, { mayCreate: false });
  expect(await closed.coFor({ companyUrl: 'www.sund.example' })).toMatchObject({ id: 'Comp-4' });
  expect(await closed.coFor({ company: 'Nobody' })).toBeNull();
});

test('a sheet among the documents is read from its heading on, and brings accounts in', async () => {
  const app = await startApp();
  mkdirSync(join(app.dataDir, 'documents'));
  const absPath = join(app.dataDir, 'documents', 'buyers.csv');
  writeFileSync(
    absPath,
    'Buyers 2026,,\n,,\nCompany,Website,City,Dock doors\nHarlow,harlow.example,Bath,6\nTolland,,Rockland,\n\nTolland Ltd,,,\nOrmeholt,,Lund,2\n',
  );
  const id = 'doc-1';
  await app.store.put(tableName('document'), { id, absPath });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow GmbH', companyCity: 'Wells' });
  await app.store.put('company', { id: 'Comp-2', companyName: 'Ormeholt Group' });

  const preview = (await app.api(accountsPreview, { id })) as AccountsPreview;
  expect(preview.rows.map(({ row, status, accountId, changes }) => [row, status, accountId, changes])).toEqual([
    [4, 'known', 'Comp-1', 2],
    [5, 'new', undefined, 0],
    [7, 'duplicate', undefined, 0],
    [8, 'near', 'Comp-2', 2],
  ]);
  expect(preview.counts).toEqual({ known: 2, nearMatched: 1, new: 1 });

  const mapping = Object.fromEntries(preview.columns.map(({ header, key }) => [header, key]));
  expect(await app.api(accountsImport, { id, mapping, createNew: true, updateExisting: true })).toEqual({
    ok: true,
    created: 1,
    updated: 2,
    fieldsSet: 5,
  });
  expect(app.store.get('company', 'Comp-1')).toMatchObject({
    companyName: 'Harlow GmbH',
    companyCity: 'Wells',
    companyUrl: 'harlow.example',
    x_dockDoors: '6',
  });
  expect(await app.api(accountsImport, { id, mapping, createNew: true, updateExisting: true })).toMatchObject({ created: 0, updated: 0 });

  await app.store.put('partner', { id: 'Part-1', name: 'Orr Trading' });
  writeFileSync(absPath, 'Company,City\nOrr Trading,Bath\nHarlow,Bath\n');
  expect(await app.api(accountsPreview, { id })).toMatchObject({
    rows: [{ status: 'known', accountId: 'Part-1', accountType: 'partner', changes: 1 }, {}],
  });
  const both = { id, mapping: { Company: 'companyName', City: 'companyCity' }, createNew: true, updateExisting: true };
  expect(await app.api(accountsImport, both)).toMatchObject({ created: 0, updated: 1 });
  expect(app.store.get('partner', 'Part-1')).toMatchObject({ name: 'Orr Trading', companyCity: 'Bath' });

  // A German list, and one of people at their companies as another system exports it.
  writeFileSync(absPath, 'Firma;Ort\nHarlow;Bath\n;see below\nSumme;1\n');
  expect(await app.api(accountsPreview, { id })).toMatchObject({
    rows: [{ name: 'Harlow', accountId: 'Comp-1' }],
    counts: { new: 0 },
  });
  writeFileSync(absPath, 'Company,City\nHarlow,Bath\nTotal,Paris\n');
  expect(await app.api(accountsPreview, { id })).toMatchObject({ rows: [{ name: 'Harlow' }, { name: 'Total' }] });
  const report = 'Firm,,Place\nAccount Name ↑,URL,Billing City\nHarlow,linkedin.com/in/ann,Bath\nTotal,,1\n\nCopyright 2026 Varn\n';
  writeFileSync(absPath, report);
  expect(await app.api(accountsPreview, { id })).toMatchObject({ rows: [{ row: 3, name: 'Harlow', web: '' }] });
  writeFileSync(absPath, 'Account Name,Name,Billing City,Billing State/Province\nHarlow,Ann Smith,Bath,Maine\n');
  expect(await app.api(accountsPreview, { id })).toMatchObject({
    columns: [{ key: 'companyName' }, { key: '' }, { key: 'companyCity' }, { key: 'companyState' }],
    rows: [{ name: 'Harlow' }],
  });

  // As every import reads them: 1.200 employees are no 1.2, and a day is stored as one.
  writeFileSync(
    absPath,
    'Firma;Mitarbeiter;Umsatz;Letzter Besuch\nBrückner & Söhne;1.200;2.500.000,50 €;14.8.2026\nOrr;51-200;unbekannt;1.9.2026\n',
  );
  const german = { Firma: 'companyName', Mitarbeiter: 'companyEmployees', Umsatz: 'companyRevenue', 'Letzter Besuch': 'x_letzterBesuch' };
  expect(await app.api(accountsImport, { id, mapping: german, createNew: true })).toMatchObject({ created: 2, fieldsSet: 5, unread: 1 });
  const [made] = app.store.getAll('company').filter(({ companyName }) => companyName === 'Brückner & Söhne');
  expect(made).toMatchObject({ companyEmployees: 1200, companyRevenue: 2_500_000.5, x_letzterBesuch: '2026-08-14' });

  writeFileSync(absPath, `Company,City\n${Array.from({ length: 6000 }, (_, at) => `Firm ${at},Bath\n`).join('')}`);
  expect(await app.api(accountsPreview, { id })).toMatchObject({ counts: { new: 6000 } });
  writeFileSync(absPath, 'Colour,Size\nred,4\n');
  expect(await app.api(accountsPreview, { id })).toMatchObject({
    ok: false,
    error: 'No header row names a company or website column, so this does not read as an account list.',
  });
  await app.store.put(tableName('document'), { id, relPath: '../../etc/passwd' });
  expect(await app.api(accountsPreview, { id })).toMatchObject({ ok: false, error: 'The file of this document is gone.' });
});

test('a firm with a close name and a website of its own is another one', async () => {
  const app = await startApp();
  mkdirSync(join(app.dataDir, 'documents'));
  const absPath = join(app.dataDir, 'documents', 'list.csv');
  writeFileSync(
    absPath,
    'Company,Website\nHarlow Foods,harlowfoods.example\nTolland Group,tolland-group.example\nMarshall Marine,marshall.test\nBaker Foods,\n',
  );
  await app.store.put(tableName('document'), { id: 'doc-1', absPath });
  for (const name of ['Harlow', 'Tolland', 'Marshall'])
    await app.store.put('company', { id: name, companyName: name, companyUrl: `${name.toLowerCase()}.example` });
  await app.store.put('company', { id: 'b', companyName: 'Bakerfoods', companyUrl: 'bakerfoods.example', _namedBySite: true });
  const { rows } = (await app.api(accountsPreview, { id: 'doc-1' })) as AccountsPreview;
  expect(rows.map(({ status }) => status)).toEqual(['new', 'near', 'near', 'known']);
  await app.api(accountsImport, { id: 'doc-1', mapping: { Company: 'companyName', Website: 'companyUrl' }, createNew: true });
  expect(app.store.count('company')).toBe(5);
  expect(app.store.get('company', 'b')).toMatchObject({ companyName: 'Baker Foods' });
});

test('of two columns with one heading the first counts, and the second where the first is empty', async () => {
  const app = await startApp();
  mkdirSync(join(app.dataDir, 'documents'));
  const absPath = join(app.dataDir, 'documents', 'list.csv');
  writeFileSync(absPath, 'Company,Phone,Phone,Company\nHarlow,555 0101,555 0102,Harlow Holding\nTolland,,555 0103,\n');
  await app.store.put(tableName('document'), { id: 'doc-1', absPath });
  const mapping = { Company: 'companyName', Phone: 'companyPhone' };
  expect(await app.api(accountsImport, { id: 'doc-1', mapping, createNew: true })).toMatchObject({ created: 2 });
  const made = app.store.getAll('company').map((company) => [company.companyName, company.companyPhone]);
  expect(made.toSorted()).toEqual([
    ['Harlow', '555 0101'],
    ['Tolland', '555 0103'],
  ]);
});

test('the street of a branch doesn’t fill the address of a head office in another town', async () => {
  const app = await startApp();
  mkdirSync(join(app.dataDir, 'documents'));
  const absPath = join(app.dataDir, 'documents', 'fair.csv');
  writeFileSync(absPath, 'Company,Address,Zip,City,Phone\nHarlow,5 Quay,01067,Dresden,555 0101\nOrme,9 Main,60311,Frankfurt,555 0102\n');
  await app.store.put(tableName('document'), { id: 'doc-1', absPath });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyCity: 'Ulm' });
  await app.store.put('company', { id: 'orme', companyName: 'Orme', companyCity: 'Frankfurt am Main' });
  const mapping = { Company: 'companyName', Address: 'companyAddress', Zip: 'companyZip', City: 'companyCity', Phone: 'companyPhone' };
  await app.api(accountsImport, { id: 'doc-1', mapping, updateExisting: true });
  expect(app.store.get('company', 'harlow')).toMatchObject({ companyCity: 'Ulm', companyPhone: '555 0101' });
  expect(app.store.get('company', 'harlow')).not.toHaveProperty('companyAddress');
  expect(app.store.get('company', 'orme')).toMatchObject({ companyAddress: '9 Main', companyZip: '60311' });
});
